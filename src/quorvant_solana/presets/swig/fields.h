#pragma once

#include "base/bytes.h"
#include "quorvant_solana/presets/rows.h"

#include <cstdint>
#include <span>
#include <string>
#include <vector>

// The Swig wallet's records: members at fixed places, each with the form in which it is shown.
namespace quorvant_solana::presets::swig
{

enum class Form : std::uint8_t {
    None,
    Byte,
    Word16,
    Word32,
    Word64,
    Word128,
    Flag,
    Bytes,    // a count of them in 16 bits: "32 bytes"
    Slots,    // in 64 bits
    Lamports, // in 64 bits: "1500000000 lamports (~1.5 SOL)"
    Key,
    KeyToCome, // zeros as long as there is none
    Hex32,
    AuthorityType,
    ScopeType,
    NumericType,
};

struct Place {
    std::uint8_t offset = 0;
    Form form = Form::None;
};

// The record must be long enough.
std::string text_at(base::ByteView record, const Place& place);
std::vector<std::string> texts_at(base::ByteView record, std::span<const Place> places);

std::string format_lamports_with_sol(std::uint64_t lamports);

} // namespace quorvant_solana::presets::swig
