#pragma once

#include "base/result.h"
#include "keldo_cli/error.h"
#include "keldo_decode/error.h"
#include "keldo_hypercore/error.h"

#include <expected>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace keldo_cli
{

// An error as a command returns it: a message with the chain of what caused it, outermost first. Every error of the
// libraries becomes one by itself, so that TRY works on their results; `Failure("...")` is a message without a cause.
class Failure
{
public:
    explicit Failure(std::string message) : chain_{std::move(message)} {}
    Failure(const Error& error);
    Failure(const keldo_wire::Error& error) : Failure(error.message()) {}
    Failure(const keldo_hypercore::Error& error) : Failure(error.message()) {}
    Failure(const keldo_decode::DecodeError& error) : Failure(error.message()) {}
    Failure(const error::Io& error) : Failure(error.text) { system_error_ = error.number; }

    const std::string& message() const { return chain_.front(); }
    const std::vector<std::string>& chain() const { return chain_; }

    // errno, when it was the operating system that refused; else 0.
    int system_error() const { return system_error_; }

    // The same failure under a phrase that says what was being done, as in "reading transfer.psbt".
    Failure in(std::string context) &&;

    // All of it on one line, as in "reading transfer.psbt: No such file or directory".
    std::string line() const;

    // The report of the program: "Error: ", the message, and the causes below it.
    std::string report() const;

private:
    std::vector<std::string> chain_;
    int system_error_ = 0;
};

template<class T>
using Outcome = std::expected<T, Failure>;

inline std::unexpected<Failure> refuse(std::string_view message)
{
    return std::unexpected(Failure(std::string(message)));
}

// A result of a function whose errors are plain texts.
template<class T>
Outcome<T> stated(std::expected<T, std::string>&& result)
{
    if (!result)
        return std::unexpected(Failure(std::move(result).error()));
    return *std::move(result);
}

// Puts a phrase in front of whatever error a result holds.
template<class T, class E>
Outcome<T> during(std::string context, std::expected<T, E>&& result)
{
    if (!result)
        return std::unexpected(Failure(std::move(result).error()).in(std::move(context)));
    if constexpr (std::is_void_v<T>)
        return {};
    else
        return *std::move(result);
}

} // namespace keldo_cli
