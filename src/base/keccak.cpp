/*
 * Implements the Keccak sponge on a state of 25 lanes with 64 bits each. Input is xored into the
 * first `rate_` bytes, and the state is permuted whenever they are full. The first `squeeze` adds
 * the padding, after which `position_` counts bytes given out instead of taken in. All input must
 * therefore be absorbed before the first `squeeze`. The rate must be a multiple of 8, because
 * whole lanes are absorbed and the block's end is found by equality.
 */
#include "base/keccak.h"

#include "base/secret.h"

#include <bit>
#include <cstring>

namespace base
{
namespace
{

constexpr std::array<std::uint64_t, 24> round_constants = {
    0x0000000000000001, 0x0000000000008082, 0x800000000000808a, 0x8000000080008000, 0x000000000000808b,
    0x0000000080000001, 0x8000000080008081, 0x8000000000008009, 0x000000000000008a, 0x0000000000000088,
    0x0000000080008009, 0x000000008000000a, 0x000000008000808b, 0x800000000000008b, 0x8000000000008089,
    0x8000000000008003, 0x8000000000008002, 0x8000000000000080, 0x000000000000800a, 0x800000008000000a,
    0x8000000080008081, 0x8000000000008080, 0x0000000080000001, 0x8000000080008008};

// By how many bits lane x + 5y is rotated.
constexpr std::array<int, 25> rotations = {0,  1,  62, 28, 27, 36, 44, 6,  55, 20, 3,  10, 43,
                                           25, 39, 41, 45, 15, 21, 8,  18, 2,  61, 56, 14};

using State = std::array<std::uint64_t, 25>;

// One round from one state into another: so each lane is read and written once, with few values in between.
inline void round(const State& in, State& out, std::uint64_t constant)
{
    // `in` and `out` must be different states: rows of `out` are written while lanes of `in` are
    // still needed.
    std::array<std::uint64_t, 5> column, parity;
#pragma GCC unroll 5
    for (std::size_t x = 0; x < 5; ++x)
        column[x] = in[x] ^ in[x + 5] ^ in[x + 10] ^ in[x + 15] ^ in[x + 20];
#pragma GCC unroll 5
    for (std::size_t x = 0; x < 5; ++x)
        parity[x] = column[(x + 4) % 5] ^ std::rotl(column[(x + 1) % 5], 1);

#pragma GCC unroll 5
    for (std::size_t y = 0; y < 5; ++y) {
        std::array<std::uint64_t, 5> row;
#pragma GCC unroll 5
        for (std::size_t x = 0; x < 5; ++x) {
            // Finds the lane that moves to place x of row y. For x = 1, y = 0 it is lane 6,
            // rotated by 44 bits.
            const auto from = (x + 3 * y) % 5 + 5 * x;
            row[x] = std::rotl(in[from] ^ parity[from % 5], rotations[from]);
        }
#pragma GCC unroll 5
        for (std::size_t x = 0; x < 5; ++x)
            out[5 * y + x] = row[x] ^ (~row[(x + 1) % 5] & row[(x + 2) % 5]);
    }
    out[0] ^= constant;
}

static_assert(std::endian::native == std::endian::little, "lanes are read as they lie in memory");

} // namespace

Sponge::~Sponge()
{
    wipe(state_.data(), sizeof state_);
}

void Sponge::permute()
{
    State other;
    // Two rounds per step bring the result back into `state_` without a copy.
    for (std::size_t i = 0; i < round_constants.size(); i += 2) {
        round(state_, other, round_constants[i]);
        round(other, state_, round_constants[i + 1]);
    }
    wipe(&other, sizeof other);
}

void Sponge::mix(std::uint8_t byte)
{
    // Bytes fill a lane from its low end: position 10 is lane 1, shifted by 16 bits.
    state_[position_ / 8] ^= std::uint64_t{byte} << (8 * (position_ % 8));
    if (++position_ == rate_) {
        permute();
        position_ = 0;
    }
}

Sponge& Sponge::absorb(ByteView bytes)
{
    // Single bytes go in until the position is at the start of a lane; only then can whole lanes
    // follow.
    while (!bytes.empty() && position_ % 8 != 0) {
        mix(bytes.front());
        bytes = bytes.subspan(1);
    }
    for (; bytes.size() >= 8; bytes = bytes.subspan(8)) {
        std::uint64_t lane;
        std::memcpy(&lane, bytes.data(), 8);
        state_[position_ / 8] ^= lane;
        position_ += 8;
        if (position_ == rate_) {
            permute();
            position_ = 0;
        }
    }
    for (const auto byte : bytes)
        mix(byte);
    return *this;
}

void Sponge::squeeze(std::span<std::uint8_t> out)
{
    if (!squeezing_) {
        // The padding byte and the final bit may meet in one byte, where xor joins them: at
        // position 135 of rate 136, 0x06 and 0x80 give 0x86.
        state_[position_ / 8] ^= std::uint64_t{static_cast<std::uint8_t>(padding_)} << (8 * (position_ % 8));
        state_[rate_ / 8 - 1] ^= std::uint64_t{0x80} << 56;
        // Marks the block as used up, so the loop permutes before it gives out the first byte.
        position_ = rate_;
        squeezing_ = true;
    }
    while (!out.empty()) {
        if (position_ == rate_) {
            permute();
            position_ = 0;
        }
        const auto count = std::min(out.size(), rate_ - position_);
        std::memcpy(out.data(), reinterpret_cast<const std::uint8_t*>(state_.data()) + position_, count);
        position_ += count;
        out = out.subspan(count);
    }
}

} // namespace base
