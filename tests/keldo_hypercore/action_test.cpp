/*
 * Checks that Hyperliquid multisig actions are brought into one canonical form, explained in rows,
 * refused when malformed, and hashed to the same bytes as by the published client. The client's
 * recorded actions are the base for nearly everything: request() turns a vector into a full
 * leader's request, example() supplies a good action to be altered, and canonical() puts an
 * altered action into the first vector's request. The last tests go below that level and check the
 * MessagePack bytes and the typed fields by themselves.
 */
#include "keldo_hypercore/action.h"
#include "tests/support.h"

#include <algorithm>
#include <limits>
#include <string>
#include <vector>

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using namespace keldo_hypercore;
using base::json::Value;

namespace
{

// In milliseconds. Actions that carry their own nonce or time have to repeat it, and the refusal
// cases place their values around it.
constexpr std::uint64_t nonce = 1'700'000'000'000;

// The published client's actions, with what it hashes and signs.
const std::vector<Value>& vectors()
{
    // Read once and kept until the program ends, so the references that example() returns stay
    // valid. Tests that change an action take a copy first.
    static const std::vector<Value> read = base::json::parse(test::data("actions.json")).value();
    return read;
}

// Returns the first vector's action of that type. The type has to occur in the file, because the
// iterator is dereferenced at once.
const Value& example(std::string_view type)
{
    return std::ranges::find(vectors(), Value(type), [](const Value& vector) { return vector.at("action").at("type"); })
        ->at("action");
}

// A leader's request with the three members' signatures.
Request request(const Value& vector)
{
    // The envelope names the account and the outer signer, so the request is rebuilt from what the
    // client really signed and not from separate constants.
    const auto& payload = vector.at("envelope").at("payload");
    Request out;
    out.version = 1;
    out.request_id = std::string(32, '0');
    out.network = vector.at("network") == "mainnet" ? Network::Mainnet : Network::Testnet;
    out.role = Role::Leader;
    out.signer = payload.at("outerSigner");
    out.path = "m/44'/60'/0'/0/0";
    // Two of three have to approve. The signer is itself the third member, so it has to be set
    // before this point.
    out.multisig = AccountConfig{
        payload.at("multiSigUser"),
        {"0x2b5ad5c4795c026514f8317c7a215e218dccd6cf", "0x6813eb9362372eef6200f3b1dbc3f819671cba69", out.signer},
        2};
    out.leader = out.signer;
    out.action = vector.at("action");
    out.nonce = nonce;
    // Absent members stay unset and don't become a zero or an empty string, since the hash tells
    // "none" from a value.
    if (vector.contains("vaultAddress"))
        out.vault_address = vector.at("vaultAddress");
    if (vector.contains("expiresAfter"))
        out.expires_after = vector.at("expiresAfter");
    for (const auto& signature : vector.at("envelope").at("signatures"))
        out.signatures.push_back({signature.at("r"), signature.at("s"), signature.at("v")});
    return out;
}

Result<action::Canonical> canonical(const Value& action)
{
    // Everything but the action comes from the first vector, including network, nonce and account.
    // A refusal is thus due to the action alone, or to its disagreement with those.
    auto asked = request(vectors()[0]);
    asked.action = action;
    return action::canonical(asked);
}

// An error becomes its message, so a failed comparison prints the reason next to the expected
// hash.
Value hex_value(const Result<base::Digest>& digest)
{
    return digest ? base::prefixed_hex(*digest) : digest.error().message();
}

TEST(Action, IsHashedLikeByThePublishedClient)
{
    for (const auto& vector : vectors()) {
        const auto& action = vector.at("action");
        SCOPED_TRACE(vector.at("network").dump() + action.dump());
        auto asked = request(vector);
        // Validation has to succeed first, or the digests below would say nothing about a request
        // that is accepted in practice.
        ASSERT_TRUE(asked.validate()) << asked.validate().error().message();
        EXPECT_EQ(hex_value(asked.member_digest()), vector.at("memberDigest"));

        auto canonical = action::canonical(asked).value();
        // Actions signed as typed data are hashed field by field, so the order of their JSON
        // members doesn't reach that hash. It does reach the envelope, and therefore the client's
        // order is put back before the envelope is compared.
        if (canonical.user_signed) {
            // The client puts the same members into another order within the envelope.
            EXPECT_EQ(base::json::Boxed(canonical.action), base::json::Boxed(action));
            canonical.action = action;
        } else {
            // Here the packed action is hashed in member order, so the text has to agree in order
            // as well as in content.
            EXPECT_EQ(canonical.action.dump(), action.dump());
            EXPECT_EQ(hex_value(encoding::action_hash(canonical.action, asked)), vector.at("actionHash"));
        }
        // The leader signs over the envelope's content, so both checks use the action with the
        // order settled above.
        EXPECT_EQ(encoding::envelope(asked, canonical).value().dump(), vector.at("envelope").dump());
        EXPECT_EQ(hex_value(encoding::leader_digest(asked, canonical)), vector.at("leaderDigest"));

        // Comes last because it changes the request for good. In this role the digest is compared
        // with ownDigest instead of memberDigest, so it has to depend on the role.
        asked.role = Role::Conversion;
        if (canonical.user_signed) {
            EXPECT_EQ(hex_value(encoding::member_digest(asked, canonical)), vector.at("ownDigest"));
        }
    }
}

TEST(Action, HasOneFormHoweverItIsSpelled)
{
    // The text is what comes in, the tree what the canonical action looks like when it is written
    // out again.
    struct Case {
        std::string text, tree;
    };
    // Appended to each user-signed action that leaves these members out. scheduleCancel isn't of
    // that kind and stays without them.
    const std::string tail = R"("signatureChainId":"0x66eee","hyperliquidChain":"Mainnet"})";
    const std::string user = "0x2222222222222222222222222222222222222222";
    // Deliberately in descending order, to show that the signers get sorted.
    const std::string users[] = {"0x3333333333333333333333333333333333333333", user};
    // Members move into a fixed order and a missing agentName becomes an empty string, but an
    // amount keeps its spelling: "1.50" isn't shortened to "1.5". The signers are JSON within a
    // string, so even their spaces count. They are written anew with a space after each colon and
    // comma, and " null " becomes "null".
    const Case cases[] = {
        {fmt::format(R"({{"time":1700000000000,"amount":"1.50","type":"usdSend","destination":"{}"}})", user),
         fmt::format(R"({{"destination":"{}","amount":"1.50","time":1700000000000,"type":"usdSend",{})", user, tail)},
        {fmt::format(R"({{"nonce":1700000000000,"type":"approveAgent","agentAddress":"{}"}})", user),
         fmt::format(R"({{"type":"approveAgent","agentAddress":"{}","agentName":"","nonce":1700000000000,{})", user,
                     tail)},
        {R"({"time":null,"type":"scheduleCancel"})", R"({"type":"scheduleCancel","time":null})"},
        {fmt::format(R"({{"type":"convertToMultiSigUser","nonce":1700000000000,)"
                     R"("signers":"{{\"threshold\":1,\"authorizedUsers\":[\"{}\",\"{}\"]}}"}})",
                     users[0], users[1]),
         fmt::format(R"({{"type":"convertToMultiSigUser",)"
                     R"("signers":"{{\"authorizedUsers\": [\"{}\", \"{}\"], \"threshold\": 1}}",)"
                     R"("nonce":1700000000000,{})",
                     users[1], users[0], tail)},
        {R"({"type":"convertToMultiSigUser","nonce":1700000000000,"signers":" null "})",
         R"({"type":"convertToMultiSigUser","signers":"null","nonce":1700000000000,)" + tail},
    };
    for (const auto& [text, tree] : cases) {
        SCOPED_TRACE(text);
        const auto read = canonical(base::json::parse(text).value());
        ASSERT_TRUE(read) << read.error().message();
        // Comparing the text also checks the order of the members, which a comparison of values
        // could miss.
        EXPECT_EQ(read->action.dump(), tree);
    }
}

TEST(Action, WarnsOfWhatItGivesAway)
{
    // Keeps the final rows, where the warnings stand. The count must not exceed the number of
    // rows, or the iterator would lie before the beginning.
    const auto last_rows = [](const Value& action, std::size_t count) {
        auto rows = canonical(action).value().rows;
        rows.erase(rows.begin(), rows.end() - static_cast<std::ptrdiff_t>(count));
        return rows;
    };
    auto agent = example("approveAgent");
    // U+202E reverses the direction of the text that follows and could disguise a name. It is
    // replaced in the row but not in the action, since a changed name would give another hash than
    // the one asked for.
    agent["agentName"] = "bot\u202e";
    EXPECT_EQ(last_rows(agent, 3), (std::vector<Row>{{"agentName", "bot\ufffd"},
                                                     {"nonce", "1700000000000"},
                                                     {"Delegated authority", "Agent may trade without this quorum."}}));
    EXPECT_EQ(canonical(agent)->action.at("agentName"), "bot\u202e") << "what is signed stays as it came";
    EXPECT_EQ(last_rows(example("approveBuilderFee"), 1),
              (std::vector<Row>{{"Fee permission", "Max builder fee. Future orders may charge it."}}));
    // 10 tenths of a basis point are 1 basis point, or 0.01%. By the same unit the limit of 100%
    // is 100'000, which is why 100001 is refused further down.
    EXPECT_EQ(last_rows(example("order"), 2),
              (std::vector<Row>{{"builder / Builder address", "0x2222222222222222222222222222222222222222"},
                                {"builder / Builder fee (tenths of a basis point)", "10"}}));

    auto conversion = example("convertToMultiSigUser");
    EXPECT_EQ(last_rows(conversion, 4),
              (std::vector<Row>{{"New required approvals", "2 of 3"},
                                {"New authorized signer 1", "0x2b5ad5c4795c026514f8317c7a215e218dccd6cf"},
                                {"New authorized signer 2", "0x6813eb9362372eef6200f3b1dbc3f819671cba69"},
                                {"New authorized signer 3", "0x7e5f4552091a69125d5dfcb7b8c2659029395bdf"}}));
    // No users together with a threshold of 0 is a valid request to return to a single key. A
    // threshold of 0 with a user in the list is refused in the next test.
    conversion["signers"] = R"({"authorizedUsers":[],"threshold":0})";
    EXPECT_TRUE(canonical(conversion)->removes_multisig);
    EXPECT_EQ(last_rows(conversion, 1),
              (std::vector<Row>{{"Security change", "REMOVE MULTISIG PROTECTION: original key regains sole control"}}));
}

TEST(Action, RefusesWhatIsNotItsShape)
{
    // One member of a good action takes another value; "-" removes it.
    struct Case {
        std::string type, pointer, value, refusal;
    };
    // The same message covers a member too few and a member too many, so both kinds of case expect
    // it.
    const std::string keys = "missing or unknown action fields";
    // Covers zero as well as spellings that could be read in two ways, such as a leading zero, a
    // bare point or an exponent.
    const std::string ambiguous = "ambiguous or nonpositive decimal amount";
    // Prices and sizes of orders have to be in their shortest form, so "1.50" is refused here
    // although usdSend accepts it.
    const std::string wire = "L1 decimal must be normalized with at most 8 fractional digits";
    const std::string domain = "action signing domain/network mismatch";
    // The quotes are escaped because the list ends up inside a JSON string, which signers() wraps
    // around it.
    const std::string users = R"(\"0x3333333333333333333333333333333333333333\")";
    const auto signers = [](const std::string& list, int threshold) {
        return fmt::format(R"("{{\"authorizedUsers\":[{}],\"threshold\":{}}}")", list, threshold);
    };
    // Numbers sit just past their limits: 4294967296 is 2^32, 9223372036854775808 is 2^63. The
    // rate 18446744073709551617% is 2^64 + 1, which would wrap around to a harmless 1% in 64 bits.
    // A scheduled time equal to the nonce is refused too, as it has to be later. Control
    // characters in an unknown type are replaced even in the error text, so they can't reach a
    // terminal.
    const Case cases[] = {
        {"order", "/type", "1", "type must be a string"},
        {"order", "/type", R"("transfer\u001b[2J")", "unsupported action transfer\ufffd[2J"},
        {"order", "/signatureChainId", R"("0x66eee")", keys},
        {"order", "/grouping", "-", keys},
        {"order", "/grouping", R"("NA")", "unsupported grouping"},
        {"order", "/orders", "{}", "expected list"},
        {"order", "/orders", "[]", "action list must contain 1..100 entries"},
        {"order", "/orders/0", "1", "action field must be object"},
        {"order", "/orders/0/a", "4294967296", "asset id exceeds u32"},
        {"order", "/orders/0/a", "-1", "a must be an unsigned integer"},
        {"order", "/orders/0/b", "1", "b must be boolean"},
        {"order", "/orders/0/p", "30", "p must be a string"},
        {"order", "/orders/0/p", R"("1.50")", wire},
        {"order", "/orders/0/p", R"("0.123456789")", wire},
        {"order", "/orders/0/p", R"("0")", ambiguous},
        {"order", "/orders/0/c", R"("0xabcd")", "noncanonical hex"},
        {"order", "/orders/0/t/limit/tif", R"("gtc")", "unsupported time in force"},
        {"order", "/orders/0/t/trigger", "{}", keys},
        {"order", "/orders/0/t", "null", "action field must be object"},
        {"order", "/orders/1/t/trigger/tpsl", R"("no")", "invalid trigger kind"},
        {"order", "/builder/f", "100001", "builder fee exceeds 100%"},
        {"batchModify", "/modifies/0/oid", "null", "oid must be an unsigned integer"},
        {"batchModify", "/modifies/0/oid", R"("1")", "hex needs 0x prefix"},
        {"scheduleCancel", "/time", "1700000000000", "scheduled cancellation must be after nonce"},
        {"updateLeverage", "/leverage", "0", "invalid asset or leverage"},
        {"updateLeverage", "/leverage", "1001", "invalid asset or leverage"},
        {"updateIsolatedMargin", "/ntli", "9223372036854775808", "margin delta must be i64 USDC millionths"},
        {"usdSend", "/time", "1700000000001", "action nonce/time does not match envelope"},
        {"usdSend", "/hyperliquidChain", R"("Testnet")", domain},
        {"usdSend", "/signatureChainId", R"("0xa4b1")", domain},
        {"usdSend", "/amount", R"("01")", ambiguous},
        {"usdSend", "/amount", R"("1.")", ambiguous},
        {"usdSend", "/amount", R"("1.2.3")", ambiguous},
        {"usdSend", "/amount", R"("1e3")", ambiguous},
        {"usdSend", "/amount", R"("0.1234567890123456789")", ambiguous},
        {"usdSend", "/amount", R"("")", "invalid decimal amount"},
        {"spotSend", "/token", R"("PURR")", "token must include its canonical token ID (symbol:0x...)"},
        {"spotSend", "/token", R"(":0xc4bf3f870c0e9465323c0b6ed28096c2")", "invalid token name"},
        {"sendAsset", "/sourceDex", R"("a b")", "invalid dex name"},
        {"sendAsset", "/sourceDex", R"("a\u0085")", "text too long or contains controls"},
        {"tokenDelegate", "/wei", "0", "zero delegation"},
        {"approveAgent", "/agentName", "1", "agentName must be string"},
        {"approveAgent", "/agentName", '"' + std::string(65, 'a') + '"', "text too long or contains controls"},
        {"approveBuilderFee", "/maxFeeRate", R"("1")", "builder fee requires percent suffix"},
        {"approveBuilderFee", "/maxFeeRate", R"("100%")", "builder percentage exceeds limit"},
        {"approveBuilderFee", "/maxFeeRate", R"("18446744073709551617%")", "builder percentage exceeds limit"},
        {"convertToMultiSigUser", "/signers", R"("{}")", keys},
        {"convertToMultiSigUser", "/signers", R"("[1.5]")",
         "floating-point JSON forbidden; use decimal strings at line 1 column 4"},
        {"convertToMultiSigUser", "/signers", signers(users, 0), "invalid new threshold"},
        {"convertToMultiSigUser", "/signers", signers(users, 2), "invalid new threshold"},
        {"convertToMultiSigUser", "/signers", signers(users + ',' + users, 1), "duplicate new signer"},
        {"convertToMultiSigUser", "/signers", signers(R"(\"0x1111111111111111111111111111111111111111\")", 1),
         "multisig cannot authorize its original account key"},
    };
    for (const auto& [type, pointer, value, refusal] : cases) {
        SCOPED_TRACE(fmt::format("{}{} {}", type, pointer, value));
        // A copy, so that each case starts from the untouched example.
        auto action = example(type);
        // Removal takes the pointer without its slash as a plain key, so it works for top-level
        // members alone. Assignment follows the whole pointer and creates what isn't there:
        // "/orders/0/t/trigger" puts a trigger beside the existing limit, and two kinds at once
        // are refused.
        if (value == "-")
            action.erase(pointer.substr(1));
        else
            action[Value::json_pointer(pointer)] = base::json::parse(value).value();
        const auto read = canonical(action);
        // Stops before error() is called on a result that has none.
        ASSERT_FALSE(read);
        EXPECT_EQ(read.error().reason, refusal);
    }
    auto many = example("cancel");
    // A hundred copies of one entry are accepted, so the limit is about length and not about
    // repetition; the next one exceeds it.
    many["cancels"] = std::vector<Value>(100, many["cancels"][0]);
    EXPECT_TRUE(canonical(many));
    many["cancels"].push_back(many["cancels"][0]);
    EXPECT_EQ(canonical(many).error().reason, "action list must contain 1..100 entries");
}

TEST(Encoding, PacksTheShortestForm)
{
    struct Case {
        Value node;
        std::string packed;
    };
    // Most values come in pairs around a change of format: 127 fits into one byte and 128 needs
    // the prefix cc, -32 is still e0 while -33 becomes d0df. Strings change at 32 and 256 bytes,
    // lists at 16 entries. The last case shows that a map keeps its members in the given order:
    // type (a474797065) comes before cancels, although sorting would reverse them.
    const Case cases[] = {
        {nullptr, "c0"},
        {{false, true}, "92c2c3"},
        {127U, "7f"},
        {128U, "cc80"},
        {255U, "ccff"},
        {256U, "cd0100"},
        {65'536U, "ce00010000"},
        {4'294'967'296U, "cf0000000100000000"},
        {-1, "ff"},
        {-32, "e0"},
        {-33, "d0df"},
        {-128, "d080"},
        {-129, "d1ff7f"},
        {-32'768, "d18000"},
        {-32'769, "d2ffff7fff"},
        {-2'147'483'649, "d3ffffffff7fffffff"},
        {std::numeric_limits<std::int64_t>::min(), "d38000000000000000"},
        {"", "a0"},
        {std::string(31, '\x11'), "bf" + std::string(62, '1')},
        {std::string(32, '\x11'), "d920" + std::string(64, '1')},
        {std::string(256, '\x11'), "da0100" + std::string(512, '1')},
        {std::vector<Value>(15, 0U), "9f" + std::string(30, '0')},
        {std::vector<Value>(16, 0U), "dc0010" + std::string(32, '0')},
        {Value::object(), "80"},
        {{{"type", "cancel"}, {"cancels", Value::array({{{"a", 0U}, {"o", 123U}}})}},
         "82a474797065a663616e63656ca763616e63656c739182a16100a16f7b"},
    };
    for (const auto& [node, packed] : cases) {
        SCOPED_TRACE(node.dump());
        // A new buffer for each case, so that no bytes of an earlier one can be left in the
        // comparison.
        base::Bytes out;
        ASSERT_TRUE(encoding::pack(node, out));
        EXPECT_EQ(base::hex(out), packed);
    }
    base::Bytes out;
    // Fractions have no packed form here; amounts travel as decimal strings.
    EXPECT_EQ(encoding::pack(1.5, out).error().reason, "noninteger msgpack");
}

TEST(Encoding, TypesNoValueOfAnotherKind)
{
    // Nothing is converted: the text "1" isn't a uint64 and the number 1 isn't a string. -1 has
    // the right JSON kind but lies outside the unsigned range.
    const std::pair<std::string_view, Value> cases[] = {
        {"uint64", "1"}, {"uint64", -1}, {"bool", "true"}, {"string", 1U}, {"address", nullptr},
    };
    for (const auto& [type, value] : cases) {
        // Name, type and value of the only field. The error repeats the name and the type, which
        // is how the expected text below is made.
        const encoding::TypedField fields[] = {{"it", type, value}};
        const auto typed = encoding::typed("Record", fields, encoding::Domain::UserSigned);
        ASSERT_FALSE(typed) << type << value;
        EXPECT_EQ(typed.error().reason, fmt::format("it is no {}", type));
    }
}

} // namespace
