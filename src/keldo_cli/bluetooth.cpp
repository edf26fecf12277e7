/*
 * Starts the desktop companion as a child process, either to learn whether it can look for phones
 * or to carry a framed conversation with one.
 */
#include "keldo_cli/bluetooth.h"

#include "keldo_cli/helper.h"

namespace keldo_cli::transport
{
namespace
{

Result<helper::HelperStream> start(const std::optional<std::string>& device, std::chrono::milliseconds limit,
                                   process::Errors errors)
{
    // The limit goes both into the companion's arguments and to the stream that runs it.
    auto arguments = helper::arguments("ble", limit);
    if (device)
        arguments.insert(arguments.end(), {"--device", *device});
    return helper::HelperStream::spawn(TRY(helper::path()), arguments, limit, errors);
}

} // namespace

Result<void> BleCentral::check(const std::optional<std::string>& device)
{
    // The first thing that the companion says is that it looks for phones, or why it can't.
    auto companion = TRY(start(device, std::chrono::seconds(30), process::Errors::Read));
    base::ByteArray<4096> buffer;
    const auto length = TRY(companion.read(buffer));
    const auto said = base::text_of(base::ByteView(buffer).first(length));
    // Silence counts as success, like the report of a scan. Otherwise the first line becomes the
    // error: "no adapter\ndetails" gives "no adapter", and a text without a line break is taken
    // whole.
    if (said.empty() || said.starts_with("scanning "))
        return {};
    return std::unexpected(error::Config{std::string(said.substr(0, said.find('\n')))});
}

Result<std::unique_ptr<Transport>> BleCentral::connect(const std::optional<std::string>& device,
                                                       std::chrono::milliseconds limit)
{
    auto stream = TRY(start(device, limit, helper::messages));
    return std::make_unique<Framed>(std::make_unique<helper::HelperStream>(std::move(stream)));
}

} // namespace keldo_cli::transport
