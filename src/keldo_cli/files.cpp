#include "keldo_cli/files.h"

#include "base/text.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace keldo_cli::files
{
namespace
{

constexpr unsigned all_of_others = 077;

std::atomic<std::uint64_t> next_temporary = 0;

std::unexpected<Problem> system_problem()
{
    const int number = errno;
    return std::unexpected(Problem{number == ELOOP ? Fault::Link : Fault::System, error::Io::of(number)});
}

template<class Call>
auto retried(Call call)
{
    auto result = call();
    while (result < 0 && errno == EINTR)
        result = call();
    return result;
}

Result<void> succeeded(int result)
{
    if (result < 0)
        return system_problem();
    return {};
}

Result<base::Descriptor> open(const Path& path, int flags, mode_t mode = 0)
{
    const int number = retried([&] { return ::open(path.c_str(), flags | O_CLOEXEC, mode); });
    if (number < 0)
        return system_problem();
    return base::Descriptor(number);
}

// The file is looked at once it is open, so that nobody can put another in its place in between. O_NONBLOCK keeps a
// pipe of that name from holding the program up before it is refused, and means nothing for a regular file.
Result<base::Descriptor> open_checked(const Path& path, int flags, unsigned denied)
{
    auto file = open(path, flags | O_NONBLOCK, S_IRUSR | S_IWUSR);
    if (!file && file.error().io.number == EISDIR) // a folder can't be opened for writing
        return std::unexpected(Problem{Fault::NotRegular});
    if (!file)
        return file;
    struct stat status = {};
    TRY(succeeded(::fstat(file->number(), &status)));
    if (!S_ISREG(status.st_mode))
        return std::unexpected(Problem{Fault::NotRegular});
    if ((status.st_mode & denied) != 0)
        return std::unexpected(Problem{Fault::Mode, {}, status.st_mode & 0777});
    return file;
}

Result<void> flush(const base::Descriptor& file)
{
#ifdef F_FULLFSYNC
    return succeeded(retried([&] { return ::fcntl(file.number(), F_FULLFSYNC); }));
#else
    return succeeded(retried([&] { return ::fsync(file.number()); }));
#endif
}

Path temporary_for(const Path& path)
{
    const auto name = base::neutralize(path.filename().string(), 200); // the longest names leave no room for more
    return path.parent_path() / fmt::format(".{}.{}.{}.tmp", name, ::getpid(), next_temporary++);
}

// Writes under a name that nothing else uses. The first names may be taken by files that a crashed process left behind.
Result<Path> write_temporary(const Path& path, base::ByteView bytes, unsigned mode)
{
    for (;;) {
        auto temporary = temporary_for(path);
        const auto written = write_new(temporary, bytes, mode);
        if (written)
            return temporary;
        if (written.error().io.number == EEXIST)
            continue;
        ::unlink(temporary.c_str());
        return std::unexpected(written.error());
    }
}

// For systems and network drives on which renaming can't refuse to replace a file. Folders can't have hard links, but
// renaming never replaces a folder that has something in it.
Result<void> move_by_link(const Path& from, const Path& to)
{
    struct stat status = {};
    TRY(succeeded(::lstat(from.c_str(), &status)));
    if (S_ISDIR(status.st_mode))
        return succeeded(::rename(from.c_str(), to.c_str()));
    TRY(succeeded(::link(from.c_str(), to.c_str())));
    return succeeded(::unlink(from.c_str()));
}

} // namespace

bool Problem::missing() const
{
    return io.number == ENOENT;
}

Path folder_of(const Path& path)
{
    return path.has_parent_path() ? path.parent_path() : ".";
}

Result<void> check_directory(const Path& path, unsigned denied)
{
    // With a slash at its end, a link would be followed.
    const auto itself = path.has_filename() ? path : path.parent_path();
    struct stat status = {};
    TRY(succeeded(::lstat(itself.c_str(), &status)));
    if (S_ISLNK(status.st_mode))
        return std::unexpected(Problem{Fault::Link});
    if (!S_ISDIR(status.st_mode))
        return std::unexpected(Problem{Fault::NotDirectory});
    if ((status.st_mode & denied) != 0)
        return std::unexpected(Problem{Fault::Mode, {}, status.st_mode & 0777});
    return {};
}

Result<void> create_directories(const Path& path)
{
    const auto create = [&] { return ::mkdir(path.c_str(), S_IRWXU); };
    int created = create();
    if (created != 0 && errno == ENOENT && path.has_relative_path()) {
        TRY(files::create_directories(path.parent_path()));
        created = create();
    }
    if (created != 0)
        return errno == EEXIST ? Result<void>() : system_problem();
    return sync_directory(folder_of(path));
}

Result<void> create_new_directory(const Path& path)
{
    return succeeded(::mkdir(path.c_str(), S_IRWXU));
}

Result<bool> exists(const Path& path)
{
    struct stat status = {};
    if (::lstat(path.c_str(), &status) == 0)
        return true;
    return errno == ENOENT ? Result<bool>(false) : system_problem();
}

Result<std::vector<std::string>> names(const Path& directory)
{
    std::error_code problem;
    std::vector<std::string> out;
    for (std::filesystem::directory_iterator entry(directory, problem), end; !problem && entry != end;
         entry.increment(problem))
        out.push_back(entry->path().filename().string());
    if (problem)
        return std::unexpected(Problem{Fault::System, error::Io::of(problem.value())});
    std::ranges::sort(out);
    return out;
}

Result<base::Descriptor> open_directory(const Path& path)
{
    return open(path, O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
}

Result<void> sync_directory(const Path& path)
{
    const auto synced = [&]() -> Result<void> { return flush(TRY(open(path, O_RDONLY | O_DIRECTORY))); }();
    // A user who may write to a folder may lack the right to read it, and some network drives can't sync folders.
    if (!synced && (synced.error().io.number == EACCES || synced.error().io.number == EINVAL))
        return {};
    return synced;
}

Result<base::Descriptor> open_private(const Path& path)
{
    return open_checked(path, O_RDONLY | O_NOFOLLOW, all_of_others);
}

Result<base::Descriptor> open_regular(const Path& path, Links links)
{
    return open_checked(path, links == Links::Follow ? O_RDONLY : O_RDONLY | O_NOFOLLOW, 0);
}

Result<std::size_t> read_into(const base::Descriptor& file, std::span<std::uint8_t> buffer)
{
    std::size_t filled = 0;
    while (filled < buffer.size()) {
        const auto rest = buffer.subspan(filled);
        const auto count = retried([&] { return ::read(file.number(), rest.data(), rest.size()); });
        if (count < 0)
            return system_problem();
        if (count == 0)
            break;
        filled += static_cast<std::size_t>(count);
    }
    return filled;
}

Result<base::Bytes> read(const base::Descriptor& file, std::size_t limit)
{
    struct stat status = {};
    TRY(succeeded(::fstat(file.number(), &status)));
    const auto expected = static_cast<std::uint64_t>(status.st_size);
    if (S_ISREG(status.st_mode) && expected > limit)
        return std::unexpected(Problem{Fault::TooLarge});
    // One byte more than expected, so that a read that fills the buffer means that there is more.
    base::Bytes bytes(std::max<std::size_t>(expected, 4095) + 1);
    std::size_t filled = 0;
    for (;;) {
        filled += TRY(read_into(file, std::span(bytes).subspan(filled)));
        if (filled > limit)
            return std::unexpected(Problem{Fault::TooLarge});
        if (filled < bytes.size())
            break;
        bytes.resize(2 * bytes.size());
    }
    bytes.resize(filled);
    return bytes;
}

Result<void> write_all(const base::Descriptor& file, base::ByteView bytes)
{
    while (!bytes.empty()) {
        const auto count = retried([&] { return ::write(file.number(), bytes.data(), bytes.size()); });
        if (count < 0)
            return system_problem();
        bytes = bytes.subspan(static_cast<std::size_t>(count));
    }
    return {};
}

Result<void> write_new(const Path& path, base::ByteView bytes, unsigned mode)
{
    const auto file = TRY(open(path, O_WRONLY | O_CREAT | O_EXCL, mode));
    TRY(write_all(file, bytes));
    return flush(file);
}

Result<void> move(const Path& from, const Path& to)
{
#ifdef RENAME_NOREPLACE
    // Both ways are needed: memory sticks don't support hard links, and some network drives don't support this call.
    if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0)
        return {};
    if (errno != EINVAL)
        return system_problem();
#endif
    return move_by_link(from, to);
}

Result<void> remove(const Path& path)
{
    if (::unlink(path.c_str()) != 0)
        return errno == ENOENT ? Result<void>() : system_problem();
    return sync_directory(folder_of(path));
}

Result<void> write(const Path& path, base::ByteView bytes, Existing existing, unsigned mode)
{
    const auto temporary = TRY(write_temporary(path, bytes, mode));
    auto placed =
        existing == Existing::Keep ? move(temporary, path) : succeeded(::rename(temporary.c_str(), path.c_str()));
    if (placed)
        placed = sync_directory(folder_of(path));
    else
        ::unlink(temporary.c_str());
    return placed;
}

Result<void> lock(const base::Descriptor& file)
{
    if (retried([&] { return ::flock(file.number(), LOCK_EX | LOCK_NB); }) == 0)
        return {};
    const auto problem = error::Io::last();
    return std::unexpected(Problem{problem.number == EWOULDBLOCK ? Fault::Busy : Fault::System, problem});
}

Result<void> share(const base::Descriptor& file)
{
    return succeeded(retried([&] { return ::flock(file.number(), LOCK_SH); }));
}

Result<base::Descriptor> open_lock(const Path& path)
{
    return open_checked(path, O_RDWR | O_CREAT | O_NOFOLLOW, 0);
}

} // namespace keldo_cli::files
