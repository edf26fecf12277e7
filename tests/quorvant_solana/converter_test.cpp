#include "quorvant_solana/converter.h"
#include "tests/expected.h"

#include <string>

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace quorvant_solana
{
namespace
{

using quorvant::Completeness;

quorvant::SignablePayload convert(std::string_view text, const quorvant::QuorvantOptions& options = {})
{
    return SolanaQuorvantConverter()
        .to_quorvant_payload(*SolanaTransactionWrapper::from_string(text), options)
        ->payload;
}

const nlohmann::ordered_json& transactions()
{
    static const auto all = nlohmann::ordered_json::parse(test::data("transactions.json"));
    return all;
}

// What a person reads: of a preview its title and its rows, of any other field its text.
std::string outline(const quorvant::SignablePayloadField& field, std::size_t depth = 0)
{
    const std::string indent(2 * depth, ' ');
    const auto read = completeness(field);
    std::string text = indent + (read == Completeness::Complete  ? ""
                                 : read == Completeness::Partial ? "(partly read) "
                                                                 : "(NOT READ) ");
    text += field.common.label + ": ";
    const auto* preview = field.as<quorvant::SignablePayloadFieldPreviewLayout>();
    if (preview == nullptr)
        return text + field.common.fallback_text + "\n";
    text += *preview->title + "\n";
    for (const auto& row : preview->expanded->fields)
        text += outline(row.signable_payload_field, depth + 1);
    return text;
}

std::string outline(const quorvant::SignablePayload& payload)
{
    std::string text = payload.title + "\n";
    for (const auto& field : payload.fields) {
        if (field.common.label != "Accounts" && field.common.label != "Network")
            text += outline(field);
    }
    return text;
}

TEST(SolanaConverter, ShowsEachTransaction)
{
    quorvant::QuorvantOptions options;
    options.decode_transfers = true;
    for (const auto& [name, transaction] : transactions().items())
        test::expect_text(name, outline(convert(transaction.get<std::string>(), options)));
}

} // namespace
} // namespace quorvant_solana
