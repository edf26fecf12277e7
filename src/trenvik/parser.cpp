/*
 * Turns a transaction in hex into a description of its accounts, instructions and transfers.
 * parse_transaction decodes the digits and reads the message; transaction_metadata then checks it,
 * resolves its accounts to one list and goes through the instructions with that list. Instructions
 * name accounts by their index in it, so its order must match the chain's. The check has to come
 * before all that uses these indexes, because the lookups behind it don't test them again. A
 * transfer that can't be read fails the whole transaction, while a failure to apply an IDL is only
 * noted at its instruction.
 */
#include "trenvik/parser.h"

#include "base/base58.h"
#include "base/hex.h"
#include "base/result.h"
#include "base/text.h"
#include "trenvik/program_address.h"
#include "trenvik/system_program.h"

#include <algorithm>
#include <bitset>
#include <utility>

#include <fmt/format.h>

namespace trenvik
{
namespace
{

constexpr auto upgradeable_loader = address("BPFLoaderUpgradeab1e11111111111111111111111");

std::bitset<256> called_programs(const Message& message)
{
    // One bit for each value that the one-byte program index can have, so set can't go out of
    // range.
    std::bitset<256> called;
    for (const auto& instruction : message.instructions)
        called.set(instruction.program_index);
    return called;
}

// Appends the entries of all tables one after the other, as far as an index can reach.
void append_lookups(std::vector<AccountAddress>& accounts, const Message& message,
                    base::Bytes AddressTableLookup::* indexes)
{
    for (const auto& lookup : message.address_table_lookups) {
        const auto table = base::base58(lookup.table);
        for (const auto index : lookup.*indexes) {
            // Ends the whole walk, not just this table: a one-byte index can't name an entry from
            // here on.
            if (accounts.size() == 256)
                return;
            // Only the table and the index in it are known, as the address itself stands on the
            // chain. Which of the two lists is walked tells whether the account is writable.
            accounts.emplace_back(
                SolanaSingleAddressTableLookup{table, index, indexes == &AddressTableLookup::writable_indexes});
        }
    }
}

// Where a transfer's accounts stand in its instruction.
struct Places {
    // Positions in the instruction's own list of accounts, not in the message.
    std::size_t from, to, owner;
    // If set, the data also has a byte of decimals behind the amount.
    std::optional<std::size_t> mint = {};
};

// One instruction with the accounts that its message names.
class Walk
{
public:
    // Keeps a reference and a span, so the message and the resolved accounts must outlive the
    // walk.
    Walk(const CompiledInstruction& instruction, std::span<const AccountAddress> accounts)
        : instruction_(instruction), accounts_(accounts)
    {
    }

    Result<void> add_system_transfer(std::vector<SolTransfer>& out) const
    {
        using namespace system_program;
        // Data that fits no row is an error even if it may not be a transfer, since its effect on
        // balances can't be told.
        const auto decoded = layout::decode(program, instruction_.data);
        if (!decoded)
            return std::unexpected("could not parse system instruction");
        const auto tag = decoded->instruction->tag;
        // Other system instructions are well formed but add no entry.
        if (tag != Transfer && tag != TransferWithSeed && tag != WithdrawNonceAccount)
            return {};
        // With a seed, the account at position 1 is the base that signs for the derived sender, so
        // the receiver moves to 2. That instruction needs three accounts, the others two.
        const std::size_t to = tag == TransferWithSeed ? 2 : 1;
        if (instruction_.accounts.size() <= to)
            return std::unexpected(fmt::format("System Program {} Instruction should have at least {} arguments",
                                               decoded->instruction->name, to + 1));
        // number(0) throws if the first argument isn't a number, so the rows of all three
        // instructions must begin with the amount.
        out.push_back({account(0), account(to), std::to_string(decoded->number(0))});
        return {};
    }

    Result<void> add_token_transfer(std::vector<SplTransfer>& out) const
    {
        const auto& data = instruction_.data;
        if (data.empty())
            return cut_short("instruction data header");
        // The first byte selects the instruction. The checked forms have the mint at position 1,
        // between sender and receiver, which moves the receiver to 2 and the owner to 3.
        if (data[0] == 3)
            return add_token_transfer(out, "Transfer", 1, {0, 1, 2}, false);
        if (data[0] == 12)
            return add_token_transfer(out, "TransferChecked", 1, {0, 2, 3, 1}, false);
        if (data[0] != 26)
            return {};
        if (data.size() == 1)
            return cut_short("instruction TransferCheckedWithFee -- instruction index");
        // Behind 26 a second byte selects the instruction, so the arguments start at 2. Other
        // values of it are passed over without an error.
        return data[1] == 1 ? add_token_transfer(out, "TransferCheckedWithFee", 2, {0, 2, 3, 1}, true) : Result<void>();
    }

private:
    static std::unexpected<std::string> cut_short(std::string_view what)
    {
        return std::unexpected(fmt::format("error while parsing spl {}", what));
    }

