#pragma once

#include "base/bytes.h"

#include <optional>
#include <string_view>

// The rules for accounts on the P-256 curve.
namespace keldo_keys::p256_derive
{

// A compressed key whose point is known to lie on the curve.
using PublicKey = base::ByteArray<33>;

// Reads the compressed form alone; nothing for any other bytes.
std::optional<PublicKey> parse_p256_public_key(base::ByteView bytes);

// The form of the paths at which Sui has its accounts on this curve.
inline constexpr std::string_view sui_path = "m/74'/784'/#'/0/0";
bool is_sui_p256_path(std::string_view path);

} // namespace keldo_keys::p256_derive
