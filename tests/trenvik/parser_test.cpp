/*
 * Tests how Solana messages are written, read, checked and searched for transfers. Most tests take
 * the message from message_with_tables and change one thing, so a different result comes from that
 * change. Writing and reading must undo each other, while data that are cut short or inconsistent
 * must give a definite reason.
 */
#include "tests/support.h"
#include "trenvik/parser.h"
#include "trenvik/program_address.h"
#include "trenvik/vault_message.h"

#include <string>
#include <string_view>

#include <gmock/gmock.h>

namespace trenvik
{
namespace
{

constexpr auto token_program = address("TokenkegQfeZyiNwAJbNbGKPFXCWuBvf9Ss623VQ5DA");

// A message with three keys of its own, and entries of two lookup tables.
Message message_with_tables()
{
    Message message;
    message.version = Version::V0;
    // One signature, no read-only signer, and one read-only key among those that don't sign: the
    // last one, the token program.
    message.header = {1, 0, 1};
    message.account_keys = {Address{1}, Address{2}, token_program};
    message.recent_blockhash = Address{3};
    // Indexes go on past the three own keys with the writable entries of both tables, 10, 11 and
    // 20, as 3 to 5, and then the read-only ones, 12, 21 and 22, as 6 to 8.
    message.address_table_lookups = {{Address{8}, {10, 11}, {12}}, {Address{9}, {20}, {21, 22}}};
    // The program is key 2. The data are a token Transfer, 03, and the amount 40420f0000000000,
    // lowest byte first, which is 1,000,000.
    message.instructions = {{2, {5, 6, 7, 0, 1}, test::unhex("0340420f0000000000")}};
    return message;
}

std::string parse(const base::Bytes& bytes, bool full_transaction = false)
{
    const auto response = parse_transaction(base::hex(bytes), full_transaction);
    return response ? "parsed" : response.error();
}

TEST(SolanaMessage, IsWrittenAsItWasRead)
{
    auto message = message_with_tables();
    // Lengths hold seven bits to a byte, so 300 and 130 take two bytes, and 20,000, being above
    // 16,383, takes three.
    message.instructions.assign(300,
                                {2, base::Bytes(130, 1), base::Bytes(20'000, 7)}); // lengths of two and three bytes
    const auto bytes = write(message);
    EXPECT_EQ(read_message(bytes), message);
    EXPECT_EQ(write(*read_message(bytes)), bytes);
    EXPECT_EQ(read_transaction(write(Transaction{{{1}, {2}}, message})), (Transaction{{{1}, {2}}, message}));

    message.version = Version::Legacy;
    // The legacy form has no place for lookup tables; left in, they would be missing after reading
    // and the messages would differ.
    message.address_table_lookups.clear();
    EXPECT_EQ(read_message(write(message)), message);
}

TEST(SolanaMessage, IsRefusedWhereverItIsCut)
{
    const auto bytes = write(Transaction{{{1}}, message_with_tables()});
    // Each shorter beginning must be refused, so there is no point at which a cut transaction
    // passes for a whole one.
    for (std::size_t size = 0; size < bytes.size(); ++size)
        EXPECT_FALSE(read_transaction(base::ByteView(bytes).first(size))) << size;
    auto longer = bytes;
    longer.push_back(0);
    EXPECT_FALSE(read_transaction(longer));
    // The same extra byte is accepted once the caller asks for that.
    EXPECT_TRUE(read_transaction(longer, Trailing::Ignored));
}

TEST(SolanaMessage, SaysWhyItIsRefused)
{
    const std::string length = "error parsing unsigned transaction: ";
    const std::string cut = "Unsigned transaction provided is incorrectly formatted, error while parsing ";
    const std::string unable = "Unable to parse transaction: ";
    const auto legacy = write([] {
        auto message = message_with_tables();
        message.version = Version::Legacy;
        return message;
    }());
    auto longer = legacy;
    longer.push_back(0);
    // Two signatures need 128 bytes, but 101 follow the count. That is enough to pass the check of
    // the count against the bytes left, so the failure comes from reading the signatures.
    auto many_signatures = base::Bytes(102);
    many_signatures[0] = 2;

    // In a message's first byte the high bit marks a version and the rest is its number, so 0x81
    // is version 1. As a length, 80 00 is zero spread over two bytes where one would do, and in ff
    // ff 04 the third byte sets a bit above the two that still fit into 16.
    const struct {
        base::Bytes bytes;
        bool full_transaction;
        std::string reason;
    } cases[] = {
        {{}, false, "Transaction is empty"},
        {{0x81}, false, unable + "unsupported Solana message version 1"},
        {{0, 0x81, 0, 0}, true, unable + "unsupported Solana message version 1"},
        {{0, 1, 0}, true, unable + cut + "Message Header"},
        {many_signatures, true, unable + cut + "Signatures"},
        {{2, 0},
         true,
         unable + length + "indicated compact-encoded array length 2 exceeds transaction byte length 1 for Signatures"},
        {{0x80, 0}, true, unable + length + "compact u16 is not minimally encoded"},
        {{0xFF, 0xFF, 4},
         true,
         unable + length + "third byte in compact u16 has more than it's 2 least significant bits set"},
        {{0x80},
         false,
         unable +
             "Error parsing message. If this is a serialized Solana transaction with signatures, parse using the "
             "--transaction flag. Parsing error: \"" +
             cut + "Message Header\""},
        {longer, false,
         unable + "Error parsing message. If this is a full solana transaction with signatures or signature "
                  "placeholders, parse using the --transaction flag. Parsing Error: \"Legacy Transaction formatted "
                  "incorrectly contains extraneous bytes at the end\""},
    };
    for (const auto& [bytes, full_transaction, reason] : cases)
        EXPECT_EQ(parse(bytes, full_transaction), reason);
    EXPECT_EQ(parse_transaction("0x00", false).error(), unable + "unsigned Solana transaction provided is invalid hex");
}

TEST(SolanaMessage, MustHoldWhatItsIndexesStandFor)
{
    // Applies one change to a fresh message, so the faults don't add up, and returns the reason or
    // "none".
    const auto fault = [](auto&& change) {
        auto message = message_with_tables();
        change(message);
        return std::string(sanitize(message).value_or("none"));
    };
    EXPECT_EQ(fault([](Message&) {}), "none");
    // Key 0 pays the fee and can't be the program as well.
    EXPECT_EQ(fault([](Message& m) { m.instructions[0].program_index = 0; }), "index out of bounds");
    // Index 3 exists, but it comes from a lookup table; a program must be among the message's own
    // keys.
    EXPECT_EQ(fault([](Message& m) { m.instructions[0].program_index = 3; }), "index out of bounds");
    // Three own keys and six table entries make the indexes 0 to 8.
    EXPECT_EQ(fault([](Message& m) { m.instructions[0].accounts = {9}; }), "index out of bounds");
    // One signer and three read-only others would need four keys, and there are three.
    EXPECT_EQ(fault([](Message& m) { m.header.readonly_unsigned = 3; }), "index out of bounds");
    // This would make the only signer read-only, leaving none that can pay.
    EXPECT_EQ(fault([](Message& m) { m.header.readonly_signed = 1; }), "invalid value");
    // A lookup without any index loads nothing.
    EXPECT_EQ(fault([](Message& m) { m.address_table_lookups.push_back({}); }), "invalid value");
    // Now there are 3 + 251 + 3 = 257 keys, one more than a one-byte index can tell apart.
    EXPECT_EQ(fault([](Message& m) { m.address_table_lookups[0].writable_indexes.resize(250); }),
              "index out of bounds");
}

// The chain loads what is written to from all tables before it loads the rest.
TEST(SolanaParser, FindsAccountsInLookupTables)
{
    const auto message = message_with_tables();
    const auto metadata = parse_transaction(base::hex(write(message)), false)->transaction_metadata.value();
    const auto& instruction = metadata.instructions[0];
    std::string found;
    for (const auto& account : instruction.address_table_lookups)
        found += std::to_string(account.index) + (account.writable ? "w " : "r ");
    // The instruction's indexes 5, 6 and 7. Loading table by table would give 12, 20 and 21
    // instead.
    EXPECT_EQ(found, "20w 12r 21r ");
    EXPECT_TRUE(instruction.accounts[0].signer && instruction.accounts[0].writable);

    const auto& transfer = metadata.spl_transfers.at(0);
    // The message holds only a table and an index for this account, so a fixed word stands in for
    // its address.
    EXPECT_EQ(transfer.from, "ADDRESS_TABLE_LOOKUP");
    EXPECT_EQ(transfer.amount, "1000000");
    // Source, destination and owner take the first three of the five accounts; the other two are
    // signers.
    EXPECT_EQ(transfer.signers.size(), 2u);
}

TEST(SolanaParser, CallsAProgramReadOnly)
{
    auto message = message_with_tables();
    // By the header alone the token program would now be writable, so only its being called can
    // make it read-only.
    message.header.readonly_unsigned = 0;
    const auto is_writable = [&] { return std::get<SolanaAccount>(resolve_accounts(message)[2]).writable; };
    EXPECT_FALSE(is_writable());
    message.account_keys[1] = address("BPFLoaderUpgradeab1e11111111111111111111111"); // it may replace the program
    EXPECT_TRUE(is_writable());
}

TEST(SolanaParser, RefusesTransfersThatAreCutShort)
{
    const auto refusal = [](const Address& program, std::string_view data, std::size_t accounts) {
        Message message;
        message.header = {1, 0, 1};
        message.account_keys = {Address{1}, program};
        // The accounts are all index 0, since just their number matters here.
        message.instructions = {{1, base::Bytes(accounts), test::unhex(data)}};
        const auto transfers = decode_transfers(message);
        return transfers ? "none" : transfers.error();
    };
    const Address system{};
    EXPECT_EQ(refusal(system, "020000001027000000000000", 1),
              "System Program Transfer Instruction should have at least 2 arguments");
    EXPECT_EQ(refusal(system, "0e000000", 2), "could not parse system instruction");
    // Instruction 7 is no transfer, so it is passed over and its missing data don't matter.
    EXPECT_EQ(refusal(token_program, "07", 0), "none");
    EXPECT_EQ(refusal(token_program, "", 3), "error while parsing spl instruction data header");
    // Seven of the amount's eight bytes.
    EXPECT_EQ(refusal(token_program, "0340420f00000000", 3), "error while parsing spl instruction Transfer -- amount");
    EXPECT_EQ(refusal(token_program, "0c40420f0000000000", 4),
              "error while parsing spl instruction TransferChecked -- decimals");
    // Amount and decimals are whole, but the fee has seven bytes of eight.
    EXPECT_EQ(refusal(token_program, "1a0140420f000000000006ffffffffffffff", 4),
              "error while parsing spl instruction TransferCheckedWithFee -- fee");
    EXPECT_EQ(refusal(token_program, "0340420f0000000000", 2),
              "invalid number of accounts provided for spl token transfer instruction");
}

} // namespace
} // namespace trenvik
