/*
 * Exercises the proposal store against a fake exchange, from the first signature to the
 * reconciliation after a post. The tests share one fixture that owns a fresh folder, and many of
 * them look at or alter the store's files directly: proposals, identities and observations. Two
 * rules come back throughout: an action gets one proposal, and an action that may have left is not
 * posted again. Some tests kill the writing process at successive points and then check what the
 * next call makes of the files.
 */
#include "base/json_record.h"
#include "keldo_cli/clock.h"
#include "keldo_cli/hypercore/store/identity.h"
#include "tests/keldo_cli/hypercore.h"
#include "tests/keldo_cli/killed.h"
#include "tests/support.h"

#include <thread>

#include <fmt/format.h>
#include <gtest/gtest.h>

using namespace keldo_cli;
using namespace test::hypercore;
using keldo_cli::hypercore::network::Unanswered;

namespace
{

// A reply that never came. With nothing_sent the request is known not to have left, so the store
// may let it be posted again; the default leaves open whether the exchange got it.
Reply lost(bool nothing_sent = false)
{
    return std::unexpected(Unanswered{Failure("lost"), nothing_sent});
}

// Gives "done" for success, so one string comparison covers both results and a failing test prints
// the unexpected message.
template<class T>
std::string refusal(const Outcome<T>& outcome)
{
    return outcome ? "done" : outcome.error().line();
}

// Desktop is a base class, so its folder exists by the time root is initialised from it. The tests
// use root to reach files behind the store's back.
struct HyperCoreStore : testing::Test, Desktop {
    const std::filesystem::path root = folder / "home" / "hypercore";