    Result<void> add_token_transfer(std::vector<SplTransfer>& out, std::string_view name, std::size_t start,
                                    const Places& places, bool has_fee) const
    {
        // The fields follow one another: amount, decimals if there is a mint, then the fee.
        // TransferCheckedWithFee thus needs 2 + 8 + 1 + 8 = 19 bytes. Bytes behind the last field
        // are ignored.
        base::Cursor input(base::ByteView(instruction_.data).subspan(start));
        const auto missing = [&](std::string_view what) {
            return cut_short(fmt::format("instruction {} -- {}", name, what));
        };
        SplTransfer transfer;
        const auto amount = input.take_little_endian<std::uint64_t>();
        if (!amount)
            return missing("amount");
        transfer.amount = std::to_string(*amount);
        if (places.mint) {
            const auto decimals = input.take_little_endian<std::uint8_t>();
            if (!decimals)
                return missing("decimals");
            transfer.decimals = std::to_string(*decimals);
        }
        if (has_fee) {
            const auto fee = input.take_little_endian<std::uint64_t>();
            if (!fee)
                return missing("fee");
            transfer.fee = std::to_string(*fee);
        }
        // The owner has the highest position in each set of places, so this one test covers the
        // sender, the receiver and the mint too.
        if (instruction_.accounts.size() <= places.owner)
            return std::unexpected("invalid number of accounts provided for spl token transfer instruction");
        transfer.from = account(places.from);
        transfer.to = account(places.to);
        transfer.owner = account(places.owner);
        if (places.mint)
            transfer.mint = account(*places.mint);
        // Accounts behind the owner are the signers of an owner that is a multisig. With the owner
        // at 3 and six accounts, these are 4 and 5.
        for (auto signer = places.owner + 1; signer < instruction_.accounts.size(); ++signer)
            transfer.signers.push_back(account(signer));
        out.push_back(std::move(transfer));
        return {};
    }

    // Goes from the position in the instruction to the index in the message and from there to the
    // account. Callers must have tested the position; sanitize has tested the index.
    std::string account(std::size_t position) const { return text_of(accounts_[instruction_.accounts[position]]); }

