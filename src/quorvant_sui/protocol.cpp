/*
 * Finds what shows a Move call by matching its package, module and function against the protocols'
 * tables, and treats being listed there as one way for a call to keep its numbers.
 */
#include "quorvant_sui/protocol.h"

#include <algorithm>

namespace quorvant_sui
{

std::optional<FoundCall> find_call(const SuiProgrammableMoveCall& call)
{
    for (const auto* protocol : protocols::all) {
        if (std::ranges::find(protocol->packages, call.package) == protocol->packages.end())
            continue;
        const auto known = std::ranges::find_if(protocol->calls, [&](const KnownCall& candidate) {
            return candidate.module == call.module.text && candidate.function == call.function.text;
        });
        // A package match without a known function goes on to the next protocol.
        if (known != protocol->calls.end())
            return FoundCall{*protocol, *known};
    }
    return std::nullopt;
}

bool copies_numbers(const SuiProgrammableMoveCall& call)
{
    return ptb::is_balance_or_coin_call(call) || ptb::takes_by_value(call) || find_call(call);
}

} // namespace quorvant_sui
