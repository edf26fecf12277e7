/*
 * Tests the IDL reader from the document's text to the decoded arguments. Small cases wrap
 * arguments and types into a document with `document`, then pass it with hex data to `decode`,
 * which gives back JSON or an error, so both outcomes compare as strings. The built-in documents
 * are checked against bytes and values from IdlEncoder instead. The other tests look at refused
 * documents, derived discriminators, account names, hashes and documents made to keep the reader
 * busy.
 */
#include "data/idl.h"
#include "tests/support.h"
#include "tests/trenvik/idl_encoder.h"
#include "trenvik/idl_document.h"

#include <chrono>

#include <fmt/format.h>
#include <gmock/gmock.h>

using namespace trenvik;
using testing::ElementsAre;
using testing::HasSubstr;

namespace
{

// A document with one instruction, whose data begins with a zero byte.
std::string document(std::string_view args, std::string_view types = "")
{
    // Doubled braces stand for single ones in fmt. Both parts go between brackets as they are, so
    // several args or types must come already separated by commas.
    return fmt::format(R"({{"instructions":[{{"name":"go","discriminator":[0],"accounts":[],"args":[{}]}}],)"
                       R"("types":[{}]}})",
                       args, types);
}

// The arguments as JSON, or the reason why there are none.
std::string decode(std::string_view text, std::string_view data)
{
    const auto idl = decode_idl_data(text);
    if (!idl)
        return idl.error();
    const auto bytes = test::unhex(data);
    // The match is a pointer into *idl, which therefore has to live until the arguments are
    // parsed.
    const auto instruction = find_instruction_by_discriminator_ref(bytes, *idl);
    if (!instruction)
        return instruction.error();
    const auto args = parse_data_into_args(bytes, **instruction, *idl);
    // Dumped without spaces, which is why the expected JSON in the cases has none.
    return args ? (**args).dump() : args.error();
}

// Encodes made-up arguments for each instruction and reads them back; a type that the reader and
// IdlEncoder treat differently shows up as unequal JSON or as a parse error.
TEST(Idl, DecodesEveryInstructionOfEveryDocument)
{
    for (const auto& file : data::idl) {
        const auto& idl = builtin_document(file.name)->idl();
        // Must end the test on failure, as the lines below dereference the IDL.
        ASSERT_TRUE(idl) << file.name << ": " << idl.error();
        EXPECT_FALSE(idl->instructions.empty()) << file.name;
        for (const auto& instruction : idl->instructions) {
            // The starts make the first number 1, 18 and 51. An option in first place is thus
            // filled, empty and filled again, and enums get a chance to show other variants.
            for (const unsigned start : {0, 17, 50}) {
                test::IdlEncoder encoder(*idl, start);
                // Goes in before put, which appends the arguments behind it. The reader must have
                // given each instruction a discriminator, whether the document spells one out or
                // not.
                encoder.bytes = *instruction.discriminator;
                const auto args = encoder.put(instruction.args);
                // Compares addresses, so an equal-looking instruction elsewhere won't do. It fails
                // if an earlier instruction's discriminator also matches these bytes.
                EXPECT_EQ(find_instruction_by_discriminator_ref(encoder.bytes, *idl), &instruction) << file.name;
                const auto decoded = parse_data_into_args(encoder.bytes, instruction, *idl);
                ASSERT_TRUE(decoded) << file.name << " " << instruction.name << ": " << decoded.error();
                EXPECT_EQ(**decoded, args) << file.name << " " << instruction.name;
            }
        }
    }
}

// One argument list and its types as JSON, the instruction data as hex, and the JSON or error text
// that decode must return.
struct Case {
    std::string_view name, args, types, data, expected;
};

TEST(Idl, ReadsValuesByTheirTypes)
{
    const auto short_data = "failed to parse IDL argument with error: failed to fill whole buffer";
    // The data start with the discriminator 00, and numbers have their lowest byte first. The f32
    // 0000c07f is a NaN, which JSON can't express, so it becomes null. In 0205 the flag 2 still
    // means that the value 5 follows. In 00010701 the byte 01 picks variant Y, whose fields are 7
    // and true. The text 61e282 has an "a" and two bytes of a three-byte character, hence
    // "incomplete" from index 1; in f09f9861 the "a" stands where a fourth byte is due, hence
    // "invalid" for the three bytes before it.
    const Case cases[] = {
        {"largest u64", R"({"name":"a","type":"u64"})", "", "00ffffffffffffffff", R"({"a":18446744073709551615})"},
        {"largest u128", R"({"name":"a","type":"u128"})", "", "00ffffffffffffffffffffffffffffffff",
         R"({"a":"340282366920938463463374607431768211455"})"},
        {"smallest i128", R"({"name":"a","type":"i128"})", "", "0000000000000000000000000000000080",
         R"({"a":"-170141183460469231731687303715884105728"})"},
        {"not a number", R"({"name":"a","type":"f32"})", "", "000000c07f", R"({"a":null})"},
        {"any flag means that a value is there", R"({"name":"a","type":{"option":"u8"}})", "", "000205", R"({"a":5})"},
        {"a variant without fields", R"({"name":"a","type":{"defined":"E"}})",
         R"({"name":"E","type":{"kind":"enum","variants":[{"name":"X"},{"name":"Y","fields":["u8","bool"]}]}})", "0000",
         R"({"a":{"X":null}})"},
        {"a variant with unnamed fields", R"({"name":"a","type":{"defined":{"name":"E","generics":[]}}})",
         R"({"name":"E","type":{"variants":[{"name":"X"},{"name":"Y","fields":["u8","bool"]}],"kind":"enum"}})",
         "00010701", R"({"a":{"Y":[7,true]}})"},
        {"a struct whose field has no name", R"({"name":"a","type":{"defined":"S"}})",
         R"({"name":"S","type":{"kind":"struct","fields":[{"array":["u8",2]}]}})", "000102", R"({"a":[[1,2]]})"},
        {"a struct without fields", R"({"name":"a","type":{"defined":"S"}})",
         R"({"name":"S","type":{"kind":"struct"}})", "00", R"({"a":{}})"},
        {"an alias", R"({"name":"a","type":{"defined":"A"}})",
         R"({"name":"A","type":{"kind":"alias","value":{"vec":"pubkey"}}})", "0000000000", R"({"a":[]})"},
        {"too little data", R"({"name":"a","type":"u16"})", "", "0001", short_data},
        {"a text that ends within a character", R"({"name":"a","type":"string"})", "", "000300000061e282",
         "failed to parse IDL argument with error: incomplete utf-8 byte sequence from index 1"},
        {"a character that another one cuts short", R"({"name":"a","type":"string"})", "", "0004000000f09f9861",
         "failed to parse IDL argument with error: invalid utf-8 sequence of 3 bytes from index 0"},
        {"a byte that begins no character", R"({"name":"a","type":"string"})", "", "000300000061c080",
         "failed to parse IDL argument with error: invalid utf-8 sequence of 1 bytes from index 1"},
        {"too much data", "", "", "0001", "extra unexpected bytes remaining at the end of instruction call data"},
        {"an unknown variant", R"({"name":"a","type":{"defined":"E"}})",
         R"({"name":"E","type":{"kind":"enum","variants":[]}})", "0000",
         "failed to parse IDL argument with error: invalid variant index"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(decode(document(c.args, c.types), c.data), c.expected) << c.name;
    // The document's only discriminator is 00, so data that begin with 0a match nothing, and the
    // error quotes them in hex.
    EXPECT_EQ(decode(document(""), "0a0b"),
              R"(no matching instruction discriminator found for instruction data: "0a0b")");
}

TEST(Idl, RefusesDefectiveDocuments)
{
    // Each reason is only a part of the expected error. Records may be arrays, with members told
    // by position: the account [] has too few elements, and one with five has too many. Types are
    // checked even if no instruction uses them: A and B are refused for holding each other, though
    // one of them is an alias, and so is an alias of a B that isn't there.
    const std::pair<std::string, std::string_view> cases[] = {
        {"[]", "unable to parse IDL: Invalid JSON with error: expected an object"},
        {"{}", "key 'instructions' not found in uploaded IDL"},
        {R"({"instructions":{}})", "value for key 'instructions' must be a JSON array"},
        {R"({"instructions":[{"name":"a","accounts":[]}]})",
         "failed to parse instructions array in uploaded IDL with error: missing field `args`"},
        {R"({"instructions":[["a",null,[[]],[]]]})", "invalid length 0, expected struct IdlAccount with 4 elements"},
        {R"({"instructions":[["a",null,[["b",true,true,true,true]],[]]]})", "expected fewer elements in array"},
        {document("", R"(["A",["struct"]])"), "invalid length 1, expected struct IdlTypeDefinitionType"},
        {R"({"instructions":[{"name":"","accounts":[],"args":[]}]})", "an instruction with no name"},
        {document(R"({"name":"a","type":"u256"})"), "unknown variant `u256`, expected one of `array`, `bool`"},
        {document(R"({"name":"a","type":{"vec":"u8","option":"u8"}})"), "expected map with a single key"},
        {document(R"({"name":"a","type":{"array":["u8",-1]}})"), "invalid value: integer `-1`"},
        {document(R"({"name":"a","type":"vec"})"), "invalid type: unit variant, expected newtype variant"},
        {document("", R"({"name":"A","type":{"kind":"struct"}},{"name":"A","type":{"kind":"struct"}})"),
         "multiple types with the same name detected: A"},
        {document("", R"({"name":"A","type":{"kind":"struct","fields":[{"name":"b","type":{"defined":"B"}}]}},)"
                      R"({"name":"B","type":{"kind":"alias","value":{"defined":"A"}}})"),
         "Recursive type found: A"},
        {document("", R"({"name":"A","type":{"kind":"alias","value":{"defined":"B"}}})"), "type B not found in IDL"},
    };
    for (const auto& [text, reason] : cases) {
        const auto idl = decode_idl_data(text);
        // A success here has no error to read, so the test must stop before the next line.
        ASSERT_FALSE(idl) << text;
        EXPECT_THAT(idl.error(), HasSubstr(reason)) << text;
    }
}

TEST(Idl, DerivesDiscriminatorsFromNames)
{
    const auto of = [](std::string_view name) { return *compute_default_anchor_discriminator(name); };
    // Anchor takes the first eight bytes of the SHA-256 hash of "global:" and the name.
    EXPECT_EQ(base::hex(of("initialize")), "afaf6d1f0d989bed"); // as Anchor's own clients send it
    // The name is brought to snake case before it is hashed, so both spellings agree.
    EXPECT_EQ(of("initializeMarketV2"), of("initialize_market_v2"));
    // Each capital begins a word of its own, so the result is n_f_t_mint and not nft_mint.
    EXPECT_EQ(of("NFTMint"), of("n_f_t_mint"));
}

// A group of accounts stands for its members: counted as one account, it would move every name behind it.
TEST(Idl, NamesTheMembersOfGroups)
{
    const auto idl = decode_idl_data(R"({"instructions":[{"name":"go","args":[],"accounts":[
        {"name":"payer"},
        {"name":"in","accounts":[{"name":"owner"},{"name":"source"}]},
        {"name":"out","accounts":[{"name":"owner"},{"name":"deep","accounts":[{"name":"recipient"}]}]},
        {"name":"nobody","accounts":[]},
        {"name":"payer"}]}]})");
    ASSERT_TRUE(idl) << idl.error();
    std::vector<std::string> names;
    // The positions are the flattened accounts, one for each address that an instruction lists.
    for (const auto& account : idl->instructions.front().positions)
        names.push_back(account.name);
    // Both groups have an "owner", so those names get their group in front, while "source" and
    // "recipient" occur once and stay bare, even two groups deep. The empty group takes no
    // position. The second "payer" has no group to tell it apart and gets a number.
    EXPECT_THAT(names, ElementsAre("payer", "in.owner", "source", "out.owner", "recipient", "payer (2)"));

    // Two addresses can't fill six positions; the call must fail as a whole and not name just the
    // first two.
    const std::vector<AccountAddress> accounts{SolanaAccount{"A"}, SolanaSingleAddressTableLookup{"T", 1}};
    EXPECT_EQ(create_accounts_map(accounts, idl->instructions.front()).error(),
              "too few accounts provided in transaction payload for instruction go");
}

