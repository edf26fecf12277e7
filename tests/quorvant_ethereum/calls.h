#pragma once

#include "tests/quorvant/outline.h"
#include "tests/quorvant_ethereum/vectors.h"

#include <string>
#include <string_view>
#include <utility>

namespace test
{

// The vectors' addresses by name: "alice" and "bob" in lowercase, "ALICE" with the checksum that tells the two forms
// apart.
inline std::string with_names(std::string text)
{
    constexpr std::pair<std::string_view, std::string_view> names[] = {
        {"0x52908400098527886e0f7030069857d2e4169ee7", "alice"},
        {"0x52908400098527886E0F7030069857D2E4169EE7", "ALICE"},
        {"0xde709f2102306220921060314715629080e2fb77", "bob"},
        {"0xa0b86991c6218b36c1d19d4a2e9eb0ce3606eb48", "usdc"},
        {"0xc02aaa39b223fe8d0a0e5c4f27ead9083c756cc2", "weth"},
    };
    for (const auto& [address, name] : names) {
        for (auto at = text.find(address); at != text.npos; at = text.find(address, at))
            text.replace(at, address.size(), name);
    }
    return text;
}

} // namespace test
