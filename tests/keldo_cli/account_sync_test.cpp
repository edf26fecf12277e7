/*
 * Checks the account catalog kept in accounts.json: merging what phones tell, listing in pages,
 * naming, validation on reading, the limit on its size, and writers that die or run at once. The
 * fixture gives a test its own temporary home; the test merges accounts made by test::account and
 * compares one-line receipts, refusals or listed JSON. Steps within a test build on the state that
 * earlier ones left, above all on the revision, which rises with a change and stays where nothing
 * changed.
 */
#include "base/hex.h"
#include "base/text.h"
#include "keldo_cli/account_sync.h"
#include "tests/keldo_cli/accounts.h"
#include "tests/keldo_cli/killed.h"
#include "tests/keldo_cli/temporary_folder.h"

#include <chrono>
#include <optional>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using namespace keldo_cli;
using namespace keldo_cli::account_sync;
using keldo_wire::account_sync::AddressSync;
using keldo_wire::account_sync::AddressSyncV2;
using test::account;
using testing::HasSubstr;
using testing::StartsWith;

namespace
{

// One source stands for scanned codes, two for paired phones. A fingerprint is 64 lowercase hex
// digits; the same length in uppercase is refused further below.
const ImportSource codes = Qr();
const ImportSource alice = Bluetooth{std::string(64, 'a')};
const ImportSource bob = Bluetooth{std::string(64, 'b')};

// Wraps one account in the V2 form together with the phone's name for it. The plain AddressSync
// used elsewhere says nothing of such a name.
SharedAddressSync named(AccountExport account, std::string phone_name)
{
    return AddressSyncV2{{std::move(account)}, {{std::move(phone_name), {}, {}}}};
}

// Gives a text for success too, so that a test which expects a refusal shows plainly that none
// came.
template<class T>
std::string refusal(const Outcome<T>& outcome)
{
    return outcome ? "no refusal" : outcome.error().line();
}

// The order of the members matters: the home lies in the folder, and both the store and the file's
// path are made from the home.
struct CatalogTest : testing::Test {
    const test::TemporaryFolder folder;
    const Home home{folder / "home"};
    const AccountStore store{home};
    const files::Path file = home.directory() / "accounts.json";

    // Puts the receipt on one line, so that one comparison checks the revision and the three
    // counts together. A refusal comes back as its own line.
    std::string merge(const SharedAddressSync& sync, const ImportSource& source) const
    {
        const auto receipt = store.merge_shared(sync, source);
        if (!receipt)
            return receipt.error().line();
        return fmt::format("revision {}: {} added, {} updated, {} unchanged", receipt->revision, receipt->added,
                           receipt->updated, receipt->unchanged);
    }
    // The callback supplies what is listed as `browserAccount`; the fixed "form" makes it easy to
    // find again.
    base::json::Value page(std::size_t offset = 0, std::size_t limit = 50) const
    {
        return store.list(offset, limit, [](const AccountExport&) { return base::json::Value("form"); }).value();
    }
    base::json::Value first() const { return page()["accounts"][0]; }
};

} // namespace

TEST_F(CatalogTest, LetsNoCodeChangeWhatAPairedPhoneTold)
{
    // It is the same account throughout, so merges differ by label, phone name and source alone.
    const auto plain = [](const char* label) { return AddressSync{{account(1, label)}}; };
    EXPECT_EQ(merge(plain("old"), codes), "revision 1: 1 added, 0 updated, 0 unchanged");
    EXPECT_EQ(merge(plain("old"), codes), "revision 1: 0 added, 0 updated, 1 unchanged");
    EXPECT_EQ(merge(named(account(1, "old"), "Mine"), codes), "revision 2: 0 added, 1 updated, 0 unchanged");
    EXPECT_EQ(merge(plain("new"), codes), "revision 3: 0 added, 1 updated, 0 unchanged");
    EXPECT_EQ(first()["phoneDisplayName"], "Mine") << "the same source says nothing about the name";
    // A paired phone takes the entry over from the codes. It tells no name, so the one that the
    // codes told goes.
    EXPECT_EQ(merge(plain("new"), alice), "revision 4: 0 added, 1 updated, 0 unchanged");
    EXPECT_EQ(first()["phoneDisplayName"], nullptr);
    // Naming is a change as well and makes revision 5, which the next two merges leave as it is.
    ASSERT_TRUE(store.set_display_name(first()["id"].get<std::string>(), " Lunch "));

    // Once a paired phone has told the entry, codes can't change it. The stray label is no error,
    // but counts as unchanged.
    EXPECT_EQ(merge(plain("stray"), codes), "revision 5: 0 added, 0 updated, 1 unchanged");
    // Bob tells just what alice told, so nothing is saved and the entry stays alice's.
    EXPECT_EQ(merge(plain("new"), bob), "revision 5: 0 added, 0 updated, 1 unchanged");
    EXPECT_EQ(first()["peerFingerprint"], std::string(64, 'a'));
    // A paired phone with something new does win, and the entry then names it as its source. The
    // right-to-left override U+202E in the label comes out as U+FFFD.
    EXPECT_EQ(merge(plain("a\u202eb"), bob), "revision 6: 0 added, 1 updated, 0 unchanged");
    EXPECT_EQ(first()["accountLabel"], "a\ufffdb");
    EXPECT_EQ(first()["peerFingerprint"], std::string(64, 'b'));
    // The user's name was trimmed when it was set and outlives the change of label and source.
    EXPECT_EQ(first()["displayName"], "Lunch");
}

