#pragma once

#include "quorvant_sui/visualizer.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Where the values go that a Fluid vault returns. A trail that can't be proven to its end is an error.
namespace quorvant_sui::protocols
{

inline constexpr SuiAddress fluid_vaults =
    from_hex_literal("0x2e39b917ac7e580fb015308843144eb335625c4784f92847fbb09236e055f19f");

struct Destination {
    std::optional<SuiAddress> recipient = {};                         // none when the value ends within the transaction
    std::vector<Description> additions = {};                          // what else reaches the recipient on the same way
    std::optional<std::pair<std::size_t, SuiArgument>> transfer = {}; // the command and the value that it sends away
    std::vector<std::size_t> calls = {};                              // that pass the value on
};

// Follows a balance of the operation at the context's place.
quorvant::Result<Destination> trace_funds(const VisualizerContext& context, std::uint16_t result,
                                          std::string_view label, const std::string& coin_type);

// Follows the cap that makes its holder the owner of a new position.
quorvant::Result<Destination> trace_cap(const VisualizerContext& context);

// What a transfer sends beside the values that were traced into it.
std::vector<Description> describe_untraced_objects(const VisualizerContext& context, std::size_t transfer,
                                                   const std::vector<SuiArgument>& traced);

// Calls that don't change what they are given: some of the framework's, and those that make the vaults' amounts.
bool takes_by_value(const SuiProgrammableMoveCall& call);
bool is_amount_constructor(const SuiProgrammableMoveCall& call);

} // namespace quorvant_sui::protocols
