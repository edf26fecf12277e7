#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// The chains that are known by name.
namespace quorvant_ethereum::networks
{

std::string get_network_name(std::optional<std::uint64_t> chain_id);

// The chain that request metadata names, as in "base_MAINNET", in letters of either case.
std::optional<std::uint64_t> network_id_to_chain_id(std::string_view name);

// The symbol of a known chain's own coin.
std::optional<std::string_view> native_symbol(std::uint64_t chain_id);

} // namespace quorvant_ethereum::networks
