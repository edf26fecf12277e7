#pragma once

#include "base/hash.h"
#include "base/json.h"
#include "keldo_decode/error.h"
#include "quorvant_ethereum/abi/type.h"

#include <string>
#include <string_view>

namespace keldo_decode::eip712
{

// A value as it is hashed and as it is shown. The text is made from what is hashed, never from what the document says.
struct Encoded {
    base::Digest word;
    std::string text;
};

// Reads a value by its type, which needs no declaration; `type_name` and `label` are for refusals.
Result<Encoded> encode(const quorvant_ethereum::abi::Type& type, std::string_view type_name,
                       const base::json::Value& value, std::string_view label);

// The bytes of a text in hex, with or without "0x".
Result<base::Bytes> read_bytes(const base::json::Value& value, std::string_view label);

} // namespace keldo_decode::eip712
