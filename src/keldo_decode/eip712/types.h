#pragma once

#include "base/hash.h"
#include "base/json.h"
#include "keldo_decode/error.h"
#include "quorvant_ethereum/abi/type.h"

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace keldo_decode::eip712
{

struct StructType;

struct Field {
    std::string name;
    std::string type; // as declared; what follows is the same taken apart

    const StructType* record = nullptr; // or else an elementary type
    quorvant_ethereum::abi::Type elementary = {};
    std::vector<std::optional<std::uint64_t>> lengths = {}; // of an array, the outermost first; nothing if open
};

struct StructType {
    std::string name;
    std::vector<Field> fields;
};

// The types that a document of typed data declares.
class Types
{
public:
    static Result<Types> read(const base::json::Value& types);

    const StructType* find(std::string_view name) const;

    // The text that stands for a type in every hash: its declaration, then those of the types that it leads to in the
    // order of their names. All texts of one document share an allowance, because types that lead to one another could
    // need any amount of text.
    Result<std::string> encode_type(const StructType& type);
    Result<base::Digest> type_hash(const StructType& type);

private:
    std::map<std::string, StructType, std::less<>> types_;
    std::map<const StructType*, base::Digest> hashes_;
    std::size_t allowance_ = 8 << 20;
};

} // namespace keldo_decode::eip712
