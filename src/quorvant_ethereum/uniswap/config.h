#pragma once

#include "quorvant_ethereum/registry.h"

#include <string_view>

// Where the protocol's contracts and the common tokens are.
namespace quorvant_ethereum::uniswap
{

inline constexpr std::string_view universal_router_type = "UniswapUniversalRouter";
inline constexpr std::string_view permit2_type = "Permit2Contract";

// Whether it is a router of the first version, which has other commands from 0x10 on.
bool is_first_router(std::uint64_t chain_id, const Address& router);

// The token to which the routers wrap the coin of a chain, or the zero address, which stands for the coin itself.
Address wrapped_coin(std::uint64_t chain_id);

void register_contracts(ContractRegistry& registry);

// A registry of just these, made when it is first asked for.
const ContractRegistry& known_contracts();

} // namespace quorvant_ethereum::uniswap
