#pragma once

#include "base/hash.h"
#include "tests/phone/link.h"

#include <string_view>

namespace phone
{

// What EIP-712 has an account sign for a JSON document of typed data.
Outcome<base::Digest> typed_data_digest(std::string_view json);

} // namespace phone
