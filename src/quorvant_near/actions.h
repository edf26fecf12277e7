#pragma once

#include "quorvant_near/method_args.h"
#include "quorvant_near/primitives.h"

#include <string>
#include <string_view>

namespace quorvant_near::actions
{

// The name of an action, with a remark if not all of it is shown.
std::string kind_name(const primitives::Action& action);

// Whether it calls the verifier with signed messages, which have rows of their own behind those of the call.
bool runs_intents(const primitives::FunctionCall& call, std::string_view receiver_id);

struct Arguments {
    Fields known;                // their rows, if the call is one that moves tokens
    quorvant::Completeness left; // how much is known of what else the call does
};

// Token contracts ask for a deposit of one yoctoNEAR before they move tokens. With any other deposit, the call may do
// something else.
quorvant::Result<Arguments> read_args(const primitives::FunctionCall& call, std::string_view receiver_id);

// The rows of one of a transaction's actions.
quorvant::Result<Fields> render_action(const primitives::Action& action, std::size_t action_count,
                                       std::string_view receiver_id);

} // namespace quorvant_near::actions
