#include "keldo_wire/urtypes/pair.h"

#include "keldo_wire/urtypes/fields.h"

#include <algorithm>

namespace keldo_wire::urtypes
{

base::SecretBytes KeldoPair::to_cbor() const
{
    // Zeros hold the place of the key, which stands last, so that it is only ever written into memory that is wiped.
    const auto open = Writer().put(1, version).put(2, fingerprint).put(3, name).put(4, base::ByteArray<32>{}).encode();
    base::SecretBytes body(open.begin(), open.end());
    std::ranges::copy(psk.view(), body.end() - psk.size());
    return body;
}

} // namespace keldo_wire::urtypes
