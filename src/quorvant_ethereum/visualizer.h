#pragma once

#include "quorvant/payload.h"
#include "quorvant_ethereum/abi/reader.h"
#include "quorvant_ethereum/registry.h"

#include <algorithm>
#include <optional>
#include <span>

namespace quorvant_ethereum
{

// Shows calldata. Nothing for calldata that it doesn't know or can't read.
using Visualize = std::optional<quorvant::SignablePayloadField>(const Tokens& tokens, base::ByteView calldata);

// A call that a contract's visualiser knows. What shows it gets the calldata behind the selector.
struct KnownCall {
    abi::Selector selector;
    Visualize* show;
};

inline std::optional<quorvant::SignablePayloadField> show_known_call(std::span<const KnownCall> calls,
                                                                     const Tokens& tokens, base::ByteView calldata)
{
    const auto call = std::ranges::find(calls, abi::selector(calldata), &KnownCall::selector);
    return call == calls.end() ? std::nullopt : call->show(tokens, calldata.subspan(4));
}

} // namespace quorvant_ethereum
