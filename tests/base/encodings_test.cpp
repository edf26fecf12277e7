/*
 * Pins down the hashes, text encodings, text filters and 256-bit numbers of the base library with
 * fixed examples. Most encodings are tried in both directions, and next to accepted input stand
 * near misses that must be refused. The tests share no state and can run in any order.
 */
#include "base/base58.h"
#include "base/base64.h"
#include "base/bech32.h"
#include "base/hash.h"
#include "base/text.h"
#include "base/u256.h"
#include "tests/support.h"

#include <gtest/gtest.h>

using namespace base;

namespace
{

const auto bytes = test::unhex;

TEST(Hashes, GiveThePublishedDigests)
{
    const auto abc = bytes_of("abc");
    EXPECT_EQ(hex(keccak256(abc)), "4e03657aea45a94fc7d47ba826c8d667c0d1e6e33a64a036ec44f58fa12d6c45");
    EXPECT_EQ(hex(sha3_256({abc})), "3a985da74fe225b2045c172d6bd390bd855f086e3e9d525b46bfe24511431532");
    EXPECT_EQ(hex(sha256(abc)), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    EXPECT_EQ(hex(ripemd160(abc)), "8eb208f7e05d987a9b044a8e98c6b087f15a0bfc");
    // The message is handed over in two pieces, which must give the digest of the joined text.
    EXPECT_EQ(hex(hmac_sha256(bytes_of("Jefe"), {bytes_of("what do ya want "), bytes_of("for nothing?")})),
              "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843");

    // SHA3-256 takes in 136 bytes at a time, so a cut at 139 falls 3 bytes into the second block.
    const Bytes long_input(1000, 0xa3);
    EXPECT_EQ(sha3_256({long_input}), sha3_256({ByteView(long_input).first(139), ByteView(long_input).subspan(139)}))
        << "pieces are hashed as one input wherever they are cut";
}

TEST(Base64, TakesAnyPadding)
{
    // Two digits carry 12 bits, of which 8 make the byte 0x41. The 4 left over are dropped even if
    // they aren't zero, as in QR.
    for (const auto text : {"QQ", "QQ=", "QQ==", "QQ===", "QR=="})
        EXPECT_EQ(unbase64(text), Bytes{0x41}) << text;
    // A lone digit has only 6 bits, too few for a byte. Line breaks, digits after padding and the
    // URL alphabet are refused too.
    for (const auto text : {"Q", "Q===", "QUJD\n", "QQ==QQ", "-_-_"})
        EXPECT_FALSE(unbase64(text)) << text;
    EXPECT_EQ(unbase64("=="), Bytes{});
    for (const auto text : {"", "Zg==", "Zm8=", "Zm9v", "Zm9vYg=="})
        EXPECT_EQ(base64(*unbase64(text)), text);
}

TEST(Base58, KeepsLeadingZerosAndAddsSums)
{
    // Each leading zero byte becomes a 1 of its own, since a number alone would lose it.
    EXPECT_EQ(base58(bytes("0000287fb4cd")), "11233QC4");
    EXPECT_EQ(unbase58("11233QC4"), bytes("0000287fb4cd"));
    // These are the four characters that the alphabet leaves out because they look alike.
    EXPECT_FALSE(unbase58("0OIl"));
    EXPECT_EQ(base58check(bytes("00010966776006953d5567439e5e39f86a0d273bee")), "16UwLL9Risc3QfPqBUvKofHmBQ7wMtjvM");
}

TEST(Bech32, ReadsBothChecksums)
{
    const auto segwit = unbech32("BC1QW508D6QEJXTDG4Y5R3ZARVARY0C5XW7KV8F3T4");
    ASSERT_TRUE(segwit);
    EXPECT_EQ(segwit->checksum, Bech32Checksum::Bech32);
    // The first word is the witness version, not part of the packed bits, so it is skipped before
    // the words are regrouped.
    EXPECT_EQ(hex(*from_five_bits(ByteView(segwit->words).subspan(1))), "751e76e8199196d454941c45d1b3a323f1433bd6");
    EXPECT_EQ(bech32(*segwit), "bc1qw508d6qejxtdg4y5r3zarvary0c5xw7kv8f3t4");
    EXPECT_EQ(to_five_bits(bytes("751e76e8199196d454941c45d1b3a323f1433bd6")),
              Bytes(segwit->words.begin() + 1, segwit->words.end()));

    const auto taproot = unbech32("bc1p0xlxvlhemja6c4dqv22uapctqupfhlxm9h8z3k2e72q4k9hcz7vqzk5jj0");
    ASSERT_TRUE(taproot);
    EXPECT_EQ(taproot->checksum, Bech32Checksum::Bech32m);

    // In turn: a wrong last character, mixed case, no prefix, no room for a checksum, and no
    // separator.
    for (const auto text : {"bc1qw508d6qejxtdg4y5r3zarvary0c5xw7kv8f3t5", "Bc1qw508d6qejxtdg4y5r3zarvary0c5xw7kv8f3t4",
                            "1qqqqqqqq", "bc1", ""})
        EXPECT_FALSE(unbech32(text)) << text;
}

TEST(Text, NeutralizesWhatATerminalWouldObey)
{
    EXPECT_EQ(neutralize("a\tb"), "a\ufffdb");
    // Marks that change the direction of text are replaced, while a zero-width space stays.
    EXPECT_EQ(neutralize("\u202eevil\u2066\u200bkept"), "\ufffdevil\ufffd\u200bkept");
    EXPECT_EQ(neutralize(std::string(300, 'x'), 256), std::string(256, 'x'));
    // The limit counts bytes, and U+FFFD takes three: 254 + 3 is over 256, so the mark and all
    // behind it go, while 253 + 3 just fits below.
    EXPECT_EQ(neutralize(std::string(254, 'x') + "\tyz", 256), std::string(254, 'x')) << "nothing follows what is cut";
    EXPECT_EQ(neutralize(std::string(253, 'x') + "\t", 256), std::string(253, 'x') + "\ufffd");
}

TEST(Text, QuotesWhatDoesNotPrint)
{
    EXPECT_EQ(quote("say \"a\\b\"\t\r\n" + std::string(1, '\0')), R"("say \"a\\b\"\t\r\n\0")");
    EXPECT_EQ(quote("\u202e\u200b\u00a0\ue000\x1b"), R"("\u{202e}\u{200b}\u{a0}\u{e000}\u{1b}")");
    // A combining accent is escaped, as it would merge with the letter before it; the composed
    // letter and the emoji with its skin tone print as they are.
    EXPECT_EQ(quote("e\u0301 \u00e9 \u6f22 \U0001f44d\U0001f3fb"), "\"e\\u{301} \u00e9 \u6f22 \U0001f44d\U0001f3fb\"");
}

TEST(Text, IsReadableIfAllOfItIsSeen)
{
    // Eight marks on one letter are the most that pass; the first refused text has nine.
    const std::string eight_marks = "\u0301\u0301\u0301\u0301\u0301\u0301\u0301\u0301";
    for (const auto& text :
         std::vector<std::string>{"\u0928\u092e\u0938\u094d\u0924\u0947", "\u0dc1\u0dca\u200d\u0dbb\u0dd3",
                                  "\u2764\ufe0f \U0001f44d\U0001f3fb", "a" + eight_marks, ""})
        EXPECT_TRUE(is_readable(text)) << text;
    // A joiner or a variation selector passes in the script or emoji above but not after a Latin
    // letter, where it can't be seen. U+3164 and U+2800 look like blanks.
    for (const auto& text : std::vector<std::string>{"a\u0301" + eight_marks, "\u0301a", "pay\u3164pal", "pay\u2800pal",
                                                     "pay\u200dpal", "a\ufe0f", "a\nb", "\xff"})
        EXPECT_FALSE(is_readable(text)) << quote(text);
}

TEST(Text, SplitsAtUnicodeWhiteSpace)
{
    EXPECT_EQ(split_whitespace("  one\u3000two\t\n"), (std::vector<std::string_view>{"one", "two"}));
    EXPECT_EQ(without_whitespace("  one\u3000two\t\n"), "onetwo");
    EXPECT_EQ(trim(" a b "), "a b");
    EXPECT_EQ(trim(" \n"), "");
}

TEST(U256, GoesThroughBytesAndDigits)
{
    const std::string max = "115792089237316195423570985008687907853269984665640564039457584007913129639935";
    EXPECT_EQ(big_endian(*u256_from_decimal(max)), to_array<32>(Bytes(32, 0xff)));
    EXPECT_EQ(decimal(u256_from_big_endian(Bytes(32, 0xff))), max);
    EXPECT_EQ(hex(big_endian(U256(258))), std::string(60, '0') + "0102");
    EXPECT_EQ(big_endian(U256(0)), ByteArray<32>{});
    EXPECT_EQ(big_endian(u256_from_big_endian({})), ByteArray<32>{});
    EXPECT_EQ(u256_from_decimal("000"), U256(0));
    // The last digit goes from 5 to 6, which makes 2^256, the first number that doesn't fit.
    EXPECT_FALSE(u256_from_decimal(max.substr(0, 77) + "6"));
    EXPECT_FALSE(u256_from_decimal("-1"));
    EXPECT_FALSE(u256_from_decimal(""));
}

} // namespace
