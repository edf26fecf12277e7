#pragma once

#include "base/descriptor.h"
#include "keldo_cli/folder.h"
#include "keldo_cli/home.h"
#include "keldo_cli/payload/request.h"
#include "keldo_cli/proposals/proposal.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The inbox: requests that wait for the user's approval, and what became of them. A proposal is a folder, and
// everything that happens to it is one rename, so that no crash loses or doubles anything. What may have reached a
// phone is never pending again.
namespace keldo_cli::proposals
{

using keldo_wire::qr::UrMessage;
using payload::Request;

// A proposal that is being signed. Nobody else can change it until this is gone.
struct QrClaim {
    Proposal proposal;
    Request request;
    base::Descriptor lock;
};

// How a request gets to the phone and the answer back.
struct Road {
    // All that can fail before the request leaves: the proposal is still pending then.
    std::function<Outcome<void>(const Request& request)> prepare;
    std::function<Outcome<UrMessage>(const Request& request)> send; // the store checks the answer
};

// A proposal with the answer that the phone's owner approved. If that couldn't be recorded, this is all there is of it:
// show it together with the failure.
struct Signed {
    Proposal proposal;
    std::optional<Failure> unrecorded;
};

struct Exchange {
    Request request;
    UrMessage response;
};

// An entry of the inbox that can't be read.
struct Skipped {
    std::string name; // any bytes
    std::string reason;
    bool is_closed = false; // only because of its permissions, which can be mended
};

struct Listing {
    std::vector<Proposal> proposals; // the newest first, without their results
    std::vector<Skipped> skipped;
    std::size_t omitted = 0; // proposals beyond the bounds
};

class Store
{
public:
    explicit Store(const Home& home);

    Outcome<Proposal> create(const Request& request, std::string title, std::optional<std::string> note) const;
    Outcome<Proposal> show(std::string_view id) const;
    Outcome<Proposal> reject(std::string_view id) const;

    // Keeps every other process from changing a proposal, until the descriptor is closed.
    Outcome<base::Descriptor> lock(std::string_view id) const;

    // Only what has the digest that the user approved is sent, and only once.
    Outcome<Signed> sign_with(std::string_view id, std::string_view expected_sha256, const Road& road) const;

    // The same in two steps, for a request that is shown as codes. An answer to another request changes nothing, and
    // the claim stays open for the right one. The deadline is in seconds since 1970.
    Outcome<QrClaim> begin_qr(std::string_view id, std::string_view expected_sha256,
                              const std::function<Outcome<void>(const Request& request)>& prepare) const;
    Outcome<Signed> finish_qr(const QrClaim& claim, UrMessage response, std::uint64_t deadline) const;

    Outcome<Exchange> signed_exchange(std::string_view id) const;

    // At most `max_count` proposals, whose JSON takes at most `max_bytes` as a list.
    Outcome<Listing> list_limited(std::size_t max_count, std::size_t max_bytes) const;
    Outcome<Listing> list_report() const { return list_limited(2000, (1 << 20) - 1); }

    // Take entries out of the inbox. Nothing is deleted.
    Outcome<void> archive(std::string_view id) const;
    Outcome<std::vector<std::string>> archive_finished() const;
    Outcome<std::vector<std::string>> quarantine_malformed() const;

private:
    enum class Results : bool { Leave, Read };

    struct Stored {
        Proposal proposal;
        Request request;
    };

    struct ClaimWords {
        std::string_view bad_digest;
        std::string_view other_digest;
    };

    Outcome<bool> exists() const;
    Outcome<Folder> directory(std::string_view id) const;
    Outcome<Stored> load(std::string_view id, Results results) const;
    Outcome<void> finish(const Proposal& proposal) const;

    Outcome<QrClaim> claim(std::string_view id, std::string_view expected_sha256, const ClaimWords& words) const;
    Outcome<void> begin_attempt(Proposal& proposal) const;
    Outcome<void> check_unchanged(const QrClaim& claim) const;
    Outcome<Signed> record(const QrClaim& claim, payload::Answer answer) const;

    Outcome<Listing> list_all() const;
    Outcome<void> move_aside(std::string_view name, std::string_view side, std::string_view new_name) const;
    bool is_malformed(std::string_view name) const;

    Home home_;
    Folder root_;
};

} // namespace keldo_cli::proposals