TEST_F(CatalogTest, TakesOnlyWhatIsTrue)
{
    // Pairs the key of account 1 with the address of account 2.
    auto foreign = account(1);
    foreign.value = account(2).value;
    // Account 3 is good, but one false account refuses the whole sync, so nothing of it is saved.
    EXPECT_EQ(merge(AddressSync{{account(3), foreign}}, codes),
              "solana receiving address does not match its public key");
    EXPECT_EQ(merge(AddressSync{{account(1)}}, Bluetooth{std::string(64, 'A')}), "invalid paired peer fingerprint");
    // A sync without accounts is refused, not taken as one that changes nothing.
    EXPECT_THAT(merge(AddressSync{}, codes), StartsWith("CBOR: "));
    // The refused merges haven't even created the directory.
    EXPECT_FALSE(std::filesystem::exists(home.directory()));
}

TEST_F(CatalogTest, ListsInPages)
{
    // Listing works before anything was saved, and starts from revision 0.
    EXPECT_EQ(page().dump(), R"({"revision":0,"total":0,"accounts":[],"nextOffset":null})");
    ASSERT_TRUE(store.merge_shared(AddressSync{{account(1), account(2), account(3)}}, alice));
    // Pages are compared with this full listing, so the test needn't know in which order the store
    // lists accounts.
    const auto all = page();
    EXPECT_EQ(page(0, 2)["accounts"][1], all["accounts"][1]);
    // Of three accounts, a page of two goes on at offset 2. The page from there holds the last
    // one, and null ends the listing.
    EXPECT_EQ(page(0, 2)["nextOffset"], 2);
    EXPECT_EQ(page(2, 2)["accounts"][0], all["accounts"][2]);
    EXPECT_EQ(page(2, 2)["nextOffset"], nullptr);
    // An offset equal to the total gives an empty page; the first one past it, 4 of 3, is refused
    // below.
    EXPECT_EQ(page(3, 2)["accounts"].size(), 0);
    const auto refused = [&](std::size_t offset, std::size_t limit) {
        return refusal(store.list(offset, limit, [](const AccountExport&) { return base::json::Value(); }));
    };
    EXPECT_EQ(refused(4, 2), "catalog offset exceeds total");
    EXPECT_EQ(refused(0, 0), "catalog page limit must be between 1 and 50");
    EXPECT_EQ(refused(0, 51), "catalog page limit must be between 1 and 50");

    const auto shown = all["accounts"][0];
    const auto id = shown["id"].get<std::string>();
    const auto exported = store.public_export(id).value();
    EXPECT_EQ(id, base::hex(exported.address_id()));
    const base::json::Value expected = {
        {"id", id},
        {"chain", "solana"},
        {"accountLabel", "Savings"},
        {"accountIndex", exported.account_index},
        {"path", exported.path},
        {"index", 0},
        {"address", exported.value},
        {"publicKeyHex", base::hex(exported.public_key)},
        {"keyScheme", "ed25519"},
        {"testnet", false},
        {"accountExportHex", base::hex(exported.to_cbor())},
        {"displayName", "Savings"},
        {"phoneDisplayName", nullptr},
        {"displayNameOverride", nullptr},
        {"vaultLabel", nullptr},
        {"vaultGroup", nullptr},
        {"scope", "address"},
        {"source", "bluetooth_paired"},
        {"peerFingerprint", std::string(64, 'a')},
        {"browserAccount", "form"},
    };
    // The JSON keeps its members in the order in which they were put in, so comparing the dumps
    // pins that order too.
    EXPECT_EQ(shown.dump(), expected.dump());

    // Long texts end a page early.
    const auto large = [](const AccountExport&) { return base::json::Value(std::string(200'000, 'x')); };
    // Two forms of 200'000 characters fit and a third doesn't, so the page stops at two of the 50
    // asked for and tells where to go on.
    const auto short_page = store.list(0, 50, large).value();
    EXPECT_EQ(short_page["accounts"].size(), 2);
    EXPECT_EQ(short_page["nextOffset"], 2);
    // An account too large for a page by itself has to be an error: after an empty page, a caller
    // that follows `nextOffset` would stay at the same place for good.
    const auto too_large = [](const AccountExport&) { return base::json::Value(std::string(600'000, 'x')); };
    EXPECT_EQ(refusal(store.list(0, 50, too_large)), "account exceeds catalog page bound");
}

TEST_F(CatalogTest, NamesAccounts)
{
    ASSERT_TRUE(store.merge_shared(AddressSync{{account(1)}}, codes));
    const auto id = first()["id"].get<std::string>();
    // Clearing a name that isn't set succeeds, but makes no revision.
    EXPECT_TRUE(store.set_display_name(id, std::nullopt));
    EXPECT_EQ(page()["revision"], 1) << "nothing changed";
    EXPECT_TRUE(store.set_display_name(id, "Rent"));
    EXPECT_EQ(page()["revision"], 2);
    // Blank text isn't a way to clear a name, which nullopt is; a control character is refused as
    // well.
    for (const std::string name : {"", "  ", "a\tb"})
        EXPECT_EQ(refusal(store.set_display_name(id, name)), "CBOR: invalid display name");
    EXPECT_EQ(refusal(store.set_display_name("0", "Rent")), "unknown account");
    EXPECT_EQ(refusal(store.public_export("0")), "unknown synced account ID");
}

TEST_F(CatalogTest, ChecksAllThatItReads)
{
    // The name and the paired source put into the file the pieces that are replaced below.
    ASSERT_TRUE(store.merge_shared(named(account(1), "Mine"), alice));
    const auto good = test::content(file);
    // Starts from the good text at each call, replaces the first occurrence and reads the result
    // back. There is no account "0", so a file that passes the checks ends in `fine` and a bad one
    // in its own refusal.
    const auto with = [&](std::string_view old, std::string_view text) {
        auto changed = good;
        test::fill(file, changed.replace(changed.find(old), old.size(), text));
        return refusal(store.public_export("0"));
    };
    const std::string fine = "unknown synced account ID";
    const auto export_hex = base::hex(account(1).to_cbor());
    auto other = account(1);
    other.value = account(2).value;
    // Replacing a piece by itself shows that writing the file again breaks nothing.
    EXPECT_EQ(with("\"revision\"", "\"revision\""), fine);
    // The export may be in uppercase hex, unlike the fingerprint below.
    EXPECT_EQ(with(export_hex, base::uppercase(export_hex)), fine);
    EXPECT_EQ(with("\"version\":2", "\"version\":3"), "unsupported or oversized address catalog");
    EXPECT_THAT(with("\"version\":2", "\"version\":2,\"x\":0"),
                StartsWith("invalid saved address catalog: unknown field"));
    EXPECT_THAT(with("\"kind\":\"bluetooth\"", "\"kind\":\"post\""), StartsWith("invalid saved address catalog: "));
    EXPECT_EQ(with("aaaa", "aaaA"), "invalid paired peer fingerprint");
    EXPECT_EQ(with("\"Mine\"", "\" Mine\""), "CBOR: invalid display name");
    // One more digit makes their number odd, which can't be whole bytes.
    EXPECT_EQ(with(export_hex, export_hex + "0"), "invalid saved account encoding");
    // The export is good, but stands under the id of account 1.
    EXPECT_EQ(with(export_hex, base::hex(account(2).to_cbor())), "saved account identity mismatch");
    EXPECT_EQ(with(export_hex, base::hex(other.to_cbor())),
              "saved address catalog entry: solana receiving address does not match its public key");
    // The zeros are no account either, so this refusal shows that the length is checked before the
    // content.
    EXPECT_EQ(with(export_hex, std::string(65'538, '0')), "stored account exceeds bound");

    const auto id = base::hex(account(1).address_id());
    // In a file of version 1 the id may be anything: reading works it out from the account, where
    // version 2 would refuse the mismatch.
    auto old = good;
    old.replace(old.find(id), id.size(), "anything");
    old.replace(old.find("\"version\":2"), 11, "\"version\":1");
    test::fill(file, old);
    EXPECT_EQ(first()["id"], id);

    // The link leads to a good file, so it is refused for being a link and not for its content. A
    // directory in its place is refused alike.
    test::fill(file, good);
    std::filesystem::rename(file, folder / "elsewhere");
    std::filesystem::create_symlink(folder / "elsewhere", file);
    EXPECT_EQ(refusal(store.public_export("0")), "catalog state must be a regular file");
    std::filesystem::remove(file);
    std::filesystem::create_directory(file);
    EXPECT_EQ(refusal(store.public_export("0")), "catalog state must be a regular file");
}

TEST_F(CatalogTest, EndsWhenItIsFull)
{
    std::vector<AccountExport> all;
    // 4095 accounts come in batches of at most 128: 31 full ones and a last one of 127, so 32
    // merges and revision 32.
    for (std::uint32_t number = 0; number < 4095; ++number) {
        all.push_back(account(number));
        if (all.size() == 128 || number == 4094) {
            ASSERT_TRUE(store.merge_shared(AddressSync{std::exchange(all, {})}, codes));
        }
    }
    const auto before = test::content(file);
    // One place is left for two new accounts. Neither is taken, and the file stays the same to the
    // byte.
    EXPECT_EQ(merge(AddressSync{{account(5000), account(5001)}}, codes), "address catalog is full");
    EXPECT_EQ(test::content(file), before);
    // Account 5 is there already, so one new account fills the last place: the limit counts what
    // the merged catalog would hold, not what comes in.
    EXPECT_THAT(merge(AddressSync{{account(5000), account(5)}}, codes), StartsWith("revision 33: 1 added"));
}

TEST_F(CatalogTest, LosesNothingWhenAWriterDies)
{
    ASSERT_TRUE(store.merge_shared(AddressSync{{account(1)}}, codes));
    // `number` is the last account known to be saved, and the writer brings the one after it.
    std::uint32_t number = 1;
    std::size_t total = 1;
    test::killed_everywhere([&] { (void)store.merge_shared(AddressSync{{account(number + 1)}}, codes); },
                            [&] {
                                // A merge must count as a whole or not at all, so the total is the
                                // old one or one more. After a saved merge both counters move on,
                                // so that the next writer again has something new to save.
                                const auto now = page()["total"].get<std::size_t>();
                                EXPECT_TRUE(now == total || now == total + 1);
                                number += now > total ? 1 : 0;
                                total = now;
                            });
    // Without this, the test would pass even if no writer ever got as far as saving.
    EXPECT_GT(total, 2);
    // The two are the catalog and its lock file; a dead writer's unfinished file would be a third.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(home.directory()), {}), 2) << "nothing is left over";
}

TEST_F(CatalogTest, TakesWhatSeveralProcessesBring)
{
    std::vector<pid_t> children;
    // Six processes merge at once, with one account each. If one wrote over what another had just
    // saved, the total below would fall short of six.
    for (std::uint32_t number = 0; number < 6; ++number) {
        children.push_back(::fork());
        // `_exit` ends the child here, without the exit handlers of the test program that it is a
        // copy of, and hands the outcome to the parent as its status.
        if (children.back() == 0)
            ::_exit(store.merge_shared(AddressSync{{account(number)}}, codes) ? 0 : 1);
    }
    for (const auto child : children) {
        int status = 0;
        ::waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    }
    EXPECT_EQ(page()["total"], 6);

    // Takes the store's lock through a descriptor of its own, as another process would.
    std::optional<base::Descriptor> held = files::open_private(home.directory() / "accounts.lock").value();
    ASSERT_TRUE(files::lock(*held));
    EXPECT_THAT(refusal(store.public_export("0")),
                StartsWith("address catalog is busy in another process; retry sync: "));
    // Lets go after 100 ms, while check() below is waiting, so that has to wait at least this long
    // before it gives up. The thread is declared after `held` and is therefore joined before
    // `held` is destroyed.
    const std::jthread other([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        held.reset();
    });
    EXPECT_TRUE(store.check()) << "nobody is asked for addresses that a moment later could be saved";
}

TEST_F(CatalogTest, TakesTheLaterOfTwoEntriesAndNoFieldTwice)
{
    ASSERT_TRUE(store.merge_shared(AddressSync{{account(1, "new")}}, codes));
    // Cuts out what stands between `"accounts":{`, which has 12 characters, and the two braces
    // that end the file. This needs the accounts to be the last member.
    const auto entry = [](std::string text) {
        const auto start = text.find("\"accounts\":{") + 12;
        return text.substr(start, text.size() - 2 - start);
    };
    const auto later = test::content(file);
    // Codes may change what codes told, so the file now holds "old" under the same id, while
    // `later` still holds "new".
    ASSERT_TRUE(store.merge_shared(AddressSync{{account(1, "old")}}, codes));
    auto twice = test::content(file);
    // Puts the "new" entry behind the "old" one under the same key. The one that comes later in
    // the file has to win.
    twice.insert(twice.find(entry(twice)) + entry(twice).size(), "," + entry(later));
    test::fill(file, twice);
    EXPECT_EQ(first()["accountLabel"], "new");
    // The catalog's own fields get no such leave: a second `version` is refused even though it
    // repeats the same value.
    test::fill(file, later.substr(0, later.size() - 1) + ",\"version\":2}");
    EXPECT_THAT(refusal(store.check()), HasSubstr("duplicate field `version`"));
}
