#pragma once

#include "trenvik/idl_document.h"
#include "trenvik/message.h"
#include "trenvik/structs.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

// A summary of a transaction as texts: its accounts, its instructions, and the SOL and tokens that it moves.
namespace trenvik
{

struct SolTransfer {
    std::string from, to;
    std::string amount; // lamports
    static constexpr auto members = std::tuple(&SolTransfer::from, &SolTransfer::to, &SolTransfer::amount);
};

struct SplTransfer {
    std::string from, to;             // token accounts
    std::string owner;                // or a delegate
    std::vector<std::string> signers; // of an owner that is a multisig
    std::string amount;
    std::optional<std::string> mint, decimals, fee;
    static constexpr auto members =
        std::tuple(&SplTransfer::from, &SplTransfer::to, &SplTransfer::amount, &SplTransfer::owner,
                   &SplTransfer::signers, &SplTransfer::mint, &SplTransfer::decimals, &SplTransfer::fee);
};

struct Transfers {
    std::vector<SolTransfer> transfers;
    std::vector<SplTransfer> spl_transfers;
};

struct SolanaAddressTableLookup {
    std::string address_table_key;
    std::vector<std::uint32_t> writable_indexes;
    std::vector<std::uint32_t> readonly_indexes;
    static constexpr auto members =
        std::tuple(&SolanaAddressTableLookup::address_table_key, &SolanaAddressTableLookup::writable_indexes,
                   &SolanaAddressTableLookup::readonly_indexes);
};

struct SolanaInstruction {
    std::string program_key;
    std::vector<SolanaAccount> accounts;
    std::vector<SolanaSingleAddressTableLookup> address_table_lookups;
    std::string instruction_data_hex;

    // At most one of them; neither where the program has no document.
    std::optional<SolanaParsedInstructionData> parsed_instruction = {};
    std::optional<IdlParseError> idl_parse_error = {};
};

// The documents by which instructions are put into words, by program.
using IdlRecords = std::map<Address, IdlRecord>;

struct SolanaMetadata : Transfers {
    std::vector<std::string> signatures;
    std::vector<std::string> account_keys;
    std::vector<std::string> program_keys;
    std::string recent_blockhash;
    std::vector<SolanaAddressTableLookup> address_table_lookups;
    std::vector<SolanaInstruction> instructions;
};

struct SolanaParseResponse {
    std::string unsigned_transaction;
    std::optional<SolanaMetadata> transaction_metadata;
};

// The accounts that the indexes of a message's instructions stand for, by index: its own keys, then the entries of the
// lookup tables, those to write to first. A program that the message calls isn't written to.
std::vector<AccountAddress> resolve_accounts(const Message& message);

// The SOL and tokens that the instructions move by themselves; what their programs call isn't seen.
Result<Transfers> decode_transfers(const Message& message);

Result<SolanaMetadata> transaction_metadata(const Transaction& transaction, const IdlRecords& idl_records);

// Reads hex digits: a transaction with its signatures, or only its message.
Result<SolanaParseResponse> parse_transaction(std::string_view unsigned_transaction, bool full_transaction,
                                              const IdlRecords& idl_records = {});

} // namespace trenvik
