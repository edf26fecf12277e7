// Feeds: keldo_wire
#include "keldo_wire/cbor.h"
#include "keldo_wire/urtypes/ethereum.h"

#include <cstdlib>

using namespace keldo_wire;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    const base::ByteView input(data, size);
    const auto value = cbor::decode(input);
    if (value && cbor::decode(cbor::encode(*value)) != value)
        std::abort(); // what was read must be writable and mean the same

    (void)urtypes::EthSignRequest::from_cbor(input);
    (void)urtypes::EthSignature::from_cbor(input);
    return 0;
}
