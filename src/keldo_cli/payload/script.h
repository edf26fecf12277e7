#pragma once

#include "base/bytes.h"

#include <cstddef>
#include <initializer_list>
#include <optional>
#include <vector>

// What can be told of the scripts of Bitcoin and Zcash without running them.
namespace keldo_cli::payload::script
{

using base::ByteView;

inline constexpr std::size_t max_size = 10'000; // nobody can spend by a longer one

bool has_form(ByteView script, std::initializer_list<std::uint8_t> front, std::size_t size);

// The script that has to be satisfied to spend an output: the output's own, or the redeem script if the output holds
// only its hash. Nothing if that script is missing or has another hash.
std::optional<ByteView> behind_hash(ByteView output, std::optional<ByteView> redeem_script);

// Whether a key, or its hash, stands in a script.
bool names(ByteView script, ByteView key);

// The same, but false if there is no script, or if it is too long for anybody to spend by it.
bool can_spend(ByteView key, std::optional<ByteView> script);

// How many signatures a script needs if it asks for some of several keys, and for nothing else.
std::optional<std::size_t> multisig_threshold(ByteView script);

// The bytes that a script pushes, as far as it can be read.
std::vector<ByteView> pushes(ByteView script);

} // namespace keldo_cli::payload::script
