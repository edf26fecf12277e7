#pragma once

#include "base/bytes.h"
#include "base/json.h"

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

// Documents that describe a program's instructions (Anchor's IDL), as records. Documents that say the same are written
// back in the same form, so that their hashes are equal.
namespace trenvik
{

// The type of a value, such as "u64", {"vec": "u8"} or {"defined": "Side"}.
struct IdlType {
    enum class Kind : std::uint8_t {
        Array,
        Bool,
        Bytes,
        Defined,
        F32,
        F64,
        I128,
        I16,
        I32,
        I64,
        I8,
        Option,
        PublicKey,
        String,
        U128,
        U16,
        U32,
        U64,
        U8,
        Vec,
    };

    static constexpr std::size_t unknown = -1;

    Kind kind = Kind::Bool;
    std::vector<IdlType> element = {}; // the one of an array, an option or a vector
    std::uint64_t length = 0;          // of an array
    std::string name = {};             // of a defined type
    bool name_in_object = false;       // {"defined": {"name": "Side"}}
    std::size_t definition = unknown;  // the place of a defined type among the document's types
};

struct IdlField {
    std::string name;
    IdlType type;

    static const base::json::Record record;
};

// The content of a struct or of an enum's variant. It has names, or goes by position alone.
struct IdlFields {
    std::vector<IdlField> items;
    bool have_names = true;
};

struct IdlEnumVariant {
    std::string name;
    std::optional<IdlFields> fields;

    static const base::json::Record record;
};

struct IdlTypeDefinition {
    struct Struct {
        IdlFields fields;
        static const base::json::Record record;
    };
    struct Enum {
        std::vector<IdlEnumVariant> variants;
        static const base::json::Record record;
    };
    struct Alias {
        IdlType value;
        static const base::json::Record record;
    };
    using Body = std::variant<Struct, Enum, Alias>;

    std::string name;
    Body type;

    static const base::json::Record record;
};

// One account, or a group of accounts that stand in its place.
struct IdlAccount {
    std::string name;
    bool is_mut = false;
    bool is_signer = false;
    bool is_optional = false;
    std::optional<std::vector<IdlAccount>> members = {}; // of a group

    static const base::json::Record record;
};

struct IdlInstruction {
    std::string name;
    std::optional<base::Bytes> discriminator; // the first bytes of its data
    std::vector<IdlAccount> accounts;
    std::vector<IdlField> args;

    // The accounts in the order in which an instruction lists them: each group is replaced by its members. All names
    // differ, so that none hides another: a name that several groups have gets its group's in front, as in
    // "depositAccounts.owner".
    std::vector<IdlAccount> positions = {};

    static const base::json::Record record;
};

struct Idl {
    std::vector<IdlInstruction> instructions;
    std::vector<IdlTypeDefinition> types;
};

template<class T>
using IdlResult = std::expected<T, std::string>; // the error is the reason for the refusal

// Reads a document and gives every instruction a discriminator. Refuses types that directly contain themselves, because
// their values would have no end.
IdlResult<Idl> decode_idl_data(std::string_view document);

// The discriminator of an instruction whose document gives none.
IdlResult<base::Bytes> compute_default_anchor_discriminator(std::string_view instruction_name);

// The record as compact JSON.
std::string idl_json(const Idl& idl);

// The SHA-256 of a document, in lowercase hex. White space and the spelling of texts and numbers make no difference.
std::string compute_idl_hash(std::string_view document);
std::string idl_hash_of(const Idl& idl);

} // namespace trenvik
