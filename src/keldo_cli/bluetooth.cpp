#include "keldo_cli/bluetooth.h"

#include "keldo_cli/helper.h"

namespace keldo_cli::transport
{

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
