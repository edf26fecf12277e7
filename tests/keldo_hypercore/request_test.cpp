/*
 * Checks how a Request is read, refused, hashed, answered and submitted. The tests start from
 * valid requests built with the helpers of signers.h, and the tests of refusals alter one thing at
 * a time and compare the exact text of the refusal. Signatures are real ones, made over digests
 * that the request computes itself, so a change to a field that feeds the digest turns good
 * signatures into refused ones. Anything that alters the request must therefore come before the
 * signing.
 */
#include "keldo_hypercore/action.h"
#include "keldo_hypercore/request.h"
#include "tests/keldo_hypercore/signers.h"

#include <string>
#include <utility>
#include <vector>

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using namespace keldo_hypercore;
using namespace test::hypercore;
using base::json::Value;

namespace
{

// A leader request that meets its quorum: members 3 and 2 have signed, which is the threshold of
// 2, and the leader's own key 1 is not among them.
Request leader_request()
{
    auto out = request(Role::Leader, parsed(order_text));
    // The members sign what they see in their own role, so the digest comes from the same order
    // asked as a member request. That request carries no signatures, so its digest exists before
    // anybody has signed.
    const auto digest = request(Role::Member, parsed(order_text)).member_digest().value();
    out.signatures = {sign(3, digest), sign(2, digest)};
    return out;
}

Request conversion()
{
    // The signers are JSON text inside a string, not a nested object. The doubled braces are how
    // fmt writes a single one, and the two plain pairs take the addresses.
    const auto signers = fmt::format(R"({{"threshold":2,"authorizedUsers":["{}","{}"]}})", address(2), address(3));
    // The nonce inside the action is the same number that request() sets on the outside.
    return request(Role::Conversion,
                   {{"type", "convertToMultiSigUser"}, {"signers", signers}, {"nonce", 1'700'000'000'000U}});
}

// A whole document with one member put in the place of another's value, or added.
std::string with(const std::string& json, const std::string& pointer, std::string_view value)
{
    // The value is parsed as JSON too, so a string has to arrive with its quotes. Indexing by a
    // pointer creates what is absent: "/unknown" becomes a new member, and "/signatures/0" becomes
    // the first element of an empty array.
    auto document = parsed(json);
    document[Value::json_pointer(pointer)] = parsed(value);
    return document.dump();
}

// Each request must come through to_json and from_json equal as a value and identical as text, so
// the writer and the reader cannot drift apart unnoticed.
TEST(Request, IsWrittenAsItWasRead)
{
    auto vaulted = leader_request();
    vaulted.vault_address = account;
    // One past the nonce is the earliest expiry that is accepted; an expiry equal to the nonce is
    // refused in the next test.
    vaulted.expires_after = vaulted.nonce + 1;
    // The signatures of leader_request were made without a vault and an expiry, so they are
    // dropped and made again from a digest taken after both are set.
    vaulted.signatures.clear();
    const auto digest = [&] {
        auto member = vaulted;
        member.role = Role::Member;
        return member.member_digest().value();
    }();
    // Three signatures where two are required, the leader's own among them: more than the
    // threshold is accepted.
    vaulted.signatures = {sign(1, digest), sign(2, digest), sign(3, digest)};
    for (const auto& asked : {leader_request(), vaulted, conversion()}) {
        const auto text = asked.to_json();
        SCOPED_TRACE(text);
        const auto read = Request::from_json(text);
        ASSERT_TRUE(read) << read.error().message();
        EXPECT_EQ(*read, asked);
        EXPECT_EQ(read->to_json(), text);
    }
    // Pins the exact text: the order of the members, and null for an optional value that is unset
    // instead of leaving the member out.
    EXPECT_EQ(conversion().to_json(),
              fmt::format(R"({{"version":1,"request_id":"000102030405060708090a0b0c0d0e0f","network":"mainnet",)"
                          R"("role":"conversion","signer":"{}","path":"m/44'/60'/0'/0/0","multisig":null,)"
                          R"("leader":null,"action":{},"nonce":1700000000000,"vault_address":null,)"
                          R"("expires_after":null,"signatures":[]}})",
                          address(1), (*conversion().action).dump()));
}

// Each case changes one member of a valid document and expects one exact message. Where a change
// breaks more than one rule, the message also pins which rule is checked first.
TEST(Request, RefusesWhatBreaksARule)
{
    const auto leader = leader_request().to_json();
    const auto single = conversion().to_json();
    const auto member = request(Role::Member, parsed(order_text)).to_json();
    // Adds the quotes that with() needs to parse the value as a string. It escapes nothing, which
    // is enough for addresses.
    const auto quoted = [](const std::string& text) { return '"' + text + '"'; };
    // This is signer 3's signature. Put at index 0 of the member request it fills an empty array,
    // and put at index 1 of the leader request it replaces signer 2's, so that signer 3 appears
    // twice.
    const auto one_signature = parsed(leader).at("signatures").at(0).dump();
    struct Case {
        std::string request, pointer, value, refusal;
    };
    // Several cases sit right at a limit. The path index may go up to 2147483647, so 2147483648 is
    // refused, and so is 4294967296, which 32 bits would wrap to 0. A threshold of 4 is more than
    // the three users, while 3 is a valid configuration that the leader's two signatures don't
    // meet. Changing the network to testnet is legal in itself, but it changes the digest, so the
    // signatures no longer lead back to members.
    const Case cases[] = {
        {member, "/version", "2", "unsupported request version"},
        {member, "/request_id", R"("000102030405060708090A0b0c0d0e0f")",
         "request_id must be 32 lowercase hex characters"},
        {member, "/signer", quoted("0X" + account.substr(2)), "hex needs 0x prefix"},
        {member, "/signer", R"("0x111111111111111111111111111111111111111A")", "noncanonical hex"},
        {member, "/path", R"("m/44'/60'/0'/1/0")", "unsupported signer path"},
        {member, "/path", R"("m/44'/60'/0'/0/")", "invalid path index"},
        {member, "/path", R"("m/44'/60'/0'/0/01")", "invalid path index"},
        {member, "/path", R"("m/44'/60'/0'/0/1'")", "invalid path index"},
        {member, "/path", R"("m/44'/60'/0'/0/2147483648")", "invalid path index"},
        {member, "/path", R"("m/44'/60'/0'/0/4294967296")", "invalid path index"},
        {member, "/nonce", "0", "zero nonce"},
        {member, "/vault_address", R"("0x")", "noncanonical hex"},
        {member, "/expires_after", "1700000000000", "expiry must be after nonce"},
        {single, "/expires_after", "1700000000001", "user-signed actions cannot use outer vault or expires_after"},
        {single, "/leader", quoted(address(1)), "conversion requires original account and conversion action only"},
        {single, "/action", order_text, "conversion requires original account and conversion action only"},
        {single, "/action/signers", R"("null")", "initial conversion cannot remove multisig"},
        {member, "/multisig", "null", "missing multisig configuration"},
        {member, "/multisig/threshold", "4", "invalid signer count or threshold"},
        {member, "/multisig/threshold", "0", "invalid signer count or threshold"},
        {member, "/multisig/authorized_users/1", quoted(account), "duplicate or self-authorized multisig account"},
        {member, "/multisig/authorized_users/1", quoted(address(1)), "duplicate or self-authorized multisig account"},
        {member, "/leader", "null", "missing leader"},
        {member, "/leader", quoted(account), "signer/leader must be direct authorized members"},
        {member, "/signer", quoted(account), "signer/leader must be direct authorized members"},
        {member, "/signatures/0", one_signature, "member request cannot carry signatures"},
        {leader, "/signer", quoted(address(2)), "leader request must select leader key"},
        {leader, "/multisig/threshold", "3", "insufficient or excessive quorum"},
        {leader, "/signatures/1", one_signature, "nonmember or duplicate signature"},
        {leader, "/network", R"("testnet")", "nonmember or duplicate signature"},
        {leader, "/unknown", "1",
         "unknown field `unknown`, expected one of `version`, `request_id`, `network`, `role`, `signer`, `path`, "
         "`multisig`, `leader`, `action`, `nonce`, `vault_address`, `expires_after`, `signatures`"},
    };
    for (const auto& [text, pointer, value, refusal] : cases) {
        SCOPED_TRACE(pointer + " " + value);
        const auto read = Request::from_json(with(text, pointer, value));
        ASSERT_FALSE(read);
        // message() puts a fixed prefix before the reason; the checks further down compare the
        // bare reason.
        EXPECT_EQ(read.error().message(), "invalid HyperCore request: " + refusal);
    }
    // debug() escapes the quotes inside the text, so the result reads as one quoted string.
    EXPECT_EQ(Error("an \"x\"").debug(), R"(Error("an \"x\""))");
    // The highest index that is accepted, 2^31 - 1; from 2^31 on, BIP 32 counts an index as
    // hardened.
    EXPECT_TRUE(Request::from_json(with(member, "/path", R"("m/44'/60'/0'/0/2147483647")")));
    // Blanks alone are not JSON, yet the refusal is about the size, so the length is checked
    // before the parsing. The limit is 256 * 1024 = 262,144 bytes.
    EXPECT_EQ(Request::from_json(std::string(262'145, ' ')).error().reason, "JSON exceeds size limit");
    // Trailing blanks count towards the size: the same valid request is refused at 262,145 bytes
    // and accepted at 262,144.
    EXPECT_EQ(Request::from_json(member + std::string(262'145 - member.size(), ' ')).error().reason,
              "JSON exceeds size limit");
    EXPECT_TRUE(Request::from_json(member + std::string(262'144 - member.size(), ' ')));
}

// Two requests that mean the same must have the same commitment, and a change of meaning must give
// another one.
TEST(Request, HasOneCommitmentHoweverItIsSpelled)
{
    const auto asked = leader_request();
    const auto commitment = asked.commitment().value();
    auto respelled = asked;
    // The three members go in in the opposite order to the type, orders and grouping of
    // order_text, so the commitment cannot depend on the order in which they were given.
    Value reversed = Value::object();
    for (const auto* name : {"grouping", "orders", "type"})
        reversed[name] = (*asked.action).at(name);
    respelled.action = reversed;
    // A full scalar is 66 characters, "0x" and 64 digits. Leading zeros go in at index 2, right
    // behind the prefix, and leave the number as it was.
    respelled.signatures[0].r.insert(2, 66 - respelled.signatures[0].r.size(), '0');
    EXPECT_EQ(respelled.commitment().value(), commitment);

    // The path is committed to as well: moving its last index from 0 to 1 is enough for another
    // commitment.
    auto moved = asked;
    moved.path = "m/44'/60'/0'/0/1";
    EXPECT_NE(moved.commitment().value(), commitment);
    std::swap(moved.signatures[0], moved.signatures[1]);
    EXPECT_NE(moved.commitment().value(), commitment);

    // The length is given because the tag ends in a zero byte that belongs to it: 26 characters
    // and the zero make 27. Without the length the string would stop before the zero.
    const std::string tag("keldo-hypercore-request-v1\0", 27);
    const auto plain = request(Role::Member, parsed(order_text));
    EXPECT_EQ(plain.commitment().value(), base::keccak256(base::bytes_of(tag + plain.to_json())));
}

// An answer counts only if it repeats the request's id and commitment, names its signer, and
// carries a signature that leads back to that signer.
TEST(Request, TakesOnlyItsSignersAnswer)
{
    const auto asked = leader_request();
    const auto right = answer(asked, 1);
    ASSERT_TRUE(asked.verify_response(right)) << asked.verify_response(right).error().message();
    EXPECT_EQ(SignedResponse::from_json(right.to_json()), right);

    // Works on a copy of the right answer, so each case is wrong in just the one way that its
    // change makes.
    const auto changed = [&](auto change) {
        auto response = right;
        change(response);
        return response;
    };
    struct Case {
        std::string_view name;
        SignedResponse response;
        std::string_view refusal;
    };
    const std::string_view unbound = "response does not bind this request/signer";
    // An answer that names signer 2 already fails the binding. If it still names signer 1 but key
    // 2 signed, the binding holds and the signature gives it away. Key 1 over another digest ends
    // the same way, since recovery then yields a different address.
    const Case cases[] = {
        {"another request", answer(request(Role::Member, *asked.action), 1), unbound},
        {"another id", changed([](auto& it) { it.request_id[0] = 'f'; }), unbound},
        {"another signer, named", answer(asked, 2), unbound},
        {"another signer, not named",
         changed([&](auto& it) { it.signature = sign(2, asked.signing_digest().value()); }),
         "signature signer mismatch"},
        {"another digest", changed([&](auto& it) { it.signature = sign(1, asked.member_digest().value()); }),
         "signature signer mismatch"},
        {"v without 27", changed([](auto& it) { it.signature.v -= 27; }), "signature v must be 27 or 28"},
        {"r of zero", changed([](auto& it) { it.signature.r = "0x0"; }), "invalid signature scalars"},
        {"the largest s", changed([](auto& it) {
             // One less than the order of secp256k1: still in the range of a scalar, but above
             // half the order, which the low-s rule doesn't allow.
             it.signature.s = "0xfffffffffffffffffffffffffffffffebaaedce6af48a03bbfd25e8cd0364140";
         }),
         "high-s signature"},
        {"s of 65 digits", changed([](auto& it) { it.signature.s = "0x" + std::string(65, '1'); }),
         "invalid signature scalar hex"},
        {"uppercase commitment", changed([](auto& it) { it.commitment[2] = 'F'; }), "noncanonical hex"},
        {"version 2", changed([](auto& it) { it.version = 2; }), "unsupported response version"},
    };
    for (const auto& [name, response, refusal] : cases) {
        SCOPED_TRACE(name);
        const auto verified = asked.verify_response(response);
        ASSERT_FALSE(verified);
        EXPECT_EQ(verified.error().reason, refusal);
    }
}

TEST(Request, IsSubmittedWithItsSignersSignature)
{
    const auto asked = leader_request();
    const auto signature = sign(1, asked.signing_digest().value());
    // The leader's request goes out wrapped in an envelope around the canonical action, which is
    // built here separately to compare with.
    const auto envelope = encoding::envelope(asked, action::canonical(asked).value()).value().dump();
    // The body holds the normalized spelling of the signature, so the expected text must use it
    // too.
    const auto [r, s, v] = signature.normalized().value();
    EXPECT_EQ(asked.exchange_json(signature).value(),
              fmt::format(R"({{"action":{},"nonce":1700000000000,"signature":{{"r":"{}","s":"{}","v":{}}},)"
                          R"("vaultAddress":null,"expiresAfter":null}})",
                          envelope, r, s, v));
    // Key 2 signs the right digest and is an authorized user, but the outer signature has to come
    // from the request's own signer.
    EXPECT_EQ(asked.exchange_json(sign(2, asked.signing_digest().value())).error().reason, "outer signer mismatch");
    EXPECT_EQ(request(Role::Member, *asked.action).exchange_json(signature).error().reason,
              "member approval cannot be submitted");

    // A conversion has no envelope: its canonical action is sent as it is.
    const auto single = conversion();
    const auto body = parsed(single.exchange_json(sign(1, single.signing_digest().value())).value());
    EXPECT_EQ(body.at("action"), action::canonical(single).value().action);
}

// The whole list is compared, so the order of the rows and their wording are as binding as the
// values.
TEST(Request, ReviewsWhatItWouldAuthorise)
{
    auto asked = leader_request();
    asked.network = Network::Testnet;
    asked.role = Role::Member;
    // A member request is refused if it carries signatures, so the leader's must go along with the
    // role.
    asked.signatures.clear();
    asked.vault_address = account;
    // Array elements are counted from 1 in the labels, so the order at index 0 reads "orders 1".
    // An expiry that is unset gets a row of its own instead of being left out.
    const std::vector<Row> rows = {
        {"Network", "HyperCore testnet"},
        {"Role", "Member"},
        {"Signer", address(1)},
        {"Nonce", "1700000000000"},
        {"Multisig account", account},
        {"Required approvals", "2 of 3"},
        {"Authorized signer 1", address(1)},
        {"Authorized signer 2", address(2)},
        {"Authorized signer 3", address(3)},
        {"Membership evidence", "Pinned setup only. Live state not verified."},
        {"Leader", address(1)},
        {"Vault/subaccount", account},
        {"Protocol expiry", "None. Signature stays valid after this review expires."},
        {"Action", "order"},
        {"type", "order"},
        {"orders 1 / Asset ID (unverified)", "3"},
        {"orders 1 / Buy (false = sell)", "true"},
        {"orders 1 / Limit price (quote units)", "30.5"},
        {"orders 1 / Size (base units)", "0.1"},
        {"orders 1 / Reduce only", "false"},
        {"orders 1 / Order type / limit / tif", "Gtc"},
        {"grouping", "na"},
        {"HyperEVM", "Not protected. CoreWriter unsupported."},
    };
    EXPECT_EQ(asked.review_fields().value(), rows);
}

} // namespace