TEST(Idl, HashesWhatADocumentSays)
{
    const auto compact = R"({"instructions":[],"types":[]})";
    EXPECT_EQ(compute_idl_hash(compact), compute_idl_hash("{ \"instructions\" : [],\n\"\\u0074ypes\":[ ]}"));
    // The order of members does count.
    EXPECT_NE(compute_idl_hash(compact), compute_idl_hash(R"({"types":[],"instructions":[]})"));
    // Text that isn't JSON still gets a hash, and its space makes no difference there either.
    EXPECT_EQ(compute_idl_hash("no JSON"), compute_idl_hash("noJSON"));

    // Mixes older and newer spellings with members that carry nothing the reader keeps, to show
    // what idl_json makes of them.
    const auto idl = decode_idl_data(
        R"({"name":"x","instructions":[{"name":"go","docs":[],"discriminator":[1],"accounts":[{"name":"a","writable":true,"signer":true},
            {"name":"g","accounts":[{"name":"m"}]}],"args":[{"name":"k","type":"pubkey"}]}],
            "types":[{"name":"E","type":{"variants":[{"name":"X","fields":null},{"name":"Y","fields":["u8"]}],
            "kind":"enum"}},{"name":"S","type":{"kind":"struct","fields":[
            {"name":"f","type":{"array":[{"defined":{"name":"E","generics":[]}},4]}},
            {"name":"o","type":{"option":{"vec":{"defined":"E"}}}}]}},{"name":"A","type":{"kind":"alias","value":"u8"}}]})");
    ASSERT_TRUE(idl) << idl.error();
    // "writable", "signer" and "pubkey" come out as "isMut", "isSigner" and "publicKey". The
    // document's name, the docs, the empty generics, the null fields and the group's members are
    // gone, and "kind" moves in front of "variants".
    EXPECT_EQ(idl_json(*idl),
              R"({"instructions":[{"name":"go","discriminator":[1],"accounts":[)"
              R"({"name":"a","isMut":true,"isSigner":true},{"name":"g"}],"args":[{"name":"k","type":"publicKey"}]}],)"
              R"("types":[{"name":"E","type":{"kind":"enum","variants":[{"name":"X"},{"name":"Y","fields":["u8"]}]}},)"
              R"({"name":"S","type":{"kind":"struct","fields":[)"
              R"({"name":"f","type":{"array":[{"defined":{"name":"E"}},4]}},)"
              R"({"name":"o","type":{"option":{"vec":{"defined":"E"}}}}]}},)"
              R"({"name":"A","type":{"kind":"alias","value":"u8"}}]})");
    // The hash of a document that was read is the hash of its idl_json text, so what idl_json
    // leaves out, such as docs, has no part in it.
    EXPECT_EQ(idl_hash_of(*idl), compute_idl_hash(idl_json(*idl)));
}

