#pragma once

#include "base/bytes.h"

#include <optional>
#include <string>
#include <string_view>

namespace base
{

enum class Bech32Checksum : std::uint32_t { Bech32 = 1, Bech32m = 0x2bc830a3 };

struct Bech32 {
    std::string prefix; // lowercase
    Bytes words;        // five bits each, without the checksum
    Bech32Checksum checksum{};
};

// Reads and writes a text of any length: formats that bound it do so themselves.
std::optional<Bech32> unbech32(std::string_view text);
std::string bech32(const Bech32& value);

// Regroup bytes into words of five bits, and back. `from_five_bits` refuses words that leave five or more bits over, or
// any bit that isn't zero.
Bytes to_five_bits(ByteView bytes);
std::optional<Bytes> from_five_bits(ByteView words);

} // namespace base
