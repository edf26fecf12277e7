#include "keldo_cli/commands/run.h"

#include <fmt/format.h>

namespace keldo_cli::commands
{

std::unexpected<Failure> not_built(std::string_view what)
{
    return std::unexpected(Failure(fmt::format("{} is not part of this build yet; nothing was done", what)));
}

} // namespace keldo_cli::commands
