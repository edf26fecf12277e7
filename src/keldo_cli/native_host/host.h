#pragma once

#include "keldo_cli/home.h"
#include "keldo_cli/hypercore.h"
#include "keldo_cli/native_host/channel.h"
#include "keldo_cli/native_host/message.h"
#include "keldo_cli/native_host/qr_signing.h"
#include "keldo_cli/native_host/signing.h"
#include "keldo_cli/scan.h"
#include "keldo_wire/handshake/invite.h"

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

// Serves one browser extension, from the moment in which the browser starts this program until it closes its end.
namespace keldo_cli::native_host
{

Outcome<void> run(const Home& home);

using Clock = std::chrono::steady_clock;

// The texts that the extension sends, or why no more can be read.
using Frames = Channel<Outcome<std::string>>;

// What is remembered between two requests of the extension. None of it outlives the session.
struct Host {
    const Home& home;
    Frames& frames;
    Clock::time_point deadline = Clock::now() + std::chrono::seconds(300);
    std::string request_id = {}; // of the request that is being answered

    std::optional<signing::Prepared> prepared = {};
    std::optional<scan::Slot> answer = {}; // the codes that may answer it
    std::optional<qr_signing::Session> qr_session = {};
    std::optional<keldo_wire::handshake::PairingInvite> invitation = {};
    scan::Slot accounts{keldo_wire::qr::UrType::KeldoAccountExport};
    scan::Slot syncs{keldo_wire::qr::UrType::KeldoAddressSync};
    scan::Slot hypercore_answers = hypercore::answer_slot();
    scan::Budget scanned{"native QR frame budget exhausted"};

    // The time that is left for a job.
    Outcome<std::chrono::milliseconds> remaining() const;

    // Keeps the session open at least until what was handed to the extension expires.
    void extend(std::chrono::seconds from_now);

    Outcome<void> check_token(std::string_view token);

    // The next text of the extension; nothing once the browser has closed its end.
    Outcome<std::optional<std::string>> receive();
};

// Answers one request.
Outcome<Value> dispatch(Host& host, Request&& request);

} // namespace keldo_cli::native_host
