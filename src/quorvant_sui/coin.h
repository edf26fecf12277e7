#pragma once

#include "quorvant/errors.h"
#include "quorvant/payload.h"

#include <cstdint>
#include <string>
#include <string_view>

// Coins are named by their type, and anybody may publish a type named USDC: only those of one table have a symbol.
namespace quorvant_sui
{

inline constexpr std::string_view sui_type = "0x2::sui::SUI";

struct SuiCoin {
    std::string_view type; // as `type_tag_to_string` writes it
    std::string_view symbol;
    unsigned decimals;
};

const SuiCoin* find_coin(std::string_view type);

// The symbol, or the whole type.
std::string coin_name(std::string_view type);

struct Amount {
    std::string number; // or "Maximum", for the largest there is
    std::string unit;

    std::string text() const { return number + " " + unit; }
};

// An amount as a person reads it: in whole coins where the decimals are known, else in "base units of" the type.
Amount coin_amount(std::uint64_t units, std::string_view type);

quorvant::Result<quorvant::AnnotatedPayloadField> amount_field(std::string_view label, const Amount& amount);

} // namespace quorvant_sui