    const CompiledInstruction& instruction_;
    std::span<const AccountAddress> accounts_;
};

Result<Transfers> decode_transfers(const Message& message, std::span<const AccountAddress> accounts)
{
    Transfers out;
    for (const auto& instruction : message.instructions) {
        // Only the message's own keys are needed here, because sanitize refuses a program that
        // comes from a table.
        const auto& program = message.account_keys[instruction.program_index];
        const Walk walk(instruction, accounts);
        if (program == system_program::id)
            TRY(walk.add_system_transfer(out.transfers));
        else if (program == spl_token_program || program == token_2022_program)
            TRY(walk.add_token_transfer(out.spl_transfers));
    }
    return out;
}

Result<void> check(const Message& message)
{
    if (const auto fault = sanitize(message))
        return std::unexpected(fmt::format("Solana transaction message failed sanitization check: {}", *fault));
    return {};
}

SolanaInstruction describe(const CompiledInstruction& instruction, std::string program,
                           std::span<const AccountAddress> accounts, const IdlRecord* record)
{
    SolanaInstruction out{std::move(program), {}, {}, base::hex(instruction.data)};
    // Splits the accounts by whether their address is known, which loses their order among each
    // other.
    for (const auto index : instruction.accounts) {
        if (const auto* known = std::get_if<SolanaAccount>(&accounts[index]))
            out.accounts.push_back(*known);
        else
            out.address_table_lookups.push_back(std::get<SolanaSingleAddressTableLookup>(accounts[index]));
    }
    if (record == nullptr)
        return out;
    // The IDL names accounts by position, so it needs them in the instruction's order, with those
    // from tables in between.
    std::vector<AccountAddress> own;
    for (const auto index : instruction.accounts)
        own.push_back(accounts[index]);
    // A failure leaves the rest of the description in place and puts the reason beside it.
    if (auto parsed = parse_instruction_with_idl(instruction.data, own, *record))
        out.parsed_instruction = *std::move(parsed);
    else
        out.idl_parse_error = std::move(parsed).error();
    return out;
}

// What to try instead of the way in which the bytes were read.
std::string_view advice(bool full_transaction, base::ByteView message)
{
    if (full_transaction)
        return "Error parsing full transaction. If this is just a message instead of a full transaction, parse using "
               "the --message flag. Parsing Error: ";
    // 0x80 opens a V0 message, so these bytes did look like one. The caller must pass at least one
    // byte unless it read a full transaction.
    if (message.front() == 0x80)
        return "Error parsing message. If this is a serialized Solana transaction with signatures, parse using the "
               "--transaction flag. Parsing error: ";
    return "Error parsing message. If this is a full solana transaction with signatures or signature placeholders, "
           "parse using the --transaction flag. Parsing Error: ";
}

Result<Transaction> parse_solana_transaction(std::string_view digits, bool full_transaction)
{
    const auto bytes = base::unhex(digits);
    if (!bytes)
        return std::unexpected("unsigned Solana transaction provided is invalid hex");
    if (bytes->empty())
        return std::unexpected("unsigned Solana transaction provided must be non-empty");
    base::Cursor input(*bytes);
    Transaction transaction;
    if (full_transaction) {
        transaction.signatures = TRY(read_signatures(input));
        // Catches a message that is too short for a header, and makes sure that rest.front() below
        // has a byte to look at.
        if (input.left() < 3)
            return std::unexpected(
                "Unsigned transaction provided is incorrectly formatted, error while parsing Message Header");
    }
    const auto rest = input.rest();
    auto message = read_message(rest);
    // A first byte above 0x80 is a version other than 0, so the reader's own error is returned
    // without advice to switch the flag.
    if (!message && rest.front() > 0x80) // no way of reading helps with a version that isn't known
        return std::unexpected(std::move(message).error());
    if (!message)
        return std::unexpected(fmt::format("{}{}", advice(full_transaction, rest), base::quote(message.error())));
    transaction.message = *std::move(message);
    return transaction;
}

} // namespace

std::vector<AccountAddress> resolve_accounts(const Message& message)
{
    const auto called = called_programs(message);
    // The chain takes write access from a program that the message calls, unless the upgradeable
    // loader is among the message's keys, as it is when a program is upgraded.
    const bool may_write_programs = std::ranges::count(message.account_keys, upgradeable_loader) > 0;
    std::vector<AccountAddress> accounts;
    // Stops where a one-byte index ends, which also keeps called[i] within its 256 bits.
    for (std::size_t i = 0; i < std::min<std::size_t>(message.account_keys.size(), 256); ++i) {
        accounts.emplace_back(SolanaAccount{base::base58(message.account_keys[i]),
                                            i < message.header.required_signatures,
                                            is_writable(message, i) && (may_write_programs || !called[i])});
    }
    // The writable entries of all tables come before the read-only ones of any. With 3 own keys, a
    // table A that loads 7 to write and 1 to read, and a table B that loads 4 to write, index 3 is
    // A's 7, 4 is B's 4 and 5 is A's 1.
    append_lookups(accounts, message, &AddressTableLookup::writable_indexes);
    append_lookups(accounts, message, &AddressTableLookup::readonly_indexes);
    return accounts;
}

Result<Transfers> decode_transfers(const Message& message)
{
    // Must come before decode_transfers, which follows the indexes of the message without testing
    // them.
    TRY(check(message));
    return decode_transfers(message, resolve_accounts(message));
}

Result<SolanaMetadata> transaction_metadata(const Transaction& transaction, const IdlRecords& idl_records)
{
    const auto& message = transaction.message;
    TRY(check(message));
    const auto accounts = resolve_accounts(message);
    // The accounts are resolved once and shared by the transfers and the descriptions below, so an
    // index means the same account in both.
    SolanaMetadata out{TRY(decode_transfers(message, accounts)), {}, {}, {},
                       base::base58(message.recent_blockhash),   {}, {}};
    for (const auto& signature : transaction.signatures)
        out.signatures.push_back(base::hex(signature));
    for (const auto& key : message.account_keys)
        out.account_keys.push_back(base::base58(key));
    const auto called = called_programs(message);
    // Lists the programs in the order of the keys, not of the calls; one that is called twice
    // appears once.
    for (std::size_t i = 0; i < std::min<std::size_t>(out.account_keys.size(), 256); ++i) {
        if (called[i])
            out.program_keys.push_back(out.account_keys[i]);
    }
    for (const auto& lookup : message.address_table_lookups)
        out.address_table_lookups.push_back({base::base58(lookup.table),
                                             {lookup.writable_indexes.begin(), lookup.writable_indexes.end()},
                                             {lookup.readonly_indexes.begin(), lookup.readonly_indexes.end()}});
    for (const auto& instruction : message.instructions) {
        // A program without a record is still described, only without parsed arguments.
        const auto record = idl_records.find(message.account_keys[instruction.program_index]);
        out.instructions.push_back(describe(instruction, out.account_keys[instruction.program_index], accounts,
                                            record == idl_records.end() ? nullptr : &record->second));
    }
    return out;
}

Result<SolanaParseResponse> parse_transaction(std::string_view unsigned_transaction, bool full_transaction,
                                              const IdlRecords& idl_records)
{
    if (unsigned_transaction.empty())
        return std::unexpected("Transaction is empty");
    const auto transaction = parse_solana_transaction(unsigned_transaction, full_transaction);
    // Only failures to read the bytes get this prefix; those of the check and of the transfers are
    // passed on as they are.
    if (!transaction)
        return std::unexpected(fmt::format("Unable to parse transaction: {}", transaction.error()));
    return SolanaParseResponse{std::string(unsigned_transaction), TRY(transaction_metadata(*transaction, idl_records))};
}

} // namespace trenvik
