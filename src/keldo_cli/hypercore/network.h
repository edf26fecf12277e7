#pragma once

#include "base/bytes.h"
#include "base/json.h"
#include "keldo_cli/failure.h"
#include "keldo_hypercore/request.h"

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

// The exchange as the coordinator reaches it: with questions, which anybody may ask, and with signed actions.
namespace keldo_cli::hypercore::network
{

using keldo_hypercore::AccountConfig;
using keldo_hypercore::Network;

// A nonce is a time in milliseconds. The exchange takes it for this long after that time.
inline constexpr std::uint64_t nonce_life = 48 * 3'600'000;

// Why a request brought no reply. Only when nothing was sent may an action be posted again.
struct Unanswered {
    Failure failure;
    bool nothing_sent = false;

    operator Failure() const { return failure; }
};

using Reply = std::expected<base::json::Value, Unanswered>;

class NetworkClient
{
public:
    virtual ~NetworkClient() = default;

    // Asks the endpoint "info".
    virtual Reply post(Network network, std::string_view path, const base::json::Value& request) = 0;

    // Submits an action in exactly the bytes given.
    virtual Reply post_exchange(Network network, base::ByteView body) = 0;
};

// Starts the transfer program for each request, and never tries one again.
class HttpClient final : public NetworkClient
{
public:
    Reply post(Network network, std::string_view path, const base::json::Value& request) override;
    Reply post_exchange(Network network, base::ByteView body) override;

private:
    static Reply post_raw(Network network, std::string_view path, base::ByteView body);
};

// Where questions about a network's accounts go.
std::string info_url(Network network);

// What the exchange said about who signs for an account.
struct Observation {
    Network network{};
    std::optional<AccountConfig> config; // none for an account that its own key controls
    std::string source;
    std::uint64_t observed_at = 0; // seconds since 1970

    static const base::json::Record record;
};

Outcome<Observation> discover(NetworkClient& client, Network network, const std::string& address);

// The order in which the members are listed makes no difference.
bool same_membership(const AccountConfig& a, const AccountConfig& b);
bool same_membership(const std::optional<AccountConfig>& a, const std::optional<AccountConfig>& b);

} // namespace keldo_cli::hypercore::network
