/*
 * Takes a proposal Store in a fresh temporary home through the life of a proposal: created, then
 * signed or rejected, listed, and archived or quarantined. A Road stands in for the phone: its
 * prepare runs before the request leaves and its send returns the answer, and the point at which
 * one of them fails decides whether the proposal stays pending or becomes uncertain. begin_qr and
 * finish_qr split the same course into two steps. Several tests edit files behind the store's
 * back, kill it or run it in many processes, then check what it still loads.
 */
#include "base/hash.h"
#include "base/hex.h"
#include "base/text.h"
#include "keldo_cli/cancel.h"
#include "keldo_cli/clock.h"
#include "keldo_cli/proposals/store.h"
#include "keldo_wire/urtypes/psbt.h"
#include "tests/keldo_cli/killed.h"
#include "tests/keldo_cli/temporary_folder.h"
#include "tests/support.h"

#include <map>

#include <fcntl.h>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using namespace keldo_cli;
using namespace keldo_cli::proposals;
using keldo_wire::qr::UrType;
using testing::ElementsAre;
using testing::EndsWith;
using testing::IsEmpty;
using testing::StartsWith;

namespace
{

// A request with the answer that another wallet gave to it.
Exchange recorded(std::string_view name)
{
    // The request passes through validate_request, as create expects. An unknown name or a row
    // that doesn't parse throws, so a misspelt name fails the test that uses it.
    for (const auto& row : nlohmann::json::parse(test::data("../../keldo_wire/data/phone.json")))
        if (row["name"] == name)
            return {payload::validate_request({UrType::from_str(row["type"].get<std::string>()).value(),
                                               test::unhex(row["request"].get<std::string>())})
                        .value(),
                    {UrType::from_str(row["answerType"].get<std::string>()).value(),
                     test::unhex(row["answer"].get<std::string>())}};
    throw std::runtime_error("no such request");
}

// The order of the members matters: home lies in folder and store is built from home. Each test
// gets its own set, so the counts in the tests start from an empty store.
struct ProposalsTest : testing::Test {
    const test::TemporaryFolder folder;
    const Home home{folder / "home"};
    const Store store{home};
    const Exchange solana = recorded("Solana");
    // An Outcome<void> made without arguments holds success.
    const Outcome<void> good;

    // Proposals made here share one request and so one hash: approved() fits any of them, and just
    // the identifier tells them apart.
    std::string propose(std::string title = "Pay Bob") const
    {
        return store.create(solana.request, std::move(title), std::nullopt).value().id;
    }
    // Also reaches what lies beside the proposals, such as path(".archive"), and with an empty id
    // the folder that holds them.
    files::Path path(std::string_view id, std::string_view name = "") const
    {
        const auto entry = home.directory() / "proposals" / id;
        return name.empty() ? entry : entry / name;
    }
    // A road on which the phone signs.
    Road road() const
    {
        // Both functions refer to the fixture, so a Road must not outlive the test.
        return {[&](const Request&) { return good; }, [&](const Request&) { return solana.response; }};
    }
    // The hash covers the body of the request alone, not the title or the note.
    std::string approved() const { return base::hex(base::sha256({solana.request.message().body})); }
    std::vector<std::string> titles() const
    {
        std::vector<std::string> titles;
        const auto listing = store.list_report().value();
        for (const auto& proposal : listing.proposals)
            titles.push_back(proposal.title);
        return titles;
    }
    void edit(const files::Path& file, std::string_view old, std::string_view text) const
    {
        auto content = test::content(file);
        // Without this check a change in the file format would leave the file as it was, and the
        // case would test nothing. Just the first match is replaced.
        ASSERT_NE(content.find(old), content.npos);
        test::fill(file, content.replace(content.find(old), old.size(), text));
    }
};

// Gives success a text of its own, so that one comparison can expect either a message or that
// there is none.
template<class T>
std::string refusal(const Outcome<T>& outcome)
{
    return outcome ? "no refusal" : outcome.error().message();
}

} // namespace

