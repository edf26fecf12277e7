/*
 * Checks the two versions of the address sync record, its size limit and the rule for display
 * names. SharedAddressSync reads either version and holds the matching type, while AddressSync
 * reads the first one alone. Refusal cases decode a stored record, damage the tree, encode it
 * again and compare the message. In version 2 the descriptions form a list beside the entries and
 * belong to them by position, which several cases depend on.
 */
#include "keldo_wire/account_sync.h"
#include "tests/keldo_wire/edit.h"
#include "tests/support.h"

#include <functional>

#include <gtest/gtest.h>

using namespace keldo_wire;
using account_sync::AddressSync;
using account_sync::AddressSyncV2;
using account_sync::PublicAccountMetadata;
using account_sync::SharedAddressSync;
using test::add;
using test::at;
using test::message;
using test::number;
using test::remove;
using test::Value;

namespace
{

base::Bytes record(const std::string& name)
{
    return base::copy(base::bytes_of(test::data("records/" + name)));
}

// The file with the suffix holds the older version; the one without it holds version 2.
const std::string version_1 = "keldo-address-sync.1";
const std::string version_2 = "keldo-address-sync";

TEST(AddressSync, IsReadInEitherVersion)
{
    const auto first = SharedAddressSync::from_cbor(record(version_1));
    ASSERT_TRUE(first) << first.error().message();
    EXPECT_TRUE(std::holds_alternative<AddressSync>(*first));

    const auto second = SharedAddressSync::from_cbor(record(version_2));
    ASSERT_TRUE(second) << second.error().message();
    // Both names refer into second, which must outlive them. std::get throws if the record was
    // read as the first version.
    const auto& [entries, metadata] = std::get<AddressSyncV2>(*second);
    ASSERT_EQ(entries.size(), 3U);
    // The two files carry the same three addresses, so version 2 is expected to add descriptions
    // and change nothing else.
    EXPECT_EQ(entries, first->entries());
    EXPECT_EQ(entries[1].path, "m/44'/195'/0'/0/1");
    EXPECT_EQ(metadata[0].display_name, "Grüße 👋");
    // An address with nothing to say still has an empty description. Leaving it out would shift
    // the later ones onto the wrong entries.
    EXPECT_EQ(metadata[1], PublicAccountMetadata());
    EXPECT_EQ(metadata[2].vault_label, "Family");
    EXPECT_EQ(std::get<AddressSyncV2>(*second).to_cbor(), record(version_2));
}

TEST(AddressSync, IsRefusedByItsOwnVersionsReader)
{
    // An entry is a byte string that holds an encoded account, so it has to be decoded to change
    // the label in field 5. The entry passed in stays as it was and the new encoding is returned.
    const auto another_label = [](Value& entry) {
        auto account = cbor::decode(*entry.as<cbor::Bytes>()).value();
        at(account, {5}) = cbor::Text("Another");
        return cbor::encode(account);
    };
    // Overwrites the second entry instead of adding one, so that the number of entries still
    // matches the number of descriptions in version 2. The differing label shows that a duplicate
    // is recognised without regard to it.
    const auto repeat_first = [&](Value& v) { at(v, {2, 1}) = another_label(at(v, {2, 0})); };
    struct Case {
        std::string name, sync;
        std::function<void(Value&)> edit;
        std::string refusal;
    };
    // The list of 129 holds plain numbers, which are no valid entries, yet the count is reported:
    // it is checked before any entry is opened. The byte a0 is an empty CBOR map, so that second
    // entry decodes well and then lacks its fields. Vault and group are keys 2 and 3 of a
    // description and are accepted only together, hence a case for removing each.
    const Case cases[] = {
        {"a list", version_1, [](Value& v) { v = cbor::Array(); }, "expected sync map"},
        {"a third field", version_1, [](Value& v) { add(v, number(3), cbor::Array()); },
         "unexpected address sync fields"},
        {"entries alone", version_1, [](Value& v) { remove(v, 1); }, "unexpected address sync fields"},
        {"no list of entries", version_1, [](Value& v) { at(v, {2}) = cbor::Map(); }, "expected address sync entries"},
        {"no entry", version_1, [](Value& v) { at(v, {2}) = cbor::Array(); }, "address sync entry count out of range"},
        {"129 entries", version_1, [](Value& v) { at(v, {2}) = cbor::Array(129, number(0)); },
         "address sync entry count out of range"},
        {"an entry outside a byte string", version_1, [](Value& v) { at(v, {2, 0}) = cbor::Map(); },
         "expected encoded address export"},
        {"a bad second entry", version_1, [](Value& v) { at(v, {2, 1}) = cbor::Bytes{0xa0}; }, "missing account field"},
        {"a whole account", version_1, [](Value& v) { at(v, {2, 1}) = record("keldo-account-export"); },
         "address sync is address-only"},
        {"one address under two labels", version_1, repeat_first, "duplicate address sync entry"},

        {"no metadata", version_2, [](Value& v) { remove(v, 3); }, "unexpected address sync fields"},
        {"version 3", version_2, [](Value& v) { at(v, {1}) = number(3); }, "unsupported address sync version"},
        {"no list of entries", version_2, [](Value& v) { at(v, {2}) = number(0); }, "expected sync array"},
        {"no list of metadata", version_2, [](Value& v) { at(v, {3}) = number(0); }, "expected sync array"},
        {"a missing description", version_2, [](Value& v) { at(v, {3}).as<cbor::Array>()->pop_back(); },
         "metadata entry count mismatch"},
        {"one address under two labels", version_2, repeat_first, "duplicate address sync entry"},
        {"a description that is no map", version_2, [](Value& v) { at(v, {3, 1}) = number(0); },
         "expected public metadata map"},
        {"a name as bytes", version_2, [](Value& v) { at(v, {3, 0, 1}) = cbor::Bytes(); },
         "invalid public metadata field"},
        {"a negative key", version_2, [](Value& v) { add(at(v, {3, 0}), cbor::Negative{0}, cbor::Text("x")); },
         "invalid public metadata field"},
        {"a fourth text", version_2, [](Value& v) { add(at(v, {3, 0}), number(4), cbor::Text("x")); },
         "unknown public metadata field"},
        {"a vault without its group", version_2, [](Value& v) { remove(at(v, {3, 2}), 3); },
         "invalid public vault attribution"},
        {"a group without its vault", version_2, [](Value& v) { remove(at(v, {3, 2}), 2); },
         "invalid public vault attribution"},
        {"a group in capitals", version_2, [](Value& v) { at(v, {3, 2, 3}) = cbor::Text(32, 'A'); },
         "invalid public vault attribution"},
        {"a vault that ends in a space", version_2, [](Value& v) { at(v, {3, 2, 2}) = cbor::Text("Family "); },
         "invalid display name"},
    };
    for (const auto& [name, sync, edit, refusal] : cases) {
        SCOPED_TRACE(sync + ": " + name);
        auto changed = cbor::decode(record(sync)).value();
        edit(changed);
        EXPECT_EQ(message(SharedAddressSync::from_cbor(cbor::encode(changed))), "CBOR: " + refusal);
    }
    // The reader of the first version stumbles over the set of fields before it can say anything
    // about the version number.
    EXPECT_EQ(message(AddressSync::from_cbor(record(version_2))), "CBOR: unexpected address sync fields");
}

TEST(AddressSync, IsBoundedInSize)
{
    EXPECT_EQ(message(SharedAddressSync::from_cbor(base::Bytes(131'073))), "size limit exceeded: address sync batch");
    // At exactly 131072 bytes the size passes and parsing starts. The first zero byte is a
    // complete CBOR number, so the other 131071 are trailing.
    EXPECT_EQ(message(SharedAddressSync::from_cbor(base::Bytes(131'072))), "CBOR: trailing bytes");

    // Each entry has 4096 bytes of value and about 100 of everything else.
    const auto entry = SharedAddressSync::from_cbor(record(version_1))->entries()[1];
    // Index and path are set from the same number, which keeps each entry consistent and all of
    // them distinct. Otherwise the batch would be refused for that and never reach the size limit.
    const auto sync_of = [&](std::uint32_t count) {
        AddressSync sync;
        for (std::uint32_t i = 0; i < count; ++i) {
            sync.entries.push_back(entry);
            sync.entries.back().account_index = i;
            sync.entries.back().path = "m/44'/195'/0'/0/" + std::to_string(i);
            sync.entries.back().value.assign(4096, 'T');
        }
        return sync;
    };
    // At about 4196 bytes each, 31 entries come to some 130000 and fit in 131072. With 32, the
    // values alone are 32 * 4096 = 131072, and the rest goes over.
    EXPECT_EQ(message(sync_of(31).validate()), "accepted");
    EXPECT_EQ(message(sync_of(32).validate()), "size limit exceeded: address sync batch");
}

TEST(DisplayName, CannotMisleadTheEye)
{
    struct Case {
        std::string name;
        bool valid;
    };
    // Each of the 80 characters takes 4 bytes in UTF-8, 320 in all, so the limit is not one of 80
    // bytes. A single further character is refused.
    std::string longest;
    for (int i = 0; i < 80; ++i)
        longest += "👋";
    // A line separator is accepted inside a name, but white space at either end is not, including
    // the wide space U+3000. Control characters are refused, as are U+202E, U+2066 and U+200F,
    // which can change the order in which text is displayed.
    const Case cases[] = {
        {longest, true},
        {"My savings", true},
        {"line\u2028separator", true},
        {longest + "!", false},
        {"", false},
        {" Savings", false},
        {"Savings\u3000", false},
        {"Sav\nings", false},
        {"Sav\u0085ings", false},
        {"Sav\u202eings", false},
        {"Sav\u2066ings", false},
        {"Sav\u200fings", false},
    };
    for (const auto& [name, valid] : cases)
        EXPECT_EQ(account_sync::validate_display_name(name).has_value(), valid) << name;
}

} // namespace
