/*
 * Builds the keys, signatures, requests and answers that the HyperCore tests work with, the same
 * on every run. A small number picks the key, address() and sign() derive from it, and request()
 * and answer() fill whole documents with the results.
 */
#pragma once

#include "base/hex.h"
#include "keldo_hypercore/request.h"
#include "tests/secp256k1.h"

#include <string>
#include <string_view>

#include <nlohmann/json.hpp>

// An account of three signers, whose keys are the numbers 1, 2 and 3, and what they are asked to sign.
namespace test::hypercore
{

using namespace keldo_hypercore;
using base::json::Value;

inline const std::string account = "0x1111111111111111111111111111111111111111";
inline const std::string order_text =
    R"({"type":"order","orders":[{"a":3,"b":true,"p":"30.5","s":"0.1","r":false,"t":{"limit":{"tif":"Gtc"}}}],)"
    R"("grouping":"na"})";

inline Value parsed(std::string_view text)
{
    return base::json::parse(text).value();
}

inline base::Secret<32> key(int number)
{
    base::Digest bytes{};
    // The number is the last byte of a big-endian 32-byte key, so it has to lie between 1 and 255.
    bytes[31] = static_cast<std::uint8_t>(number);
    return base::Secret<32>(bytes);
}

inline std::string address(int number)
{
    return eth_address(*base::secp256k1::parse_public_key(secp256k1::public_key(key(number))));
}

inline Signature sign(int number, const base::Digest& digest)
{
    const auto [signature, recovery_id] = secp256k1::sign(key(number), digest);
    const base::ByteView bytes = signature;
    // The first 32 bytes are r and the last 32 are s. A recovery id of 0 or 1 becomes a v of 27 or
    // 28.
    return {base::prefixed_hex(bytes.first(32)), base::prefixed_hex(bytes.last(32)),
            static_cast<std::uint8_t>(27 + recovery_id)};
}

inline Request request(Role role, const Value& action)
{
    Request out;
    out.version = 1;
    out.request_id = "000102030405060708090a0b0c0d0e0f";
    out.role = role;
    out.signer = address(1);
    out.path = "m/44'/60'/0'/0/0";
    out.action = action;
    out.nonce = 1'700'000'000'000;
    // A conversion starts from an account that isn't multisig yet, so its configuration and leader
    // stay unset.
    if (role != Role::Conversion) {
        out.multisig = AccountConfig{account, {address(1), address(2), address(3)}, 2};
        out.leader = address(1);
    }
    return out;
}

inline SignedResponse answer(const Request& asked, int signer)
{
    // The signer may be another than the one asked, which is how the tests make a wrong answer
    // that is consistent in itself.
    return {1, asked.request_id, base::prefixed_hex(asked.commitment().value()), address(signer),
            sign(signer, asked.signing_digest().value())};
}

} // namespace test::hypercore
