/*
 * Checks the review of EIP-712 typed data: which JSON values fit a type and how they are shown,
 * which type definitions are refused, how deep values may nest, and what is added for a Safe that
 * the vault has registered. Most tests call show(), which wraps one value in a minimal document,
 * has a ReviewStore decode it and takes the review back out by its id. Its result is either the
 * shown rows, joined by commas, or the refusal. The Safe test instead changes one request step by
 * step, so its order matters.
 */
#include "keldo_decode/review/store.h"
#include "tests/support.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using namespace keldo_decode::review;

namespace
{

// The value of a message's only field, as it is shown, or why the message is refused.
std::string show(std::string_view type, std::string_view value, std::string_view more_types = "")
{
    // Doubled braces are literal ones for fmt. The value goes in as raw JSON, so a string needs
    // its own quotes, and more_types has to start with a comma because it continues the list of
    // types.
    const auto document = fmt::format(
        R"({{"types":{{"EIP712Domain":[],"A":[{{"name":"x","type":"{}"}}]{}}},"primaryType":"A","domain":{{}},)"
        R"("message":{{"x":{}}}}})",
        type, more_types, value);
    ReviewStore store(1);
    const auto id = store.decode_eip712({.payload = base::bytes_of(document), .account = {"m/44'/60'/0'/0/0"}}, 0);
    if (!id)
        return id.error().message();
    std::string text;
    const auto review = store.take(*id, 0).value();
    // The first row doesn't belong to the message's fields and is skipped.
    for (const auto& row : std::span(review.rows.fields()).subspan(1))
        text.append(text.empty() ? "" : ", ").append(row.value);
    return text;
}

} // namespace

TEST(TypedData, ShowsTheValueThatIsHashed)
{
    // 2^256 - 1, the largest uint256.
    const std::string max = "115792089237316195423570985008687907853269984665640564039457584007913129639935";
    // Many rows sit on a limit: 255 fits uint8 and 256 doesn't, -128 fits int8 and 128 doesn't.
    // 9223372036854775808 is 2^63: it fits int128, but it is accepted as a string and refused as a
    // JSON number. The last row makes A contain itself, so the empty object lacks an x of its own
    // and the path in the message grows to message.x.x.
    const struct {
        std::string_view type, value, shown;
    } cases[] = {
        {"uint8", "255", "255"},
        {"uint8", "256", "malformed payload: message.x does not fit uint8"},
        {"uint8", "\"-1\"", "malformed payload: message.x does not fit uint8"},
        {"uint256", "\"0x00ff\"", "255"},
        {"uint256",
         "\"0x"
         "ffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff\"",
         max},
        {"uint256", "\" 1\"", "malformed payload: message.x does not fit uint256"},
        {"uint256", "1.5",
         "malformed payload: message.x is a JSON number that is not an exact 64-bit integer; send integers as decimal "
         "or 0x strings"},
        {"int8", "-128", "-128"},
        {"int8", "\"-0x80\"", "-128"},
        {"int8", "128", "malformed payload: message.x does not fit int8"},
        {"int128", "9223372036854775808",
         "malformed payload: message.x is a JSON number above the int64 range; send int128 values as decimal or 0x "
         "strings"},
        {"int128", "\"9223372036854775808\"", "9223372036854775808"},
        {"bool", "true", "true"},
        {"bool", "\"1\"", "malformed payload: message.x does not fit bool"},
        {"bool", "1", "malformed payload: message.x has wrong JSON type"},
        {"address", "null", "malformed payload: message.x has wrong JSON type"},
        {"address", "\"0x00\"", "malformed payload: message.x does not fit address"},
        {"bytes4", "\"0x01020304\"", "0x01020304"},
        {"bytes4", "\"0x010203\"", "malformed payload: message.x does not fit bytes4"},
        {"bytes", "\"0x0\"", "malformed payload: message.x not hex"},
        {"string", "7", "malformed payload: message.x not a string"},
        {"uint8[2]", "[1,2]", "1, 2"},
        {"uint8[2]", "[1]", "malformed payload: message.x length mismatch"},
        {"uint8[]", "[]", "(empty list)"},
        {"uint8[]", "{}", "malformed payload: message.x not an array"},
        {"uint8[x]", "[]", "malformed payload: bad array length"},
        {"uint8]", "[]", "malformed payload: bad array type"},
        {"Nobody", "{}", "malformed payload: unknown type Nobody"},
        {"uint256)Order(uint256", "1", "malformed payload: unknown type uint256)Order(uint256"},
        {"function", "\"\"", "malformed payload: unsupported type function"},
        {"A", "{}", "malformed payload: missing field message.x.x"},
    };
    for (const auto& [type, value, shown] : cases)
        EXPECT_EQ(show(type, value), shown) << type << ' ' << value;
}

