// Feeds: keldo_wire
#include "keldo_wire/cbor.h"
#include "tests/keldo_wire/records.h"

#include <cstdlib>

using namespace keldo_wire;

// What was read must be writable and mean the same.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    const base::ByteView input(data, size);
    const auto value = cbor::decode(input);
    if (value && cbor::decode(cbor::encode(*value)) != value)
        std::abort();

    for (const auto& record : test::records) {
        const auto written = record.rewrite(input);
        if (written && *written && record.rewrite(**written) != written)
            std::abort();
    }
    return 0;
}
