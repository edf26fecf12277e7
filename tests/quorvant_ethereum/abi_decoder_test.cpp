/*
 * Checks how calldata is turned into readable rows with the help of a JSON ABI, and which ABIs
 * from a request's metadata are accepted. Most decoder tests put an ABI together as text with the
 * small JSON helpers and pass it with calldata to show, which parses, decodes and gives back
 * either the outline or the error. One string thus covers success and failure, and the error texts
 * also reveal which check comes first. The metadata test works on a signed document from the
 * vectors and alters one thing at a time.
 */
#include "quorvant_ethereum/abi/type.h"
#include "quorvant_ethereum/abi_decoder.h"
#include "quorvant_ethereum/abi_metadata.h"
#include "tests/quorvant_ethereum/calls.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

using namespace quorvant_ethereum;

namespace
{

namespace abi = quorvant_ethereum::abi; // instead of the compiler's own namespace abi

// Gives one function entry of an ABI; callers add the brackets of the list. The doubled braces are
// fmt's escape for single ones, and the name goes in as it is, without JSON escaping.
std::string function(std::string_view name, std::string_view inputs)
{
    return fmt::format(R"({{"type":"function","name":"{}","inputs":[{}]}})", name, inputs);
}

// The text in more follows the type directly, so it has to bring its own leading comma.
std::string parameter(std::string_view type, std::string_view name = "", std::string_view more = "")
{
    return fmt::format(R"({{"name":"{}","type":"{}"{}}})", name, type, more);
}

// An ABI that doesn't parse is reported before the calldata is looked at, so tests of bad ABIs can
// pass empty calldata.
std::string show(std::string_view contract, base::ByteView calldata)
{
    const auto abi = abi::parse_json_abi(contract);
    if (!abi)
        return abi.error();
    const auto field = abi_decoder::visualize(*abi, calldata);
    return field ? test::with_names(test::outline(*field)) : field.error();
}

TEST(AbiDecoder, ShowsValuesByTheirTypes)
{
    // Parameters without a name are called param and their position, counted over all parameters:
    // flag is 0 and text is 4, so the unnamed ones become param1, param2, param3, param5 and so
    // on.
    const auto contract =
        "[" +
        function("mix", parameter("bool", "flag") + "," + parameter("int8") + "," + parameter("uint8[]") + "," +
                            parameter("bytes4") + "," + parameter("string", "text") + "," + parameter("bytes") + "," +
                            parameter("(uint256,address)[]") + "," + parameter("int256[2]")) +
        "," + function("nested", parameter("string[][]") + "," + parameter("uint256[]")) + "]";
    EXPECT_EQ(show(contract, test::vector("calls", "abi_values")),
              "mix: mix(bool,int8,uint8[],bytes4,string,bytes,(uint256,address)[],int256[2])\n"
              "  flag: true\n"
              "  param1: -5\n"
              "  param2: [1, 2, 3]\n"
              "  param3: 0x0102030400000000000000000000000000000000000000000000000000000000\n"
              "  text: tea, \ufffd\ufffd\n"
              "  param5: 0x\n"
              "  param6: [(1, alice), (2, bob)]\n"
              "  param7: [-1, 0]\n");
    EXPECT_EQ(show(contract, test::vector("calls", "abi_nested")), "nested: nested(string[][],uint256[])\n"
                                                                   "  param0: [[a, b], [], [c]]\n"
                                                                   "  param1: []\n");
}

TEST(AbiDecoder, RefusesWhatItCannotRead)
{
    // Two functions share the name transfer. The selector comes from the name and the parameter
    // types together, so the calldata still picks the right one.
    const auto contract =
        "[" + function("transfer", parameter("address", "to") + "," + parameter("uint256", "amount")) + "," +
        function("totalSupply", "") + "," + function("transfer", parameter("bytes32")) + "," +
        function("pay", parameter("tuple", "", R"(,"components":[{"name":"a","type":"uint256"}])")) + "]";
    const auto transfer = test::vector("calls", "erc20_transfer");
    EXPECT_EQ(show(contract, transfer), "transfer: transfer(address,uint256)\n"
                                        "  to: alice\n"
                                        "  amount: 1234567\n");
    // The byte after the selector is left over, as the function takes no arguments, and it does no
    // harm.
    EXPECT_EQ(show(contract, test::unhex("18160ddd00")), "totalSupply: totalSupply()\n");
    EXPECT_EQ(show(contract, base::ByteView(transfer).first(3)), "Calldata too short");
    EXPECT_EQ(show(contract, test::unhex("00000000")), "Function not found");
    // One byte is left after the four of the selector, far less than the 32 of the first argument.
    EXPECT_EQ(show(contract, test::unhex("a9059cbb00")),
              "Failed to decode parameters: argument 0 isn't there. Data length: 1, Data: 0x00");
    // The selector of pay((uint256)).
    EXPECT_EQ(show(contract, test::unhex("9ac74a5c")), "Failed to parse type 'tuple': unknown type");
}

// A text that isn't an identifier could pass for a row of the program's own.
TEST(AbiDecoder, RefusesNamesThatAreNone)
{
    for (const auto* name : {"Value: 0 ETH", "a/b", "1a", "\u200b", "na\u00efve"}) {
        EXPECT_EQ(show("[" + function(name, "") + "]", {}), "`name` must be an identifier") << name;
        EXPECT_EQ(show("[" + function("f", parameter("bool", name)) + "]", {}), "`name` must be an identifier") << name;
    }
    EXPECT_EQ(show("[" + function("", "") + "]", {}), "`name` must be an identifier");
    // A dollar sign, an underscore and later digits are fine in a name, and a parameter may have
    // none, so the check gets as far as the missing selector.
    EXPECT_EQ(show("[" + function("$f_1", parameter("bool")) + "]", {}), "Calldata too short");
}

TEST(AbiDecoder, RefusesTypesThatAreNone)
{
    for (const auto* type :
         {"", "uint7", "uint0", "uint264", "uint08", "bytes33", "bytes0", "uint256[0]", "uint256[", "uint256[]x", "()",
          "(uint256", "(uint256,)", "uint256[99999999999999999999]", "tuple", " bool"})
        EXPECT_FALSE(abi::parse_type(type)) << type;
    // Nesting has a limit, and 33 levels are beyond it even though each array holds a single
    // element.
    std::string deep = "uint8";
    for (int i = 0; i < 33; ++i)
        deep += "[1]";
    EXPECT_FALSE(abi::parse_type(deep));
    // Must come back with an error instead of using up the stack, one call for each parenthesis.
    EXPECT_FALSE(abi::parse_type(std::string(100'000, '(')));
}

// Each level of arrays points at the same few words, so that a reader without an allowance would write 8^8 numbers.
TEST(AbiDecoder, MultipliesNothing)
{
    base::Bytes calldata = test::unhex("53c74425");
    const auto add = [&](std::uint64_t word) { base::append(calldata, base::big_endian(base::U256(word))); };
    // The offset of the argument. Each level is then a length of 8 and eight offsets of 256,
    // counted from behind the length, so all eight skip their own 256 bytes and meet at the next
    // level. At the last level the same words are read as numbers. The whole takes 4 + 32 + 8 *
    // 288 = 2340 bytes.
    add(32);
    for (int level = 0; level < 8; ++level) {
        add(8);
        for (int i = 0; i < 8; ++i)
            add(8 * 32);
    }
    EXPECT_TRUE(show("[" + function("deep", parameter("uint256[][][][][][][][]")) + "]", calldata)
                    .starts_with("Failed to decode parameters"));
}

TEST(AbiMetadata, TakesWhatTheSignersSigned)
{
    const auto metadata_text = [](std::string_view name) { return test::vector_text("metadata", name); };
    const std::string document = metadata_text("abi");
    const std::string key = metadata_text("address");
    const auto address = *parse_address(key);
    const quorvant::SignatureMetadata signature{
        metadata_text("signature"), {{"algorithm", "secp256k1"}, {"public_key", metadata_text("public_key")}}};
    // True only if a registry comes back and knows the address, so an ABI that was dropped and a
    // failure as a whole look the same here.
    const auto extract = [&](quorvant::Abi abi, std::uint64_t chain_id,
                             std::optional<quorvant::SignerAllowlist> signers) {
        const quorvant::EthereumMetadata metadata{{}, {{key, std::move(abi)}}};
        const auto registry = try_extract_from_chain_metadata(metadata, chain_id, signers);
        return registry && registry->find(address) != nullptr;
    };
    // An allowlist that is present but empty admits nobody. The {} passed as signers further down
    // is an absent list, with which unsigned ABIs are accepted.
    quorvant::SignerAllowlist signers;
    EXPECT_FALSE(extract({document, signature, {}, {}}, 1, signers)) << "nobody is allowed";
    signers.insert(test::unhex(metadata_text("uncompressed_key")));
    EXPECT_TRUE(extract({document, signature, {}, {}}, 1, signers));
    EXPECT_FALSE(extract({document, signature, {}, {}}, 2, signers)) << "signed for another chain";
    // The added space means nothing in JSON, but the signature covers the exact text.
    EXPECT_FALSE(extract({document + " ", signature, {}, {}}, 1, signers));
    EXPECT_FALSE(extract({document, {}, {}, {}}, 1, signers)) << "unsigned";

    EXPECT_TRUE(extract({document, {}, {}, {}}, 1, {}));
    EXPECT_FALSE(extract({document + " ", signature, {}, {}}, 1, {}))
        << "a signature must hold even where none is needed";
    EXPECT_FALSE(extract({"{}", {}, {}, {}}, 1, {}));
    // The limit is 1,048,576 bytes, itself still allowed. Padding with spaces changes the size and
    // not the meaning.
    EXPECT_FALSE(extract({document + std::string(1'048'577 - document.size(), ' '), {}, {}, {}}, 1, {}));
    EXPECT_TRUE(extract({document + std::string(1'048'576 - document.size(), ' '), {}, {}, {}}, 1, {}));

    // The checks run in the order of the lines below: algorithm, hex, DER, then key. The early
    // cases can therefore leave the key empty.
    const auto refusal = [&](std::string value, std::string algorithm, std::string public_key) {
        const auto valid = validate_abi_signature({value, {{"algorithm", algorithm}, {"public_key", public_key}}}, 1,
                                                  address, document, {});
        return valid ? "valid" : valid.error();
    };
    EXPECT_EQ(refusal("", "ed25519", ""), "Unsupported algorithm: ed25519. Only secp256k1 is supported.");
    EXPECT_EQ(refusal("1", "secp256k1", ""), "Invalid signature hex: Odd number of digits");
    EXPECT_EQ(refusal("00", "secp256k1", ""), "Invalid DER signature: malformed");
    EXPECT_EQ(refusal(signature.value, "secp256k1", "02"), "Invalid public key point: malformed");
    // The length and the prefix are right for a compressed key, but an x of all ones is larger
    // than the field's prime.
    EXPECT_EQ(refusal(signature.value, "secp256k1", "02" + std::string(64, 'f')),
              "Invalid verifying key: not on the curve");
    EXPECT_EQ(validate_abi_signature({}, 1, address, document, {}).error(), "Missing algorithm");
}

} // namespace
