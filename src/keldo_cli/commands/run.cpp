/*
 * Helpers that the commands share for files named by the user and for output that must not get
 * lost. `check_out` runs before an approval is asked for and `save_out` after it; both resolve
 * links with `target_of`, so that the file checked is the file written. The output helpers print
 * JSON on one line and, for results that can't be undone, fall back to the error output.
 */
#include "keldo_cli/commands/run.h"

#include "keldo_cli/console.h"
#include "keldo_cli/text.h"

#include <cerrno>

#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

namespace keldo_cli::commands
{
namespace
{

// A file that is replaced stays as private as it was.
unsigned mode_for(const Path& path)
{
    // A file that doesn't exist gets the ordinary mode. For an existing one the mask can only take
    // permissions away, never add any.
    std::error_code missing;
    const auto status = std::filesystem::status(path, missing);
    return std::filesystem::exists(status) ? static_cast<unsigned>(status.permissions()) & files::ordinary
                                           : files::ordinary;
}

// Names the path as the user typed it, even when a link's target was the one that failed.
Failure writing(const Path& path, Failure cause)
{
    return std::move(cause).in(fmt::format("writing {}", path.string()));
}

// If the path is a link, its target is written and the link stays, even if the target doesn't exist yet. Opening the
// link lets the system decide whether to follow it: in a folder for everybody, another user's link may lead to a file
// of this user's.
Outcome<Path> target_of(const Path& path)
{
    std::error_code error;
    if (!std::filesystem::is_symlink(path, error))
        return path;
    // The open neither creates nor truncates, and O_NONBLOCK keeps it from waiting on a pipe. Only
    // EACCES is final: a missing target also fails to open, but is allowed.
    const base::Descriptor opened(::open(path.c_str(), O_WRONLY | O_NONBLOCK | O_CLOEXEC));
    if (opened.number() < 0 && errno == EACCES)
        return std::unexpected(writing(path, error::Io::last()));
    // `canonical` fails for a target that doesn't exist yet, so the link is then read by hand,
    // relative to its own folder: out/a pointing to b gives out/b.
    auto target = std::filesystem::canonical(path, error);
    return error ? path.parent_path() / std::filesystem::read_symlink(path, error) : target;
}

} // namespace

Outcome<void> check_out(const Path& path, files::Existing existing)
{
    std::error_code missing;
    // Looks at the link itself, so with Keep even a link whose target is missing counts as
    // existing.
    const auto status = std::filesystem::symlink_status(path, missing);
    if (existing == files::Existing::Keep && std::filesystem::exists(status))
        return refuse(fmt::format("{} exists already (choose another --out)", path.string()));
    const auto target = TRY(target_of(path));
    const bool replaces = std::filesystem::exists(target, missing);
    if (!target.has_filename() || (replaces && !std::filesystem::is_regular_file(target, missing)))
        return refuse(fmt::format("{} is not a regular file (choose another --out)", path.string()));
    // The folder must be writable too, even when the file exists already.
    if (::access(files::folder_of(target).c_str(), W_OK | X_OK) != 0 ||
        (replaces && ::access(target.c_str(), W_OK) != 0))
        return std::unexpected(writing(path, error::Io::last()));
    return {};
}

Outcome<void> save_out(const Path& path, base::ByteView content, files::Existing existing)
{
    // With Keep a link isn't followed; the path is written as given.
    const auto target = existing == files::Existing::Replace ? TRY(target_of(path)) : path;
    const auto saved = files::write(target, content, existing, mode_for(target));
    if (!saved)
        return std::unexpected(writing(path, saved.error().io));
    return {};
}

Outcome<base::Bytes> read_bounded(const Path& path, std::size_t limit, std::string_view refusal)
{
    // The lambda catches what TRY returns, so a failed open lands in `content` and is sorted below
    // like a failed read.
    auto content = [&]() -> files::Result<base::Bytes> { return files::read(TRY(files::open_regular(path)), limit); }();
    if (content)
        return *std::move(content);
    const auto& problem = content.error();
    if (problem.fault == files::Fault::NotRegular || problem.fault == files::Fault::TooLarge)
        return refuse(refusal);
    return std::unexpected(Failure(problem.io).in(fmt::format("reading {}", path.string())));
}

std::string json_line(std::string_view json)
{
    return text::escape_json(json) + '\n';
}

Outcome<void> print_json(std::string_view json)
{
    return console::print(json_line(json));
}

Outcome<void> report_done(std::string_view text)
{
    const auto printed = console::print(text);
    if (!printed)
        console::notice(text);
    return printed;
}

std::unexpected<Failure> unrecorded(Failure reason)
{
    return std::unexpected(
        std::move(reason).in("Keldo signed, but the answer could not be recorded; keep what is printed"));
}

} // namespace keldo_cli::commands
