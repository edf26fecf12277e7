#pragma once

#include "base/bytes.h"
#include "base/descriptor.h"
#include "keldo_cli/failure.h"
#include "keldo_cli/files.h"

#include <chrono>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace keldo_cli
{

// Permissions that the configuration directory must not give, whichever store asks.
inline constexpr unsigned writable_by_others = 022;

// What a store demands of its folders, and the words in which it refuses. Any of them may hold {path}, {mode} and
// {limit}.
struct FolderRules {
    unsigned denied = 077; // permission bits that a folder must not have; a file must have none of 077
    std::string_view link; // in place of a folder
    std::string_view no_directory;
    std::string_view directory_mode;
    std::string_view file_link;
    std::string_view no_file;
    std::string_view file_mode;
    std::string_view too_large;
    std::string_view missing = {}; // without it, the system's own words
    std::string_view existing = {};
};

// A folder of a store, whose files nobody but their owner may see or change. It holds nothing open, and every call
// checks the folder itself, but none of those above it.
class Folder
{
public:
    Folder(files::Path path, const FolderRules& rules) : path_(std::move(path)), rules_(&rules) {}

    const files::Path& path() const { return path_; }
    Folder within(std::string_view name) const { return {path_ / name, *rules_}; }

    Outcome<void> check() const;
    Outcome<void> create() const; // with its missing parents; one that is there is checked

    Outcome<bool> exists() const;

    // Whether anything has this name. A folder that isn't there holds nothing.
    Outcome<bool> has(std::string_view name) const;

    // In ascending order, all of them.
    Outcome<std::vector<std::string>> names() const;

    Outcome<base::Descriptor> open(std::string_view name) const;
    Outcome<base::Bytes> read(std::string_view name, std::size_t limit) const;

    // Each of these happens at once and for good: a reader, and a crash at any point, meets all of it or nothing.
    Outcome<void> write(std::string_view name, base::ByteView bytes, files::Existing existing) const;
    Outcome<void> remove(std::string_view name) const; // a file, which may be missing
    Outcome<void> move(std::string_view name, const Folder& to, std::string_view new_name) const;

    struct File {
        std::string_view name;
        base::ByteView bytes;
    };
    // A new folder with these files. There must be nothing of its name.
    Outcome<void> add(std::string_view name, std::span<const File> files) const;

    // Takes the lock that a file stands for, which lasts until the descriptor is closed. When it is still held after
    // `patience`, the failure is `busy` with the reason below it.
    Outcome<base::Descriptor> lock(std::string_view name, std::string_view busy,
                                   std::chrono::milliseconds patience = {}) const;
    // The same, but creates the file when it is missing.
    Outcome<base::Descriptor> make_lock(std::string_view name, std::string_view busy,
                                        std::chrono::milliseconds patience = {}) const;

    // Lets several writers add to a folder at the same time, until they close the descriptor. A writer that is alone
    // first removes what killed writers left behind.
    Outcome<base::Descriptor> enter() const;

    // Removes what killed writers left behind under this name, or under any name. The caller has to hold the lock that
    // all writers of these files take.
    void sweep(std::string_view name = {}) const;

private:
    std::unexpected<Failure> refuse(const files::Problem& problem, const files::Path& path,
                                    std::size_t limit = 0) const;
    std::unexpected<Failure> refuse_directory(const files::Problem& problem) const;
    Outcome<base::Descriptor> locked(files::Result<base::Descriptor> file, std::string_view name, std::string_view busy,
                                     std::chrono::milliseconds patience) const;

    files::Path path_;
    const FolderRules* rules_;
};

// The rules of the stores that keep proposals.
extern const FolderRules proposal_rules;

} // namespace keldo_cli
