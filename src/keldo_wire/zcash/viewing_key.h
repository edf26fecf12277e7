#pragma once

#include "base/bip32.h"

#include <optional>
#include <string_view>

namespace keldo_wire::zcash
{

enum class Network { Main, Test };

// What a unified full viewing key can see of an account.
struct ViewingKey {
    std::optional<base::bip32::ExtendedKey> transparent;
    bool sapling = false;
    bool orchard = false;

    // Nothing unless the whole text is well-formed, belongs to the network, and holds valid keys.
    static std::optional<ViewingKey> parse(std::string_view text, Network network);
};

} // namespace keldo_wire::zcash
