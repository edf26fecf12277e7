/*
 * Looks up tokens by their mint and writes raw amounts as decimal text. Both the token details and
 * the amount with its unit rest on the same small table, whose decimals place the point. An
 * unlisted mint keeps its amount unscaled, since its decimals aren't known.
 */
#include "quorvant_solana/tokens.h"

#include "base/decimal.h"
#include "trenvik/address.h"

#include <algorithm>

#include <fmt/format.h>

namespace quorvant_solana
{
namespace
{

// A wrong number of decimals here shifts what people read: 1500000 is 1.5 with six and 0.0015 with
// nine.
constexpr TokenInfo known_tokens[] = {
    {"So11111111111111111111111111111111111111112", "SOL", "Solana", 9},
    {"EPjFWdd5AufqSSqeM2qN1xzybapC8G4wEGGkZwyTDt1v", "USDC", "USD Coin", 6},
    {"Es9vMFrzaCERmJfrF4H2FYD4KCoNkY11McCe8BenwNYB", "USDT", "Tether USD", 6},
    {"2u1tszSeqZ3qBWF3uNGPFc8TzMk2tdiwknnRMWGWjGWH", "USDG", "Global Dollar", 6},
    {"JuprjznTrTSp2UFa3ZBUFgwdAmtZCq4MQCwysN55USD", "JupUSD", "Jupiter USD", 6},
    {"9BEcn9aPEmhSPbPQeFGjidRiEKki46fVQDyPpSQXPA2D", "jlUSDC", "Jupiter Lend USDC", 6},
    {"Cmn4v2wipYV41dkakDvCgFJpxhtaaKt11NyWV8pjSE8A", "jlUSDT", "Jupiter Lend USDT", 6},
    {"9fvHrYNw1A8Evpcj7X2yy4k4fT7nNHcA9L6UsamNHAif", "jlUSDG", "Jupiter Lend USDG", 6},
    {"7GxATsNMnaC88vdwd2t3mwrFuQwwGvmYPrUQ4D6FotXk", "JUICED", "JUICED", 6},
};

bool is_inside_character(char byte)
{
    return (static_cast<unsigned char>(byte) & 0xC0) == 0x80;
}

} // namespace

const TokenInfo* lookup_token(std::string_view mint)
{
    const auto* token = std::ranges::find(known_tokens, mint, &TokenInfo::mint);
    return token == std::end(known_tokens) ? nullptr : token;
}

SwapTokenInfo get_token_info(std::string_view mint, std::uint64_t raw_amount)
{
    if (const auto* token = lookup_token(mint))
        return {std::string(mint),
                std::string(token->symbol),
                std::string(token->name),
                format_token_amount(raw_amount, token->decimals),
                raw_amount,
                token->decimals};
    // A mint from a lookup table has no address that could be shortened.
    const auto symbol = trenvik::parse_address(mint) ? truncate_address(mint) : "unknown token";
    return {std::string(mint),          symbol,     fmt::format("Unknown Token ({})", symbol),
            std::to_string(raw_amount), raw_amount, 0};
}

std::string truncate_address(std::string_view text)
{
    // The two positions are where the cuts would fall: the first byte after the head and the first
    // of the tail. If either is a UTF-8 continuation byte, as 0xA9 is in "é", the cut would split
    // a character, so the text stays whole.
    if (text.size() <= 8 || is_inside_character(text[4]) || is_inside_character(text[text.size() - 4]))
        return std::string(text);
    return fmt::format("{}...{}", text.substr(0, 4), text.substr(text.size() - 4));
}

std::string format_token_amount(std::uint64_t amount, std::uint8_t decimals)
{
    auto digits = std::to_string(amount);
    // With 19 decimals the largest amount still reads 1.8446744073709551615.
    return decimals >= 20 ? digits : base::trim_zeros(base::fixed_point(std::move(digits), decimals));
}

std::string amount_with_unit(std::string_view mint, std::uint64_t amount)
{
    const auto* token = lookup_token(mint);
    return token != nullptr ? fmt::format("{} {}", format_token_amount(amount, token->decimals), token->symbol)
                            : fmt::format("{} base units", amount);
}

} // namespace quorvant_solana
