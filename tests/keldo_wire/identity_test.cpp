/*
 * Checks the X-Wing key exchange against recorded results, and the identity keys built on it
 * against malformed input. Encapsulation and key generation take their randomness as an argument,
 * which lets the recorded exchanges be repeated exactly. The remaining tests cover the way from a
 * seed to a key and its fingerprint, and a random source that fails.
 */
#include "keldo_wire/identity.h"
#include "tests/support.h"

#include <algorithm>

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using namespace keldo_wire;
using namespace keldo_wire::identity;
using test::unhex;

namespace
{

template<std::size_t N>
base::Secret<N> secret(std::string_view hex)
{
    return base::Secret<N>(base::to_array<N>(unhex(hex)));
}

TEST(XWing, AgreesWithAnIndependentImplementation)
{
    const auto exchanges = nlohmann::json::parse(test::data("x_wing.json"));
    // Long values may be recorded as their SHA-256, recognized by 64 hex digits. Public keys and
    // ciphertexts are longer than 32 bytes, so the two can't be confused. Shared secrets do have
    // 32 bytes and are therefore compared directly below.
    const auto expect = [](base::ByteView bytes, const std::string& expected) {
        EXPECT_EQ(base::hex(expected.size() == 64 ? base::ByteView(base::sha256(bytes)) : bytes), expected);
    };
    for (const auto& exchange : exchanges) {
        const auto text = [&](const char* name) { return exchange[name].get<std::string>(); };
        SCOPED_TRACE(text("seed"));
        const x_wing::DecapsulationKey key(secret<32>(text("seed")));
        expect(key.public_key(), text("publicKey"));

        auto sent = x_wing::encapsulate(key.public_key(), secret<64>(text("randomness")));
        ASSERT_TRUE(sent);
        expect(sent->ciphertext, text("ciphertext"));
        EXPECT_EQ(base::hex(sent->secret), text("secret"));
        EXPECT_EQ(base::hex(key.decapsulate(sent->ciphertext).value()), text("secret"));

        // The position in the array, taken from the addresses; this needs the loop to run over
        // references into exchanges, not copies.
        const auto i = static_cast<std::size_t>(&exchange - &exchanges[0]);
        // Flips one bit in the ML-KEM part, the first 1088 bytes: exchange 3 changes bit 3 of byte
        // 51. Such a ciphertext gives no error but another secret, which is recorded as well.
        sent->ciphertext[i * 17 % 1088] ^= 1 << (i % 8);
        EXPECT_EQ(base::hex(key.decapsulate(sent->ciphertext).value()), text("secretOfAltered"));
    }
}

TEST(Identity, RefusesWhatIsNoKey)
{
    const auto key = StaticKey::from_seed(Seed{});
    const auto valid = base::copy(key.public_key());
    const auto changed = [&](std::size_t from, std::size_t count, std::uint8_t value) {
        auto bytes = valid;
        std::fill_n(bytes.begin() + static_cast<std::ptrdiff_t>(from), count, value);
        return bytes;
    };
    struct Case {
        std::string_view name;
        base::Bytes bytes;
        std::string_view refusal, refusal_to_encapsulate;
    };
    const std::string_view kem = "invalid KEM key or ciphertext";
    // Coefficients have 12 bits and must stay below 3329; two bytes of 0xff make one of 4095. They
    // fill the first 1152 bytes, so the last one ends at byte 1151. A wrong length is named by
    // from_bytes, while encapsulate reports it like any other bad key.
    const Case cases[] = {
        {"one byte short", {valid.begin(), valid.end() - 1}, "malformed: identity length", kem},
        {"X25519 part zero", changed(1184, 32, 0), kem, kem},
        {"first coefficient not reduced", changed(0, 2, 0xff), kem, kem},
        {"last coefficient not reduced", changed(1150, 2, 0xff), kem, kem},
    };
    EXPECT_TRUE(PeerIdentity::from_bytes(valid));
    for (const auto& [name, bytes, refusal, refusal_to_encapsulate] : cases) {
        SCOPED_TRACE(name);
        const auto identity = PeerIdentity::from_bytes(bytes);
        ASSERT_FALSE(identity);
        EXPECT_EQ(identity.error().message(), refusal);
        const auto encapsulation = encapsulate(bytes, {});
        ASSERT_FALSE(encapsulation);
        EXPECT_EQ(encapsulation.error().message(), refusal_to_encapsulate);
    }

    auto ciphertext = base::copy(encapsulate(valid, base::Secret<64>{})->ciphertext);
    // The last 32 bytes are the X25519 share. Unlike a changed ML-KEM part, a zero share is
    // refused.
    std::fill(ciphertext.end() - 32, ciphertext.end(), 0);
    EXPECT_EQ(decapsulate(key.decapsulation_key(), ciphertext).error().kind, Kind::Kem) << "low-order share";
    ciphertext.pop_back();
    EXPECT_EQ(decapsulate(key.decapsulation_key(), ciphertext).error().kind, Kind::Kem) << "one byte short";
}

TEST(Identity, IsMadeFromItsSeedAndShownByItsFingerprint)
{
    entropy::OsEntropy entropy;
    const auto key = StaticKey::generate(entropy).value();
    const auto again = StaticKey::from_seed(key.seed());
    EXPECT_EQ(again.public_key(), key.public_key());

    const auto identity = PeerIdentity::from_bytes(key.public_key()).value();
    // The fingerprint is the SHA-256 of this label followed directly by the public key, so a
    // change to either changes what users compare.
    auto labelled = base::copy(base::bytes_of("keldo/wire/v1/identity"));
    base::append(labelled, key.public_key());
    EXPECT_EQ(identity.fingerprint(), base::sha256(labelled));
    EXPECT_EQ(key.fingerprint(), identity.fingerprint());
}

TEST(Entropy, FailsWithItsSource)
{
    struct Broken : entropy::Entropy {
        Result<void> fill(std::span<std::uint8_t>) override { return refuse(Kind::Rng); }
    } broken;
    EXPECT_EQ(StaticKey::generate(broken).error().kind, Kind::Rng);

    base::Bytes bytes(33);
    ASSERT_TRUE(entropy::OsEntropy().fill(bytes));
    // Zeros would mean that fill reported success without writing; real randomness gives 32 of
    // them with a chance of 2^-256.
    EXPECT_NE(base::Bytes(32), base::Bytes(bytes.begin(), bytes.end() - 1));
}

} // namespace