TEST_F(ProposalsTest, KeepWhatWasAskedForAsItIs)
{
    // The title holds U+202E, which turns the direction of the text, and it has to be kept as
    // given. The literal is split because the B would otherwise be read as another hex digit of
    // the escape before it.
    const auto created = store
                             .create(solana.request,
                                     "Pay \xe2\x80\xae"
                                     "Bob",
                                     "for lunch")
                             .value();
    EXPECT_EQ(created.sha256, approved());
    EXPECT_EQ(base::text_of(solana.request.message().body), test::content(path(created.id, "request.cbor")));
    EXPECT_EQ(test::content(path(created.id, "proposal.json")), created.to_json());
    // Compared as text, so the order of the fields and the lack of spaces are part of what is
    // checked.
    EXPECT_EQ(created.to_json(),
              fmt::format(R"({{"version":1,"id":"{}","title":"Pay {}Bob","note":"for lunch","ur_type":)"
                          R"("sol-sign-request","sha256":"{}","created_at":{},"status":"pending"}})",
                          created.id, "\xe2\x80\xae", approved(), created.created_at));
    EXPECT_EQ(store.show(created.id).value(), created);

    // Reading is refused too, not just writing: whoever can write to the home could have exchanged
    // the proposals.
    std::filesystem::permissions(home.directory(), std::filesystem::perms{0777});
    for (const auto& refused :
         {refusal(store.list_report()), refusal(store.show(created.id)), refusal(store.archive_finished())})
        EXPECT_THAT(refused, EndsWith("it must not be writable by group or others (chmod 700)"));
    // With 0755 others may read but not write, and that is accepted again below.
    std::filesystem::permissions(home.directory(), std::filesystem::perms{0755});

    const auto refused = [&](std::string title, std::optional<std::string> note) {
        return refusal(store.create(solana.request, std::move(title), std::move(note)));
    };
    // Each of these letters takes 2 bytes in UTF-8, so 64 of them fill the 128 bytes exactly, and
    // one more x makes 129. The limit counts bytes, not letters.
    std::string accents;
    for (int i = 0; i < 64; ++i)
        accents += "é";
    EXPECT_EQ(refused(accents, ""), "no refusal");
    // Beside the long title: nothing but spaces, a tab, U+0085, which is a control character of
    // two bytes, and nothing at all.
    for (const auto& title :
         {accents + "x", std::string("  "), std::string("a\tb"), std::string("\xc2\x85"), std::string()})
        EXPECT_EQ(refused(title, {}), "title must be 1-128 UTF-8 bytes without controls");
    EXPECT_EQ(refused("t", "a\nb"), "note must be at most 2048 UTF-8 bytes without controls");
    // 512 << 10 is 524288 zero bytes, the whole 512 KiB, so the five bytes in front already exceed
    // the limit.
    const auto large = keldo_wire::urtypes::psbt_to_cbor(base::bytes_of("psbt\xff" + std::string(512 << 10, '\0')));
    EXPECT_EQ(refusal(store.create(payload::validate_request({UrType::CryptoPsbt, large}).value(), "t", {})),
              "normalized request exceeds the 512 KiB signer envelope limit");
    // The first proposal and the one with 64 accents; what was refused has left nothing behind.
    EXPECT_EQ(titles().size(), 2);
}

TEST_F(ProposalsTest, RefuseWhatWasChangedOnDisk)
{
    // Each case replaces old with text in one file. A 0 put in front makes a hash of 65 digits or
    // hex of odd length, while a note that is left out counts the same as null.
    const struct {
        std::string_view file, old, text, refusal;
    } cases[] = {
        {"proposal.json", "\"version\":1", "\"version\":3", "invalid immutable proposal metadata"},
        {"proposal.json", "pending", "signed", "invalid immutable proposal metadata"},
        {"proposal.json", "Pay Bob", " ", "title must be 1-128 UTF-8 bytes without controls"},
        {"proposal.json", "\"note\"", "\"nota\"", "unknown field `nota`"},
        {"proposal.json", "\"note\":null,", "", "no refusal"},
        {"proposal.json", "\"sha256\":\"", "\"sha256\":\"0", "invalid proposal SHA-256"},
        {"request.cbor", "\x01", "\x02", "proposal snapshot SHA-256 mismatch"},
        {"terminal/proposal.json", "Pay Bob", "Pay Eve", "terminal metadata differs from snapshot"},
        {"terminal/proposal.json", "signed", "pending", "terminal metadata differs from snapshot"},
        {"terminal/result.json", "sol-signature", "eth-signature", ""},
        {"terminal/result.json", "\"body_hex\":\"", "\"body_hex\":\"0", "invalid stored response hex"},
        {"terminal/result.json", "\"description\"", "\"raw_hex\":\"00\",\"description\"",
         "stored raw response mismatch"},
    };
    for (const auto& [file, old, text, expected] : cases) {
        const auto id = propose();
        // The files under terminal don't exist until the proposal is signed.
        if (file.starts_with("terminal")) {
            ASSERT_TRUE(store.sign_with(id, approved(), road()));
        }
        edit(path(id, file), old, text);
        EXPECT_THAT(refusal(store.show(id)), StartsWith(expected)) << file << ": " << text;
        const auto listing = store.list_report().value();
        // A listing skips a proposal whose metadata or request is broken, but damage to
        // result.json comes out in show alone.
        EXPECT_EQ(listing.skipped.empty(), file.ends_with("result.json") || expected == "no refusal");
        // Even a broken proposal can be archived, and with it gone the next listing holds just the
        // next case.
        ASSERT_TRUE(store.archive(id));
    }
}

