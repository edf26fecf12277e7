/*
 * Checks how a chain, a network flag, a signature scheme, a derivation path and a raw public key
 * become the text that names a recipient, or the reason why there is none. Both tests are tables
 * of Case rows that check() runs through receiving_identity(). One column holds either the
 * expected address or the expected message, so accepted and refused inputs take the same route.
 * The keys at the top serve both tables, which lets a refused row stay close to an accepted one.
 */
#include "keldo_decode/addresses.h"
#include "tests/support.h"

#include <gtest/gtest.h>

using keldo_decode::addresses::receiving_identity;

namespace
{

// The prefix 02 stands for an even y. The P-256 key below starts with 03, since the same secret
// gives a point with an odd y on that curve.
const std::string compressed = "02766e0751810872f27ec0cf7b8479c248a6f2d739bc23bedd7d9632af98a50620"; // of the secret 1
const std::string p256 = "036b17d1f2e12c4247f8bce6e563a440f277037d812deb33a0f4a13945d898c296";       // the same
const std::string ed25519 = "d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a";
// An ML-DSA-65 public key has 1952 bytes. Their content is arbitrary here, as nothing is verified
// with the key.
const std::string ml_dsa65 = test::repeat("ab", 1952);

struct Case {
    std::string_view chain;
    std::string_view scheme;
    std::string_view path;
    // Owned, unlike its neighbours: some rows build the key by concatenation, and a view of that
    // temporary would dangle once the table is built.
    std::string key;
    std::string_view identity;
    bool testnet = false;
};

void check(std::span<const Case> cases)
{
    for (const auto& [chain, scheme, path, key, identity, testnet] : cases) {
        const auto found = receiving_identity(chain, testnet, scheme, path, test::unhex(key));
        EXPECT_EQ(found ? *found : found.error().message(), identity) << chain << ' ' << scheme << ' ' << path;
    }
}

} // namespace

TEST(ReceivingIdentity, IsTheAddressThatTheChainsOwnToolsDerive)
{
    // Bitcoin's address type follows from the first path element: 44' gives a legacy address, 49'
    // a script hash, 84' a version 0 and 86' a version 1 witness address. The zcash rows get by
    // with an empty path.
    const Case cases[] = {
        // The test vectors of BIP 49, 84 and 86, and the first legacy address of the same seed.
        {"bitcoin", "secp256k1", "m/44'/0'/0'/0/0",
         "03aaeb52dd7494c361049de67cc680e83ebcbbbdbeb13637d92cd845f70308af5e", "1LqBGSKuX5yYUonjxT5qGfpUsXKYYWeabA"},
        {"bitcoin", "secp256k1", "m/49'/1'/0'/0/0",
         "03a1af804ac108a8a51782198c2d034b28bf90c8803f5a53f76276fa69a4eae77f", "2Mww8dCYPUpKHofjgcXcBCEGmniw9CoaiD2",
         true},
        {"bitcoin", "secp256k1", "m/84'/0'/0'/0/0",
         "0330d54fd0dd420a6e5f8d3624f5f3482cae350f79d5f0753bf5beef9c2d91af3c",
         "bc1qcr8te4kr609gcawutmrza0j4xv80jy8z306fyu"},
        {"bitcoin", "secp256k1", "m/86'/0'/0'/0/0",
         "03cc8a4bc64d897bddc5fbc2f670f7a8ba0b386779106cf1223c6fc5d7cd6fc115",
         "bc1p5cyxnuxmeuwuvkwfem96lqzszd02n6xdcjrs20cac6yqjjwudpxqkedrcr"},
        {"ethereum", "secp256k1", "m/44'/60'/0'/0/0", compressed, "0x7E5F4552091A69125d5DfCb7b8C2659029395Bdf"},
        {"tron", "secp256k1", "m/44'/195'/0'/0/0", compressed, "TMVQGm1qAQYVdetCeGRRkTWYYrLXuHK2HC"},
        {"cosmos", "secp256k1", "m/44'/118'/0'/0/0", compressed, "cosmos1w508d6qejxtdg4y5r3zarvary0c5xw7k6ah60c"},
        {"solana", "ed25519", "m/44'/501'/0'/0'", ed25519, "FVen3X669xLzsi6N2V91DoiyzHzg1uAgqiT8jZ9nS96Z"},
        {"near", "ed25519", "m/44'/397'/0'", ed25519, "ed25519:FVen3X669xLzsi6N2V91DoiyzHzg1uAgqiT8jZ9nS96Z"},
        // Made with @noble/hashes and @scure/base.
        {"zcash", "secp256k1", "", compressed, "t1UYsZVJkLPeMjxEtACvSxfWuNmddpWfxzs"},
        {"zcash", "secp256k1", "", compressed, "tmLPctKo9j49rtCSKpwEBpLBeykiTGomGQs", true},
        {"cosmos", "ml-dsa-65-pqhd", "", ml_dsa65, "cosmos1lqvtg7mhy3ye2hldddm9ycjv5lff34gzk0vg33"},
        {"near", "ml-dsa-65-pqhd", "", ml_dsa65, "ml-dsa-65-hash:RrDtmhzLP8TTtZUqVDeMghbYdZzfyqeg4TURczR7Taq"},
        {"sui", "ed25519", "", ed25519, "0x304af458e90e97c841685b8cbbc59b909f3e2cf150df590ada4c81452c29737d"},
        {"sui", "secp256r1", "m/74'/784'/0'/0/0", p256,
         "0x173e0d2ec575814f055dee0c3c0ce1357c9f3d58a8019b04dd369ca263f6db55"},
    };
    check(cases);
}

TEST(ReceivingIdentity, RefusesWhatItCantDerive)
{
    constexpr std::string_view no_identity = "unsupported account: Unsupported receiving identity";
    // A key of 65 bytes is refused as uncompressed, while 05 with 32 bytes has the right length
    // but a wrong prefix. In the last row both are right, yet the x coordinate is that of a
    // secp256k1 point and not of one on P-256. The path element 44h isn't taken for 44'.
    const Case cases[] = {
        {"bitcoin", "secp256k1", "m/44h/0'/0'/0/0", compressed, "unsupported account: Unsupported Bitcoin script"},
        {"bitcoin", "secp256k1", "m", compressed, "unsupported account: Unsupported Bitcoin script"},
        {"zcash", "secp256k1", "", "04" + test::repeat("ab", 64),
         "unsupported account: expected a compressed secp256k1 public key"},
        {"zcash", "secp256k1", "", "05" + test::repeat("ab", 32), "unsupported account: invalid secp256k1 public key"},
        {"ethereum", "secp256k1", "", compressed, no_identity, true},
        {"solana", "ed25519", "", compressed, "unsupported account: expected a 32-byte Ed25519 public key"},
        {"near", "ml-dsa-65-pqhd", "", ed25519, "unsupported account: expected an ML-DSA-65 public key"},
        {"near", "ml-dsa-65-cosmos-sdk-import", "", ml_dsa65, no_identity},
        {"cosmos", "ml-dsa-65-nep649-draft", "", ml_dsa65, no_identity},
        {"sui", "secp256r1", "m/44'/784'/0'/0'/0'", p256, "unsupported account: invalid Sui P-256 path"},
        {"sui", "secp256r1", "m/74'/784'/0'/0/0", compressed,
         "unsupported account: invalid compressed P-256 public key"},
    };
    check(cases);
}
