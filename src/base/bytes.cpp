/*
 * Two views are equal when their lengths and all their bytes match.
 */
#include "base/bytes.h"

#include <algorithm>

namespace base
{

bool equal(ByteView a, ByteView b)
{
    return std::ranges::equal(a, b);
}

} // namespace base
