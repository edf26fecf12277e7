#include "keldo_cli/bluetooth.h"

namespace keldo_cli::transport
{

Result<std::unique_ptr<Transport>> BleCentral::connect(const std::optional<std::string>&, std::chrono::milliseconds)
{
    return std::unexpected(error::BleNotBuilt{});
}

} // namespace keldo_cli::transport
