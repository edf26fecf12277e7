/*
 * Turns the arguments behind the mode into `Options`, starting from the defaults. `parse` takes
 * them in pairs and hands each to `set`, which knows the names that the mode allows and has the
 * value parsed. The first pair that is refused ends it with an error.
 */
#include "keldo_mac_helper/Options.h"

#include <cmath>
#include <cstdlib>

#include <fmt/format.h>

namespace keldo_mac_helper
{

const std::string_view usage = "Usage: keldo-mac-helper ble [--timeout SECONDS] [--device UUID]\n"
                               "       keldo-mac-helper scan-qr [--timeout SECONDS]\n"
                               "       keldo-mac-helper --self-test\n"
                               "       keldo-mac-helper decode-qr IMAGE\n"
                               "BLE: u32 big-endian framed stream on stdin/stdout. Diagnostics only on stderr.\n"
                               "Camera: UR QR text lines on stdout, no saved images; EOF/parent exit stops capture.\n"
                               "The default deadline is 300 seconds; allowed range is 1...3600 seconds.";

namespace
{

std::optional<platform::Seconds> parseSeconds(const std::string& text)
{
    // `strtod` skips leading white space by itself, so " 5" would otherwise pass as 5.
    if (text.empty() || std::isspace(static_cast<unsigned char>(text.front())) != 0)
        return std::nullopt;
    char* end = nullptr;
    const double seconds = std::strtod(text.c_str(), &end);
    // A comparison with a value that is no number is false.
    if (*end != '\0' || !(seconds >= 1 && seconds <= 3600))
        return std::nullopt;
    return platform::Seconds(seconds);
}

// Whether there is a value to assign.
bool assign(auto& target, const auto& value)
{
    // Without a value the target keeps what it had.
    if (value)
        target = *value;
    return value.has_value();
}

bool set(Options& options, std::string_view mode, std::string_view name, const std::string& value)
{
    if (name == "--timeout")
        return assign(options.deadline, parseSeconds(value));
    // In another mode this name falls through and is refused like an unknown one.
    if (name == "--device" && mode == "ble")
        return assign(options.device, platform::UUID::parse(value));
    return false;
}

} // namespace

Result<Options> Options::parse(std::string_view mode, std::span<const std::string> arguments)
{
    Options options;
    for (; !arguments.empty(); arguments = arguments.subspan(2)) {
        const auto& name = arguments[0];
        // A single argument left over must be caught here, before the loop steps on by two and
        // past the end.
        if (arguments.size() == 1)
            return failure("missing value for " + name);
        const auto& value = arguments[1];
        if (!set(options, mode, name, value))
            return failure(fmt::format("invalid option/value: {} {}\n{}", name, value, usage));
    }
    return options;
}

} // namespace keldo_mac_helper
