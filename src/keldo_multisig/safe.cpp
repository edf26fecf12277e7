/*
 * Unfolds a Safe transaction into the list of calls it makes. The outermost call is visited first;
 * if it hands over to a known batch contract, its data is decoded strictly and each inner call is
 * visited in turn, one level deeper. Whatever can't be unfolded stays in the list under its role,
 * and a problem says why. The data of the calls are views into the caller's bytes, which must
 * outlive the result.
 */
#include "keldo_multisig/safe.h"

#include "base/eip55.h"
#include "base/result.h"

#include <algorithm>

#include <fmt/format.h>

namespace keldo_multisig::safe
{
namespace
{

using Role = AnalyzedCall::Role;
using base::address;
using base::ByteView;
template<class T>
using Result = std::expected<T, std::string>;

constexpr std::uint8_t selector[] = {0x8d, 0x80, 0xff, 0x0a}; // multiSend(bytes)
// Limits one decoded batch, and the opening of further batches during an analysis.
constexpr std::size_t most_calls = 256;
// Batches are opened at depths 0, 1 and 2; one at depth 3 is refused.
constexpr int deepest = 3;

// One version can have several addresses, so only the address identifies an entry.
constexpr MultiSend deployments[] = {
    {"1.1.1", false, address("0x8D29bE29923b68abfDD21e541b9374737B49cdAD")},
    {"1.3.0", false, address("0xA238CBeb142c10Ef7Ad8442C6D1f9E89e07e7761")},
    {"1.3.0", false, address("0x998739BFdAAdde7C933B942a68053933098f9EDa")},
    {"1.3.0", false, address("0x0dFcccB95225ffB03c6FBB2559B530C2B7C8A912")},
    {"1.3.0", true, address("0x40A2aCCbd92BCA938b02010E17A5b8929b49130D")},
    {"1.3.0", true, address("0xA1dabEF33b3B82c7814B6D82A79e50F4AC44102B")},
    {"1.3.0", true, address("0xf220D3b4DFb23C4ade8C88E526C1353AbAcbC38F")},
    {"1.4.1", false, address("0x38869bf66a61cF6bDB996A6aE40D5853Fd43B526")},
    {"1.4.1", false, address("0x309D0B190FeCCa8e1D5D8309a16F7e3CB133E885")},
    {"1.4.1", true, address("0x9641d764fc13c8B624c04430C7356C1C7C8102e2")},
    {"1.4.1", true, address("0x0408EF011960d02349d50286D20531229BCef773")},
    {"1.5.0", false, address("0x218543288004CD07832472D464648173c77D7eB7")},
    {"1.5.0", true, address("0xA83c336B20401Af773B6219BA5027174338D1836")},
};

Result<ByteView> take(base::Cursor& input, std::uint64_t size)
{
    const auto taken = input.take(size);
    if (!taken)
        return std::unexpected("truncated");
    return *taken;
}

Result<std::uint64_t> take_size(base::Cursor& input)
{
    const auto word = TRY(take(input, 32));
    // A length is a 32-byte big-endian number. Its first 24 bytes must be zero, or the rest in 64
    // bits would be a different number.
    if (std::ranges::any_of(word.first(24), [](std::uint8_t byte) { return byte != 0; }))
        return std::unexpected("length out of range");
    return base::read_big_endian<std::uint64_t>(word.subspan(24));
}

// The one argument of the call: an offset, a length, and so many bytes with zeros behind them up to a whole word.
Result<ByteView> take_batch(base::Cursor& input)
{
    if (!std::ranges::equal(TRY(take(input, 4)), selector))
        return std::unexpected("not multiSend(bytes)");
    // The offset counts from behind the selector, so 32 puts the length right after the offset
    // itself. Other layouts are refused.
    if (TRY(take_size(input)) != 32)
        return std::unexpected("non-canonical offset");
    const auto size = TRY(take_size(input));
    const auto batch = TRY(take(input, size));
    const auto padding = input.rest();
    // A single call without data takes 1 + 20 + 32 + 32 = 85 bytes, so 11 zeros must follow. A
    // size of 64 needs none, which the outer remainder sees to.
    if (padding.size() != (32 - size % 32) % 32 ||
        std::ranges::any_of(padding, [](std::uint8_t byte) { return byte != 0; }))
        return std::unexpected("bad padding or trailing bytes");
    return batch;
}

// Calls are packed without padding: operation, target, value, length of the data, data. The reads
// have to keep this order, as each moves the cursor on.
Result<SafeCall> take_call(base::Cursor& batch)
{
    SafeCall call;
    call.operation = TRY(take(batch, 1)).front();
    if (call.operation > 1)
        return std::unexpected(fmt::format("unknown operation {}", call.operation));
    call.to = base::to_array<20>(TRY(take(batch, 20)));
    call.value = base::to_array<32>(TRY(take(batch, 32)));
    call.data = TRY(take(batch, TRY(take_size(batch))));
    return call;
}

// Collects the result during one walk, depth first, so the list has the order in which the calls
// would run.
class Analysis
{
public:
    void visit(const SafeCall& call, int depth, bool only_calls)
    {
        if (call.operation == 0) {
            // Bare transfers of value leave the flag alone.
            result_.has_call_data |= !call.data.empty();
            result_.calls.push_back({call, depth, Role::Call});
        } else if (call.operation > 1) {
            // Only the outermost call can get here, since take_call() refuses such operations
            // inside a batch.
            object(depth, fmt::format("unknown operation {}", call.operation));
            result_.calls.push_back({call, depth, Role::UnknownOperation});
        } else if (auto batch = open(call, depth, only_calls)) {
            // Not null, because open() has refused every address outside the table.
            const auto* deployment = canonical_multisend(call.to);
            result_.calls.push_back({call, depth, Role::MultiSendBatch, deployment});
            // The limit comes from the contract that directly runs the inner calls, not from those
            // further out.
            for (const auto& inner : *batch)
                visit(inner, depth + 1, deployment->only_calls);
        } else {
            object(depth, batch.error());
            result_.calls.push_back({call, depth, Role::DelegateCall});
        }
    }

