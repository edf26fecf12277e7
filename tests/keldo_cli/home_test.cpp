/*
 * Tests the configuration directory, which holds this desktop's identity and the book of paired
 * phones. The fixture gives each test a fresh directory, and tests either go through Home or write
 * the files directly to see how it reads them. They check permissions and links, the exact wording
 * of refusals, the strict reading of the peer book, and searching by name or fingerprint. The
 * later tests stop writers midway, let several processes write at once, and hold the lock against
 * Home.
 */
#include "keldo_cli/home.h"
#include "tests/keldo_cli/killed.h"
#include "tests/keldo_cli/temporary_folder.h"

#include <algorithm>
#include <limits>
#include <tuple>

#include <fcntl.h>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace keldo_cli::home;
using keldo_cli::Outcome;
using testing::HasSubstr;
using testing::StartsWith;

namespace
{

// The directory "config" doesn't exist at first. The temporary folder has to be declared before
// the home, whose path is made from it.
struct HomeTest : testing::Test {
    test::TemporaryFolder folder;
    Home home{folder / "config"};
    keldo_wire::entropy::OsEntropy entropy;

    void write(std::string_view name, std::string_view content, unsigned mode = 0600)
    {
        // Files are written past Home's own methods, so the directory must be made here first.
        ASSERT_TRUE(home.ensure_dir());
        test::fill(home.directory() / name, content, mode);
    }
    std::string peers() const { return test::content(home.directory() / "peers.json"); }
};

// The key depends on the seed alone. Calls with the same seed thus give the same phone under
// different names, while different seeds give different phones.
Peer phone(std::string name, std::uint8_t seed)
{
    keldo_wire::identity::Seed bytes;
    std::ranges::fill(bytes.span(), seed);
    return {std::move(name), PeerIdentity::from_bytes(StaticKey::from_seed(bytes).public_key()).value(), 1,
            1'700'000'000};
}

std::vector<std::string> names(const Outcome<PeerBook>& book)
{
    std::vector<std::string> out;
    for (const auto& peer : book.value().peers())
        out.push_back(peer.name);
    return out;
}

template<class T, class E>
std::string refusal(const std::expected<T, E>& result)
{
    return result ? "no refusal" : result.error().message();
}

using Names = std::vector<std::string>;

} // namespace

TEST_F(HomeTest, KeepsOneIdentity)
{
    // Loading never creates an identity; without one, the error names the command to run.
    EXPECT_THAT(refusal(home.load_identity()),
                testing::EndsWith("identity.key not found (run `keldo-cli init` first)"));
    // The flag says whether an existing identity may be replaced. With false, a second call is
    // refused and the first identity stays.
    const auto first = home.init_identity(false, entropy).value().fingerprint();
    EXPECT_THAT(refusal(home.init_identity(false, entropy)), StartsWith("identity already exists at "));
    EXPECT_EQ(home.load_identity().value().fingerprint(), first);

    ASSERT_TRUE(home.pin_peer(phone("alice", 1)));
    const auto second = home.init_identity(true, entropy).value().fingerprint();
    EXPECT_NE(second, first);
    EXPECT_EQ(home.load_identity().value().fingerprint(), second);
    // A new identity empties the peer book too.
    EXPECT_EQ(names(home.load_peers()), Names{}) << "who was paired with the old identity can't reach the new one";

    // A directory now takes the place of the peer book. Replacing the identity must then fail and
    // name that path, because the book could not be cleared.
    std::filesystem::create_directory(home.directory() / "peers.json");
    EXPECT_THAT(refusal(home.init_identity(true, entropy)),
                testing::AllOf(StartsWith("I/O: "), testing::EndsWith("/peers.json)")))
        << "the peer book is still there";
}

TEST_F(HomeTest, RefusesABadIdentityFile)
{
    // The key must have exactly 32 bytes, so the table tries one less and one more. The last row
    // has the right size, and just the group's read permission makes it fail.
    const struct {
        std::size_t size;
        unsigned mode;
        std::string_view refusal;
    } cases[] = {
        {31, 0600, "identity.key is shorter than 32 bytes"},
        {33, 0600, "identity.key is longer than 32 bytes"},
        {32, 0640, "identity.key has mode 640; it must not be accessible to group or others (chmod 600)"},
    };
    for (const auto& [size, mode, expected] : cases) {
        write("identity.key", std::string(size, 'k'), mode);
        EXPECT_THAT(refusal(home.load_identity()), testing::EndsWith(expected));
    }
}

TEST_F(HomeTest, RefusesADirectoryThatOthersMayChange)
{
    ASSERT_TRUE(home.init_identity(false, entropy));
    // Others may read the directory, as in 0755, but not write to it: 0775 adds that for the group
    // and is refused, for reading an identity and for pinning alike.
    std::filesystem::permissions(home.directory(), std::filesystem::perms{0755});
    EXPECT_TRUE(home.load_identity());
    std::filesystem::permissions(home.directory(), std::filesystem::perms{0775});
    EXPECT_THAT(refusal(home.load_identity()),
                testing::EndsWith("config has mode 775; it must not be writable by group or others (chmod 700)"));
    EXPECT_FALSE(home.pin_peer(phone("alice", 1)));

    std::filesystem::create_symlink(home.directory(), folder / "link");
    // With a slash at the end, the system follows the link before looking at it, and the directory
    // behind it would seem fine. Both spellings have to be recognized.
    for (const auto* const name : {"link", "link/"})
        EXPECT_THAT(refusal(Home(folder / name).load_peers()),
                    testing::EndsWith("is a symbolic link; use the real directory"));
}

TEST_F(HomeTest, PinsRenamesAndForgetsPhones)
{
    EXPECT_EQ(names(home.load_peers()), Names{});
    ASSERT_TRUE(home.pin_peer(phone("alice", 1)));
    ASSERT_TRUE(home.pin_peer(phone("bob", 2)));
    // A name can't pass to a phone with another key.
    EXPECT_EQ(refusal(home.pin_peer(phone("bob", 3))), "the name bob is already used by another Keldo");
    // Seed 1 is the phone known as alice. Pinning it again under a new name replaces its entry and
    // puts it at the end, so the book holds bob and carol.
    ASSERT_TRUE(home.pin_peer(phone("carol", 1)));
    EXPECT_EQ(names(home.load_peers()), (Names{"bob", "carol"}));
    EXPECT_EQ(home.forget_peer("bob").value().name, "bob");
    EXPECT_EQ(names(home.load_peers()), Names{"carol"});
    EXPECT_EQ(refusal(home.forget_peer("bob")), "no pinned Keldo named bob (see `keldo-cli peers`)");
}

TEST_F(HomeTest, KeepsAllThatItKnowsOfAPhone)
{
    // The "::" is needed because the new variable already hides the function of the same name.
    // Quotes, a backslash and a letter outside ASCII test the escaping in the file.
    auto phone = ::phone("Zoë's \"old\" phone \\", 1);
    phone.suite = std::numeric_limits<std::uint16_t>::max();
    // This value has 64 bits; passing through a floating-point number would round it.
    phone.paired_at = std::numeric_limits<std::uint64_t>::max();
    ASSERT_TRUE(home.pin_peer(phone));
    // This has to be a copy, as the book it comes from is gone at the end of the statement.
    const auto kept = home.load_peers().value().peers()[0];
    EXPECT_EQ(std::tie(kept.name, kept.suite, kept.paired_at), std::tie(phone.name, phone.suite, phone.paired_at));
    EXPECT_EQ(kept.fingerprint_hex(), phone.fingerprint_hex());
}

TEST_F(HomeTest, FindsPhonesAsPeopleNameThem)
{
    const auto alice = phone("alice", 1);
    const auto digits = alice.fingerprint_hex();
    auto upper = digits;
    std::ranges::transform(upper, upper.begin(), [](char c) { return static_cast<char>(std::toupper(c)); });
    // The third name consists of 64 characters that are also hex digits, so it looks like a
    // complete fingerprint.
    const PeerBook book({alice, phone("bob", 2), phone(std::string(64, 'a'), 3)});

    // All of these find alice: her name, all digits, the digits in capitals with a space in the
    // middle, the first eight digits in two groups, and the short form.
    for (const auto& query :
         {std::string("alice"), digits, upper.substr(0, 32) + " " + upper.substr(32),
          digits.substr(0, 4) + " " + digits.substr(4, 4), short_fingerprint(alice.identity.fingerprint())})
        EXPECT_EQ(book.find(query).value().name, "alice") << query;
    // Seven digits are one too few, names are compared with their case, and an empty query matches
    // nobody.
    for (const auto& query : {digits.substr(0, 7), std::string("Alice"), std::string("")})
        EXPECT_EQ(refusal(book.find(query)), fmt::format("no pinned Keldo named {} (see `keldo-cli peers`)", query));
    // A query in the form of a fingerprint is looked up as one only, even though a phone has
    // exactly this name.
    EXPECT_EQ(refusal(book.find(std::string(64, 'a'))), "no pinned Keldo with fingerprint " + std::string(64, 'a'));
}

TEST_F(HomeTest, ReadsItsPeerBookStrictly)
{
    ASSERT_TRUE(home.pin_peer(phone("alice", 1)));
    const auto good = peers();
    EXPECT_THAT(
        good,
        StartsWith(
            "{\n  \"version\": 1,\n  \"peers\": [\n    {\n      \"name\": \"alice\",\n      \"fingerprint\": \""));
    // Each call changes a fresh copy of the good file, so the cases don't build on each other. The
    // text to replace has to occur in it, otherwise replace() throws.
    const auto with = [&](std::string_view old, std::string_view text) {
        auto changed = good;
        changed.replace(changed.find(old), old.size(), text);
        write("peers.json", changed);
        return refusal(home.load_peers());
    };
    // Unknown members are ignored, whereas a different version is refused.
    EXPECT_EQ(with("\"version\": 1", "\"version\": 1, \"later\": {}"), "no refusal");
    EXPECT_EQ(with("\"version\": 1", "\"version\": 2"), "peers.json: unsupported version");
    // 65536 is one more than 16 bits can hold. The column points at its last digit: 6 spaces, 9
    // characters for the name, colon and space, and 5 digits make 20.
    EXPECT_EQ(with("\"suite\": 1", "\"suite\": 65536"),
              "peers.json: invalid value: integer `65536`, expected u16 at line 7 column 20");
    // The line stays behind without its text, so later lines keep their numbers. The error is
    // placed at the brace that closes the entry, in column 5, where the field is known to be
    // missing.
    EXPECT_EQ(with("\"suite\": 1,", ""), "peers.json: missing field `suite` at line 10 column 5");
    // One extra digit makes the number of digits odd, so they no longer form whole bytes.
    EXPECT_EQ(with("\"ek\": \"", "\"ek\": \"0"), "peers.json: bad key hex");
    EXPECT_EQ(with("\"fingerprint\": \"" + phone("", 1).fingerprint_hex(), "\"fingerprint\": \"00"),
              "peers.json: fingerprint of alice does not match its key");
    EXPECT_THAT(with("]", ""), StartsWith("peers.json: "));
    std::filesystem::remove(home.directory() / "peers.json");
    // The link leads nowhere. It must still be reported as a link and not be taken for a missing,
    // and thus empty, book.
    std::filesystem::create_symlink("nowhere", home.directory() / "peers.json");
    EXPECT_THAT(refusal(home.load_peers()), testing::EndsWith("is a symbolic link; refusing to follow it"));
}

TEST_F(HomeTest, LosesNoPhoneWhenAWriterDies)
{
    ASSERT_TRUE(home.pin_peer(phone("alice", 1)));
    const auto before = peers();
    const auto bob = phone("bob", 2);
    int added = 0;
    const int stops =
        test::killed_everywhere([&] { (void)home.pin_peer(bob); },
                                [&] {
                                    // After each stop the book must be readable and hold either
                                    // the old list or the complete new one. Then the old text is
                                    // put back for the next run.
                                    const auto now = names(home.load_peers());
                                    EXPECT_THAT(now, testing::AnyOf(Names{"alice"}, Names{"alice", "bob"}));
                                    added += now.size() == 2;
                                    write("peers.json", before);
                                });
    EXPECT_GT(stops, 5);
    // At least one stop must have come after bob was stored, so that both permitted results have
    // been possible.
    EXPECT_GT(added, 0);
}

TEST_F(HomeTest, TwoProcessesBothPinTheirPhones)
{
    const std::vector<Peer> phones = {phone("a", 1), phone("b", 2), phone("c", 3), phone("d", 4)};
    std::vector<pid_t> children;
    for (const auto& peer : phones) {
        // Four children write to the same book at once. Each must succeed and keep the others'
        // entries, so reading and rewriting the book has to happen under one lock. A child leaves
        // with _exit(), which keeps it from running the rest of the tests.
        children.push_back(::fork());
        if (children.back() == 0)
            ::_exit(home.pin_peer(peer) ? 0 : 1);
    }
    for (const auto child : children) {
        int status = 0;
        ::waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    }
    // The order depends on which child came first.
    EXPECT_THAT(names(home.load_peers()), testing::UnorderedElementsAre("a", "b", "c", "d"));
}

TEST_F(HomeTest, LeavesABusyPeerBookAlone)
{
    ASSERT_TRUE(home.pin_peer(phone("alice", 1)));
    // Pinning alice has created the lock file. Opening it separately gives a lock of its own,
    // which shuts Home out although both are in the same process.
    const base::Descriptor other(::open((home.directory() / "peers.lock").c_str(), O_RDWR | O_CLOEXEC));
    ASSERT_TRUE(keldo_cli::files::lock(other));
    const auto busy = "peer book is busy in another process; retry pairing: "
                      "lock acquisition failed because the operation would block";
    EXPECT_EQ(refusal(home.forget_peer("alice")), busy);
    // Replacing the identity also needs the lock, as it changes the book. When refused, it must
    // leave the phones in place and no new identity behind, which the next lines check.
    EXPECT_EQ(refusal(home.init_identity(true, entropy)), busy);
    EXPECT_EQ(names(home.load_peers()), Names{"alice"});
    EXPECT_THAT(refusal(home.load_identity()), HasSubstr("not found"));

    // With a directory in place of the lock file, the refusal names the wrong kind of file and
    // doesn't claim that the book is busy.
    std::filesystem::remove(home.directory() / "peers.lock");
    std::filesystem::create_directory(home.directory() / "peers.lock");
    EXPECT_EQ(refusal(home.forget_peer("alice")), "peer book lock must be a regular file");
}
