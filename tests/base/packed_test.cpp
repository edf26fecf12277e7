/*
 * Pins down the bytes that packed::write makes of one nested value in Borsh, BCS and bincode, and
 * checks that packed::read turns them back into an equal value. The sample types list their fields
 * in a members tuple, which both directions walk, and between them they cover numbers, texts,
 * lists, pairs, an optional, a variant and a type that contains itself. A second test feeds
 * malformed bytes and compares the reason for each refusal.
 */
#include "base/packed.h"
#include "tests/support.h"

#include <gtest/gtest.h>

using namespace base;

namespace
{

struct Leaf {
    std::uint16_t size = 0;
    std::string name;
    // The order of this tuple is the order of the bytes, so moving an entry changes the format.
    static constexpr auto members = std::tuple(&Leaf::size, &Leaf::name);
    bool operator==(const Leaf&) const = default;
};

// Node and Tree need each other, so Tree is declared first and Node holds it through a Box.
struct Tree;
using Node = std::variant<std::monostate, Leaf, Box<Tree>>;

struct Tree {
    std::vector<Node> nodes;
    static constexpr auto members = std::tuple(&Tree::nodes);
    // Defaulted only after the class, because comparing two nodes leads back to comparing trees.
    bool operator==(const Tree&) const;
};
bool Tree::operator==(const Tree&) const = default;

struct Everything {
    std::int8_t sign = 0;
    U128 amount = 0;
    std::optional<bool> flag;
    ByteArray<2> pair{};
    Bytes bytes;
    std::vector<std::pair<std::uint8_t, std::uint8_t>> map;
    Tree tree;
    static constexpr auto members =
        std::tuple(&Everything::sign, &Everything::amount, &Everything::flag, &Everything::pair, &Everything::bytes,
                   &Everything::map, &Everything::tree);
    bool operator==(const Everything&) const = default;
};

// The tree holds one node of each kind, in the order 1, 2, 0: a leaf, an empty tree and nothing.
// 258 is 0x0102, which shows the byte order as 0201.
const Everything everything{-2, U128{1} << 64, true, {7, 8}, {1, 2, 3}, {{4, 5}}, {{Leaf{258, "é"}, Tree{}, {}}}};

TEST(Packed, WritesEachFormatAndReadsItBack)
{
    struct Case {
        std::string_view name;
        packed::Format format;
        std::string_view hex;
    };
    // These fields have no length and no kind, so their bytes are the same in all three formats:
    // -2 is fe, and 2^64 is eight zero bytes, 01 and seven more zeros.
    const std::string head = "fe"
                             "00000000000000000100000000000000"
                             "0101"
                             "0708";
    // Only lengths and kinds differ. The length 3 takes four bytes in borsh, one in bcs and eight
    // in bincode; the kind of a node takes one byte, one byte and four.
    const Case cases[] = {
        {"borsh", packed::borsh,
         "03000000"
         "010203"
         "01000000"
         "0405"
         "03000000"
         "01"
         "0201"
         "02000000"
         "c3a9"
         "02"
         "00000000"
         "00"},
        {"bcs", packed::bcs,
         "03"
         "010203"
         "01"
         "0405"
         "03"
         "01"
         "0201"
         "02"
         "c3a9"
         "02"
         "00"
         "00"},
        {"bincode", packed::bincode,
         "0300000000000000"
         "010203"
         "0100000000000000"
         "0405"
         "0300000000000000"
         "01000000"
         "0201"
         "0200000000000000"
         "c3a9"
         "02000000"
         "0000000000000000"
         "00000000"},
    };
    for (const auto& [name, format, rest] : cases) {
        SCOPED_TRACE(name);
        const auto bytes = packed::write(everything, format);
        EXPECT_EQ(hex(bytes), head + std::string(rest));
        EXPECT_EQ(packed::read<Everything>(bytes, format), everything);
        // No shorter beginning of the bytes may pass for a whole value, wherever it is cut.
        for (std::size_t size = 0; size < bytes.size(); ++size)
            EXPECT_FALSE(packed::read<Everything>(ByteView(bytes).first(size), format)) << size;
    }
}

TEST(Packed, RefusesWhatNoWriterMakes)
{
    // Input that is wrongly accepted gives "none", which then shows up as a mismatch.
    const auto refusal = [](auto read) { return read ? "none" : read.error(); };
    EXPECT_EQ(refusal(packed::read<bool>(test::unhex("02"), packed::bcs)), "invalid boolean 2");
    EXPECT_EQ(refusal(packed::read<bool>(test::unhex("0100"), packed::bcs)), "1 bytes left over");
    EXPECT_EQ(refusal(packed::read<std::string>(test::unhex("01ff"), packed::bcs)), "a text is not UTF-8");
    EXPECT_EQ(refusal(packed::read<Node>(test::unhex("03"), packed::borsh)), "unknown kind 3");
    // 80 says that more follows and 00 adds nothing, so this is zero in two bytes where one is
    // enough.
    EXPECT_EQ(refusal(packed::read<Bytes>(test::unhex("8000"), packed::bcs)), "a length is not in its shortest form");
    // Seven bits a byte make this 2^33 - 1, more than 32 bits hold.
    EXPECT_EQ(refusal(packed::read<Bytes>(test::unhex("ffffffff1f"), packed::bcs)), "a length is too large");
    // This spells 131071, more than 16 bits hold.
    EXPECT_EQ(refusal(packed::read<Bytes>(test::unhex("ffff07"), packed::solana)), "a length is too large");

    // A list whose items take no bytes would cost time without end.
    EXPECT_EQ(refusal(packed::read<std::vector<std::monostate>>(test::unhex("ffffffff"), packed::borsh)),
              "unexpected end of input: a list of 4294967295 items in 0 bytes");
    // Each 0102 is a list of one item that is again a tree, so the input asks for 100,000 levels
    // of recursion and must be stopped before the stack runs out.
    EXPECT_EQ(refusal(packed::read<Tree>(test::unhex(test::repeat("0102", 100'000)), packed::bcs)),
              "nested too deeply");
}

} // namespace