TEST_F(ProposalsTest, SignExactlyWhatWasApprovedAndOnce)
{
    const auto id = propose();
    EXPECT_EQ(refusal(store.sign_with("../" + id, approved(), road())),
              "proposal ID must be 32 lowercase hex characters");
    EXPECT_EQ(refusal(store.sign_with(id, base::uppercase(approved()), road())),
              "expected SHA-256 must be 64 lowercase hex characters");
    // Well formed but not the hash of this request, so it gets past the check of the form and
    // fails at the comparison.
    EXPECT_EQ(refusal(store.sign_with(id, std::string(64, '0'), road())), "proposal differs from the approved SHA-256");

    // What fails before the request leaves is no attempt.
    auto unprepared = road();
    // prepare fails before send is called, so the phone can't have seen the request and the
    // proposal may be tried again.
    unprepared.prepare = [](const Request&) -> Outcome<void> { return std::unexpected(Failure("no phone")); };
    EXPECT_EQ(refusal(store.sign_with(id, approved(), unprepared)), "no phone");
    EXPECT_EQ(store.show(id)->status, Status::Pending);

    const auto answered = store.sign_with(id, approved(), road()).value();
    EXPECT_FALSE(answered.unrecorded);
    // What the caller gets is the same as what a later show reads from disk.
    EXPECT_EQ(answered.proposal, store.show(id).value());
    EXPECT_EQ(answered.proposal.status, Status::Signed);
    EXPECT_EQ(answered.proposal.result->body_hex, base::hex(solana.response.body));
    edit(path(id, "terminal/result.json"), "signature[0]: ", "signature[0]: 00"); // must not be shown: people copy it
    // The text in result.json has just been altered, yet show still gives the original, so that
    // text isn't taken from the file.
    EXPECT_EQ(answered.proposal, store.show(id).value());
    const auto exchange = store.signed_exchange(id).value();
    EXPECT_EQ(exchange.request.message().body, solana.request.message().body);
    EXPECT_EQ(exchange.response.body, solana.response.body);
    // A signed proposal is final: it can be neither sent again nor rejected.
    for (const auto& refused : {refusal(store.sign_with(id, approved(), road())), refusal(store.reject(id))})
        EXPECT_EQ(refused, "proposal is no longer pending");

    // The answer to another request is refused, but the request was sent.
    const auto other = propose();
    auto wrong = road();
    // This answer is well formed but belongs to a request of another chain.
    wrong.send = [](const Request&) { return recorded("Ethereum, EIP-1559").response; };
    EXPECT_FALSE(store.sign_with(other, approved(), wrong));
    EXPECT_EQ(store.show(other)->status, Status::Uncertain);
    // The phone may have signed, so calling the proposal rejected could be untrue.
    EXPECT_EQ(refusal(store.reject(other)), "proposal is no longer pending");
    EXPECT_EQ(refusal(store.signed_exchange(other)), "proposal has no completed signed response");
}

TEST_F(ProposalsTest, GiveOutAnAnswerThatCannotBeRecorded)
{
    const auto id = propose();
    auto full = road();
    full.send = [&](const Request&) {
        // A file now stands where the store needs a folder. It is put there during send, when the
        // request has already left and it is too late to refuse.
        test::fill(path(id, "terminal"), "in the way");
        return solana.response;
    };
    // The outcome is still a success: the phone has signed, and an error here would lose the
    // signature. unrecorded tells the caller that the disk doesn't have it.
    const auto answered = store.sign_with(id, approved(), full).value();
    EXPECT_TRUE(answered.unrecorded);
    EXPECT_EQ(answered.proposal.result->body_hex, base::hex(solana.response.body));
}

