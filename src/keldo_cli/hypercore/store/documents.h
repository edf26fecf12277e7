#pragma once

#include "base/json_record.h"
#include "keldo_cli/failure.h"
#include "keldo_cli/folder.h"

#include <string>
#include <string_view>

// Reads and writes the store's records as files. Only source files include this, like base/json_record.h.
namespace keldo_cli::hypercore::store
{

// The longest document of a proposal.
constexpr std::size_t max_document = 786'432;

template<class Record>
Outcome<Record> read(const Folder& folder, std::string_view name, std::size_t limit)
{
    const auto content = TRY(folder.read(name, limit));
    auto record = base::json::from_text<Record>(base::text_of(content));
    if (!record) // the error alone doesn't tell which file is damaged
        return std::unexpected(Failure((folder.path() / name).string()).in(record.error()));
    return *std::move(record);
}

template<class Record>
Outcome<void> write(const Folder& folder, std::string_view name, const Record& record, files::Existing existing)
{
    return folder.write(name, base::bytes_of(base::json::write(record).dump()), existing);
}

// The names of a folder's entries without those that a killed writer left behind. One that isn't there has none.
inline Outcome<std::vector<std::string>> visible_names(const Folder& folder)
{
    if (!TRY(folder.exists()))
        return {};
    auto names = TRY(folder.names());
    std::erase_if(names, [](const std::string& name) { return name.starts_with('.'); });
    return names;
}

} // namespace keldo_cli::hypercore::store
