/*
 * Looks up a key by linear scan; the view returned points into the stored string and must not
 * outlive it.
 */
#include "quorvant/chain_metadata.h"

#include <algorithm>

namespace quorvant
{

std::optional<std::string_view> SignatureMetadata::find(std::string_view key) const
{
    const auto entry = std::ranges::find(metadata, key, &std::pair<std::string, std::string>::first);
    if (entry == metadata.end())
        return std::nullopt;
    return entry->second;
}

} // namespace quorvant
