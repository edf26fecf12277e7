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

// Lane x + 5y is rotated by so many bits and moves to where the permutation sends it.
constexpr std::array<int, 25> rotations = {0,  1,  62, 28, 27, 36, 44, 6,  55, 20, 3,  10, 43,
                                           25, 39, 41, 45, 15, 21, 8,  18, 2,  61, 56, 14};

static_assert(std::endian::native == std::endian::little, "lanes are read as they lie in memory");

} // namespace

Sponge::~Sponge()
{
    wipe(state_.data(), sizeof state_);
}

void Sponge::permute()
{
    auto& a = state_;
    for (const auto constant : round_constants) {
        std::array<std::uint64_t, 5> column;
        for (std::size_t x = 0; x < 5; ++x)
            column[x] = a[x] ^ a[x + 5] ^ a[x + 10] ^ a[x + 15] ^ a[x + 20];

        std::array<std::uint64_t, 25> b;
#pragma GCC unroll 5
        for (std::size_t x = 0; x < 5; ++x) {
            const auto parity = column[(x + 4) % 5] ^ std::rotl(column[(x + 1) % 5], 1);
#pragma GCC unroll 5
            for (std::size_t y = 0; y < 5; ++y)
                b[y + 5 * ((2 * x + 3 * y) % 5)] = std::rotl(a[x + 5 * y] ^ parity, rotations[x + 5 * y]);
        }

#pragma GCC unroll 5
        for (std::size_t y = 0; y < 25; y += 5)
#pragma GCC unroll 5
            for (std::size_t x = 0; x < 5; ++x)
                a[y + x] = b[y + x] ^ (~b[y + (x + 1) % 5] & b[y + (x + 2) % 5]);
        a[0] ^= constant;
    }
}

void Sponge::mix(std::uint8_t byte)
{
    state_[position_ / 8] ^= std::uint64_t{byte} << (8 * (position_ % 8));
    if (++position_ == rate_) {
        permute();
        position_ = 0;
    }
}

Sponge& Sponge::absorb(ByteView bytes)
{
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
        state_[position_ / 8] ^= std::uint64_t{static_cast<std::uint8_t>(padding_)} << (8 * (position_ % 8));
        state_[rate_ / 8 - 1] ^= std::uint64_t{0x80} << 56;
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
