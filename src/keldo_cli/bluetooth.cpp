#include "keldo_cli/bluetooth.h"

#include "keldo_cli/helper.h"

#include <cerrno>

#include <fmt/format.h>

namespace keldo_cli::transport
{

Result<void> BleCentral::check()
{
    // Where there is no Bluetooth, the companion says so and ends at once.
    constexpr std::chrono::milliseconds moment{300};
    auto stream = TRY(helper::HelperStream::spawn(TRY(helper::path()), helper::arguments("ble", moment), moment));
    base::ByteArray<1> nothing;
    const auto read = stream.read(nothing);
    if (!read && read.error().number != ETIMEDOUT)
        return std::unexpected(error::Config{fmt::format("{}. Bluetooth needs an adapter that is switched on, and on "
                                                         "Linux the service of the package bluez",
                                                         read.error().text)});
    return {};
}

Result<std::unique_ptr<Transport>> BleCentral::connect(const std::optional<std::string>& device,
                                                       std::chrono::milliseconds limit)
{
    const auto program = TRY(helper::path());
    auto arguments = helper::arguments("ble", limit);
    if (device)
        arguments.insert(arguments.end(), {"--device", *device});
    auto stream = TRY(helper::HelperStream::spawn(program, arguments, limit));
    return std::make_unique<Framed>(std::make_unique<helper::HelperStream>(std::move(stream)));
}

} // namespace keldo_cli::transport
