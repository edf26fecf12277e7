/*
 * Words amounts, tokens and recipients as the router understands them, where certain values are
 * markers rather than data. The chain's own coin is handled here, and other tokens are passed on
 * to `tokens_`. The `spent` forms also recognise the marker for the whole balance, so they suit
 * amounts that go in, while the `amount` forms print the number as it is.
 */
#include "quorvant_ethereum/uniswap/router_texts.h"

#include "base/hex.h"
#include "quorvant_ethereum/format.h"
#include "quorvant_ethereum/networks.h"

#include <string_view>

#include <fmt/format.h>

namespace quorvant_ethereum::uniswap
{
namespace
{

constexpr Address address_of(std::uint8_t last_byte)
{
    Address address{};
    address.back() = last_byte;
    return address;
}

// In a recipient's place the router reads these two addresses as its caller and itself, so nothing
// is sent to them literally.
constexpr Address signer = address_of(1);
constexpr Address router = address_of(2);
constexpr unsigned coin_decimals = 18; // on every chain that is known

// An empty result means an ordinary address, which the callers then print in hex.
std::string_view placeholder(const Address& address)
{
    if (address == signer)
        return "the signer";
    if (address == router)
        return "the router";
    return {};
}

} // namespace

std::string RouterTexts::name(const Address& token) const
{
    // A chain without a known symbol still gets a readable name.
    if (token == coin)
        return std::string(networks::native_symbol(tokens_->chain_id()).value_or("native coin"));
    return tokens_->name(token);
}

std::string RouterTexts::amount(const Address& token, const base::U256& amount) const
{
    return token == coin ? format_units(amount, coin_decimals) : tokens_->amount(token, amount);
}

std::string RouterTexts::amount_and_name(const Address& token, const base::U256& amount) const
{
    if (token == coin)
        return fmt::format("{} {}", format_units(amount, coin_decimals), name(token));
    return tokens_->amount_and_name(token, amount);
}

std::string RouterTexts::spent(const Address& token, const base::U256& amount) const
{
    // `this->` is needed because the parameter hides the method of the same name.
    return amount == whole_balance ? "as much as the router holds" : this->amount(token, amount);
}

std::string RouterTexts::spent_and_name(const Address& token, const base::U256& amount) const
{
    if (amount == whole_balance)
        return fmt::format("as much {} as the router holds", name(token));
    return amount_and_name(token, amount);
}

// Recognises the marker alone; `RouterBalance` compares the router's real address itself.
bool RouterTexts::is_router(const Address& recipient)
{
    return recipient == router;
}

std::string RouterTexts::recipient(const Address& address)
{
    const auto words = placeholder(address);
    return words.empty() ? base::prefixed_hex(address) : std::string(words);
}

std::string RouterTexts::recipient_checksummed(const Address& address)
{
    const auto words = placeholder(address);
    return words.empty() ? checksummed(address) : std::string(words);
}

} // namespace quorvant_ethereum::uniswap
