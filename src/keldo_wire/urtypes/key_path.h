#pragma once

#include "keldo_wire/cbor.h"
#include "keldo_wire/error.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace keldo_wire::urtypes
{

struct PathComponent {
    std::uint32_t index = 0; // below 2^31: the hardened bit is never folded into it
    bool hardened = false;
    bool operator==(const PathComponent&) const = default;
};

// The derivation path of a key, as every signing request names it.
struct KeyPath {
    std::vector<PathComponent> components;
    std::optional<std::uint32_t> source_fingerprint;
    std::optional<std::uint8_t> depth;

    static Result<KeyPath> from_value(cbor::Value&& value);
    cbor::Value to_value() const;

    // m/44'/60'/0'/0/0; the fingerprint and the depth are no part of it.
    std::string to_string() const;
    bool operator==(const KeyPath&) const = default;
};

// Reads a list of paths that must not be empty.
Result<std::vector<KeyPath>> as_paths(cbor::Value&& value);
cbor::Value paths_value(const std::vector<KeyPath>& paths);

} // namespace keldo_wire::urtypes
