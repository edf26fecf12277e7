/*
 * Writes an address in hexadecimal and capitalises letters according to a hash of that same text.
 */
#include "base/eip55.h"

#include "base/hash.h"
#include "base/hex.h"

namespace base
{

std::string checksummed(const ByteArray<20>& address)
{
    auto text = hex(address);
    // The hash covers the lowercase digits as text, without "0x", so it has to be taken before any
    // letter changes.
    const auto hash = hex(keccak256(bytes_of(text)));
    for (std::size_t i = 0; i < text.size(); ++i) {
        // Digits sort below 'a' and stay. The letters of the hash sort above '8', so this picks
        // its digits from 8 to f.
        if (text[i] >= 'a' && hash[i] >= '8')
            text[i] = static_cast<char>(text[i] - 'a' + 'A');
    }
    return "0x" + text;
}

} // namespace base
