#pragma once

#include "quorvant_near/method_args.h"
#include "quorvant_near/primitives.h"

#include <string>
#include <string_view>

namespace quorvant_near::actions
{

// What an action is called, and that not all of it is shown where that is so.
std::string kind_name(const primitives::Action& action);

// Whether it calls the verifier with signed messages, which have rows of their own behind those of the call.
bool runs_intents(const primitives::FunctionCall& call, std::string_view receiver_id);

struct Arguments {
    Fields known;                // their rows, if the call is one that moves tokens
    quorvant::Completeness left; // how much is known of what else the call does
};

// Tokens are moved by calls with a deposit of one yoctoNEAR. With another one it is some other contract's call.
quorvant::Result<Arguments> read_args(const primitives::FunctionCall& call, std::string_view receiver_id);

// The rows of one of a transaction's actions.
quorvant::Result<Fields> render_action(const primitives::Action& action, std::size_t action_count,
                                       std::string_view receiver_id);

} // namespace quorvant_near::actions
