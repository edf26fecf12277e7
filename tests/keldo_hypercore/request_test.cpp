#include "keldo_hypercore/action.h"
#include "keldo_hypercore/request.h"
#include "tests/support.h"

#include <string>
#include <vector>

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using namespace keldo_hypercore;
using base::json::Value;

namespace
{

const std::string account = "0x1111111111111111111111111111111111111111";

// The three members' keys are the numbers 1, 2 and 3.
base::Secret<32> key(int number)
{
    base::Digest bytes{};
    bytes[31] = static_cast<std::uint8_t>(number);
    return base::Secret<32>(bytes);
}

std::string address(int number)
{
    return eth_address(*base::secp256k1::parse_public_key(*base::secp256k1::public_key(key(number))));
}

Signature sign(int number, const base::Digest& digest)
{
    const auto [signature, recovery_id] = *base::secp256k1::sign(key(number), digest);
    const base::ByteView bytes = signature;
    return {hex(bytes.first(32)), hex(bytes.last(32)), static_cast<std::uint8_t>(27 + recovery_id)};
}

Request request(Role role, const Value& action)
{
    Request out;
    out.version = 1;
    out.request_id = "000102030405060708090a0b0c0d0e0f";
    out.role = role;
    out.signer = address(1);
    out.path = "m/44'/60'/0'/0/0";
    out.action = action;
    out.nonce = 1'700'000'000'000;
    if (role != Role::Conversion) {
        out.multisig = AccountConfig{account, {address(1), address(2), address(3)}, 2};
        out.leader = address(1);
    }
    return out;
}

// The published client's actions, with what it hashes and signs.
std::vector<Value> vectors()
{
    return base::json::parse(test::data("actions.json"))->at("vectors");
}

template<class T>
T good(Result<T> result)
{
    EXPECT_TRUE(result) << result.error().message();
    return result.value_or(T{});
}

TEST(Actions, HashLikeThePublishedClient)
{
    for (const auto& vector : vectors()) {
        const auto& action = vector.at("action");
        SCOPED_TRACE(action.dump());
        auto asked = request(Role::Member, action);
        EXPECT_EQ(Value(hex(good(asked.member_digest()))), vector.at("memberDigest"));

        asked.role = Role::Leader;
        for (const auto& signature : vector.at("envelope").at("signatures"))
            asked.signatures.push_back({signature.at("r"), signature.at("s"), signature.at("v")});
        auto canonical = action::canonical(asked);
        ASSERT_TRUE(canonical) << canonical.error().message();
        if (canonical->user_signed) {
            // The client puts the same members into another order within the envelope.
            EXPECT_EQ(base::json::Boxed(canonical->action), base::json::Boxed(action));
            canonical->action = action;
        } else {
            EXPECT_EQ(Value(hex(good(encoding::action_hash(canonical->action, asked)))), vector.at("actionHash"));
        }
        EXPECT_EQ(encoding::envelope(asked, *canonical).value().dump(), vector.at("envelope").dump());
        EXPECT_EQ(Value(hex(good(encoding::leader_digest(asked, *canonical)))), vector.at("leaderDigest"));
    }
}

SignedResponse answer(const Request& asked, int signer)
{
    return {1, asked.request_id, hex(good(asked.commitment())), address(signer),
            sign(signer, good(asked.signing_digest()))};
}

Request leader_request()
{
    auto asked = request(Role::Leader, vectors()[0].at("action"));
    const auto digest = good(request(Role::Member, *asked.action).member_digest());
    asked.signatures = {sign(3, digest), sign(2, digest)};
    return asked;
}

TEST(Request, TakesOnlyTheSignersAnswerToItself)
{
    const auto asked = leader_request();
    const auto right = answer(asked, 1);
    ASSERT_TRUE(asked.verify_response(right)) << asked.verify_response(right).error().message();
    EXPECT_EQ(SignedResponse::from_json(right.to_json()), right);

    auto high = right;
    const auto s = *scalar_bytes(high.signature.s);
    base::Digest flipped{};
    const auto order = test::unhex("fffffffffffffffffffffffffffffffebaaedce6af48a03bbfd25e8cd0364141");
    for (int i = 31, borrow = 0; i >= 0; --i) {
        const int digit = order[i] - s[i] - borrow;
        borrow = digit < 0 ? 1 : 0;
        flipped[i] = static_cast<std::uint8_t>(digit);
    }
    high.signature.s = hex(flipped);
    auto wrong_v = right;
    wrong_v.signature.v -= 27;
    auto over_member_digest = right;
    over_member_digest.signature = sign(1, good(asked.member_digest()));
    auto by_another = right;
    by_another.signature = sign(2, good(asked.signing_digest()));
    auto renamed = right;
    renamed.request_id[0] = 'f';
    auto shouted = right;
    shouted.commitment[2] = 'F';

    struct Case {
        std::string_view name;
        SignedResponse response;
        std::string_view refusal;
    };
    const Case cases[] = {
        {"another request's commitment", answer(request(Role::Member, *asked.action), 1),
         "response does not bind this request/signer"},
        {"another request's id", renamed, "response does not bind this request/signer"},
        {"another signer, named", answer(asked, 2), "response does not bind this request/signer"},
        {"another signer, not named", by_another, "signature signer mismatch"},
        {"another digest", over_member_digest, "signature signer mismatch"},
        {"high s", high, "high-s signature"},
        {"v without 27", wrong_v, "signature v must be 27 or 28"},
        {"uppercase commitment", shouted, "noncanonical hex"},
    };
    for (const auto& [name, response, refusal] : cases) {
        SCOPED_TRACE(name);
        const auto verified = asked.verify_response(response);
        ASSERT_FALSE(verified);
        EXPECT_EQ(verified.error().reason, refusal);
    }
}

} // namespace
