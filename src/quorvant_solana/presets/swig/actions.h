#pragma once

#include "quorvant_solana/presets/rows.h"

#include <expected>
#include <string>
#include <string_view>

// What a role of a Swig wallet may do.
namespace quorvant_solana::presets::swig
{

// How long the list is, a row for each action, and the list as it stands.
void append_actions(Rows& rows, std::string_view label, base::ByteView actions);

// Shows how an update changes a role's actions. An old wallet's update is just a list of actions. An error says why the
// update can't be read.
std::expected<void, std::string> append_update(Rows& rows, base::ByteView update, bool is_legacy);

} // namespace quorvant_solana::presets::swig