// A type's name goes into its hash as it is, so one that isn't a name could make the hash of quite another type.
TEST(TypedData, TakesOnlyNamesForNames)
{
    // The message itself is valid and doesn't use the added type, so definitions are checked even
    // when nothing refers to them. uint7 and bytes33 are no types of the standard, but they look
    // like built-in ones and are refused as names all the same.
    for (const auto* name : {"Order(Item item,uint256 n)Item", "", "1", "uint256", "uint7", "bytes33", "string", "a b"})
        EXPECT_TRUE(show("bool", "true", fmt::format(R"(,"{}":[])", name)).contains("bad type name")) << name;
    // Written into the type's hash, this single member would read B(bool a,bool b), just like a
    // type with two members.
    EXPECT_TRUE(show("bool", "true", R"(,"B":[{"name":"a,bool b","type":"bool"}])").contains("is not an identifier"));
    // Parsers differ in whether the first or the last of two equal keys counts, so the shown type
    // might not be the hashed one.
    EXPECT_TRUE(show("bool", "true", R"(,"Order":[],"Order":[])").contains("duplicate JSON key"));
}

TEST(TypedData, StopsAtThirtyTwoLevels)
{
    const auto nested = [](int levels) { return test::repeat("[", levels) + "1" + test::repeat("]", levels); };
    // The number inside 31 lists is itself the thirty-second level; one more list pushes it over
    // the limit.
    EXPECT_EQ(show("uint8" + test::repeat("[]", 31), nested(31)), "1");
    EXPECT_EQ(show("uint8" + test::repeat("[]", 32), nested(32)), "malformed payload: nesting too deep");
}

TEST(TypedData, KnowsTheSafesOfItsOwnVault)
{
    // The request comes from the shared chain examples, so the registered Safe below has to match
    // its chain and its address.
    const auto requests = nlohmann::json::parse(test::data("ethereum.json"));
    const auto payload = test::unhex(requests["safe_payment"]["request"]["payloadHex"].get<std::string>());
    // The index counts from 0 while the rows count from 1: owner_index 1 becomes "Owner 2 (this
    // vault)". The address is in capitals here and is shown with its checksum spelling.
    // cosigner_on_device is what leads to the warning row.
    keldo_multisig::registry::MultisigRegistry registry{{{
        .config = {.chain_id = 1,
                   .address = "0x5AFE5AFE5AFE5AFE5AFE5AFE5AFE5AFE5AFE5AFE",
                   .version = "1.4.1",
                   .owners = {"0x01", "0x02"},
                   .owner_key = "m/44'/60'/0'/0/0",
                   .owner_index = 1,
                   .threshold = 2},
        .vault_id = {7},
        .cosigner_on_device = true,
    }}};
    Request request{.payload = payload, .account = {"m/44'/60'/0'/0/0"}, .vault_id = {7}, .multisigs = &registry};
    ReviewStore store(1);
    const auto review = store.take(store.decode_eip712(request, 0).value(), 0).value();
    EXPECT_EQ(review.completeness(), Completeness::Complete);
    const std::vector<ReviewField> rows{
        {"Safe", "0x5afe5afE5afE5afE5afE5aFe5aFe5Afe5Afe5AfE", true, true},
        {"Safe version", "1.4.1", true, true},
        {"Threshold", "2 of 2", true, true},
        {"Owner 1", "0x01", true, true},
        {"Owner 2", "0x02 (this vault)", true, true},
        {"Warning", "another vault on this device is an owner", true, true},
    };
    // Compares the six rows after the first; what follows them is left open.
    EXPECT_TRUE(std::ranges::equal(std::span(review.rows.fields()).subspan(1, rows.size()), rows));

    // The registered owner key ends in 0. Another key of the same vault isn't an owner, so the
    // request is refused outright and not just shown with less detail.
    request.account.path = "m/44'/60'/0'/0/1";
    EXPECT_EQ(store.decode_eip712(request, 0).error().message(),
              "multisig: signer m/44'/60'/0'/0/1 is not this vault's registered owner key of "
              "0x5afe5afE5afE5afE5afE5aFe5aFe5Afe5Afe5AfE");
    // The path still ends in 1, but the registration belongs to vault 7. For vault 8 the Safe is
    // unknown, so the owner check doesn't apply and the review is merely Partial.
    request.vault_id = {8};
    EXPECT_EQ(store.take(store.decode_eip712(request, 0).value(), 0)->completeness(), Completeness::Partial);
}
