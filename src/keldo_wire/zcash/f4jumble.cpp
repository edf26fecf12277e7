/*
 * Reverses F4Jumble, a four-round Feistel network over two unequal halves. Each step XORs one half
 * with a BLAKE2b mask made from the other, working in place on a copy of the input.
 */
#include "keldo_wire/zcash/f4jumble.h"

#include "base/hash.h"

#include <algorithm>
#include <span>

namespace keldo_wire::zcash
{
namespace
{

constexpr std::size_t min_size = 48;
// Leaves the right half at most 4194304 bytes, or 65536 blocks of 64, so that the block number
// fits 16 bits.
constexpr std::size_t max_size = 4'194'368;
constexpr std::size_t hash_size = 64;

using Half = std::span<std::uint8_t>;

base::Bytes hash(char name, std::uint8_t round, std::uint16_t block, std::size_t size, base::ByteView input)
{
    // Twelve characters, two single bytes and a two-byte block number fill BLAKE2b's 16 bytes of
    // personalisation.
    base::Bytes personalisation = base::copy(base::bytes_of("UA_F4Jumble_"));
    personalisation.push_back(static_cast<std::uint8_t>(name));
    personalisation.push_back(round);
    base::append(personalisation, base::little_endian(block));
    return base::blake2b(size, personalisation, input);
}

void mix(Half target, base::ByteView mask)
{
    std::ranges::transform(target, mask, target.begin(), std::bit_xor());
}

void mix_left(Half left, std::uint8_t round, base::ByteView right)
{
    mix(left, hash('H', round, 0, left.size(), right));
}

void mix_right(Half right, std::uint8_t round, base::ByteView left)
{
    for (std::size_t block = 0; block * hash_size < right.size(); ++block) {
        const auto rest = right.subspan(block * hash_size);
        mix(rest.first(std::min(hash_size, rest.size())),
            hash('G', round, static_cast<std::uint16_t>(block), hash_size, left));
    }
}

} // namespace

std::optional<base::Bytes> unjumble(base::ByteView jumbled)
{
    if (jumbled.size() < min_size || jumbled.size() > max_size)
        return std::nullopt;
    base::Bytes bytes = base::copy(jumbled);
    // 48 bytes split into 24 and 24, but 200 into 64 and 136, whose masks come in blocks of 64, 64
    // and 8.
    const auto left = Half(bytes).first(std::min(hash_size, bytes.size() / 2));
    const auto right = Half(bytes).subspan(left.size());
    // A mask can be recomputed only while the other half is as it was when the mask was made, so
    // the rounds run backwards, 1 before 0.
    mix_left(left, 1, right);
    mix_right(right, 1, left);
    mix_left(left, 0, right);
    mix_right(right, 0, left);
    return bytes;
}

} // namespace keldo_wire::zcash
