#pragma once

#include "base/bytes.h"

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <vector>

// What a transaction of a Safe, an account that several owners hold together, calls in the end.
namespace keldo_multisig::safe
{

using Address = base::ByteArray<20>;

// `data` points into the caller's bytes.
struct SafeCall {
    Address to{};
    base::ByteArray<32> value{};
    base::ByteView data;
    std::uint8_t operation = 0; // 0 calls, 1 runs the other contract's code as the Safe itself
};

// A contract that runs a batch of calls as the Safe.
struct MultiSend {
    std::string_view version;
    bool only_calls; // refuses calls that run other code as the Safe
    Address address;
};

struct AnalyzedCall {
    enum class Role : std::uint8_t { Call, MultiSendBatch, DelegateCall, UnknownOperation };

    SafeCall call;
    int depth; // 0 for the Safe's own call, 1 for those of its batch
    Role role;
    const MultiSend* deployment = nullptr; // of a batch
};

struct SafeTxAnalysis {
    std::vector<AnalyzedCall> calls; // a batch stands in front of its calls
    std::vector<std::string> problems;
    bool has_call_data = false; // some call runs a contract, and with what effect is not known
};

SafeTxAnalysis analyze_safe_tx(const Address& to, std::uint8_t operation, base::ByteView data);

// Takes a batch apart, or says what is wrong with it.
std::expected<std::vector<SafeCall>, std::string> decode_multisend(base::ByteView data);

// The batch contract at an address; nothing if it isn't one of Safe's own.
const MultiSend* canonical_multisend(const Address& address);

} // namespace keldo_multisig::safe