TEST_F(ProposalsTest, WaitForTheRightCode)
{
    const auto ready = [&](const Request&) { return good; };
    const auto id = propose();
    EXPECT_EQ(refusal(store.begin_qr(id, "0", ready)), "invalid expected SHA-256");
    EXPECT_EQ(refusal(store.begin_qr(id, std::string(64, '0'), ready)), "proposal differs from approved SHA-256");
    const auto claim = store.begin_qr(id, approved(), ready).value();
    // Uncertain as soon as the code may be shown, before any answer: if the process died now, the
    // phone could already have signed.
    EXPECT_EQ(store.show(id)->status, Status::Uncertain);
    // While the claim is open, what would change the proposal or give out its answer is turned
    // away, though show above still works.
    for (const auto& busy : {refusal(store.archive(id)), refusal(store.reject(id)), refusal(store.signed_exchange(id))})
        EXPECT_EQ(busy, "proposal is busy in another process");

    const auto later = now() + 100;
    // A wrong answer doesn't use up the claim, since a camera may catch some other code first; nor
    // do the two refusals after it.
    EXPECT_FALSE(store.finish_qr(claim, recorded("Ethereum, EIP-1559").response, later)) << "a stray code";
    // The last argument is the deadline, and the present moment already counts as too late.
    EXPECT_EQ(refusal(store.finish_qr(claim, solana.response, now())), "QR signing expired");
    // A flag for the whole process, so it has to be reset before the next call and for the tests
    // that follow.
    cancelled = true;
    EXPECT_EQ(refusal(store.finish_qr(claim, solana.response, later)), "QR signing cancelled");
    cancelled = false;
    const auto answered = store.finish_qr(claim, solana.response, later).value();
    EXPECT_EQ(answered.proposal, store.show(id).value());

    // begin_qr refuses this request before it records anything, so the proposal remains pending.
    const auto near = store.create(recorded("NEAR, two transactions").request, "t", {}).value();
    EXPECT_FALSE(store.begin_qr(near.id, near.sha256, ready)) << "nothing ties a code to it";
    EXPECT_EQ(store.show(near.id)->status, Status::Pending);
}

TEST_F(ProposalsTest, ListTheNewestWithinTheirBounds)
{
    EXPECT_THAT(store.list_report()->proposals, IsEmpty());
    EXPECT_FALSE(std::filesystem::exists(home.directory())) << "looking changes nothing";

    std::uint64_t time = 1000;
    for (const std::string title : {"old", "a title that takes more room than all the others", "newer", "new"}) {
        const auto id = propose(title);
        auto proposal = Proposal::from_json(test::content(path(id, "proposal.json"))).value();
        // The times are set by hand, from 1001 to 1004, because proposals made this quickly could
        // share one and leave their order open.
        proposal.created_at = ++time;
        test::fill(path(id, "proposal.json"), proposal.to_json());
    }
    // This listing also fills the cache while the newest proposal is still pending, and the next
    // one has to notice that it was rejected.
    const auto rejected = store.list_report()->proposals[0].id;
    ASSERT_TRUE(store.reject(rejected));
    const auto all = store.list_report().value();
    EXPECT_EQ(all.proposals[0].status, Status::Rejected) << "though the cache knew it as pending";
    const auto few = store.list_limited(2, 1 << 20).value();
    EXPECT_EQ(few.proposals, std::vector(all.proposals.begin(), all.proposals.begin() + 2));
    EXPECT_EQ(few.omitted, 2);

    // Just enough room for the entries 0, 1 and 3, with one byte more for each and 2 around them.
    // Entry 2 has the long title and doesn't fit in what is left, so it is passed over and counted
    // as omitted.
    std::size_t room = 2;
    for (const std::size_t i : {0, 1, 3})
        room += 1 + all.proposals[i].to_json().size();
    const auto small = store.list_limited(10, room).value();
    ASSERT_EQ(small.proposals.size(), 3);
    EXPECT_EQ(small.proposals[2].title, "old") << "a smaller one fits behind a larger";
    EXPECT_EQ(small.omitted, 1);
}

