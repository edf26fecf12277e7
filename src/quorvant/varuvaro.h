#pragma once

#include "base/bytes.h"
#include "quorvant/chain_metadata.h"
#include "quorvant/errors.h"
#include "quorvant/payload.h"

#include <concepts>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// What every chain's visualiser offers: a wrapper that reads the caller's text, and a converter that shows what it
// read.
namespace quorvant::varuvaro
{

struct QuorvantOptions {
    std::optional<std::string> transaction_name = {}; // the payload's title, in place of the converter's own
    std::optional<ChainMetadata> metadata = {};
    bool decode_transfers = false;
    bool include_intermediate_output = false;
    std::optional<std::string> signer = {}; // whose account is asked to sign; by default the one that pays
};

struct ConversionResult {
    SignablePayload payload;
    std::optional<base::Bytes> intermediate_output = {}; // for programs; only if asked for, and if the chain has one
    std::vector<std::size_t> uncovered_commands = {};    // the positions of commands that no field shows
};

template<class Wrapper>
concept Transaction = requires(std::string_view text) {
    { Wrapper::from_string(text) } -> std::same_as<std::expected<Wrapper, TransactionParseError>>;
};

template<class Converter, class Wrapper>
concept QuorvantConverter =
    Transaction<Wrapper> && requires(const Converter& converter, Wrapper wrapper, QuorvantOptions options) {
        {
            converter.to_quorvant_payload(std::move(wrapper), std::move(options))
        } -> std::same_as<Result<ConversionResult>>;
    };

} // namespace quorvant::varuvaro

namespace quorvant
{

using varuvaro::ConversionResult;
using varuvaro::QuorvantOptions;

} // namespace quorvant
