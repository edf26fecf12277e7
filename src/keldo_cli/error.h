#pragma once

#include "base/result.h"
#include "keldo_wire/error.h"

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

namespace keldo_cli::error
{

using Wire = keldo_wire::Error;

// A failure of the operating system, in its own words.
struct Io {
    int number = 0; // errno, or 0 where the failure has none
    std::string text;

    static Io of(int number);
    static Io last(); // from errno
    bool operator==(const Io&) const = default;
};

struct PeerHungUp {
    std::string_view detail; // a constant text
    bool operator==(const PeerHungUp&) const = default;
};

struct Protocol {
    std::string text;
    bool operator==(const Protocol&) const = default;
};

// The phone said no, with a reason in its own words: untrusted text, which messages show in quoted form.
struct Refused {
    std::uint64_t code = 0;
    std::string reason;
    bool operator==(const Refused&) const = default;
};

struct BleNotBuilt {
    bool operator==(const BleNotBuilt&) const = default;
};

struct Config {
    std::string text;
    bool operator==(const Config&) const = default;
};

struct Payload {
    std::string text;
    bool operator==(const Payload&) const = default;
};

// What went wrong in the coordinator. Return one as `std::unexpected(error::Payload{"..."})`; the wire protocol's
// errors and the operating system's become one by themselves.
struct Error : std::variant<Wire, Io, PeerHungUp, Protocol, Refused, BleNotBuilt, Config, Payload> {
    using variant::variant;

    std::string message() const;
    std::string debug() const;

    // The message of the error that this one wraps; only Wire and Io have one.
    std::optional<std::string> cause() const;

    template<class Kind>
    const Kind* as() const
    {
        return std::get_if<Kind>(this);
    }
};

} // namespace keldo_cli::error

namespace keldo_cli
{

using error::Error;

template<class T>
using Result = std::expected<T, Error>;

// The result of something that fails only when the operating system refuses it.
template<class T>
using IoResult = std::expected<T, error::Io>;

} // namespace keldo_cli