TEST(Idl, ReadsRecordsThatAreWrittenAsArrays)
{
    // Members are told by position: an account is its name, then isMut, isSigner and isOptional,
    // and those at the end may be missing. To set a later flag, the ones before it must be given,
    // as the false in "c" shows.
    const auto idl = decode_idl_data(
        R"({"instructions":[["go",[1],[["a"],["b",true],["c",false,true],["d",true,true,true]],[["k","u8"]]]],
            "types":[["S",["struct",[["f","u8"]]]],["E",["enum",[["X"],["Y",["u8"]]]]],["A",["alias","u8"]]]})");
    ASSERT_TRUE(idl) << idl.error();
    // Flags that are false are left out, just like those that were never given.
    EXPECT_EQ(idl_json(*idl),
              R"({"instructions":[{"name":"go","discriminator":[1],"accounts":[{"name":"a"},{"name":"b","isMut":true},)"
              R"({"name":"c","isSigner":true},{"name":"d","isMut":true,"isSigner":true,"isOptional":true}],)"
              R"("args":[{"name":"k","type":"u8"}]}],"types":[)"
              R"({"name":"S","type":{"kind":"struct","fields":[{"name":"f","type":"u8"}]}},)"
              R"({"name":"E","type":{"kind":"enum","variants":[{"name":"X"},{"name":"Y","fields":["u8"]}]}},)"
              R"({"name":"A","type":{"kind":"alias","value":"u8"}}]})");
}

