#pragma once

#include "quorvant_sui/call_card.h"
#include "quorvant_sui/visualizer.h"

#include <cstdint>
#include <span>
#include <string_view>
#include <variant>

// The protocols whose calls are known. One lookup finds what shows a call.
namespace quorvant_sui
{

enum class VisualizerKind : std::uint8_t { Dex, Lending, StakingPools, Payments, Bridge };

using Show = quorvant::Result<VisualizeResult>(const VisualizerContext& context, const SuiProgrammableMoveCall& call);

struct KnownCall {
    using Shown = std::variant<CallCard, Show*>; // by a description, or by a function where none fits

    consteval KnownCall(std::string_view in_module, std::string_view name, Shown how)
        : module(in_module), function(name), shown(how)
    {
        if (std::holds_alternative<CallCard>(how))
            check_card(std::get<CallCard>(how));
    }

    std::string_view module;
    std::string_view function;
    Shown shown;
};

struct Protocol {
    VisualizerKind kind;
    std::string_view name;
    std::span<const SuiAddress> packages; // one for each published version; a call may name any of them
    std::span<const KnownCall> calls;
};

struct FoundCall {
    const Protocol& protocol;
    const KnownCall& call;
};
std::optional<FoundCall> find_call(const SuiProgrammableMoveCall& call);

// Whether a call is known to leave the numbers and addresses that it is given as they are.
bool copies_numbers(const SuiProgrammableMoveCall& call);

} // namespace quorvant_sui

namespace quorvant_sui::protocols
{

// Each is defined in a file of its own, with the tables of its packages and calls. Only those in `all` are shown.
extern const Protocol momentum, suilend, sui_native_staking, cetus, fluid, hashi;
inline constexpr const Protocol* all[] = {&momentum, &suilend, &sui_native_staking, &cetus, &fluid, &hashi};

} // namespace quorvant_sui::protocols
