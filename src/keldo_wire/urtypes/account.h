#pragma once

#include "base/bytes.h"
#include "keldo_wire/error.h"
#include "keldo_wire/urtypes/key_path.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace keldo_wire::urtypes
{

// What a key is used for.
struct CoinInfo {
    std::uint32_t coin_type = 0;
    std::uint32_t network = 0;

    static Result<CoinInfo> from_value(cbor::Value&& value);
};

// A public key with what its children are derived from. A record that says anything of a private key is refused.
struct HdKey {
    base::Bytes key_data; // 32 or 33 bytes, not known to be a key
    std::optional<base::ByteArray<32>> chain_code;
    std::optional<CoinInfo> use_info;
    KeyPath origin;
    std::optional<std::uint32_t> parent_fingerprint;
    std::optional<std::string> name;

    static Result<HdKey> from_value(cbor::Value&& value);
    static Result<HdKey> from_cbor(base::ByteView body);
};

enum class ScriptKind : std::uint8_t { PublicKeyHash, WitnessPublicKeyHash, Taproot };

// One kind of address of a Bitcoin account, with the key that all its addresses come from.
struct AccountDescriptor {
    ScriptKind script = {};
    HdKey key;

    static Result<AccountDescriptor> from_value(cbor::Value&& value);
};

struct CryptoAccount {
    std::uint32_t master_fingerprint = 0;
    std::vector<AccountDescriptor> descriptors;

    static Result<CryptoAccount> from_cbor(base::ByteView body);
};

} // namespace keldo_wire::urtypes
