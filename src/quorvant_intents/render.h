#pragma once

#include "base/bytes.h"
#include "quorvant/errors.h"
#include "quorvant/payload.h"
#include "quorvant_intents/message.h"
#include "quorvant_intents/token_signature.h"
#include "quorvant_intents/tokens.h"

#include <string>
#include <vector>

// Shows intents as labelled fields.
namespace quorvant_intents::render
{

using Fields = std::vector<quorvant::SignablePayloadField>;

// A warning for each entry that isn't used.
Fields rejected_metadata_diagnostics(const std::vector<token_signature::RejectedTokenMetadata>& rejected);

std::string title_for_intents(const std::vector<Intent>& intents);

// Adds what a message asks for. Refuses what the verifier would refuse, and what belongs to another network.
quorvant::Result<void> render_single(const DefusePayload& message, const tokens::Registry& registry,
                                     SettlementNetwork network, Fields& fields);

// The same for the signed messages that "execute_intents" is called with, each with what its signature is worth.
quorvant::Result<void> try_decode_execute_intents(base::ByteView args, const tokens::Registry& registry,
                                                  SettlementNetwork network, Fields& fields);

} // namespace quorvant_intents::render