    SafeTxAnalysis take() { return std::move(result_); }

private:
    // Has to run before the call is added: the size of the list is then the call's own index, the
    // one named in the text.
    void object(int depth, std::string_view problem)
    {
        result_.problems.push_back(depth == 0
                                       ? fmt::format("Safe: {}", problem)
                                       : fmt::format("call {} (depth {}): {}", result_.calls.size(), depth, problem));
    }

    // The calls of a batch, or why nothing is known about the code that the call runs.
    Result<std::vector<SafeCall>> open(const SafeCall& call, int depth, bool only_calls) const
    {
        // Comes first, since this contract refuses any delegatecall, even one to a canonical
        // MultiSend.
        if (only_calls)
            return std::unexpected("delegatecall inside MultiSendCallOnly");
        if (canonical_multisend(call.to) == nullptr)
            return std::unexpected(
                fmt::format("delegatecall to {}, not a canonical MultiSend", base::checksummed(call.to)));
        if (depth >= deepest)
            return std::unexpected(fmt::format("MultiSend nested deeper than {}", deepest));
        auto batch = decode_multisend(call.data);
        if (!batch)
            return std::unexpected("delegatecall to MultiSend not understood: malformed: " + batch.error());
        // The batch needs an entry of its own, so an outermost one opens with at most 255 calls,
        // although decode_multisend() accepts 256.
        if (result_.calls.size() + batch->size() >= most_calls)
            return std::unexpected("too many MultiSend calls");
        return batch;
    }

    SafeTxAnalysis result_;
};

} // namespace

// The result points into the constant table, so it stays valid and nobody has to free it.
const MultiSend* canonical_multisend(const Address& address)
{
    const auto* found = std::ranges::find(deployments, address, &MultiSend::address);
    return found == std::end(deployments) ? nullptr : found;
}

Result<std::vector<SafeCall>> decode_multisend(ByteView data)
{
    base::Cursor input(data);
    std::vector<SafeCall> calls;
    // An empty batch is valid and gives no calls. One malformed call makes the whole batch fail.
    for (base::Cursor batch(TRY(take_batch(input))); !batch.done();) {
        if (calls.size() == most_calls)
            return std::unexpected("too many calls");
        calls.push_back(TRY(take_call(batch)));
    }
    return calls;
}

// The outermost call has depth 0 and may be a delegatecall. Its value isn't passed in and stays
// zero in the result.
SafeTxAnalysis analyze_safe_tx(const Address& to, std::uint8_t operation, ByteView data)
{
    Analysis analysis;
    analysis.visit({.to = to, .data = data, .operation = operation}, 0, false);
    return analysis.take();
}

} // namespace keldo_multisig::safe