TEST_F(ProposalsTest, TrustTheCacheOnlyWhileItHolds)
{
    const auto id = propose();
    ASSERT_THAT(titles(), ElementsAre("Pay Bob"));
    const auto cache = path(".list-cache.json");
    const auto good_cache = test::content(cache);
    const auto written = std::filesystem::last_write_time(cache);
    edit(cache, "Pay Bob", "Pay Eve"); // shows that it is used
    EXPECT_THAT(titles(), ElementsAre("Pay Eve"));
    EXPECT_GE(std::filesystem::last_write_time(cache), written);
    // Both titles have 7 characters, so the size of the file can't give the change away.
    edit(path(id, "proposal.json"), "Pay Bob", "Pay Tom");
    EXPECT_THAT(titles(), ElementsAre("Pay Tom"));

    // Once a cache that doesn't parse and once one with the wrong mode and no entries: the listing
    // stays right, and the cache is written anew with an entry for the proposal.
    for (const auto& [content, mode] : {std::pair("[", 0600U), std::pair("{}", 0644U)}) {
        test::fill(cache, content, mode);
        EXPECT_THAT(titles(), ElementsAre("Pay Tom"));
        EXPECT_THAT(test::content(cache), StartsWith("{\"" + id + "\":{\"stamp\":[["));
    }
}

TEST_F(ProposalsTest, MoveAsideWhatIsFinishedOrBroken)
{
    const auto pending = propose(), uncertain = propose(), rejected = propose(), broken = propose(), busy = propose();
    auto lost = road();
    // The failure comes from send, which leaves the proposal uncertain rather than pending.
    lost.send = [](const Request&) -> Outcome<UrMessage> { return std::unexpected(Failure("lost")); };
    ASSERT_FALSE(store.sign_with(uncertain, approved(), lost));
    ASSERT_TRUE(store.reject(rejected) && store.reject(busy));
    test::fill(path(broken, "proposal.json"), "{");
    // A plain file where proposals are folders, and below it a folder with the name of an
    // unfinished one.
    test::fill(path("stray"), "");
    std::filesystem::create_directory(path(".new-0"));
    const auto listed = store.list_report().value();
    // All but the broken one load. The two skipped are the broken one and the stray file, while
    // .new-0 and the cache aren't counted at all.
    EXPECT_EQ(listed.proposals.size(), 4);
    ASSERT_EQ(listed.skipped.size(), 2);
    const auto written = std::filesystem::last_write_time(path(".list-cache.json"));
    ASSERT_TRUE(store.list_report());
    EXPECT_EQ(std::filesystem::last_write_time(path(".list-cache.json")), written) << "nothing changed";

    {
        // Holds the lock as another process would until the end of the block, where the descriptor
        // closes and lets go of it.
        const base::Descriptor held = files::open_private(path(busy, "lock")).value();
        ASSERT_TRUE(files::lock(held));
        // The locked proposal is passed over without an error, and the pending and the uncertain
        // one aren't finished.
        EXPECT_THAT(store.archive_finished().value(), ElementsAre(rejected));
    }
    EXPECT_THAT(store.archive_finished().value(), ElementsAre(busy));
    EXPECT_THAT(store.quarantine_malformed().value(), testing::UnorderedElementsAre(broken, "stray"));
    // It might belong to a create that is still running, so quarantine leaves it alone.
    EXPECT_TRUE(std::filesystem::exists(path(".new-0")));
    // Archiving has to work without a usable lock file: here it is missing, and for the uncertain
    // one a folder takes its place.
    for (const auto& id : {pending, uncertain})
        std::filesystem::remove(path(id, "lock"));
    std::filesystem::create_directory(path(uncertain, "lock"));
    EXPECT_TRUE(store.archive(pending) && store.archive(uncertain));
    EXPECT_EQ(store.list_report()->proposals.size() + store.list_report()->skipped.size(), 0);
    // The rejected, busy, pending and uncertain ones; the broken one and the stray file went to
    // quarantine.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(path(".archive")), {}), 4);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(path(".quarantine")), {}), 2);

    // The same identifier once more, as when somebody copied it back.
    std::filesystem::copy(path(".archive") / pending, path(pending), std::filesystem::copy_options::recursive);
    std::filesystem::permissions(path(pending), std::filesystem::perms::owner_all);
    EXPECT_TRUE(store.archive(pending));
    // The archive already held this name, so the second copy is kept beside the first instead of
    // replacing it.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(path(".archive")), {}), 5);
}

