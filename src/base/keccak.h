#pragma once

#include "base/bytes.h"

#include <array>
#include <cstdint>
#include <span>

namespace base
{

// The sponge behind SHA-3, SHAKE and Keccak-256: absorb any number of times, then squeeze any number of times.
class Sponge
{
public:
    enum class Padding : std::uint8_t { Keccak = 0x01, Sha3 = 0x06, Shake = 0x1f };

    // The rate is the number of bytes that one permutation takes in or gives out: 136 for Keccak-256, SHA3-256 and
    // SHAKE-256, 168 for SHAKE-128, 72 for SHA3-512.
    Sponge(std::size_t rate, Padding padding) : rate_(rate), padding_(padding) {}
    Sponge(const Sponge&) = default;
    Sponge& operator=(const Sponge&) = default;
    ~Sponge();

    Sponge& absorb(ByteView bytes);
    void squeeze(std::span<std::uint8_t> out);

private:
    void mix(std::uint8_t byte);
    void permute();

    std::array<std::uint64_t, 25> state_{};
    std::size_t rate_;
    std::size_t position_ = 0;
    Padding padding_;
    bool squeezing_ = false;
};

} // namespace base
