#pragma once

#include "quorvant/errors.h"
#include "quorvant/payload.h"
#include "quorvant_intents/message.h"
#include "quorvant_intents/signed_payload.h"
#include "quorvant_intents/token_signature.h"
#include "quorvant_intents/tokens.h"

#include <string>
#include <string_view>
#include <vector>

// Shows intents as labelled fields.
namespace quorvant_intents::render
{

using Fields = std::vector<quorvant::SignablePayloadField>;

// A field that people must not overlook. The kind is for machines.
quorvant::SignablePayloadField diagnostic(std::string_view kind, std::string_view message);
Fields rejected_metadata_diagnostics(const std::vector<token_signature::RejectedTokenMetadata>& rejected);

std::string title_for_intents(const std::vector<Intent>& intents);

// Adds what a message asks for. Refuses what the verifier would refuse, and what belongs to another network.
quorvant::Result<void> render_single(const DefusePayload& message, const tokens::Registry& registry,
                                     SettlementNetwork network, Fields& fields);

// The same for one of several signed messages, with what its signature is worth.
quorvant::Result<void> section(std::size_t position, std::size_t count, const SignedPayload& payload,
                               const tokens::Registry& registry, SettlementNetwork network, Fields& fields);

} // namespace quorvant_intents::render
