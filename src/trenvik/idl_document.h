#pragma once

#include "trenvik/idl_parser.h"

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <variant>

namespace trenvik
{

// A document that is read only once, when it is first needed, even if that fails. The text is borrowed.
class IdlDocument
{
public:
    explicit IdlDocument(std::string_view text) : text_(text) {}

    const IdlResult<Idl>& idl() const;
    const std::string& hash() const;

private:
    std::string_view text_;
    mutable std::once_flag read_, hashed_;
    mutable std::optional<IdlResult<Idl>> idl_;
    mutable std::string hash_;
};

// A document that this library brings along, by its name in data/idl/; null for one that it lacks.
const IdlDocument* builtin_document(std::string_view name);

// Where a document came from.
enum class IdlSource : std::uint8_t { BuiltIn, Preset, Custom };

struct IdlRecord {
    const IdlDocument* document;
    IdlSource source;
};

// An instruction in the words of its program's document, for machines.
struct SolanaParsedInstructionData {
    std::string instruction_name;
    std::string discriminator; // lowercase hex
    base::json::Boxed named_args;
    std::map<std::string, std::string> accounts;
    std::string idl_hash;
    IdlSource idl_source;
};

// Why an instruction can't be put into its document's words.
struct ArgumentsNotDecoded {
    std::string instruction_name, text;
    static constexpr auto members = std::tuple(&ArgumentsNotDecoded::instruction_name, &ArgumentsNotDecoded::text);
};
struct AccountsNotMapped {
    std::string instruction_name, text;
    static constexpr auto members = std::tuple(&AccountsNotMapped::instruction_name, &AccountsNotMapped::text);
};
struct InstructionNotMatched {
    std::string text;
    static constexpr auto members = std::tuple(&InstructionNotMatched::text);
};
struct IdlNotResolved {
    std::string text;
    static constexpr auto members = std::tuple(&IdlNotResolved::text);
};
using IdlParseError = std::variant<ArgumentsNotDecoded, AccountsNotMapped, InstructionNotMatched, IdlNotResolved>;

std::expected<SolanaParsedInstructionData, IdlParseError>
parse_instruction_with_idl(base::ByteView data, std::span<const AccountAddress> accounts, const IdlRecord& record);

} // namespace trenvik
