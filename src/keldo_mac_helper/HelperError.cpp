#include "keldo_mac_helper/HelperError.h"

#include "base/text.h"
#include "keldo_mac_helper/Options.h"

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
    // Only the usage has several lines. Other line breaks come from outside, as in the name of a file.
    auto own = '\n' + std::string(usage);
    if (!text.ends_with(own))
        own = text.ends_with(usage) ? usage : "";
    text.remove_suffix(own.size());
    const auto line = base::neutralize(text) + own + '\n';
    // Nobody is left to tell when standard error is closed.
    [[maybe_unused]] const auto written = ::write(STDERR_FILENO, line.data(), line.size());
}

} // namespace keldo_mac_helper
