#pragma once

#include "base/bytes.h"
#include "keldo_cli/failure.h"
#include "keldo_cli/helper.h"
#include "keldo_cli/lines.h"
#include "keldo_wire/account_export.h"
#include "keldo_wire/qr.h"

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

// What the phone shows as an animated code, read with the companion's camera or from a file of recorded frames: one
// part a line, with empty lines and lines that begin with '#' left out. Nothing proves which phone it came from.
namespace keldo_cli::receive
{

using helper::Seconds;
using keldo_wire::account_export::AccountExport;
using keldo_wire::qr::UrType;

// Whether a record is the one that is waited for. Others are passed over.
using Wanted = std::function<bool(base::ByteView body)>;
inline bool any(base::ByteView)
{
    return true;
}

// The body of a record of the expected type, unread.
Outcome<base::Bytes> scan(UrType expected, Seconds limit, const Wanted& wanted = any);
Outcome<base::Bytes> read_file(const std::filesystem::path& frames, Seconds limit, UrType expected);

// The record itself.
template<class Record>
Outcome<Record> from_camera(Seconds limit)
{
    return TRY(Record::from_cbor(TRY(scan(Record::ur_type, limit))));
}

template<class Record>
Outcome<Record> from_file(const std::filesystem::path& frames, Seconds limit)
{
    return TRY(Record::from_cbor(TRY(read_file(frames, limit, Record::ur_type))));
}

// The same from any source, which is a function that gives some of the bytes that follow, or none at their end. The
// time limit is looked at between lines; a source has to bound its own waits.
Outcome<base::Bytes> read_body(const Lines::Source& source, Seconds limit, UrType expected, const Wanted& wanted = any);

// An account as an indented JSON document that a terminal can show. The label says how the account was received.
Result<std::string> json(const AccountExport& account, std::string_view source);

} // namespace keldo_cli::receive