// If each type holds twenty of the next, every further type takes twenty times as long to read, unless the reader
// stops.
TEST(Idl, EndsSoonWithHostileDocuments)
{
    // Builds a chain from T0 on, in which each struct has twenty fields of the next type. With ten
    // links, T0 unfolds into 20^10, or about ten trillion, innermost values, from a text of only
    // some two hundred fields.
    const auto nested = [](int types, std::string_view innermost) {
        std::string text;
        for (int i = 0; i < types; ++i) {
            text += fmt::format(R"({{"name":"T{}","type":{{"kind":"struct","fields":[)", i);
            for (int j = 0; j < 20; ++j)
                text += fmt::format(R"({}{{"name":"f{}","type":{{"defined":"T{}"}}}})", j == 0 ? "" : ",", j, i + 1);
            text += "]}},";
        }
        // Closes the chain with the type that the last struct refers to; it also follows the comma
        // left by the loop.
        return text + fmt::format(R"({{"name":"T{}","type":{}}})", types, innermost);
    };
    const auto to = [](std::string_view type) { return fmt::format(R"({{"name":"a","type":{}}})", type); };
    // Left open on purpose: each case adds the field's type and the closing brackets.
    const auto holder = R"({"name":"A","type":{"kind":"struct","fields":[{"name":"a","type":)";
    // Ten links pass the check of the document but are stopped while reading values that take no
    // bytes; with eleven the document itself is refused. A type that holds itself in an array or
    // option ends as nested too deeply, even where a thousand flags of 01 each lead one level
    // down. The vec's count 9b010000 is 0x19b and breaks the budget, though no elements follow.
    // The string claims 0x7000 bytes and has none. The last data have 1,233 bytes with the
    // discriminator.
    const std::tuple<std::string, std::string, std::string_view> cases[] = {
        {document(to(R"({"defined":"T0"})"), nested(10, R"({"kind":"struct"})")), "00", "values that read no bytes"},
        {document("", nested(11, R"({"kind":"struct"})")), "00", "max depth exceeded on type: T11"},
        {document(to(R"({"defined":"A"})"), holder + std::string(R"({"array":[{"defined":"A"},1]}}]}})")), "00",
         "nested too deeply"},
        {document(to(R"({"defined":"A"})"), holder + std::string(R"({"option":{"defined":"A"}}}]}})")),
         "00" + test::repeat("01", 1000), "nested too deeply"},
        {document(to(R"({"array":["u8",18446744073709551615]})")), "00", "exceeded maximum allowed budget"},
        {document(to(R"({"vec":"u8"})")), "009b010000", "exceeded maximum allowed budget"}, // 411 of them
        {document(to(R"("string")")), "0000700000", "failed to fill whole buffer"},
        {document(""), "00" + test::repeat("00", 1232), "instruction call data exceeded max cursor length"},
    };
    // A steady clock, so that setting the system time can't disturb the measurement.
    const auto start = std::chrono::steady_clock::now();
    for (const auto& [text, data, reason] : cases)
        EXPECT_THAT(decode(text, data), HasSubstr(reason));
    // Loose enough for a slow machine, yet far too short for unfolding all the values.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
}

} // namespace
