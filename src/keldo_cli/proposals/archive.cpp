/*
 * Takes proposals out of the listing by moving them into side folders whose names begin with a
 * dot, so nothing is deleted. `archive` and `quarantine_malformed` choose the entries and both end
 * in `move_aside`. Each respects the entry's lock, so that no folder moves while another process
 * holds it.
 */
#include "base/text.h"
#include "keldo_cli/identifier.h"
#include "keldo_cli/proposals/store.h"

#include <cerrno>

#include <fmt/format.h>

namespace keldo_cli::proposals
{

Outcome<void> Store::move_aside(std::string_view name, std::string_view side, std::string_view new_name) const
{
    const auto folder = root_.within(side);
    TRY(folder.create());
    // A name already taken on that side gets a random suffix, so the earlier entry stays as it
    // was.
    if (!TRY(folder.has(new_name)))
        return root_.move(name, folder, new_name);
    return root_.move(name, folder, fmt::format("{}-{}", new_name, TRY(identifier::random_id())));
}

Outcome<void> Store::archive(std::string_view id) const
{
    const auto folder = TRY(directory(id));
    base::Descriptor lock;
    // The lock is declared outside this branch so that it is still held during the move.
    if (folder.open("lock")) // without a usable one, nobody can be signing
        lock = TRY(this->lock(id));
    return move_aside(id, ".archive", id);
}

Outcome<std::vector<std::string>> Store::archive_finished() const
{
    std::vector<std::string> archived;
    const auto listing = TRY(list_all());
    for (const auto& proposal : listing.proposals) {
        const bool finished = proposal.status == Status::Signed || proposal.status == Status::Rejected;
        // A proposal that can't be archived, perhaps because it is locked, is left out of the
        // result and doesn't stop the others.
        if (finished && archive(proposal.id))
            archived.push_back(proposal.id);
    }
    return archived;
}

// An entry that the system refuses to read just now may be good, so it doesn't count as malformed.
bool Store::is_malformed(std::string_view name) const
{
    if (!identifier::is_id(name))
        return true;
    const auto loaded = load(name, Results::Leave);
    // Without a system error, the content itself is at fault; ENOENT means that a file is missing.
    // Others, such as EACCES, leave the entry in place.
    return !loaded && (loaded.error().system_error() == 0 || loaded.error().system_error() == ENOENT);
}

Outcome<std::vector<std::string>> Store::quarantine_malformed() const
{
    std::vector<std::string> moved;
    if (!TRY(exists()))
        return moved;
    for (const auto& name : TRY(root_.names())) {
        if (name.starts_with('.') || !is_malformed(name))
            continue;
        // No process can be working on an entry without a usable lock.
        const auto lock = root_.within(name).open("lock");
        // The second look at the name comes after locking, since another process may have moved
        // the entry in the meantime.
        const bool is_busy = lock && !files::lock(*lock);
        if (is_busy || !TRY(root_.has(name)))
            continue;
        TRY(move_aside(name, ".quarantine", TRY(identifier::random_id())));
        moved.push_back(base::neutralize(name));
    }
    return moved;
}

} // namespace keldo_cli::proposals
