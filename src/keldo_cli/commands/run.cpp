#include "keldo_cli/commands/run.h"

#include "keldo_cli/files.h"

#include <fmt/format.h>

namespace keldo_cli::commands
{

Outcome<base::Bytes> read_bounded(const Path& path, std::size_t limit, std::string_view refusal)
{
    auto content = [&]() -> files::Result<base::Bytes> { return files::read(TRY(files::open_regular(path)), limit); }();
    if (content)
        return *std::move(content);
    const auto& problem = content.error();
    if (problem.fault == files::Fault::NotRegular || problem.fault == files::Fault::TooLarge)
        return std::unexpected(Failure(std::string(refusal)));
    return std::unexpected(Failure(problem.io).in(fmt::format("reading {}", path.string())));
}

std::unexpected<Failure> not_built(std::string_view what)
{
    return std::unexpected(Failure(fmt::format("{} is not part of this build yet; nothing was done", what)));
}

} // namespace keldo_cli::commands
