/*
 * Feeds CBOR written in hex to cbor::decode and checks either the exact refusal or the bytes that
 * cbor::encode makes of the value read. The two tables meet at the limits: 64 entries and 16
 * levels around a value pass in one, 65 and 17 are refused in the other. Maps too long to spell
 * out come from map_of.
 */
#include "keldo_wire/cbor.h"
#include "tests/support.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

using namespace keldo_wire;
using test::repeat;
using test::unhex;

namespace
{

std::string map_of(int entries)
{
    // b8 is a map head with its count in the next byte, so 65 entries begin with b841.
    std::string out = fmt::format("b8{:02x}", entries);
    // A key below 24 fits in its head byte, a larger one needs 18 before it: 23 gives 1700, 24
    // gives 181800. The shortest form matters, since the map of 64 has to come back unchanged.
    for (int key = 0; key < entries; ++key)
        out += key < 24 ? fmt::format("{:02x}00", key) : fmt::format("18{:02x}00", key);
    return out;
}

TEST(Cbor, Refuses)
{
    struct Case {
        std::string name, hex, refusal;
    };
    // Some rows fix which check comes first. 65 entries need at least 130 bytes, so with 129 the
    // count is refused before the size of the map.
    const Case cases[] = {
        {"nothing", "", "truncated"},
        {"half an argument", "1901", "truncated"},
        {"text shorter than announced", "636162", "truncated"},
        {"bytes announced near 2^64", "5bffffffffffffffff00", "truncated"},
        {"undefined", "f7", "unsupported simple value or float"},
        {"half-precision float", "f93c00", "unsupported simple value or float"},
        {"simple value 0", "e0", "unsupported simple value or float"},
        {"break", "ff", "unsupported simple value or float"},
        {"indefinite array", "9f", "unsupported additional info"},
        {"indefinite bytes", "5f", "unsupported additional info"},
        {"reserved head", "1c", "unsupported additional info"},
        {"bad UTF-8", "62c328", "bad UTF-8"},
        {"overlong UTF-8", "62c080", "bad UTF-8"},
        {"surrogate in UTF-8", "63eda080", "bad UTF-8"},
        {"count exceeds input", "8201", "count exceeds input"},
        {"last item cut", "820118", "truncated"},
        {"map count near 2^64", "bbffffffffffffffff0000", "count exceeds input"},
        {"65 entries", map_of(65), "map too large"},
        {"65 entries announced, fewer there", "b841" + repeat("00", 129), "count exceeds input"},
        {"one key in two spellings", "a20100180100", "duplicate map key"},
        {"17 levels around a value", repeat("81", 17) + "00", "too deep"},
        {"trailing byte", "0000", "trailing bytes"},
    };
    for (const auto& [name, hex, refusal] : cases) {
        SCOPED_TRACE(name);
        const auto value = cbor::decode(unhex(hex));
        ASSERT_FALSE(value);
        EXPECT_EQ(value.error().message(), "CBOR: " + refusal);
    }
}

TEST(Cbor, ReadsAndWritesBackTheShortestForm)
{
    struct Case {
        std::string name, read, written;
    };
    // Entries keep the order in which they were read. An empty array may stand at level 17, where
    // a value inside it would be too deep.
    const Case cases[] = {
        {"long head", "1805", "05"},
        {"argument of one byte", "18ff", "18ff"},
        {"argument of two bytes", "190100", "190100"},
        {"argument of four bytes", "1a00010000", "1a00010000"},
        {"argument of eight bytes", "1b0000000100000000", "1b0000000100000000"},
        {"negative", "38ff", "38ff"},
        {"simple values", "83f4f5f6", "83f4f5f6"},
        {"entries out of order", "a202000100", "a202000100"},
        {"keys 1 and -1", "a201002000", "a201002000"},
        {"nested tags", "d825c100", "d825c100"},
        {"64 entries", map_of(64), map_of(64)},
        {"16 levels around a value", repeat("81", 16) + "00", repeat("81", 16) + "00"},
        {"17 levels, the last empty", repeat("81", 16) + "80", repeat("81", 16) + "80"},
    };
    for (const auto& [name, read, written] : cases) {
        SCOPED_TRACE(name);
        const auto value = cbor::decode(unhex(read));
        ASSERT_TRUE(value) << value.error().message();
        EXPECT_EQ(base::hex(cbor::encode(*value)), written);
    }
}

} // namespace
