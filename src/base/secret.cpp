#include "base/secret.h"

#include <stdexcept>

#include <sodium.h>

namespace base
{
namespace
{

// libsodium encrypts five times as fast once it has been started. Every program that holds secrets links this file, so
// it is started here.
[[maybe_unused]] const bool sodium_started = [] {
    if (sodium_init() < 0)
        throw std::runtime_error("libsodium does not start");
    return true;
}();

} // namespace

void wipe(void* memory, std::size_t size)
{
    sodium_memzero(memory, size);
}

void wipe(std::span<std::uint8_t> bytes)
{
    wipe(bytes.data(), bytes.size());
}

bool equal_secrets(ByteView a, ByteView b)
{
    return a.size() == b.size() && sodium_memcmp(a.data(), b.data(), a.size()) == 0;
}

} // namespace base