    // Submits with the right commitment and with the confirmation given, so a refusal from here is
    // about the proposal's state. The tests of those two arguments call the store directly.
    Outcome<Proposal> submit(const Proposal& proposal)
    {
        return store.submit(proposal.id, proposal.commitment, true, exchange);
    }
    // An empty name gives the proposal's own folder, which some tests remove as a whole.
    std::filesystem::path file(const Proposal& proposal, std::string_view name) const
    {
        return root / "proposals" / proposal.id / name;
    }
};

// Follows one order with a threshold of 2. Signer 3 alone leaves it collecting, signer 2 makes the
// quorum, and only the leader's signature on top makes it ready. The refusals in between show
// which step is still closed at each point.
TEST_F(HyperCoreStore, CarriesAnActionFromItsProposalToTheExchange)
{
    auto proposal = create();
    EXPECT_EQ(proposal.status, Status::Collecting);
    EXPECT_EQ(sign_as(proposal, 3).status, Status::Collecting);
    EXPECT_EQ(refusal(store.prepare(proposal.id, address(1), path, Role::Leader, exchange)), "member quorum required");
    EXPECT_EQ(sign_as(proposal, 2).status, Status::Quorum);
    EXPECT_EQ(refusal(store.prepare(proposal.id, address(2), path, Role::Leader, exchange)),
              "leader key differs from frozen proposal");
    EXPECT_EQ(refusal(store.prepare(proposal.id, address(2), path, Role::Member, exchange)), "signer already approved");
    EXPECT_EQ(refusal(submit(proposal)),
              "proposal not ready; submitted/uncertain actions cannot be retried automatically");

    // A third member approves while the leader looks at the request: both signatures count.
    const auto leading = valid(store.prepare(proposal.id, address(1), path, Role::Leader, exchange)).request;
    // Signer 1 acts twice here, as a third member and as the leader. The leader's request was
    // prepared when there were two approvals, and its answer is still accepted now that there are
    // three.
    EXPECT_EQ(sign_as(proposal, 1).status, Status::Quorum);
    proposal = valid(store.import_response(proposal.id, answer(leading, 1), exchange));
    EXPECT_EQ(proposal.status, Status::Ready);
    EXPECT_EQ(proposal.approvals.size(), 3);
    EXPECT_EQ(refusal(store.prepare(proposal.id, address(1), path, Role::Member, exchange)),
              "proposal no longer accepts preparations");

    // Neither a missing confirmation nor another commitment changes the proposal: the proper
    // submission after them still goes through.
    EXPECT_EQ(refusal(store.submit(proposal.id, proposal.commitment, false, exchange)),
              "explicit submission confirmation required");
    EXPECT_EQ(refusal(store.submit(proposal.id, "0x", true, exchange)), "proposal commitment changed");
    const auto submitted = valid(submit(proposal));
    EXPECT_EQ(submitted.status, Status::Submitted);
    EXPECT_EQ((**submitted.submission).at("outcome"), "resting");
    ASSERT_EQ(exchange.posts.size(), 1);
    // What was posted is exactly the leader's request put together with the leader's signature,
    // byte for byte.
    EXPECT_EQ(exchange.posts[0], leading.exchange_json(proposal.leader_response->signature).value());
    EXPECT_EQ(refusal(submit(proposal)),
              "proposal not ready; submitted/uncertain actions cannot be retried automatically");
    // The second submission was refused before it reached the exchange, so the count stays at one.
    EXPECT_EQ(exchange.posts.size(), 1);
}

// A conversion needs one signature, that of the account being converted. Signer 2, who is only
// among the proposed signers, is refused, and signer 1 makes the proposal ready without a quorum
// or a leader.
TEST_F(HyperCoreStore, ConvertsAnAccountWithItsOwnSignature)
{
    const auto text = signers({2, 3}, 1);
    const auto asked = request(Role::Conversion,
                               {{"type", "convertToMultiSigUser"}, {"signers", text}, {"nonce", 1'700'000'000'000U}});
    // The account already has the signers the action would give it, so there is nothing left to
    // convert.
    exchange.membership = [] { return parsed(signers({2, 3}, 1)); };
    EXPECT_EQ(refusal(store.create(asked, "Share", exchange)), "HyperCore membership differs from proposal");

    // A null membership stands for an account without several signers, which is the state a
    // conversion starts from.
    exchange.membership = [] { return Value(); };
    const auto proposal = create(asked);
    EXPECT_EQ(refusal(store.prepare(proposal.id, address(2), path, Role::Conversion, exchange)),
              "conversion must use original account");
    EXPECT_EQ(sign_as(proposal, 1, Role::Conversion).status, Status::Ready);
    exchange.submission = [] { return parsed(R"({"status":"ok","response":{"type":"default"}})"); };
    EXPECT_EQ((**valid(submit(proposal)).submission).at("outcome"), "accepted");

    // Signers 3 and 2 with threshold 1 are what was asked for, since their order doesn't matter;
    // with threshold 2 they are not. Either way the status stays submitted, because reconciling
    // adds what was observed and doesn't rewrite the exchange's answer.
    for (const auto& [now, is_new] : {std::pair(signers({3, 2}, 1), true), {signers({3, 2}, 2), false}}) {
        exchange.membership = [&] { return parsed(now); };
        const auto reconciled = valid(store.reconcile(proposal.id, exchange)).proposal;
        EXPECT_EQ((**reconciled.submission).at("reconciliation").at("proposedConfigurationObserved"), is_new);
        EXPECT_EQ(reconciled.status, Status::Submitted);
    }
}

TEST_F(HyperCoreStore, CreatesAnActionOnce)
{
    const auto asked = request(Role::Member, parsed(order_text));
    const auto proposal = create(asked);
    const std::string taken =
        "this native HyperCore action already has a proposal or durable reservation; do not clone "
        "or retry it";
    // Removing the proposal's folder doesn't free the action: its reservation lies in another
    // folder and outlives the proposal.
    std::filesystem::remove_all(file(proposal, ""));
    EXPECT_EQ(refusal(store.create(asked, "Again", exchange)), taken);

    // The exchange would run it once more under another leader.
    auto other = asked;
    other.leader = address(2);
    EXPECT_EQ(refusal(store.create(other, "Again", exchange)), taken);
    // The network is part of what makes an action the same, so the order refused on one network is
    // accepted on the other.
    other.network = Network::Testnet;
    EXPECT_TRUE(store.create(other, "Elsewhere", exchange));

    // A new nonce makes this a new action, so the title is the only thing left to refuse. The
    // titles are one character too long, blank, ending in a control character of one byte or of
    // two (U+0085), and not valid UTF-8. A title of 128 characters is still accepted.
    auto later = asked;
    later.nonce++;
    for (const auto& title : {std::string(129, 'x'), std::string(" \t"), std::string("a\x7f"), std::string("a\xc2\x85"),
                              std::string("\xff")})
        EXPECT_EQ(refusal(store.create(later, title, exchange)), "invalid proposal title");
    EXPECT_TRUE(store.create(later, std::string(128, 'x'), exchange));
    // The clock counts seconds and the expiry milliseconds. This nonce was taken by the creation
    // just above, yet the refusal names the expiry, so the expiry is looked at before the
    // reservation.
    later.expires_after = now() * 1000;
    EXPECT_EQ(refusal(store.create(later, "Late", exchange)), "HyperCore protocol expiry passed");
}

// Two spellings of one amount are one action, as the exchange would pay the same sum for both. The
// second attempts come from another leader, so an identity that covered the leader or the raw text
// would let them through.
TEST_F(HyperCoreStore, CreatesAnActionOnceHoweverItIsWritten)
{
    const auto led_by = [](int leader, const Value& action) {
        auto asked = request(Role::Member, action);
        asked.leader = address(leader);
        return asked;
    };
    const auto payment = [](std::string_view amount) {
        return Value{{"type", "usdSend"},
                     {"destination", "0x2222222222222222222222222222222222222222"},
                     {"amount", amount},
                     {"time", 1'700'000'000'000U}};
    };
    create(led_by(1, payment("1.50")));
    create(led_by(1, payment("10")));
    // All of these equal 1.50 or 10, which are taken.
    for (const auto* const same : {"1.5", "1.500", "1.50", "10.0", "10"})
        EXPECT_FALSE(store.create(led_by(2, payment(same)), "Again", exchange)) << same;
    // These catch an amount that is shortened carelessly. Dropping the point would make 1.50 and
    // 15 alike, and dropping zeros before the point would make 10, 1 and 100 alike. Time and
    // destination are the same throughout, so the amount alone tells the actions apart.
    for (const auto* const other : {"1.05", "15", "1", "100"})
        EXPECT_TRUE(store.create(led_by(2, payment(other)), "Other", exchange)) << other;

    auto order = led_by(1, parsed(order_text));
    // An hour ahead, in milliseconds. Moving the expiry by one millisecond doesn't make another
    // action of the same order.
    order.expires_after = now() * 1000 + 3'600'000;
    create(order);
    order.leader = address(2);
    ++*order.expires_after;
    EXPECT_FALSE(store.create(order, "Again", exchange));
}

// The account's signers may change after a proposal was made, and the action must stay taken for
// the new ones, whether some of the old signers are still there, as in {2, 3}, or none, as in {4,
// 5}.
TEST_F(HyperCoreStore, CreatesAnActionOnceThoughItsLeaderHasLeft)
{
    const auto taken = "this native HyperCore action already has a proposal";
    // Asks for the same action under other signers, led by the first of them. The exchange is told
    // to report the same signers, as otherwise the refusal would be about the membership. Only the
    // start of the message is compared.
    const auto again = [&](const Request& asked, std::initializer_list<int> members) {
        auto other = asked;
        other.multisig->authorized_users.clear();
        for (const int member : members)
            other.multisig->authorized_users.push_back(address(member));
        other.signer = other.multisig->authorized_users[0];
        other.leader = other.signer;
        exchange.membership = [now = signers(members, 2)] { return parsed(now); };
        return refusal(store.create(other, "Again", exchange)).substr(0, std::string_view(taken).size());
    };
    const auto identities = root / "identities";
    const Value payment = parsed(R"({"type":"usdSend","destination":"0x2222222222222222222222222222222222222222",)"
                                 R"("amount":"1.5","time":1700000000000})");
    for (const auto& action : {parsed(order_text), payment}) {
        // Set again for each action, because the helper above leaves the exchange with other
        // signers.
        exchange.membership = [] { return parsed(signers({1, 2, 3}, 2)); };
        const auto asked = request(Role::Member, action);
        const auto proposal = create(asked);
        EXPECT_EQ(again(asked, {2, 3}), taken);
        EXPECT_EQ(again(asked, {4, 5}), taken);

        // Earlier versions kept an action for its leader alone.
        const auto of_anybody = identities / (valid(lasting_identity(asked)) + ".json");
        // With the reservation that holds for whoever leads taken away, the proposal is still
        // there to show that the action is taken.
        ASSERT_TRUE(std::filesystem::remove(of_anybody));
        EXPECT_EQ(again(asked, {4, 5}), taken);
        std::filesystem::remove_all(file(proposal, ""));
        // The proposal's folder is gone as well. Signer 2 leads now, but signer 1, who led the
        // proposal, is still among the members.
        EXPECT_EQ(again(asked, {2, 1}), taken);
    }
}

// Whether killed writers left anything behind.
bool has_left_overs(const std::filesystem::path& folder)
{
    const std::filesystem::recursive_directory_iterator entries(folder);
    return std::ranges::any_of(begin(entries), end(entries),
                               [](const auto& entry) { return entry.path().filename().string().starts_with('.'); });
}

// Wherever the creation stops, the next caller must find either nothing or a whole proposal, never
// something that makes the listing fail.
TEST_F(HyperCoreStore, HoldsNoHalfProposalWhereverItsCreationIsKilled)
{
    const auto asked = request(Role::Member, parsed(order_text));
    test::killed_everywhere([&] { (void)store.create(asked, "Buy", exchange); },
                            [&] {
                                // Creating again may work or be refused, depending on how far the
                                // killed process got. The number of proposals must agree with the
                                // answer: one more on success, unchanged on refusal.
                                const auto before = valid(store.list()).proposals.size();
                                const auto again = store.create(asked, "Buy", exchange);
                                EXPECT_EQ(valid(store.list()).proposals.size(), before + (again ? 1 : 0));
                                // By now the action is taken in either case, so another leader
                                // must not get it.
                                auto led_by_another = asked;
                                led_by_another.leader = address(2);
                                EXPECT_FALSE(store.create(led_by_another, "Buy", exchange));
                                EXPECT_FALSE(has_left_overs(root));
                                // The next round starts from an empty store.
                                std::filesystem::remove_all(root);
                            });
}

// A signature is costly to get again, so importing one waits for a busy store and doesn't depend
// on the exchange. Preparing a request does depend on it and is refused when the membership is
// unknown or has changed.
TEST_F(HyperCoreStore, KeepsASignatureWhateverHappensAround)
{
    const auto proposal = create();
    const auto asked = [&](int signer) {
        return valid(store.prepare(proposal.id, address(signer), path, Role::Member, exchange)).request;
    };
    // Both requests are prepared up front, because preparing needs the lock and the exchange that
    // are about to be taken away.
    const auto second = asked(2), third = asked(3);

    // Another process has the store for a moment.
    auto lock = valid(Folder(root, proposal_rules).lock("coordination.lock", "busy"));
    EXPECT_EQ(refusal(store.show(proposal.id)).substr(0, 29), "HyperCore coordinator is busy");
    std::thread other([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        lock.close();
    });
    EXPECT_EQ(valid(store.import_response(proposal.id, answer(second, 2), exchange)).approvals.size(), 1);
    other.join();

    // The second approval completes the quorum although the exchange can't be reached. Importing
    // it once more is a duplicate and adds nothing.
    exchange.membership = [] { return lost(); };
    EXPECT_EQ(valid(store.import_response(proposal.id, answer(third, 3), exchange)).status, Status::Quorum);
    EXPECT_EQ(refusal(store.import_response(proposal.id, answer(third, 3), exchange)), "duplicate member approval");
    EXPECT_EQ(refusal(store.prepare(proposal.id, address(1), path, Role::Leader, exchange)), "lost");

    // Other signers than the proposal was made for.
    exchange.membership = [] { return parsed(signers({1, 2}, 2)); };
    EXPECT_EQ(refusal(store.prepare(proposal.id, address(1), path, Role::Leader, exchange)),
              "HyperCore membership changed. Proposal is stale.");
    // The refusals left both approvals in place.
    EXPECT_EQ(valid(store.show(proposal.id)).approvals.size(), 2);
}

// Prepared requests and their answers share the room of one proposal. If requests could fill it, a
// signature made for one of them could no longer be stored, so preparing must stop while there is
// still space.
TEST_F(HyperCoreStore, LeavesRoomForTheAnswersToItsRequests)
{
    const auto name = "0x" + std::string(32, 'f');
    const auto order = parsed(R"({"a":4294967295,"b":false,"p":"12345678.9","s":"12345678.9","r":false,"t":{"trigger":)"
                              R"({"isMarket":false,"triggerPx":"12345678.9","tpsl":"sl"}},"c":")" +
                              name + "\"}");
    Value action{{"type", "batchModify"}, {"modifies", Value::array()}};
    // A hundred changes with long names and prices make each prepared request large, so the limit
    // comes after few rounds.
    for (int i = 0; i < 100; ++i)
        action["modifies"].push_back({{"oid", name}, {"order", order}});
    const auto proposal = create(request(Role::Member, action));
    const auto prepare = [&] { return store.prepare(proposal.id, address(2), path, Role::Member, exchange); };
    const auto first = valid(prepare()).request;
    auto last = prepare();
    // Ends with the first refusal. The same signer may hold several open requests, as none of them
    // has been answered yet.
    while (last)
        last = prepare();
    EXPECT_EQ(refusal(last), "collection too large");
    // The oldest request can still be answered after the store has refused to prepare more.
    EXPECT_EQ(valid(store.import_response(proposal.id, answer(first, 2), exchange)).approvals.size(), 1);
}

