/*
 * Runs the command-line program against a test phone and checks what a pairing prints, how it ends
 * and what stays in the home folder. A Desk holds the phone and the folder: pair() goes through a
 * whole pairing, while begin_pairing() hands back a running program that the test steers with
 * type() and wait_for() until finish() yields its status and output. Pins carry over between
 * commands through peers.json, so the order of steps within a test matters.
 */
#include "tests/keldo_cli/desk.h"

#include <csignal>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::HasSubstr;
using testing::StartsWith;

TEST(Pairing, EndsWithThePhonePinned)
{
    test::Desk desk;
    // The expected names are cut from what the phone prints: a fingerprint beginning 1a2b3c4d5e
    // would give the peer keldo-1a2b3c4d and the short form 1a2b.
    const auto fingerprint = desk.phone().value("identity: ");
    const auto paired = desk.pair();
    EXPECT_EQ(paired.status, 0) << paired.err;
    EXPECT_THAT(paired.out, HasSubstr("paired: keldo-" + fingerprint.substr(0, 8) + "  " + fingerprint.substr(0, 4)));
    EXPECT_THAT(paired.err, HasSubstr("Words match. Now confirm the pairing on Keldo."));
    EXPECT_THAT(desk.phone().value("paired: "), HasSubstr("keldo-cli"));
    EXPECT_THAT(desk.run({"peers"}).out,
                StartsWith("keldo-" + fingerprint.substr(0, 8) + "  " + fingerprint + "  suite 0x0001  paired_at "));

    const auto renamed = desk.pair({"--name", "alice"});
    EXPECT_EQ(renamed.status, 0) << renamed.err;
    EXPECT_THAT(desk.run({"peers"}).out, StartsWith("alice  " + fingerprint));
    const auto again = desk.pair({"--name", "alice"});
    EXPECT_EQ(again.status, 0) << again.err;
    EXPECT_THAT(again.err, HasSubstr("\nalice is paired already. Go on if this is the same Keldo"));
    EXPECT_THAT(again.out, HasSubstr("paired: alice  "));

    EXPECT_THAT(desk.pair().out, HasSubstr("paired: alice  ")) << "the same phone keeps its name";
    EXPECT_THAT(desk.run({"sign", "f", "--session", "", "--tcp", "x"}).err,
                StartsWith("error: --session: the name is "));

    // A prefix of the fingerprint finds the peer though it is now called alice. The pin goes on
    // this computer alone, hence the reminder about the phone.
    const auto forgotten = desk.run({"forget-peer", fingerprint.substr(0, 8)});
    EXPECT_THAT(forgotten.out, StartsWith("forgot: alice  "));
    EXPECT_THAT(forgotten.err, HasSubstr("still trusts this computer"));
    EXPECT_THAT(desk.run({"peers"}).out, HasSubstr("no pinned Keldo devices"));
}

TEST(Pairing, ComparesTheWordsOnce)
{
    test::Desk desk;
    const auto program = desk.begin_pairing();
    // Neither an empty line nor a single word counts as a comparison, so the program asks again.
    // Two words do count, and a wrong pair ends the run without a second try.
    program->type("\nonly\n");
    program->wait_for("Nothing was checked; try again.\n");
    program->type("zoo zoo\n");
    const auto ended = program->finish();
    EXPECT_EQ(ended.status, 1);
    EXPECT_THAT(ended.err, HasSubstr("The words do not match. Pairing cancelled"));
    EXPECT_THAT(ended.err, HasSubstr("Error: SAS words do not match"));
    EXPECT_THAT(desk.run({"peers"}).out, HasSubstr("no pinned Keldo devices"));
}

TEST(Pairing, SaysThatNothingWasComparedWhenNobodyAnswers)
{
    test::Desk desk;
    const auto program = desk.begin_pairing();
    program->wait_for("words ");
    EXPECT_THAT(program->finish().err, HasSubstr("No words were compared. Pairing cancelled"));
}

TEST(Pairing, RemembersNoPhoneThatKnowsAnotherIdentity)
{
    test::Desk desk;
    const auto program = desk.begin_pairing();
    // The words are read before init --force replaces the identity and typed after it. They are
    // right, so the pairing can be stopped only by noticing that the identity changed.
    const auto words = desk.right_words(*program);
    EXPECT_EQ(desk.run({"init", "--force"}).status, 0);
    program->type(words);
    const auto ended = program->finish();
    EXPECT_EQ(ended.status, 1);
    EXPECT_THAT(ended.err, HasSubstr("identity was replaced during the pairing; pair again"));
    EXPECT_THAT(desk.run({"peers"}).out, HasSubstr("no pinned Keldo devices"));
}

