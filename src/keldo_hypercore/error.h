/*
 * Carries failures as values: a function returns a Result, and bad() makes the failing one from a
 * reason.
 */
#pragma once

#include "base/result.h"

#include <expected>
#include <string>
#include <string_view>
#include <utility>

namespace keldo_hypercore
{

// Why a request or a response is refused.
struct Error {
    std::string reason;

    // Not explicit, so a string converts to an error by itself.
    Error(std::string why) : reason(std::move(why)) {}
    std::string message() const { return "invalid HyperCore request: " + reason; }
    std::string debug() const;
    bool operator==(const Error&) const = default;
};

template<class T>
using Result = std::expected<T, Error>;

// The returned value converts to a Result of any type, so callers needn't name theirs.
inline std::unexpected<Error> bad(std::string_view reason)
{
    return std::unexpected(Error(std::string(reason)));
}

} // namespace keldo_hypercore
