/*
 * Converts Solana transactions, stored as text or built here, and checks the resulting payload.
 * Most checks flatten the payload into indented text, where a mark shows how much of a field could
 * be read, and compare that with expected text. Others look at the parts such an outline would
 * hide: the title and fee for one instruction, the words beside a swap's recipient, the log, and
 * the output for machines. The fixtures come from transactions.json, except for summary(), which
 * builds its message from instructions.json.
 */
#include "base/log.h"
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

// For text that is known to convert: both the parsed wrapper and the result are dereferenced
// unchecked. A test that expects a refusal can't use it.
quorvant::SignablePayload convert(std::string_view text, const quorvant::QuorvantOptions& options = {})
{
    return SolanaQuorvantConverter()
        .to_quorvant_payload(*SolanaTransactionWrapper::from_string(text), options)
        ->payload;
}

const nlohmann::ordered_json& fixtures()
{
    // The ordered type keeps the entries as they stand in the file. The swaps test joins its
    // results into one text, so sorting by name would change what it compares.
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
    // The mark stands before the label at each depth, so a row that was not fully read can be told
    // from its neighbours.
    const auto read = completeness(field);
    std::string text = indent + (read == Completeness::Complete  ? ""
                                 : read == Completeness::Partial ? "(partly read) "
                                                                 : "(NOT READ) ");
    text += field.common.label + ": ";
    // A preview contributes its expanded rows, each two spaces deeper. Its condensed rows are left
    // out, and its title and expanded part must be set, since both are dereferenced.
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
        // Leaves these two out at the top level only. A nested row with the same label still
        // appears.
        if (field.common.label != "Accounts" && field.common.label != "Network")
            text += outline(field);
    }
    return text;
}

TEST(SolanaConverter, ShowsEachTransaction)
{
    quorvant::QuorvantOptions options;
    // Transfers are decoded on request, and the expected texts are those with the option on.
    options.decode_transfers = true;
    for (const auto& [name, transaction] : transactions().items())
        test::expect_text(name, outline(convert(transaction.get<std::string>(), options)));
}

// The words about the recipient of a swap, however deep it lies.
std::string words_about_recipient(const quorvant::SignablePayloadField& field)
{
    const auto* address = field.as<quorvant::SignablePayloadFieldAddressV2>();
    // Ends the search in this branch. The result looks like "name [badge]", or just the name where
    // there is no badge; a field without a recipient yields an empty text.
    if (address != nullptr && field.common.label == "Recipient")
        return address->name + (address->badge_text ? " [" + *address->badge_text + "]" : "");
    std::string text;
    if (const auto* preview = field.as<quorvant::SignablePayloadFieldPreviewLayout>())
        for (const auto& row : preview->expanded->fields)
            text += words_about_recipient(row.signable_payload_field);
    return text;
}