// The failure decides what may follow. If nothing was sent, the submission is an error and the
// proposal stays ready. If the request may have arrived, the submission succeeds as a call, but
// the proposal becomes uncertain and takes no further one.
TEST_F(HyperCoreStore, PostsAgainOnlyWhatNeverLeft)
{
    const auto proposal = ready();
    exchange.submission = [] { return lost(true); };
    EXPECT_EQ(refusal(submit(proposal)), "lost");
    EXPECT_EQ(valid(store.show(proposal.id)).status, Status::Ready);

    exchange.submission = [] { return lost(); };
    const auto submitted = valid(submit(proposal));
    EXPECT_EQ(submitted.status, Status::Uncertain);
    EXPECT_EQ((**submitted.submission).at("error"), "lost");
    EXPECT_EQ((**submitted.submission).at("outcome"), "unknown");
    EXPECT_GT((**submitted.submission).at("attemptedAt"), 0);
    EXPECT_FALSE(submit(proposal));
    // Two posts for three submissions: the one that never left and the one that was lost. The
    // third was refused without asking the exchange.
    EXPECT_EQ(exchange.posts.size(), 2);
}

// An answer may be too deep or too long to be kept. The verdict must survive even then: the
// proposal ends as rejected, with a saveError in place of the exchange's words.
TEST_F(HyperCoreStore, KeepsAnOutcomeWhoseWordsItCant)
{
    const auto deep = parsed(test::repeat("[", 126) + test::repeat("]", 126));
    const Value endless = std::string(1'000'000, 'x');
    auto asked = request(Role::Member, parsed(order_text));
    for (const auto& words : {deep, endless}) {
        const auto proposal = ready(asked);
        exchange.submission = [&] { return Value{{"status", "err"}, {"response", words}}; };
        const auto submitted = valid(submit(proposal));
        EXPECT_TRUE((**submitted.submission).contains("saveError"));
        // The long answer alone has a million characters, so this small size shows that it was
        // left out.
        EXPECT_LT(base::json::write(submitted).dump().size(), 10'000);
        EXPECT_EQ(valid(store.show(proposal.id)).status, Status::Rejected);
        // The same action can't be proposed twice, so the second round needs another nonce.
        ++asked.nonce;
    }
}

// Writes each post into a file, because the process that posts is killed.
class Ledger final : public NetworkClient
{
public:
    explicit Ledger(std::filesystem::path path) : path_(std::move(path)) {}

    Reply post(Network, std::string_view, const Value&) override { return parsed(signers({1, 2, 3}, 2)); }
    Reply post_exchange(Network, base::ByteView) override
    {
        // The temporary stream is closed at the end of this statement, so the line has been handed
        // to the system before the reply is returned. Each post adds five bytes.
        std::ofstream(path_, std::ios::app) << "post\n";
        return parsed(resting);
    }

private:
    std::filesystem::path path_;
};

// Kills a submission at one stop after another, then submits again in this process. The store
// writes down the attempt before it posts, so a kill between the two loses the post but can't
// double it.
TEST_F(HyperCoreStore, NeverPostsTwiceWhereverItIsKilled)
{
    const auto proposal = ready();
    // The copy lies outside the store's root, so restoring it gives each round the same ready
    // proposal.
    const auto original = folder / "original", posts = folder / "posts";
    std::filesystem::copy(root, original, std::filesystem::copy_options::recursive);
    const auto reset = [&] {
        std::filesystem::remove_all(root);
        std::filesystem::copy(original, root, std::filesystem::copy_options::recursive);
        std::filesystem::remove(posts);
    };
    Ledger ledger(posts);
    const auto submit_once = [&] { (void)store.submit(proposal.id, proposal.commitment, true, ledger); };
    int posted_before = 0, posted_after = 0, lost = 0;
    // Goes on until killed_at reports false for a stop, then the counts are checked.
    for (int stop = 0; test::killed_at(stop, submit_once); ++stop) {
        const auto before = test::content(posts);
        submit_once();
        const auto after = test::content(posts);
        // One post is five bytes, so more than that means two.
        EXPECT_LE(after.size(), 5) << "posted twice when killed at stop " << stop;
        EXPECT_TRUE(store.show(proposal.id));
        EXPECT_FALSE(has_left_overs(root / "proposals"));
        // Sorts each stop by who posted. Content before the second submission means the killed
        // process had posted. Content only afterwards means it was stopped early enough for a
        // second try. None at all means the attempt was stored but never sent, and the second try
        // was refused.
        ++(after.empty() ? lost : before.empty() ? posted_after : posted_before);
        reset();
    }
    // Both sides of the post must have been hit several times, or the loop would prove little.
    EXPECT_GT(posted_before, 3);
    EXPECT_GT(posted_after, 3);
    EXPECT_LT(lost, 8) << "between the stored attempt and the post, and nowhere else";
}

// After a submission each order is asked about by one identifier: the number the exchange gave it
// or, without a number, the name the client gave it. The second order has both and is asked about
// by its number, 12, alone.
TEST_F(HyperCoreStore, AsksAfterEachOrderOnce)
{
    const auto order = [](int size, std::string_view name) {
        auto out = parsed(order_text).at("orders").at(0);
        out["s"] = std::to_string(size);
        if (!name.empty())
            out["c"] = fmt::format("0x{:0>32}", name);
        return out;
    };
    auto action = parsed(order_text);
    action["orders"] = {order(1, ""), order(2, "b"), order(3, "c"), order(4, "")};
    auto asked = request(Role::Member, action);
    asked.vault_address = "0x2222222222222222222222222222222222222222";
    const auto proposal = ready(asked);
    // The answers stand in the order of the orders: the first rests as 3, the second was filled as
    // 12, the third waits and has no number, the fourth failed. One failure among them makes the
    // outcome a partial failure.
    exchange.submission = [] {
        return parsed(R"({"status":"ok","response":{"type":"order","data":{"statuses":[{"resting":{"oid":3}},)"
                      R"({"filled":{"oid":12,"totalSz":"2","avgPx":"1"}},"waitingForFill",{"error":"no"}]}}})");
    };
    EXPECT_EQ((**valid(submit(proposal)).submission).at("outcome"), "partial_failure");
    // Drops what was asked while the proposal was created, signed and submitted.
    exchange.questions.clear();
    exchange.order = [](const Value& question) -> Reply {
        // The question about order 3 comes last and fails, after the two others have been
        // answered.
        if (question.at("oid") == 3)
            return lost();
        return Value{{"status", "order"}, {"order", {}}};
    };
    const auto reconciled = valid(store.reconcile(proposal.id, exchange)).proposal;
    const auto question = [&](std::string_view id) {
        // The orders were placed for a vault, so the questions name the vault as their user and
        // not the account that signs.
        return fmt::format(R"({{"type":"orderStatus","user":"{}","oid":{}}})", *asked.vault_address, id);
    };
    const auto named = fmt::format("\"0x{:0>32}\"", "c");
    // Reconciling asks one other thing before it turns to the orders.
    exchange.questions.erase(exchange.questions.begin());
    EXPECT_EQ(exchange.questions, (std::vector{question(named), question("12"), question("3")}));
    const auto& found = (**reconciled.submission).at("reconciliation");
    EXPECT_EQ(found.at("orders").size(), 2) << "what came before the failure is kept";
    EXPECT_EQ(found.at("error"), "lost");
    // The fourth order has neither a name nor a number to ask by, so it is listed whole. The first
    // is listed by its number, because its question failed.
    EXPECT_EQ(found.at("unanswered"), (Value{action.at("orders").at(3), 3}));
    EXPECT_EQ(reconciled.status, Status::Submitted);
}

// A transfer has no order to ask about. Reconciling therefore leaves it uncertain, keeps the
// record of the attempt and tells the user where to look.
TEST_F(HyperCoreStore, CantTellWhetherATransferTookEffect)
{
    const auto proposal = ready(request(Role::Member, parsed(R"({"type":"usdSend","destination":)"
                                                             R"("0x2222222222222222222222222222222222222222",)"
                                                             R"("amount":"1.5","time":1700000000000})")));
    exchange.submission = [] { return lost(); };
    valid(submit(proposal));
    const auto reconciled = valid(store.reconcile(proposal.id, exchange)).proposal;
    EXPECT_EQ(reconciled.status, Status::Uncertain);
    const auto& submission = **reconciled.submission;
    EXPECT_TRUE(submission.contains("attemptedAt"));
    EXPECT_EQ(submission.at("reconciliation").at("meaning"),
              "The exchange can't be asked whether this action took effect; look at the account's history before you "
              "repeat it");
}

// Each case changes one value in one stored file and expects show to refuse it. The files are
// checked against each other, so a change that is valid in itself, such as a nonce one higher, is
// noticed as well.
TEST_F(HyperCoreStore, RefusesWhatWasChangedByHand)
{
    const auto proposal = ready();
    const auto snapshot = test::content(file(proposal, "proposal.json"));
    const auto state = test::content(file(proposal, "state.json"));
    const auto identity = parsed(snapshot).at("nativeIdentity").get<std::string>() + ".json";
    const auto reservation = root / "identities" / identity;
    const auto observation = root / "observations" / ("mainnet-" + account.substr(2) + ".json");
    // The change is applied to the value at the JSON pointer, and the refusal is the start of the
    // expected message, since some messages go on with details.
    struct Case {
        std::filesystem::path changed;
        std::string pointer;
        std::function<void(Value&)> change;
        std::string refusal;
    };
    const auto to = [](const Value& value) { return [value](Value& found) { found = value; }; };
    const auto repeat_first = [](Value& list) { list.push_back(list.at(0)); };
    const auto drop_first = [](Value& list) { list.erase(0); };
    // The proposal file holds what was fixed at creation, the state file what grows with each
    // signature. Its three requests belong to signers 2 and 3 and then to the leader, so dropping
    // the first orphans an approval and dropping the third the leader's signature.
    const auto frozen = file(proposal, "proposal.json"), mutable_state = file(proposal, "state.json");
    const Case cases[] = {
        {frozen, "/version", to(2), "invalid proposal snapshot"},
        {frozen, "/version", to(256), "invalid value: integer `256`, expected u8 at line 1 column 14"},
        {frozen, "/id", to(std::string(32, '0')), "invalid proposal snapshot"},
        {frozen, "/commitment", to("0x00"), "invalid proposal snapshot"},
        {frozen, "/nativeIdentity", to("00"), "invalid proposal snapshot"},
        {frozen, "/request/nonce", to(1'700'000'000'001), "invalid proposal snapshot"},
        {frozen, "/request/nonce", to(0), "invalid HyperCore request: zero nonce"},
        {reservation, "/proposalId", to("x"), "native action reservation mismatch"},
        {reservation, "/version", to(2), "native action reservation mismatch"},
        {mutable_state, "/requests",
         [](Value& list) {
             // One more than the 32 requests a proposal may hold.
             while (list.size() < 33)
                 list.push_back(list.at(0));
         },
         "invalid collection bounds"},
        {mutable_state, "/requests", repeat_first, "duplicate prepared request"},
        {mutable_state, "/requests/0/nonce", to(1'700'000'000'001), "prepared request differs from immutable action"},
        {mutable_state, "/approvals", drop_first, "leader approval set changed"},
        {mutable_state, "/approvals", repeat_first, "duplicate stored approval"},
        {mutable_state, "/requests", drop_first, "approval request missing"},
        {mutable_state, "/approvals/0/commitment", to("0x" + std::string(64, '0')),
         "invalid HyperCore request: response does not bind this request/signer"},
        {mutable_state, "/leaderResponse", to(nullptr), "terminal state missing signature"},
        {mutable_state, "/requests", [](Value& list) { list.erase(2); }, "leader request missing"},
        {mutable_state, "/status", to("Ready"),
         "unknown variant `Ready`, expected one of `collecting`, `quorum`, `ready`, `submitted`, `rejected`, "
         "`uncertain`, `stale` at line 1 column "},
        {observation, "/generation", to(0), "invalid membership observation record"},
        {observation, "/observation/source", to("https://example.com/info"), "invalid membership observation record"},
        {observation, "/observation/config/address", to(address(3)), "invalid HyperCore request: "},
    };
    for (const auto& [changed, pointer, change, expected] : cases) {
        SCOPED_TRACE(changed.filename().string() + pointer);
        const auto content = test::content(changed);
        auto document = parsed(content);
        change(document.at(Value::json_pointer(pointer)));
        test::fill(changed, document.dump());
        EXPECT_EQ(refusal(store.show(proposal.id)).substr(0, expected.size()), expected);
        // Puts the file back, so the next case has a single change again.
        test::fill(changed, content);
    }
    // A proposal that can't be read fails the whole listing, with the file's path in the message,
    // and isn't passed over.
    test::fill(mutable_state, "");
    EXPECT_EQ(refusal(store.list()), "EOF while parsing a value at line 1 column 0: " + mutable_state.string());
    test::fill(mutable_state, state);
    // With the old content back the proposal is accepted, so the refusals above came from the
    // changes alone.
    EXPECT_EQ(refusal(store.show(proposal.id)), "done");
    // The ID becomes part of a path, so its form is checked before it is used.
    EXPECT_EQ(refusal(store.show("../" + proposal.id)), "proposal ID must be 32 lowercase hex characters");
    // Readable by others is enough for a refusal, even with the content unchanged.
    std::filesystem::permissions(mutable_state, std::filesystem::perms(0644));
    EXPECT_EQ(refusal(store.show(proposal.id)), "proposal file must have mode 0600");
}

// A proposal is tied to an unbroken run of one configuration, not just to equal signers.
// Observations are counted as they change, and show tells from them that a proposal is stale
// without asking the exchange.
TEST_F(HyperCoreStore, CountsTheChangesOfAnAccountsSigners)
{
    EXPECT_EQ(refusal(store.show(std::string(32, '0'))).substr(0, 4), "I/O:");
    EXPECT_TRUE(valid(store.list()).proposals.empty());
    EXPECT_TRUE(valid(store.accounts()).empty());
    EXPECT_FALSE(std::filesystem::exists(root)) << "reading creates nothing";

    const auto proposal = create();
    exchange.membership = [] { return parsed(signers({2, 1, 3}, 2)); };
    valid(store.discover(Network::Mainnet, account, exchange));
    EXPECT_EQ(valid(store.show(proposal.id)).status, Status::Collecting) << "another order is no change";

    exchange.membership = [] { return Value(); };
    EXPECT_FALSE(valid(store.discover(Network::Mainnet, account, exchange)).config);
    // The signers are the same as at the beginning, but the account had none in between, so the
    // proposal stays stale.
    exchange.membership = [] { return parsed(signers({1, 2, 3}, 2)); };
    valid(store.discover(Network::Mainnet, account, exchange));
    EXPECT_EQ(valid(store.show(proposal.id)).status, Status::Stale) << "it was another account in between";

    // Signer 3 is missing here, so the configuration differs from what the exchange reports and
    // isn't imported.
    const AccountConfig wrong{account, {address(1), address(2)}, 2};
    EXPECT_EQ(refusal(store.import_account(Network::Mainnet, wrong, exchange)),
              "account configuration differs from coordinator observation");
    valid(store.import_account(Network::Mainnet, *request(Role::Member, {}).multisig, exchange));
    ASSERT_EQ(valid(store.accounts()).size(), 1);
    EXPECT_EQ(valid(store.accounts())[0].config->address, account);
}

// A listing has limited room. Proposals that can no longer be submitted are left out and counted,
// but open ones are not dropped silently: if they alone are too much, the listing fails.
TEST_F(HyperCoreStore, ListsWhatIsOpenWhenThereIsTooMuch)
{
    auto action = parsed(order_text);
    for (int i = 1; i < 100; ++i)
        action["orders"].push_back(action["orders"][0]);
    auto asked = request(Role::Member, action);
    // Writes the largest state directly, 32 requests of 100 orders each, instead of preparing them
    // one by one. The request IDs are numbered because the store refuses duplicates.
    const auto add = [&](std::uint64_t nonce) {
        asked.nonce = nonce;
        const auto proposal = create(asked);
        State state;
        for (int n = 0; n < 32; ++n) {
            state.requests.push_back(asked);
            state.requests.back().request_id = fmt::format("{:032x}", n);
        }
        test::fill(file(proposal, "state.json"), base::json::write(state).dump());
        return proposal.id;
    };
    // Milliseconds, as nonces are: 48 hours are 172,800,000. A nonce that old is past its time, so
    // that proposal is the one to be left out.
    const auto time = now() * 1000, two_days = 48 * 3'600'000UL;
    add(time);
    add(time + 1);
    const auto too_late = add(time - two_days);
    auto listing = valid(store.list());
    EXPECT_EQ(listing.left_out, 1);
    ASSERT_EQ(listing.proposals.size(), 2);
    for (const auto& proposal : listing.proposals)
        EXPECT_NE(proposal.id, too_late);

    // A minute inside the two days, enough for the test to finish before this one gets too old
    // too. Three open proposals don't fit.
    add(time - two_days + 60'000);
    EXPECT_EQ(refusal(store.list()), "proposal list too large; archive completed proposals");

    // The account loses its signers, which makes all four proposals stale. None is open any more,
    // so two may be left out and the listing works again.
    exchange.membership = [] { return Value(); };
    valid(store.discover(Network::Mainnet, account, exchange));
    listing = valid(store.list());
    EXPECT_EQ(listing.proposals.size(), 2);
    EXPECT_EQ(listing.left_out, 2);
}

// Two answers of half a million characters are too much for one listing. Both proposals have been
// submitted, so one is left out and counted, and the listing doesn't fail as it does for open
// ones.
TEST_F(HyperCoreStore, ListsWhatItCanWhenTheExchangeTalksTooMuch)
{
    // A status the store doesn't know says nothing about the action, so the proposal becomes
    // uncertain.
    exchange.submission = [] { return Value{{"status", std::string(500'000, 'x')}}; };
    auto asked = request(Role::Member, parsed(order_text));
    for (int i = 0; i < 2; ++i, ++asked.nonce)
        EXPECT_EQ(valid(submit(ready(asked))).status, Status::Uncertain);
    const auto listing = valid(store.list());
    EXPECT_EQ(listing.proposals.size(), 1);
    EXPECT_EQ(listing.left_out, 1);
}

} // namespace
