/*
 * Fills buffers of any length from getentropy, at most 32 bytes a call.
 */
#include "keldo_wire/entropy.h"

#include <algorithm>

#include <unistd.h>

namespace keldo_wire::entropy
{

Result<void> OsEntropy::fill(std::span<std::uint8_t> out)
{
    base::Secret<32> block;
    while (!out.empty()) {
        if (getentropy(block.data(), block.size()) != 0)
            return refuse(Kind::Rng);
        // A request for 40 bytes takes 32, then 8 of the next block.
        const auto count = std::min(out.size(), block.size());
        std::copy_n(block.data(), count, out.begin());
        out = out.subspan(count);
    }
    return {};
}

} // namespace keldo_wire::entropy