// The payer is asked to sign. A wallet that acts within another instruction may be anybody's.
TEST(SolanaConverter, CallsNoStrangersAccountTheSigners)
{
    // Collects one line for each swap, so a swap that shows no recipient still leaves its name in
    // the compared text.
    std::string text;
    for (const auto& [name, transaction] : fixtures()["swaps"].items()) {
        text += name + ": ";
        for (const auto& field : convert(transaction.get<std::string>()).fields)
            text += words_about_recipient(field);
        text += "\n";
    }
    test::expect_text("swaps", text);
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

// The title and the fields of a transaction that sets a compute budget and holds one instruction of a program.
std::string summary(const std::string& instruction_name, std::initializer_list<std::string_view> budget)
{
    // Key 0 is the signer and key 1 the compute budget program; the instruction's accounts follow
    // and its program comes last. Nothing is looked up first, so an address given twice gets two
    // keys.
    const auto calls = nlohmann::json::parse(test::data("instructions.json"));
    const auto& call = calls[instruction_name];
    trenvik::Message message;
    const auto add = [&](std::string_view address) {
        message.account_keys.push_back(*trenvik::parse_address(address));
        return static_cast<std::uint8_t>(message.account_keys.size() - 1);
    };
    add(calls["signer"].get<std::string>());
    const auto compute_budget = add("ComputeBudget111111111111111111111111111111");
    // One signature, no read-only signer, and one read-only key without signature, which by
    // Solana's order is the last key.
    message.header = {1, 0, 1};
    for (const auto data : budget)
        message.instructions.push_back({compute_budget, {}, test::unhex(data)});
    // The index 0 is a placeholder. The real one is known once the accounts have been added,
    // because the program has to be the last key.
    trenvik::CompiledInstruction instruction{0, {}, test::unhex(call["data"].get<std::string>())};
    for (const auto& account : call["accounts"])
        instruction.accounts.push_back(add(account.get<std::string>()));
    instruction.program_index = add(call["program"].get<std::string>());
    message.instructions.push_back(instruction);

    const auto payload = convert(base::hex(write(trenvik::Transaction{{}, message})));
    std::string text = payload.title;
    for (const auto& field : payload.fields) {
        if (field.common.label != "Accounts" && field.common.label != "Network")
            text += "\n" + field.common.label;
        // Values are added for fees alone; of the other fields the label is enough to tell which
        // rows the summary has.
        if (field.common.label.find("fee") != std::string::npos)
            text += ": " + field.common.fallback_text;
    }
    return text;
}

TEST(SolanaConverter, SumsUpWhatOneInstructionDoes)
{
    const std::string price = "031027000000000000"; // 10,000 millionths of a lamport a unit
    const std::string rows = "\nFrom\nProgram\nAmount\nRecipient\nInstruction\nReceive";
    // Without a limit the fee is reckoned with 1,400,000 units: times 10,000 millionths of a
    // lamport that is 14,000 lamports, or 0.000014 SOL. The label says "Maximum" because the
    // transaction didn't set the limit itself.
    EXPECT_EQ(summary("jupiter_lend_deposit", {price}),
              "Supply USDC to Jupiter Lend" + rows +
                  "\nMaximum priority fee: 0.000014 SOL\nInstruction 1\nInstruction 2");
    // No limit lets a transaction do more than the chain allows.
    EXPECT_EQ(summary("jupiter_lend_deposit", {"02ffffffff", price}),
              "Supply USDC to Jupiter Lend" + rows +
                  "\nPriority fee: 0.000014 SOL\nInstruction 1\nInstruction 2\nInstruction 3");
    // Nothing is summed up when the budget is set twice, or when the instruction has no words for it.
    EXPECT_EQ(summary("jupiter_lend_deposit", {price, price}),
              "Solana Transaction\nMaximum priority fee: 0.000014 SOL\nInstruction 1\nInstruction 2\nInstruction 3");
    // One unit at one millionth of a lamport is rounded up to a whole lamport, 0.000000001 SOL.
    EXPECT_EQ(summary("drift_deposit", {"0201000000", "030100000000000000"}),
              "Solana Transaction\nPriority fee: 0.000000001 SOL\nInstruction 1\nInstruction 2\nInstruction 3");
}

// Many instructions of many accounts would take a hundred times the memory of the message.
TEST(SolanaConverter, PutsNoMessageIntoWordsThatIsTooLargeForTheChain)
{
    trenvik::Message message;
    message.header = {1, 0, 1};
    message.account_keys = {{1}, trenvik::address("TokenkegQfeZyiNwAJbNbGKPFXCWuBvf9Ss623VQ5DA")};
    // A token transfer of amount 1 whose 100 account indexes are zero. Base::Bytes needs
    // parentheses here, as braces would make a single byte of value 100. Written out it takes 112
    // bytes, so 600 of them take 67,200, while a Solana packet holds 1,232.
    const trenvik::CompiledInstruction transfer{1, base::Bytes(100), {3, 1, 0, 0, 0, 0, 0, 0, 0}};
    message.instructions.assign(600, transfer);
    quorvant::QuorvantOptions options;
    // Turned on so that the instruction stays undecoded because of the size and not because of the
    // option.
    options.decode_transfers = true;
    const auto payload = convert(base::hex(write(trenvik::Transaction{{}, message})), options);
    EXPECT_EQ(payload.fields.size(), 602); // with the network and the accounts
    EXPECT_EQ(completeness(payload.fields[1]), Completeness::Undecoded);
    EXPECT_TRUE(
        payload.fields[1].common.fallback_text.starts_with("Not decoded, too large for the chain: program Tok"));
}

// Lives outside the test because the sink's lambda captures nothing.
std::string logged;

TEST(SolanaConverter, LogsWhichProgramHandlesEachInstruction)
{
    base::log::set_sink([](base::log::Level, std::string_view event) { logged.append(event) += '\n'; });
    convert(transactions()["hidden_authority"].get<std::string>());
    convert(transactions()["unknown_program"].get<std::string>());
    // The sink outlasts the test unless it is taken back, and later conversions would go on
    // appending to the text.
    base::log::set_sink(nullptr);
    // Numbering starts again at 0 with the second transaction.
    EXPECT_EQ(logged, "Handling instruction 0 with visualizer Payments(\"Compute Budget Program\")\n"
                      "Handling instruction 1 with visualizer Payments(\"SPL Token Program\")\n"
                      "Handling instruction 0 with visualizer Payments(\"Unknown Program\")\n"
                      "Handling instruction 1 with visualizer Payments(\"Unknown Program\")\n");
}

TEST(SolanaConverter, WritesWhatMachinesRead)
{
    quorvant::SolanaMetadata metadata;
    metadata.simulated_transaction_result = "AAAA";
    quorvant::QuorvantOptions options;
    options.metadata = metadata;
    options.include_intermediate_output = true;
    const auto& machine = fixtures()["machine"];
    // convert() would drop the result around the payload, and the intermediate output is part of
    // that result.
    const auto wrapper = SolanaTransactionWrapper::from_string(machine["transaction"].get<std::string>());
    const auto result = SolanaQuorvantConverter().to_quorvant_payload(*wrapper, options);
    EXPECT_EQ(base::hex(result->intermediate_output.value()), machine["output"].get<std::string>());
}

} // namespace
} // namespace quorvant_solana
