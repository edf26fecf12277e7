#pragma once

#include "base/bytes.h"
#include "keldo_cli/failure.h"
#include "keldo_wire/qr.h"

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

// Codes that a camera reads one after the other, until they make a whole record.
namespace keldo_cli::scan
{

using keldo_wire::qr::UrType;

// How many codes a conversation may bring, whatever they belong to.
class Budget
{
public:
    explicit Budget(std::string_view exhausted) : exhausted_(exhausted) {}

    // Counts one more, or refuses it in the words given.
    Outcome<void> spend();

private:
    std::string_view exhausted_; // a constant text
    std::size_t left_ = 8192;
};

// Puts one record of an expected type together. No code can block later ones: an unfinished record is dropped when the
// codes of another one come, and after a complete record, good or bad, the slot begins anew.
class Slot
{
public:
    explicit Slot(UrType expected, std::string refusal = "unexpected QR response type")
        : expected_(expected), refusal_(std::move(refusal))
    {
    }

    bool expects(std::string_view part) const;

    // The record's body once it is complete. Check it before anything is discarded for it, because it may belong to
    // another request.
    Outcome<std::optional<base::Bytes>> receive(std::string_view part);

private:
    UrType expected_;
    std::string refusal_; // of codes of other types
    keldo_wire::qr::UrDecoder decoder_;
};

} // namespace keldo_cli::scan
