#pragma once

#include "base/json.h"
#include "keldo_decode/error.h"
#include "keldo_decode/review.h"
#include "quorvant_intents/message.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// What a review has to say about NEAR Intents, beyond what their visualiser shows.
namespace keldo_decode::near_intents
{

using quorvant_intents::Intent;
using quorvant_intents::SettlementNetwork;
using quorvant_intents::Timestamp;

// The network of the verifier that a message is for.
Result<SettlementNetwork> network_for(std::string_view recipient);

Result<void> check_network(std::string_view role, std::string_view account, SettlementNetwork network);

// Refuses a message with keys that weren't read into its intents.
Result<void> check_declared_keys(const base::json::Value& message, const std::vector<Intent>& intents);

struct Analysis {
    review::Rows rows = {};
    std::vector<review::ReviewFlag> flags = {};

    void danger(std::string text);
    void warning(std::string text);
};

// Who signs the intents. The key is known to be the account's where the account's name is made of it.
struct Signer {
    std::string key;
    bool is_implicit;
};

// How completely an intent can be shown. One that can give an account away or lock it counts as undecoded, so that
// nobody signs it unwarned.
review::Completeness concern(const Intent& intent, const Signer& signer);

Analysis analyze(const std::vector<Intent>& intents, const Signer& signer);

// What kind of nonce it is, and until when it can be used.
Result<std::string> nonce_row(const base::ByteArray<32>& nonce, const Timestamp& deadline, std::int64_t now);

// Text from outside in plain ASCII with nothing lost, as in "\u{e9}".
std::string escaped(std::string_view text);

// In whole minutes: "25 hours 1 minutes".
std::string duration(std::int64_t seconds);

std::unexpected<DecodeError> malformed(std::string_view text);

} // namespace keldo_decode::near_intents