// Wherever an operation is killed, everything still loads, nothing is left over, and what was sent is never pending
// again.
TEST_F(ProposalsTest, SurviveADeathAtAnyPoint)
{
    const auto count = [&] { return store.list_report().value().proposals.size(); };
    std::size_t created = 0;
    test::killed_everywhere([&] { (void)store.create(solana.request, "t", {}); },
                            [&] {
                                // A killed create may add a proposal or none, but those that were
                                // there before must stay.
                                EXPECT_GE(count(), created);
                                created = count();
                            });
    // More than one creation got through, so the kills also reached the steps after the proposal
    // was in place.
    EXPECT_GT(created, 1);
    EXPECT_THAT(store.list_report()->skipped, IsEmpty());
    (void)propose();
    // The propose above ran to its end and has to have cleared away what the killed ones left.
    for (const auto& entry : std::filesystem::directory_iterator(path("")))
        EXPECT_FALSE(entry.path().filename().string().starts_with(".new-"));

    auto id = propose();
    // A file rather than a variable, because the process that sends is killed and its memory goes
    // with it.
    const auto sent = folder / "sent";
    auto marked = road();
    marked.send = [&](const Request&) {
        test::fill(sent, "");
        return solana.response;
    };
    std::map<Status, int> ends;
    test::killed_everywhere([&] { (void)store.sign_with(id, approved(), marked); },
                            [&] {
                                const auto status = store.show(id).value().status;
                                // If it were still pending after the request went out, somebody
                                // could have it signed a second time.
                                EXPECT_FALSE(status == Status::Pending && std::filesystem::exists(sent));
                                ++ends[status];
                                std::filesystem::remove(sent);
                                // A proposal that is still pending has to be usable as well. The
                                // exact count of entries catches temporary files that the killed
                                // signing left behind.
                                if (status == Status::Pending) {
                                    EXPECT_TRUE(store.reject(id));
                                    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(path(id)), {}), 4);
                                }
                                // Each round needs a fresh one, as the last may be signed,
                                // uncertain or rejected by now.
                                id = propose();
                            });
    // All three occurred, so the kills fell before the request was sent, around the sending and
    // after the answer was recorded.
    EXPECT_EQ(ends.size(), 3) << "pending, uncertain and signed";

    test::killed_everywhere([&] { (void)store.archive(id); },
                            [&] {
                                const bool is_there = std::filesystem::exists(path(id));
                                // In exactly one of the two places: neither lost nor there twice.
                                EXPECT_NE(is_there, std::filesystem::exists(path(".archive") / id));
                                if (!is_there)
                                    id = propose();
                                EXPECT_TRUE(store.show(id));
                            });
}

TEST_F(ProposalsTest, ReachThePhoneOnceHoweverManyTry)
{
    const auto id = propose();
    const auto sent = folder / "sent";
    auto marked = road();
    marked.send = [&](const Request&) -> Outcome<UrMessage> {
        // With O_APPEND each sending adds one x even when processes write at the same time, so the
        // length of the file counts the sendings.
        const base::Descriptor file(::open(sent.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600));
        (void)files::write_all(file, base::bytes_of("x"));
        return solana.response;
    };
    std::vector<pid_t> children;
    for (int i = 0; i < 8; ++i) {
        children.push_back(::fork());
        if (children.back() == 0) {
            // 8 children with 20 attempts each make 160 tries. Listing and quarantine run in
            // between, since neither may disturb a proposal that another process is just signing.
            for (int attempt = 0; attempt < 20; ++attempt) {
                (void)store.sign_with(id, approved(), marked);
                (void)store.list_report();
                (void)store.quarantine_malformed();
            }
            ::_exit(0);
        }
    }
    // The results can't be judged before all children have ended. Their own outcomes are ignored:
    // the file and the status tell enough.
    for (const auto child : children)
        ::waitpid(child, nullptr, 0);
    // One x: a single try of the 160 reached the phone.
    EXPECT_EQ(test::content(sent), "x");
    EXPECT_EQ(store.show(id).value().status, Status::Signed);
}
