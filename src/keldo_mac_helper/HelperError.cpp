#include "keldo_mac_helper/HelperError.h"

#include <system_error>

#include <unistd.h>

namespace keldo_mac_helper
{

std::string systemText(int errorNumber)
{
    return std::system_category().message(errorNumber);
}

void diagnostic(std::string_view text)
{
    std::string line(text);
    line += '\n';
    // Nobody is left to tell when standard error is closed.
    [[maybe_unused]] const auto written = ::write(STDERR_FILENO, line.data(), line.size());
}

} // namespace keldo_mac_helper
