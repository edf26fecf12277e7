#pragma once

#include "base/json.h"
#include "keldo_cli/failure.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// What passes between a browser and the program that it starts: JSON texts, each behind its length.
namespace keldo_cli::native_host
{

using base::json::Value;

// The next message of the standard input; nothing at its end, where no message has begun.
Outcome<std::optional<std::string>> read_frame();
Outcome<void> write_frame(const Value& message);

// One question of the extension.
struct Request {
    std::uint8_t v = 0;
    std::string id; // comes back with the answer
    std::string method;
    base::json::Boxed params; // an object

    static Outcome<Request> parse(std::string_view text);
    static const base::json::Record record;
};

Value success(std::string_view id, Value result);
Value failure(std::string_view id, std::string_view message, std::string_view code = "NATIVE_ERROR");
Value failure(std::string_view id, const Failure& failure); // of its outermost message, without the causes

} // namespace keldo_cli::native_host
