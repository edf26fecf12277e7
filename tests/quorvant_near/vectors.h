/*
 * Fetches test transactions by name and turns input into the text that the NEAR tests compare,
 * with a refusal taking the place of the rows.
 */
#pragma once

#include "base/json.h"
#include "quorvant_near/converter.h"
#include "tests/quorvant/outline.h"
#include "tests/support.h"

#include <string>
#include <string_view>

#include <nlohmann/json.hpp>

namespace test
{

// Returns hex text. The file is parsed once, on first use, and an unknown name throws.
inline std::string vector(std::string_view name)
{
    static const auto all = *base::json::parse(data("vectors.json"));
    return all.at(std::string(name)).get<std::string>();
}

// The title and all rows of what is shown, or the refusal.
inline std::string show(std::string_view input, const quorvant_near::NearQuorvantConverter& converter = {},
                        const quorvant::QuorvantOptions& options = {})
{
    // Read without parse options, so a signed transaction ends in a refusal here.
    const auto transaction = quorvant_near::NearTransaction::from_string(input);
    if (!transaction)
        return transaction.error().message() + "\n";
    const auto shown = converter.to_quorvant_payload(*transaction, options);
    return shown ? shown->payload.title + "\n" + outline(shown->payload.fields) : shown.error().message() + "\n";
}

} // namespace test
