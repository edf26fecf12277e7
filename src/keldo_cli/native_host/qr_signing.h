#pragma once

#include "base/json.h"
#include "keldo_cli/failure.h"
#include "keldo_cli/home.h"
#include "keldo_cli/payload/request.h"
#include "keldo_cli/proposals/store.h"
#include "keldo_cli/scan.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Signing by codes alone: the extension shows a request, and scans the phone's answer.
namespace keldo_cli::native_host::qr_signing
{

using payload::Answer;
using payload::Request;

// What an extension asks for: a proposal with the digest that the user approved, or a PSBT or PCZT file.
struct Prepare {
    std::optional<std::string> proposal_id;
    std::optional<std::string> expected_sha256;
    std::optional<std::string> source_path;

    static const base::json::Record record;
};

inline constexpr std::uint64_t lifetime = 600; // of a session, in seconds

// A request whose codes are on the screen. As long as this exists, no other process can change the proposal that the
// request came from.
class Session
{
public:
    static Outcome<Session> prepare(const Home& home, const Prepare& asked, std::uint64_t now);

    // What the extension gets to show.
    const base::json::Value& offer() const { return *offer_; }

    bool is_expired(std::uint64_t now) const { return now >= expires_at_; }
    bool has_token(std::string_view token) const { return token == token_; }
    Outcome<void> check(std::string_view token, std::uint64_t now) const;

    // The answer, once all of its parts are there. An answer to another request changes nothing.
    Outcome<std::optional<Answer>> receive(std::string_view part);

    // Records the answer, or returns the signed file.
    Outcome<base::json::Value> finish(const Home& home, Answer answer) const;

private:
    Session(Request request, std::uint64_t expires_at);

    std::string token_;
    Request request_;
    std::optional<proposals::QrClaim> claim_;
    scan::Slot answer_;
    scan::Budget budget_{"QR frame budget exhausted"};
    std::uint64_t expires_at_; // seconds since 1970
    base::json::Boxed offer_;
};

// Refuses a result that a browser wouldn't take.
Outcome<void> check_output(const base::json::Value& result, std::string_view refusal);

} // namespace keldo_cli::native_host::qr_signing
