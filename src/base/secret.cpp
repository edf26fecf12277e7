#include "base/secret.h"

#include <sodium.h>

namespace base
{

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