TEST(Pairing, LeavesNothingBehindWhenItFails)
{
    constexpr std::string_view scan_first = "Keldo must have scanned the code before you press Enter";
    constexpr std::string_view remove_there = "This computer has not paired with Keldo. If Keldo lists this computer";
    // shows_words tells whether the pairing gets as far as the words; the last two cases fail
    // after the right ones were typed, and still nothing may be pinned. Without advice a case
    // checks the error alone, as HasSubstr finds an empty text in any string.
    const struct {
        std::vector<std::string> phone;
        bool shows_words;
        std::string_view error;
        std::string_view advice = {};
        std::vector<std::string> options{};
    } cases[] = {
        {{"--vanish", "m1"}, false, "before M2 (rate limited, or not expecting this coordinator)", scan_first},
        {{"--vanish", "m3"}, false, "before M4 (it could not authenticate this coordinator)"},
        {{"--wrong-tag"}, false, "key confirmation failed", "What answered didn't prove that it had scanned this code"},
        {{"--hang", "m1"}, false, "no reaction within 1 s", {}, {"--timeout", "1"}},
        {{"--no-close"}, true, "session ended without an authenticated close", remove_there},
        {{"--more-data"}, true, "Keldo sent more data where its close was expected"},
    };
    test::Desk desk;
    for (const auto& [phone, shows_words, error, advice, options] : cases) {
        SCOPED_TRACE(error);
        desk.restart_phone(phone);
        const auto program = desk.begin_pairing(options);
        if (shows_words)
            program->type(desk.right_words(*program));
        const auto ended = program->finish();
        EXPECT_EQ(ended.status, 1);
        EXPECT_THAT(ended.err, testing::AllOf(HasSubstr(error), HasSubstr(advice)));
        // The cases share one home folder, so a file left by one would fail the later ones too.
        EXPECT_FALSE(std::filesystem::exists(desk.home() + "/peers.json"));
    }
}

TEST(Pairing, PinsThePhoneThoughItsNameIsTaken)
{
    test::Desk desk, other;
    ASSERT_EQ(other.pair({"--name", "alice"}).status, 0);
    // This gives desk a pin called alice that belongs to the other phone. It has to come before
    // desk pairs, as copy() fails when the target file exists.
    std::filesystem::copy(other.home() + "/peers.json", desk.home());
    const auto paired = desk.pair({"--name", "alice"});
    // Status 1 does not mean that nothing was pinned: the phone is kept under its default name,
    // and only the wish for alice fails.
    EXPECT_EQ(paired.status, 1);
    EXPECT_THAT(paired.out, HasSubstr("paired: keldo-"));
    EXPECT_THAT(paired.err, testing::EndsWith("Error: this Keldo is paired, but not under the name that you chose\n\n"
                                              "Caused by:\n    the name alice is already used by another Keldo\n"));
    EXPECT_THAT(desk.run({"peers"}).out, testing::AllOf(StartsWith("alice  "), HasSubstr("\nkeldo-")));
}

TEST(Pairing, TakesNothingFromAPhoneThatIsKnown)
{
    test::Desk desk, other;
    ASSERT_EQ(other.pair({"--name", "alice"}).status, 0);
    std::filesystem::copy(other.home() + "/peers.json", desk.home());
    ASSERT_EQ(desk.pair({"--name", "bob"}).status, 0);
    // A phone that is already pinned falls back on the name it has, not on a keldo- default as a
    // new one does.
    EXPECT_THAT(desk.pair({"--name", "alice"}).out, HasSubstr("paired: bob  ")) << "its own name";

    constexpr std::string_view holds = "The earlier pairing with bob still holds.\n";
    desk.restart_phone({"--no-close"});
    const auto unnamed = desk.begin_pairing();
    unnamed->type(desk.right_words(*unnamed));
    EXPECT_THAT(unnamed->finish().err, testing::AllOf(HasSubstr(holds), testing::Not(HasSubstr("remove it there"))));
    desk.restart_phone({"--wrong-tag"});
    EXPECT_THAT(desk.begin_pairing({"--name", "bob"})->finish().err, HasSubstr(holds));
    EXPECT_THAT(desk.run({"peers"}).out, HasSubstr("\nbob  "));
}

TEST(Pairing, MayBeInterruptedAndBegunAgain)
{
    test::Desk desk;
    const auto invited = desk.start({"pair", "--text", "--tcp", desk.address()});
    invited->wait_for("Press Enter");
    const auto asked = desk.begin_pairing();
    // Called just to wait for the words, so that one program is stopped at the invitation and the
    // other during the comparison.
    desk.right_words(*asked);
    for (auto* const program : {invited.get(), asked.get()}) {
        ::kill(program->id(), SIGINT);
        // A negative status names the signal that ended the program, so an ordinary exit with an
        // error code would not pass.
        EXPECT_EQ(program->finish().status, -SIGINT);
    }
    std::vector<std::string> files;
    for (const auto& entry : std::filesystem::directory_iterator(desk.home()))
        files.push_back(entry.path().filename());
    EXPECT_THAT(files, testing::ElementsAre("identity.key"));
    EXPECT_EQ(desk.pair().status, 0);
}
