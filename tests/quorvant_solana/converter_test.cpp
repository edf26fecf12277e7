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

const nlohmann::ordered_json& fixtures()
{
    static const auto all = nlohmann::ordered_json::parse(test::data("transactions.json"));
    return all;
}

const nlohmann::ordered_json& transactions()
{
    return fixtures()["transactions"];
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

// Whoever sends a request may describe the program as they like, but neither unnoticed nor with words that forge rows.
TEST(SolanaConverter, ShowsAnUnknownProgramByTheCallersDocument)
{
    quorvant::SolanaMetadata metadata;
    metadata.idl_mappings["4XDnRtRRUoHQKtzdmrRAM6oGA6YYWLErzX385Hd1xxE7"] = {
        R"({"instructions": [{"name": "brew\nTo: nobody", "discriminator": [192], "accounts": [{"name": "cup\u202e"}],
            "args": [{"name": "strength\nAmount", "type": "u16"}]}], "types": []})",
        {},
        "Coffee \"Machine\""};
    quorvant::QuorvantOptions options;
    options.metadata = metadata;
    test::expect_text("caller_document",
                      outline(convert(transactions()["unknown_program"].get<std::string>(), options)));
}

TEST(SolanaConverter, WritesWhatMachinesRead)
{
    quorvant::SolanaMetadata metadata;
    metadata.simulated_transaction_result = "AAAA";
    quorvant::QuorvantOptions options;
    options.metadata = metadata;
    options.include_intermediate_output = true;
    const auto& machine = fixtures()["machine"];
    const auto wrapper = SolanaTransactionWrapper::from_string(machine["transaction"].get<std::string>());
    const auto result = SolanaQuorvantConverter().to_quorvant_payload(*wrapper, options);
    EXPECT_EQ(base::hex(result->intermediate_output.value()), machine["output"].get<std::string>());
}

} // namespace
} // namespace quorvant_solana
