#include "base/json_record.h"
#include "keldo_cli/identifier.h"
#include "keldo_cli/proposals/store.h"

#include <algorithm>
#include <map>
#include <ranges>

#include <sys/stat.h>

namespace keldo_cli::proposals
{
namespace
{

namespace json = base::json;

constexpr std::size_t max_entries = 20'000;
constexpr std::size_t max_cache = 16 << 20;
constexpr std::string_view cache_name = ".list-cache.json";

// Changes with the file: its inode, size, and the times of its content and its status. Nothing for one that isn't
// there.
using FileStamp = std::optional<std::vector<std::uint64_t>>;

// A proposal as it was loaded, which holds as long as its files have the same stamps.
struct CacheEntry {
    std::vector<FileStamp> stamp;
    Proposal proposal;

    static const json::Record record;
};

constexpr json::Field cache_entry_fields[] = {
    json::field<&CacheEntry::stamp>("stamp"),
    json::field<&CacheEntry::proposal>("proposal"),
};
const json::Record CacheEntry::record{"CacheEntry", cache_entry_fields, true};

using Cache = std::map<std::string, CacheEntry>;

FileStamp file_stamp(const files::Path& path)
{
    struct stat status = {};
    if (::lstat(path.c_str(), &status) != 0)
        return std::nullopt;
    const auto number = [](auto value) { return static_cast<std::uint64_t>(value); };
    return std::vector{number(status.st_ino),          number(status.st_size),        number(status.st_mtim.tv_sec),
                       number(status.st_mtim.tv_nsec), number(status.st_ctim.tv_sec), number(status.st_ctim.tv_nsec)};
}

std::vector<FileStamp> stamp(const files::Path& folder)
{
    std::vector<FileStamp> stamps;
    for (const auto* const name : {"proposal.json", "request.cbor", "terminal"})
        stamps.push_back(file_stamp(folder / name));
    stamps.push_back(stamps.back() ? file_stamp(folder / "terminal/proposal.json") : std::nullopt);
    return stamps;
}

// A cache that can't be read counts as empty, because the proposals themselves are still there.
Cache read_cache(const Folder& root)
{
    const auto content = root.read(cache_name, max_cache);
    if (!content)
        return {};
    return json::from_text<Cache>(base::text_of(*content)).value_or(Cache());
}

void write_cache(const Folder& root, const Cache& cache)
{
    const auto content = json::write(cache).dump();
    if (content.size() <= max_cache)
        (void)root.write(cache_name, base::bytes_of(content), files::Existing::Replace);
}

// The file of a request is written once, so it is as old as the proposal. That way, the proposal needn't be read.
std::vector<std::string> newest(std::vector<std::string> names, const files::Path& root)
{
    std::vector<std::pair<std::int64_t, std::string>> dated;
    for (auto& name : names) {
        struct stat status = {};
        const bool known = ::lstat((root / name / "request.cbor").c_str(), &status) == 0;
        dated.emplace_back(known ? status.st_mtim.tv_sec : 0, std::move(name));
    }
    std::ranges::nth_element(dated, dated.begin() + max_entries, std::greater());
    dated.resize(max_entries);
    std::vector<std::string> kept;
    for (auto& name : dated | std::views::values)
        kept.push_back(std::move(name));
    return kept;
}

// Keeps the newest within the bounds. A smaller one may still find room behind one that was too large.
void keep_within(Listing& listing, std::size_t max_count, std::size_t max_bytes)
{
    std::size_t size = 2;
    std::vector<Proposal> kept;
    for (auto& proposal : listing.proposals) {
        const auto needed = kept.size() < max_count ? size + 1 + proposal.to_json().size() : 0;
        if (needed == 0 || needed > max_bytes) {
            ++listing.omitted;
            continue;
        }
        size = needed;
        kept.push_back(std::move(proposal));
    }
    listing.proposals = std::move(kept);
}

} // namespace

Outcome<Listing> Store::list_limited(std::size_t max_count, std::size_t max_bytes) const
{
    auto listing = TRY(list_all());
    keep_within(listing, max_count, max_bytes);
    return listing;
}

Outcome<Listing> Store::list_all() const
{
    Listing listing;
    if (!TRY(exists()))
        return listing;
    auto names = TRY(root_.names());
    std::erase_if(names, [](const std::string& name) { return name.starts_with('.'); });
    if (names.size() > max_entries) {
        listing.omitted = names.size() - max_entries;
        names = newest(std::move(names), root_.path());
    }

    auto known = read_cache(root_);
    Cache seen;
    bool changed = false;
    const auto see = [&](const std::string& name) -> Outcome<void> {
        if (!identifier::is_id(name))
            return refuse("not a proposal ID");
        TRY(root_.within(name).check());
        auto stamp = proposals::stamp(root_.path() / name);
        auto cached = known.extract(name);
        if (cached && cached.mapped().stamp == stamp) {
            seen.insert(seen.end(), std::move(cached));
            return {};
        }
        changed = changed || cached;
        auto proposal = TRY(load(name, Results::Leave)).proposal;
        changed = true;
        seen.emplace_hint(seen.end(), name, CacheEntry{std::move(stamp), std::move(proposal)});
        return {};
    };
    for (const auto& name : names) {
        const auto outcome = see(name);
        if (!outcome && root_.has(name).value_or(true)) // else it was archived just now
            listing.skipped.push_back({name, outcome.error().line(), outcome.error().system_error() == EACCES});
    }
    if (changed || !known.empty())
        write_cache(root_, seen);
    for (auto& entry : seen | std::views::values)
        listing.proposals.push_back(std::move(entry.proposal));
    std::ranges::sort(listing.proposals, [](const Proposal& a, const Proposal& b) {
        return std::tie(b.created_at, a.id) < std::tie(a.created_at, b.id);
    });
    return listing;
}

} // namespace keldo_cli::proposals
