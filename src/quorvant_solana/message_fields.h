#pragma once

#include "quorvant/payload.h"
#include "trenvik/message.h"
#include "trenvik/parser.h"

#include <string_view>
#include <vector>

// What is shown of a message as a whole, beside its instructions.
namespace quorvant_solana
{

// The accounts that the message itself names, signers first. Those from lookup tables aren't among them.
quorvant::SignablePayloadField create_accounts_field(const trenvik::Message& message);

quorvant::SignablePayloadField create_address_lookup_table_field(const trenvik::Message& message);

// A field for each transfer of SOL, then one for each of tokens, under the label given.
std::vector<quorvant::SignablePayloadField> create_transfer_fields(const trenvik::Transfers& transfers,
                                                                   std::string_view spl_label);

} // namespace quorvant_solana
