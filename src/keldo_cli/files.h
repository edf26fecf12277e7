#pragma once

#include "base/bytes.h"
#include "base/descriptor.h"
#include "base/result.h"
#include "keldo_cli/error.h"

#include <cstddef>
#include <cstdint>
#include <expected>
#include <filesystem>
#include <span>
#include <string>
#include <vector>

// How the coordinator touches files that matter. Private files are never followed through a link and grant nothing to
// others; readers see the old or the new content of a file, whatever happens to the writer.
namespace keldo_cli::files
{

using Path = std::filesystem::path;

enum class Fault : std::uint8_t {
    System, // the operating system refused; `io` says why
    Link,
    NotDirectory,
    NotRegular,
    Mode, // others may do what they must not; `mode` has the permission bits
    TooLarge,
    Busy, // another process holds the lock
};

// What is wrong with a file or directory. Every store says it in words of its own.
struct Problem {
    Fault fault = Fault::System;
    error::Io io = {};
    unsigned mode = 0;

    bool missing() const;
};

template<class T>
using Result = std::expected<T, Problem>;

// The folder that holds what a path names.
Path folder_of(const Path& path);

// Checks a directory itself, not what a link names. `denied` are the permission bits that it must not have.
Result<void> check_directory(const Path& path, unsigned denied);

// Creates a directory and its missing parents, open to their owner alone. One that is there is left as it is.
Result<void> create_directories(const Path& path);

// Creates one directory that must not exist yet, open to its owner alone.
Result<void> create_new_directory(const Path& path);

// Whether anything has this name, a link included.
Result<bool> exists(const Path& path);

// The names in a directory in ascending order.
Result<std::vector<std::string>> names(const Path& directory);

Result<base::Descriptor> open_directory(const Path& path);

// Makes the names in a directory survive a loss of power, as far as the user and the file system can.
Result<void> sync_directory(const Path& path);

// A private file: regular, not a link, with no permission for group and others.
Result<base::Descriptor> open_private(const Path& path);

// A file that the user named, which must be regular, so that no pipe can block.
enum class Links : bool { Follow, Refuse };
Result<base::Descriptor> open_regular(const Path& path, Links links = Links::Follow);

// All that is left of an open file, a pipe included; more than `limit` bytes are refused.
Result<base::Bytes> read(const base::Descriptor& file, std::size_t limit);

// Fills the buffer as far as the file reaches, and returns how far that was.
Result<std::size_t> read_into(const base::Descriptor& file, std::span<std::uint8_t> buffer);

Result<void> write_all(const base::Descriptor& file, base::ByteView bytes);

// Permissions for new files. Those of a file that the user asks for are limited by the process's umask.
inline constexpr unsigned ordinary = 0666;
inline constexpr unsigned owner_alone = 0600;

// Creates a file that must not exist yet, with its whole content on stable storage. A failure may leave a part of it
// behind.
Result<void> write_new(const Path& path, base::ByteView bytes, unsigned mode = owner_alone);

// Gives a file or folder another name in one step. Whatever has that name already isn't replaced: the failure is
// EEXIST.
Result<void> move(const Path& from, const Path& to);

// Removes a file for good. One that isn't there is no failure.
Result<void> remove(const Path& path);

enum class Existing : std::uint8_t { Keep, Replace };

// Puts a file in place at once: a reader, and a crash at any point, meets the old content or the new. With Keep, an
// existing file is a failure with EEXIST.
Result<void> write(const Path& path, base::ByteView bytes, Existing existing, unsigned mode = owner_alone);

// Takes the exclusive lock of a file, which lasts until the descriptor is closed. `Busy` when another process holds it.
Result<void> lock(const base::Descriptor& file);

// Takes the lock together with others who share it. Waits while a process holds it exclusively.
Result<void> share(const base::Descriptor& file);

// Opens a private lock file, which is created when it is missing and never removed.
Result<base::Descriptor> open_lock(const Path& path);

} // namespace keldo_cli::files
