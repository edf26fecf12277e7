/*
 * Checks that a P-256 public key is accepted only as 33 bytes in compressed form whose x is
 * reduced and lies on the curve.
 */
#include "keldo_keys/p256_derive.h"
#include "tests/support.h"

#include <string>

#include <gtest/gtest.h>

using test::unhex;

namespace
{

TEST(P256PublicKey, IsACompressedPointOfTheCurve)
{
    const std::string zeros(62, '0');
    const std::string generator = "6b17d1f2e12c4247f8bce6e563a440f277037d812deb33a0f4a13945d898c296";
    struct Case {
        std::string_view name;
        std::string hex;
        bool valid;
    };
    // The generator's y ends in f5 and is odd, hence its prefix 03; 02 selects the negative.
    // Adding the prime to x = 5 gives the same residue, but an unreduced x is refused, so no point
    // has two spellings.
    const Case cases[] = {
        {"generator", "03" + generator, true},
        {"the generator's negative", "02" + generator, true},
        {"x = 5 has a point", "02" + zeros + "05", true},
        {"x = 1 has none", "02" + zeros + "01", false},
        {"x = 5 plus the field's prime", "02ffffffff00000001000000000000000000000001000000000000000000000004", false},
        {"uncompressed", "04" + generator + "4fe342e2fe1a7f9b8ee7eb4a7c0f9e162bce33576b315ececbb6406837bf51f5", false},
        {"prefix of an uncompressed key", "04" + generator, false},
        {"short", "02" + zeros, false},
        {"empty", "", false},
    };
    for (const auto& [name, hex, valid] : cases) {
        SCOPED_TRACE(name);
        const auto key = keldo_keys::p256_derive::parse_p256_public_key(unhex(hex));
        // An accepted key must come back byte for byte.
        EXPECT_EQ(key ? base::hex(*key) : "none", valid ? hex : "none");
    }
}

} // namespace
