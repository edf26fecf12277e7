#pragma once

#include "base/bytes.h"

#include <string>

namespace base
{

// An Ethereum address with the checksum that the case of its digits makes.
std::string checksummed(const ByteArray<20>& address);

} // namespace base
