/*
 * Checks that account exports survive a round trip through CBOR and that damaged ones are refused
 * with an exact message. Good records come from one JSON fixture, looked up by name, and each case
 * spoils a fresh one. The damage is done at three levels: in the CBOR of the whole record, which
 * tests from_cbor; in the fields of a parsed AccountExport, which tests validate; and in the CBOR
 * of the embedded watch-only body, which must agree with the fields around it.
 */
#include "keldo_wire/account_export.h"
#include "tests/keldo_wire/edit.h"
#include "tests/support.h"

#include <functional>

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using namespace keldo_wire;
using account_export::AccountExport;
using account_export::ExportScope;
using test::add;
using test::at;
using test::message;
using test::number;
using test::remove;
using test::Value;

namespace
{

// Parsed on first use and kept until the program ends, so the references that the lookups below
// take into it stay valid.
const nlohmann::json& data()
{
    static const auto parsed = nlohmann::json::parse(test::data("accounts.json"));
    return parsed;
}

base::Bytes body_of(std::string_view name)
{
    for (const auto& row : data()["exports"])
        if (row["name"] == name)
            return test::unhex(row["body"].get<std::string>());
    // A misspelt name ends the test here with its reason instead of passing on an empty body that
    // would be refused for some other cause.
    throw std::invalid_argument("no export named " + std::string(name));
}

// Starts from a record that must be readable: value() throws if from_cbor refuses it. The result
// is a new object each time, so a case can edit it without affecting the next one.
AccountExport account(std::string_view name)
{
    return AccountExport::from_cbor(body_of(name)).value();
}

std::string viewing_key(std::string_view name)
{
    for (const auto& row : data()["viewing_keys"])
        if (row["name"] == name)
            return row["text"];
    throw std::invalid_argument("no viewing key named " + std::string(name));
}

// These names are the lookup keys of the fixture rows and must match them letter for letter. The
// path in each name matters to the cases below, which change one part of it or set a field that
// contradicts it.
const std::string bitcoin = "bitcoin m/84'/0'/3'/0/7";
const std::string address_only = "bitcoin m/49'/0'/0'/0/1";
const std::string testnet = "bitcoin m/86'/1'/0'/0/0";
const std::string zcash = "zcash m/44'/133'/2'/0/5";
const std::string ethereum = "ethereum m/44'/60'/0'/0/3";
const std::string solana = "solana m/44'/501'/2'/0'";
const std::string post_quantum = "near m/44'/397'/9'";

TEST(AccountExport, WritesBackEveryKindOfAccount)
{
    for (const auto& row : data()["exports"]) {
        SCOPED_TRACE(row["name"]);
        const std::string hex = row["body"];
        const auto read = AccountExport::from_cbor(test::unhex(hex));
        // Has to be an ASSERT because the lines after it dereference the result. The first row
        // that is refused therefore ends the whole test.
        ASSERT_TRUE(read) << read.error().message();
        // Comparing the hex text demands the same bytes back, not just an equal record, so a
        // change in field order or number width shows up here.
        EXPECT_EQ(base::hex(read->to_cbor()), hex);
        EXPECT_EQ(base::hex(read->address_id()), row["address_id"].get<std::string>());
    }
}

// Some edits break two things at once to pin down which check comes first. With scope 2 the chain
// is also made a number, yet the scope is reported; with a bad body type the chain is broken as
// well, yet the body is reported.
TEST(AccountExport, RefusesARecordInTheOrderOfItsChecks)
{
    struct Case {
        std::string name;
        // Edits work in place on the decoded tree. The list given to at is a route through it:
        // {12, 1} goes to field 12 and then to key 1 inside it.
        std::function<void(Value&)> edit;
        // Held in full, prefix included, because the size limit is reported without the "CBOR: "
        // that the other refusals carry.
        std::string refusal;
    };
    const Case cases[] = {
        {"array", [](Value& v) { v = cbor::Array(); }, "CBOR: expected account map"},
        {"key 14", [](Value& v) { add(v, number(14), number(0)); }, "CBOR: unknown account field"},
        {"no key scheme", [](Value& v) { remove(v, 13); }, "CBOR: missing account field"},
        {"version as text", [](Value& v) { at(v, {1}) = cbor::Text("1"); }, "CBOR: expected unsigned account field"},
        {"version 2", [](Value& v) { at(v, {1}) = number(2); }, "CBOR: unsupported account export version"},
        {"scope 2", [](Value& v) { at(v, {2}) = number(2), at(v, {3}) = number(0); }, "CBOR: invalid export scope"},
        {"body before chain", [](Value& v) { at(v, {12, 1}) = cbor::Text("x"), at(v, {3}) = number(0); },
         "UR: unknown type"},
        {"body with a third field", [](Value& v) { add(at(v, {12}), number(3), number(0)); },
         "CBOR: unknown account field"},
        {"chain as number", [](Value& v) { at(v, {3}) = number(0); }, "CBOR: expected text account field"},
        {"network as number", [](Value& v) { at(v, {4}) = number(0); }, "CBOR: expected bool account field"},
        {"hardened index", [](Value& v) { at(v, {6}) = number(1U << 31); }, "CBOR: hardened account index"},
        {"key as text", [](Value& v) { at(v, {11}) = cbor::Text(); }, "CBOR: expected bytes account field"},
        {"inconsistent", [](Value& v) { at(v, {3}) = cbor::Text("Bitcoin"); },
         "CBOR: inconsistent account chain or key scheme"},
        {"too large", [](Value& v) { at(v, {9}) = cbor::Text(32'768, 'x'); }, "size limit exceeded: account export"},
    };
    for (const auto& [name, edit, refusal] : cases) {
        SCOPED_TRACE(name);
        // Decoded anew for each case, so that edits do not pile up.
        auto record = cbor::decode(body_of(bitcoin)).value();
        edit(record);
        EXPECT_EQ(message(AccountExport::from_cbor(cbor::encode(record))), refusal);
    }
}

// Here the typed fields are changed and validate is called directly, without any CBOR in between.
// This reaches states that hold together as a record but contradict each other, such as account
// index 1 beside a path that ends in 0'/0/1.
TEST(AccountExport, RefusesFieldsThatDisagree)
{
    struct Case {
        std::string name, account;
        std::function<void(AccountExport&)> edit;
        std::string refusal;
    };
    // Limits are hit at the first bad value: a label of 257 bytes, and index 1U << 31, which is
    // 2147483648, the lowest hardened number. The key of 33 bytes of 3 has the length and leading
    // byte of a compressed point, so its form alone does not give it away.
    const Case cases[] = {
        {"no label", bitcoin, [](auto& a) { a.account_label.clear(); }, "account export field bounds"},
        {"label of 257 bytes", bitcoin, [](auto& a) { a.account_label.assign(257, 'x'); },
         "account export field bounds"},
        {"no value", bitcoin, [](auto& a) { a.value.clear(); }, "account export field bounds"},
        {"hardened index", bitcoin, [](auto& a) { a.index = 1U << 31; }, "account export field bounds"},
        {"Ethereum test network", ethereum, [](auto& a) { a.testnet = true; }, "unsupported chain network"},
        {"unknown scheme", ethereum, [](auto& a) { a.key_scheme = "ed25519"; },
         "inconsistent account chain or key scheme"},
        {"key off the curve", ethereum, [](auto& a) { a.public_key.assign(33, 3); },
         "inconsistent account chain or key scheme"},
        {"known by its key", solana, [](auto& a) { a.is_public_key = true; },
         "inconsistent account chain or key scheme"},
        {"empty Bitcoin path", address_only, [](auto& a) { a.path.clear(); }, "bitcoin path"},
        {"Bitcoin purpose", address_only, [](auto& a) { a.path = "m/45'"; }, "bitcoin purpose"},
        {"another account", address_only, [](auto& a) { a.account_index = 1; }, "account receiving path mismatch"},
        {"main path on the test network", address_only, [](auto& a) { a.testnet = true; },
         "account receiving path mismatch"},
        {"index that the path has no place for", ethereum, [](auto& a) { a.index = 1; },
         "account receiving path mismatch"},
        {"scope without a body", address_only, [](auto& a) { a.scope = ExportScope::WatchOnly; },
         "export scope and watch-only body disagree"},
        {"body without the scope", bitcoin, [](auto& a) { a.scope = ExportScope::Address; },
         "export scope and watch-only body disagree"},
        {"another record's type", bitcoin, [](auto& a) { a.watch_only->ur_type = qr::UrType::CryptoHdKey; },
         "inappropriate watch-only export type"},
    };
    for (const auto& [name, source, edit, refusal] : cases) {
        SCOPED_TRACE(name);
        auto changed = account(source);
        edit(changed);
        EXPECT_EQ(message(changed.validate()), "CBOR: " + refusal);
    }
}

// Leaves the outer fields as they were and changes only the embedded body, so each refusal comes
// from comparing the two or from the body itself.
TEST(AccountExport, RefusesAWatchOnlyBodyOfAnotherAccount)
{
    struct Case {
        std::string name, account;
        std::function<void(Value&)> edit;
        std::string refusal;
    };
    // Appends a second copy of the first item. Each item is then good by itself and just the
    // number of them is wrong.
    const auto repeat = [](Value& list) { list.as<cbor::Array>()->push_back(at(list, {0})); };
    // Returns a reference to what lies inside the outer tag, so a case can replace it in place.
    // Wrapping the old content in tag 409 changes the script kind and keeps the same key.
    const auto key = [](Value& v) -> Value& { return at(v, {2, 0}).as<cbor::Tag>()->inner(); }; // of a descriptor
    // Origin paths are lists that alternate a number with its hardened flag, so index 4 is the
    // third number. For the Bitcoin account this turns 3' into 4', and for the post-quantum one 9'
    // into 8'. A changed chain code is noticed only through derivation: the account key is
    // untouched, but the receiving key derived from it no longer matches.
    const Case cases[] = {
        {"two descriptors", bitcoin, [&](Value& v) { repeat(at(v, {2})); }, "expected one selected descriptor"},
        {"another script", bitcoin, [&](Value& v) { key(v) = cbor::Tag(409, key(v).as<cbor::Tag>()->inner()); },
         "bitcoin watch-only descriptor mismatch"},
        {"another master key", bitcoin, [](Value& v) { at(v, {1}) = number(1); },
         "bitcoin watch-only descriptor mismatch"},
        {"another name", testnet, [](Value& v) { at(v, {2, 0, 9}) = cbor::Text("savings"); },
         "watch-only account label mismatch"},
        {"another origin", bitcoin, [](Value& v) { at(v, {2, 0, 6, 1, 4}) = number(4); }, "watch-only origin mismatch"},
        {"another network", testnet, [](Value& v) { at(v, {2, 0, 5, 2}) = number(0); },
         "watch-only coin or network mismatch"},
        {"no chain code", bitcoin, [](Value& v) { remove(at(v, {2, 0}), 4); }, "missing watch-only chain code"},
        {"no key", bitcoin, [](Value& v) { at(v, {2, 0, 3}) = cbor::Bytes(33, 3); }, "invalid watch-only public key"},
        {"another chain code", bitcoin, [](Value& v) { at(v, {2, 0, 4}) = cbor::Bytes(32, 2); },
         "watch-only receiving public key mismatch"},

        {"two accounts", zcash, [&](Value& v) { repeat(at(v, {2})); }, "expected one selected zcash account"},
        {"short fingerprint", zcash, [](Value& v) { at(v, {1}) = cbor::Bytes(31); },
         "zcash watch-only account mismatch"},
        {"another account", zcash, [](Value& v) { at(v, {2, 0, 2}) = number(3); }, "zcash watch-only account mismatch"},
        {"another name", zcash, [](Value& v) { at(v, {2, 0, 3}) = cbor::Text(); }, "watch-only account label mismatch"},
        {"key of the test network", zcash, [](Value& v) { at(v, {2, 0, 1}) = viewing_key("of the test network"); },
         "invalid zcash viewing key or network"},
        {"no Orchard", zcash, [](Value& v) { at(v, {2, 0, 1}) = viewing_key("without Orchard"); },
         "incomplete zcash viewing key"},
        {"nothing transparent", zcash, [](Value& v) { at(v, {2, 0, 1}) = viewing_key("with a script hash"); },
         "missing transparent viewing key"},

        {"no coin", ethereum, [](Value& v) { remove(v, 5); }, "watch-only coin or network mismatch"},
        {"no chain code", ethereum, [](Value& v) { remove(v, 4); }, "fixed watch-only key mismatch"},
        {"another key", ethereum, [](Value& v) { at(v, {3}) = cbor::Bytes(33, 2); }, "fixed watch-only key mismatch"},
        {"a chain code", solana, [](Value& v) { add(v, number(4), cbor::Bytes(32)); },
         "ed25519 watch-only key mismatch"},

        {"another key", post_quantum, [](Value& v) { at(v, {2}) = cbor::Bytes(1952); },
         "PQ public key or origin mismatch"},
        {"another path", post_quantum, [](Value& v) { at(v, {3, 1, 4}) = number(8); },
         "PQ public key or origin mismatch"},
        {"another name", post_quantum, [](Value& v) { at(v, {4}) = cbor::Text(); },
         "watch-only account label mismatch"},
        {"not the record", post_quantum, [](Value& v) { v = number(0); }, "expected map"},
    };
    for (const auto& [name, source, edit, refusal] : cases) {
        SCOPED_TRACE(source + ": " + name);
        auto changed = account(source);
        // The body is a byte string with CBOR of its own, so it is decoded, edited and encoded
        // again before it goes back into the record.
        auto body = cbor::decode(changed.watch_only->cbor).value();
        edit(body);
        changed.watch_only->cbor = cbor::encode(body);
        EXPECT_EQ(message(changed.validate()), "CBOR: " + refusal);
    }

    auto other_address = account(zcash);
    // Index and path move from 5 to 6 together, so they still agree with each other. What remains
    // wrong is the address, whose key was derived at 5.
    other_address.index = 6, other_address.path.back() = '6';
    EXPECT_EQ(message(other_address.validate()), "CBOR: zcash receiving public key mismatch");
    auto large = account(bitcoin);
    // One byte over 16384. The added zeros would also spoil the CBOR, so the message shows that
    // the size is tested before the content is read.
    large.watch_only->cbor.resize(16'385);
    EXPECT_EQ(message(large.validate()), "size limit exceeded: watch-only export");
}

} // namespace
