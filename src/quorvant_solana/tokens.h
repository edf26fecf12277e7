#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// The tokens that are known by name, and amounts as people read them.
namespace quorvant_solana
{

struct TokenInfo {
    std::string_view mint; // base58
    std::string_view symbol;
    std::string_view name;
    std::uint8_t decimals;
};

// Nothing for a mint that isn't known.
const TokenInfo* lookup_token(std::string_view mint);

struct SwapTokenInfo {
    std::string mint;
    std::string symbol; // of an unknown token, its shortened mint
    std::string name;
    std::string amount; // of an unknown token, as it stands
    std::uint64_t raw_amount;
    std::uint8_t decimals;
};

SwapTokenInfo get_token_info(std::string_view mint, std::uint64_t raw_amount);

// "EPjF...Dt1v"; a text of at most eight bytes stays.
std::string truncate_address(std::string_view text);

// "1.5" for 1500000 with six decimals; with 20 decimals or more, the digits stay as they are.
std::string format_token_amount(std::uint64_t amount, std::uint8_t decimals);

// "1.5 USDC", or "1500000 base units" of a token that isn't known.
std::string amount_with_unit(std::string_view mint, std::uint64_t amount);

} // namespace quorvant_solana
