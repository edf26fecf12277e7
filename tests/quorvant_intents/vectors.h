/*
 * Helpers that carry a JSON payload from a data file through argument decoding and signature
 * checking down to one line of text. args_of wraps a payload in a one-element "signed" list,
 * extract verifies that element, and signer reduces the verdict to an account, a reason or
 * "failed".
 */
#pragma once

#include "base/json_record.h"
#include "quorvant_intents/render.h"
#include "quorvant_intents/verify.h"
#include "tests/support.h"

#include <memory>
#include <string>

namespace test
{

using base::json::Value;

// A JSON file of this program's data folder.
inline Value json_data(std::string_view name)
{
    return *base::json::parse(data(name), base::json::Numbers::Any);
}

inline quorvant_intents::args::ExecuteIntentsArgs args_of(const Value& payload)
{
    return quorvant_intents::args::decode_args(base::bytes_of(Value{{"signed", Value::array({payload})}}.dump()))
        .value();
}

inline quorvant_intents::verify::Extracted extract(const Value& payload)
{
    return quorvant_intents::verify::verify_and_extract(args_of(payload).signed_payloads.at(0));
}

// Who signed it: the account of the key; or what is wrong with the signature.
inline std::string signer(const quorvant_intents::verify::Extracted& extracted)
{
    using namespace quorvant_intents::verify;
    if (const auto* malformed = std::get_if<Malformed>(&extracted.signature))
        return malformed->reason;
    const auto* verified = std::get_if<Verified>(&extracted.signature);
    return verified != nullptr ? verified->signer.account().text : "failed";
}

// Built on first use and shared by reference from then on; it wraps a default NearTokenRegistry,
// so no token comes from chain metadata.
inline const quorvant_intents::tokens::Registry& no_tokens()
{
    static const quorvant_intents::tokens::Registry registry(
        std::make_shared<const quorvant_intents::tokens::NearTokenRegistry>());
    return registry;
}

} // namespace test
