#include "keldo_cli/folder.h"

#include "keldo_cli/cancel.h"

#include <cerrno>

#include <fmt/format.h>

namespace keldo_cli
{
namespace
{

constexpr std::string_view new_folder = ".new-";

// Where the store has no words of its own for a problem, the system's are used. The path is added, because the system's
// words alone don't tell what to mend.
std::unexpected<Failure> refuse_in(std::string_view words, const files::Problem& problem, const files::Path& path,
                                   std::size_t limit = 0)
{
    if (words.empty())
        return std::unexpected(
            Failure(error::Io{problem.io.number, fmt::format("I/O: {} ({})", problem.io.text, path.string())}));
    auto text = fmt::format(fmt::runtime(words), fmt::arg("path", path.string()), fmt::arg("mode", problem.mode),
                            fmt::arg("limit", limit));
    // Wrong permissions don't mean that the content is damaged, so callers see them as a refusal by the system.
    return std::unexpected(Failure(error::Io{problem.fault == files::Fault::Mode ? EACCES : 0, std::move(text)}));
}

bool is_left_over(std::string_view entry, std::string_view name)
{
    if (entry.starts_with(new_folder))
        return name.empty() || entry.substr(new_folder.size()) == name;
    return entry.starts_with(name.empty() ? "." : fmt::format(".{}.", name)) && entry.ends_with(".tmp");
}

} // namespace

const FolderRules proposal_rules = {
    .link = "proposal directory must not be a symlink: {path}",
    .no_directory = "proposal directory must not be a symlink: {path}",
    .directory_mode = "proposal directory must have mode 0700: {path}",
    .file_link = "proposal file must be a regular file: {path}",
    .no_file = "proposal file must be a regular file: {path}",
    .file_mode = "proposal file must have mode 0600",
    .too_large = "file exceeds {limit} byte limit",
};

std::unexpected<Failure> Folder::refuse(const files::Problem& problem, const files::Path& path, std::size_t limit) const
{
    const auto words = [&]() -> std::string_view {
        switch (problem.fault) {
        case files::Fault::Link:
            return rules_->file_link;
        case files::Fault::NotRegular:
            return rules_->no_file;
        case files::Fault::Mode:
            return rules_->file_mode;
        case files::Fault::TooLarge:
            return rules_->too_large;
        default:
            return problem.missing() ? rules_->missing : problem.io.number == EEXIST ? rules_->existing : "";
        }
    }();
    return refuse_in(words, problem, path, limit);
}

std::unexpected<Failure> Folder::refuse_directory(const files::Problem& problem) const
{
    const auto words = problem.fault == files::Fault::Link           ? rules_->link
                       : problem.fault == files::Fault::NotDirectory ? rules_->no_directory
                       : problem.fault == files::Fault::Mode         ? rules_->directory_mode
                                                                     : "";
    return refuse_in(words, problem, path_);
}

Outcome<void> Folder::check() const
{
    if (const auto checked = files::check_directory(path_, rules_->denied); !checked)
        return refuse_directory(checked.error());
    return {};
}

Outcome<void> Folder::create() const
{
    if (const auto created = files::create_directories(path_); !created)
        return refuse_directory(created.error());
    return check();
}

Outcome<bool> Folder::exists() const
{
    const auto found = files::exists(path_);
    if (!found)
        return refuse_directory(found.error());
    return *found;
}

Outcome<bool> Folder::has(std::string_view name) const
{
    if (const auto checked = files::check_directory(path_, rules_->denied); !checked)
        return checked.error().missing() ? Outcome<bool>(false) : refuse_directory(checked.error());
    const auto found = files::exists(path_ / name);
    if (!found)
        return refuse(found.error(), path_ / name);
    return *found;
}

Outcome<std::vector<std::string>> Folder::names() const
{
    TRY(check());
    auto names = files::names(path_);
    if (!names)
        return refuse_directory(names.error());
    return *std::move(names);
}

Outcome<base::Descriptor> Folder::open(std::string_view name) const
{
    const auto path = path_ / name;
    const auto checked = files::check_directory(path_, rules_->denied);
    if (!checked && !checked.error().missing())
        return refuse_directory(checked.error());
    auto file = files::open_private(path);
    if (!file)
        return refuse(file.error(), path);
    return *std::move(file);
}

Outcome<base::Bytes> Folder::read(std::string_view name, std::size_t limit) const
{
    const auto file = TRY(open(name));
    auto bytes = files::read(file, limit);
    if (!bytes)
        return refuse(bytes.error(), path_ / name, limit);
    return *std::move(bytes);
}

Outcome<void> Folder::write(std::string_view name, base::ByteView bytes, files::Existing existing) const
{
    TRY(check());
    if (const auto written = files::write(path_ / name, bytes, existing); !written)
        return refuse(written.error(), path_ / name);
    return {};
}

Outcome<void> Folder::remove(std::string_view name) const
{
    TRY(check());
    if (const auto removed = files::remove(path_ / name); !removed)
        return refuse(removed.error(), path_ / name);
    return {};
}

Outcome<void> Folder::move(std::string_view name, const Folder& to, std::string_view new_name) const
{
    TRY(check());
    TRY(to.check());
    const auto target = to.path_ / new_name;
    auto moved = files::move(path_ / name, target);
    if (moved)
        moved = files::sync_directory(to.path_);
    if (moved && to.path_ != path_)
        moved = files::sync_directory(path_);
    if (!moved)
        return refuse(moved.error(), target);
    return {};
}

Outcome<void> Folder::add(std::string_view name, std::span<const File> files) const
{
    TRY(check());
    const auto staging = within(fmt::format("{}{}", new_folder, name));
    if (const auto created = files::create_new_directory(staging.path_); !created)
        return refuse(created.error(), staging.path_);
    const auto added = [&]() -> Outcome<void> {
        for (const auto& file : files) {
            const auto path = staging.path_ / file.name;
            if (const auto written = files::write_new(path, file.bytes); !written)
                return refuse(written.error(), path);
        }
        if (const auto synced = files::sync_directory(staging.path_); !synced)
            return refuse(synced.error(), staging.path_);
        return move(staging.path_.filename().string(), *this, name);
    }();
    std::error_code ignored;
    if (!added)
        std::filesystem::remove_all(staging.path_, ignored);
    return added;
}

Outcome<base::Descriptor> Folder::lock(std::string_view name, std::string_view busy,
                                       std::chrono::milliseconds patience) const
{
    return locked(TRY(open(name)), name, busy, patience);
}

Outcome<base::Descriptor> Folder::make_lock(std::string_view name, std::string_view busy,
                                            std::chrono::milliseconds patience) const
{
    TRY(check());
    return locked(files::open_lock(path_ / name), name, busy, patience);
}

Outcome<base::Descriptor> Folder::locked(files::Result<base::Descriptor> file, std::string_view name,
                                         std::string_view busy, std::chrono::milliseconds patience) const
{
    if (!file)
        return refuse(file.error(), path_ / name);
    constexpr std::chrono::milliseconds interval{20};
    auto locked = files::lock(*file);
    const auto is_busy = [&] { return !locked && locked.error().fault == files::Fault::Busy; };
    for (; is_busy() && patience > patience.zero() && pause(interval); patience -= interval)
        locked = files::lock(*file);
    if (locked)
        return *std::move(file);
    return std::unexpected(Failure(locked.error().fault == files::Fault::Busy
                                       ? "lock acquisition failed because the operation would block"
                                       : "lock acquisition failed due to I/O error")
                               .in(std::string(busy)));
}

Outcome<base::Descriptor> Folder::enter() const
{
    TRY(check());
    auto writers = files::open_directory(path_);
    if (!writers)
        return refuse_directory(writers.error());
    if (files::lock(*writers))
        sweep();
    if (const auto shared = files::share(*writers); !shared)
        return refuse_directory(shared.error());
    return *std::move(writers);
}

void Folder::sweep(std::string_view name) const
{
    const auto names = files::names(path_);
    if (!names)
        return;
    std::error_code ignored;
    for (const auto& entry : *names)
        if (is_left_over(entry, name))
            std::filesystem::remove_all(path_ / entry, ignored);
}

} // namespace keldo_cli
