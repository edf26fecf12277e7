/*
 * Puts an instruction's bytes and accounts into the words of an IDL document. An IdlDocument
 * decodes and hashes its text on first use and keeps both results; builtin_document finds such
 * documents in a table that is built once. parse_instruction_with_idl decodes the document, finds
 * the instruction, reads its arguments and names its accounts, and the first step that fails
 * decides the kind of error.
 */
#include "trenvik/idl_document.h"

#include "base/hex.h"
#include "data/idl.h"

namespace trenvik
{

const IdlResult<Idl>& IdlDocument::idl() const
{
    // Threads that ask at the same time wait for one decoding. A refusal is stored like a success,
    // so idl_ has a value afterwards.
    std::call_once(read_, [this] { idl_ = decode_idl_data(text_); });
    return *idl_;
}

const std::string& IdlDocument::hash() const
{
    std::call_once(hashed_, [this] { hash_ = compute_idl_hash(text_); });
    return hash_;
}

const IdlDocument* builtin_document(std::string_view name)
{
    static const auto documents = [] {
        // The documents are built in place, as a once_flag can be neither copied nor moved.
        std::map<std::string_view, IdlDocument> all;
        for (const auto& file : data::idl)
            all.try_emplace(file.name, file.text);
        return all;
    }();
    const auto found = documents.find(name);
    return found == documents.end() ? nullptr : &found->second;
}

std::expected<SolanaParsedInstructionData, IdlParseError>
parse_instruction_with_idl(base::ByteView data, std::span<const AccountAddress> accounts, const IdlRecord& record)
{
    const auto& idl = record.document->idl();
    if (!idl)
        return std::unexpected(IdlNotResolved{idl.error()});
    const auto instruction = find_instruction_by_discriminator_ref(data, *idl);
    if (!instruction)
        return std::unexpected(InstructionNotMatched{instruction.error()});
    const auto& name = (*instruction)->name;
    auto args = parse_data_into_args(data, **instruction, *idl);
    if (!args)
        return std::unexpected(ArgumentsNotDecoded{name, args.error()});
    auto addresses = create_accounts_map(accounts, **instruction);
    if (!addresses)
        return std::unexpected(AccountsNotMapped{name, addresses.error()});
    return SolanaParsedInstructionData{name,
                                       base::hex(*(*instruction)->discriminator),
                                       *std::move(args),
                                       *std::move(addresses),
                                       record.document->hash(),
                                       record.source};
}

} // namespace trenvik
