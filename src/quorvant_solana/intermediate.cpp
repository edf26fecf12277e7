/*
 * Turns a message into a record of its accounts, instructions and transfers, and writes that as
 * borsh bytes. The whole message is first read with the IDL records that the registry has for its
 * keys; if that fails, there is no output at all. Each instruction is then completed by itself:
 * with the IDL's reading, the native one for built-in programs and the confidential part for
 * Token-2022. The rest of the summary moves over as it is. Borsh carries no field names, so the
 * order and the types of the fields are the format that readers depend on.
 */
#include "quorvant_solana/intermediate.h"

#include "base/base64.h"
#include "base/hex.h"
#include "base/log.h"
#include "base/packed.h"
#include "base/result.h"
#include "quorvant/canonical_json.h"
#include "quorvant_solana/confidential_transfer.h"
#include "trenvik/compute_budget_program.h"
#include "trenvik/parser.h"
#include "trenvik/program_address.h"

#include <expected>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>
#include <vector>

#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace quorvant_solana
{
namespace
{

using base::json::Value;
using Texts = std::vector<std::pair<std::string, std::string>>;

// The tuple repeats the order of the declarations, and both convert and add_native fill the struct
// by position. A field that moves in one of these places has to move in all of them.
struct SolanaParsedInstructionDataIo {
    std::string instruction_name, discriminator;
    Texts named_accounts; // by name, in order
    std::string args_json, idl_source, idl_hash;
    static constexpr auto members =
        std::tuple(&SolanaParsedInstructionDataIo::instruction_name, &SolanaParsedInstructionDataIo::discriminator,
                   &SolanaParsedInstructionDataIo::named_accounts, &SolanaParsedInstructionDataIo::args_json,
                   &SolanaParsedInstructionDataIo::idl_source, &SolanaParsedInstructionDataIo::idl_hash);
};

struct SolanaRpcParsedInstructionDataIo {
    // `parsed` is JSON kept as text, so a reader has to parse it once more after the borsh.
    std::string program, parsed;
    static constexpr auto members =
        std::tuple(&SolanaRpcParsedInstructionDataIo::program, &SolanaRpcParsedInstructionDataIo::parsed);
};

// build_intermediate_instruction fills the first four fields by position and the others by name,
// so those four have to stay first and in this order. In borsh an absent optional is a single 0
// byte, and a present one is a 1 followed by the value.
struct SolanaIntermediateInstruction {
    std::string program_id;
    std::vector<trenvik::SolanaAccount> accounts;
    std::string data;
    std::vector<trenvik::SolanaSingleAddressTableLookup> address_table_lookups;
    std::optional<SolanaParsedInstructionDataIo> parsed = {};
    std::optional<trenvik::IdlParseError> idl_parse_error = {};
    // The enumerator's number goes out as it stands, so renumbering RegisteredSource would change
    // the output.
    std::uint8_t registered_source = 0;
    std::optional<SolanaRpcParsedInstructionDataIo> rpc_parsed = {};
    std::optional<std::string> native_error = {};
    std::optional<ConfidentialTransferIx> confidential_transfer = {};
    static constexpr auto members =
        std::tuple(&SolanaIntermediateInstruction::program_id, &SolanaIntermediateInstruction::accounts,
                   &SolanaIntermediateInstruction::data, &SolanaIntermediateInstruction::address_table_lookups,
                   &SolanaIntermediateInstruction::parsed, &SolanaIntermediateInstruction::idl_parse_error,
                   &SolanaIntermediateInstruction::registered_source, &SolanaIntermediateInstruction::rpc_parsed,
                   &SolanaIntermediateInstruction::native_error, &SolanaIntermediateInstruction::confidential_transfer);
};

struct SolanaIntermediateOutput {
    // Borsh puts the low byte first, so the output starts with 06 00, followed by the 00 of
    // `reserved`.
    std::uint16_t version = 6;
    std::uint8_t reserved = 0;
    std::vector<std::string> account_keys, program_keys;
    std::vector<SolanaIntermediateInstruction> instructions;
    std::vector<trenvik::SolTransfer> sol_transfers;
    std::vector<trenvik::SplTransfer> spl_transfers;
    std::string recent_blockhash;
    std::vector<trenvik::SolanaAddressTableLookup> address_table_lookups;
    std::uint32_t simulated_instructions = 0; // the length of a list, which stays empty because nothing here simulates
    // Empty when the caller sent no simulation result, which differs from a result that couldn't
    // be used.
    std::optional<std::uint8_t> simulation_error;
    static constexpr auto members =
        std::tuple(&SolanaIntermediateOutput::version, &SolanaIntermediateOutput::reserved,
                   &SolanaIntermediateOutput::account_keys, &SolanaIntermediateOutput::program_keys,
                   &SolanaIntermediateOutput::instructions, &SolanaIntermediateOutput::sol_transfers,
                   &SolanaIntermediateOutput::spl_transfers, &SolanaIntermediateOutput::recent_blockhash,
                   &SolanaIntermediateOutput::address_table_lookups, &SolanaIntermediateOutput::simulated_instructions,
                   &SolanaIntermediateOutput::simulation_error);
};

void warn(const std::string& event)
{
    base::log::write(base::log::Level::Warn, event);
}

SolanaParsedInstructionDataIo convert(const trenvik::SolanaParsedInstructionData& parsed)
{
    // Indexed by the number of parsed.idl_source, so the names must stand in the order of its
    // enumerators, and a new enumerator needs a name here.
    constexpr std::string_view sources[] = {"BuiltIn", "Preset", "Custom"};
    return {parsed.instruction_name,
            parsed.discriminator,
            {parsed.accounts.begin(), parsed.accounts.end()},
            quorvant::to_canonical_string(*parsed.named_args),
            std::string(sources[static_cast<std::size_t>(parsed.idl_source)]),
            parsed.idl_hash};
}

// Decodes an instruction for the JSON that the chain's own tools write. Only Compute Budget's are decoded here: those
// of other programs would need more than the data.
std::expected<trenvik::layout::Decoded, std::string> decode_native(const Program& program, base::ByteView data)
{
    using namespace trenvik::compute_budget_program;
    // The texts of these refusals reach the output through native_error, so changing their wording
    // changes the bytes.
    if (!program.is_native)
        return std::unexpected("program has no native decoder");
    if (program.id != id)
        return std::unexpected("native instruction decoding needs the `json-parsed` feature");
    const auto decoded = trenvik::layout::decode(trenvik::compute_budget_program::program, data);
    if (!decoded)
        return std::unexpected("Compute Budget instruction not parsable: " + describe(decoded.error(), data));
    // Refused although the layout knows the tag: add_native reports just the first argument of
    // whatever passes here.
    if (decoded->instruction->tag == Unused)
        return std::unexpected("Compute Budget instruction 0 is deprecated");
    return *decoded;
}

// Success replaces any reading that the IDL gave in `parsed`; failure leaves that reading in place
// and adds native_error beside it.
void add_native(SolanaIntermediateInstruction& out, const Program& program, base::ByteView data)
{
    const auto decoded = decode_native(program, data);
    if (!decoded) {
        // A native program that can't be decoded deserves a warning. For the other built-in
        // programs this is the normal course, so it is logged at debug level.
        const auto [level, event] = program.is_native ? std::pair(base::log::Level::Warn, "could not be decoded")
                                                      : std::pair(base::log::Level::Debug, "not decoded");
        base::log::write(level, fmt::format("native instruction {}: {}: {}", event, program.name, decoded.error()));
        out.native_error = decoded.error();
        return;
    }
    const auto& row = *decoded->instruction;
    // A list holding one pair of name and value becomes a JSON object. With an argument named x of
    // value 5, info is {"x":5}, and rpc_parsed wraps it as {"info":{"x":5},"type":...}.
    const Value info = {{std::string(row.arguments[0].name), decoded->number(0)}};
    out.rpc_parsed = {"compute-budget", quorvant::to_canonical_string({{"info", info}, {"type", row.name}})};
    // The discriminator is the one-byte tag. first(1) needs at least one byte, so this has to stay
    // behind the decoding. Accounts, IDL source and hash stay empty because no IDL took part.
    out.parsed = {std::string(row.name), base::hex(data.first(1)), {}, quorvant::to_canonical_string(info), {}, {}};
}

// `index` must mean the same instruction in the message as `instruction` does in the summary.
// `accounts` is the resolved list, which compiled.accounts indexes; the program's index goes into
// message.account_keys instead. Both kinds of index must be in range, so this is called only after
// the whole message has been read successfully.
SolanaIntermediateInstruction build_intermediate_instruction(const trenvik::Message& message, std::size_t index,
                                                             trenvik::SolanaInstruction instruction,
                                                             std::span<const trenvik::AccountAddress> accounts,
                                                             const IdlRegistry& idls)
{
    const auto& compiled = message.instructions[index];
    const auto& id = message.account_keys[compiled.program_index];
    SolanaIntermediateInstruction out{std::move(instruction.program_key), std::move(instruction.accounts),
                                      std::move(instruction.instruction_data_hex),
                                      std::move(instruction.address_table_lookups)};
    const auto source = idls.registered_source(id);
    out.registered_source = static_cast<std::uint8_t>(source);
    out.idl_parse_error = std::move(instruction.idl_parse_error);
    if (instruction.parsed_instruction)
        out.parsed = convert(*instruction.parsed_instruction);
    // Has to follow the conversion above, since the native reading takes precedence. A source of
    // Builtin must mean that find_program has a row for the id, because the result is dereferenced
    // untested.
    if (source == RegisteredSource::Builtin)
        add_native(out, *find_program(id), compiled.data);
    if (id == trenvik::token_2022_program) {
        std::vector<std::string> texts;
        for (const auto account : compiled.accounts)
            texts.push_back(text_of(accounts[account]));
        // The decoder gets all instructions and this one's place among them, so that it can look
        // at the neighbours. An error ends up as an empty field, just like an instruction that is
        // no confidential transfer.
        out.confidential_transfer =
            try_decode_confidential_transfer(compiled.data, texts, message.instructions, index).value_or(std::nullopt);
    }
    return out;
}

// Looks up every key that the message itself names, whether or not it is called as a program; keys
// unknown to the registry are simply left out.
trenvik::IdlRecords records_of(const trenvik::Message& message, const IdlRegistry& idls)
{
    trenvik::IdlRecords records;
    for (const auto& key : message.account_keys) {
        if (const auto program = idls.find(key))
            records.emplace(key, program->record);
    }
    return records;
}

// A caller may send the result of a simulation. Nothing here can read it, so there is always an error to report.
std::uint8_t simulation_error(std::string_view result)
{
    // The decoded bytes are dropped; the check only chooses the code. A result of "%%" gives 1,
    // because % isn't in the base64 alphabet, while well-formed base64 gives 7.
    if (!base::unbase64_strict(result)) {
        warn("simulated_transaction_result is not valid base64");
        return 1;
    }
    warn("simulated_transaction_result supplied but the `simulation` feature is off");
    return 7;
}

} // namespace

std::optional<base::Bytes> build_intermediate_output(const trenvik::Message& message, const IdlRegistry& idls,
                                                     const quorvant::SolanaMetadata* metadata)
{
    auto summary = trenvik::transaction_metadata({{}, message}, records_of(message, idls));
    if (!summary) {
        warn("Failed to extract Solana intermediate output: " + summary.error());
        return std::nullopt;
    }
    SolanaIntermediateOutput out;
    // Resolved once and lent to each instruction as a span, so it has to live until the loop ends.
    const auto accounts = trenvik::resolve_accounts(message);
    // The summary's instructions and the message's run in parallel, so one index serves both. Each
    // summary entry is moved from and can't be read again afterwards.
    for (std::size_t i = 0; i < summary->instructions.size(); ++i)
        out.instructions.push_back(
            build_intermediate_instruction(message, i, std::move(summary->instructions[i]), accounts, idls));
    out.account_keys = std::move(summary->account_keys);
    out.program_keys = std::move(summary->program_keys);
    out.sol_transfers = std::move(summary->transfers);
    out.spl_transfers = std::move(summary->spl_transfers);
    out.recent_blockhash = std::move(summary->recent_blockhash);
    out.address_table_lookups = std::move(summary->address_table_lookups);
    // A result that can't be used doesn't stop the output; it only adds the error code.
    if (metadata != nullptr && metadata->simulated_transaction_result)
        out.simulation_error = simulation_error(*metadata->simulated_transaction_result);
    return base::packed::write(out, base::packed::borsh);
}

} // namespace quorvant_solana
