/*
 * Turns the coordinator's errors into text: a message for people, a debug form that names the kind
 * of error, and the text of a wrapped error. The first two visit the variant with one lambda for
 * each alternative, so a new alternative needs a case in both or the code won't compile.
 */
#include "keldo_cli/error.h"

#include "base/text.h"

#include <cerrno>
#include <system_error>

#include <fmt/format.h>

namespace keldo_cli::error
{
namespace
{

using base::quote;

// Merges several lambdas into one callable. The using line puts their call operators into one
// overload set, from which the alternative's type picks.
template<class... Cases>
struct Match : Cases... {
    using Cases::operator()...;
};

} // namespace

Io Io::of(int number)
{
    return {number, std::system_category().message(number)};
}

Io Io::last()
{
    // Any library call in between may change errno, so this has to follow the failed call
    // directly.
    return of(errno);
}

std::string Error::message() const
{
    return std::visit(
        Match{
            [](const Wire& wire) { return wire.message(); },
            [](const Io& io) { return "I/O: " + io.text; },
            [](const PeerHungUp& peer) { return fmt::format("Keldo ended the connection {}", peer.detail); },
            [](const Protocol& protocol) { return "protocol: " + protocol.text; },
            [](const Refused& refused) {
                return fmt::format("Keldo refused (code {}): {}", refused.code, quote(refused.reason));
            },
            [](BleNotBuilt) { return std::string("BLE requires macOS and the keldo-mac-helper desktop companion"); },
            [](const Config& config) { return config.text; },
            [](const Payload& payload) { return "payload: " + payload.text; },
        },
        *this);
}

std::string Error::debug() const
{
    return std::visit(Match{
                          [](const Wire& wire) { return fmt::format("Wire({})", wire.debug()); },
                          [](const Io& io) { return fmt::format("Io({}, {})", io.number, quote(io.text)); },
                          [](const PeerHungUp& peer) { return fmt::format("PeerHungUp({})", quote(peer.detail)); },
                          [](const Protocol& protocol) { return fmt::format("Protocol({})", quote(protocol.text)); },
                          [](const Refused& refused) {
                              // Doubled braces print as single ones, so code 3 begins with
                              // `Refused { code: 3, reason: `.
                              return fmt::format("Refused {{ code: {}, reason: {} }}", refused.code,
                                                 quote(refused.reason));
                          },
                          [](BleNotBuilt) { return std::string("BleNotBuilt"); },
                          [](const Config& config) { return fmt::format("Config({})", quote(config.text)); },
                          [](const Payload& payload) { return fmt::format("Payload({})", quote(payload.text)); },
                      },
                      *this);
}

std::optional<std::string> Error::cause() const
{
    if (const auto* const wire = as<Wire>())
        return wire->message();
    // The text comes without the "I/O: " that message puts before it.
    if (const auto* const io = as<Io>())
        return io->text;
    // A Failure made from one of the other kinds has a chain of one entry.
    return std::nullopt;
}

} // namespace keldo_cli::error
