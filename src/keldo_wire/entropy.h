#pragma once

#include "base/secret.h"
#include "keldo_wire/error.h"

#include <cstddef>
#include <cstdint>
#include <span>

namespace keldo_wire::entropy
{

// The source of all random values. A function that gets one keeps no reference to it after it returns.
class Entropy
{
public:
    virtual ~Entropy() = default;

    // Fills the whole buffer, or fails with Kind::Rng; then nothing in the buffer may be used.
    virtual Result<void> fill(std::span<std::uint8_t> out) = 0;
};

// The operating system's source; it has no state.
class OsEntropy final : public Entropy
{
public:
    Result<void> fill(std::span<std::uint8_t> out) override;
};

template<std::size_t N>
    requires(N == 32 || N == 64)
Result<base::Secret<N>> random(Entropy& entropy)
{
    base::Secret<N> bytes;
    TRY(entropy.fill(bytes.span()));
    return bytes;
}

} // namespace keldo_wire::entropy
