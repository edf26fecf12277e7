/*
 * Follows proposals through the inbox of the built program, with a simulated phone that has been
 * paired under the name alice. propose stores the Bitcoin request from a file, sign hands it to
 * the phone together with the hash it was proposed with, and status reads the stored state through
 * a new process. The tests hold to one line: failures before the proposal is sent leave it
 * pending, and after that a missing signature makes it uncertain, which can't be signed again.
 */
#include "tests/keldo_cli/desk.h"
#include "tests/support.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace
{

struct Inbox : testing::Test {
    // Throws where a test would assert, because the fatal assertions of GoogleTest can't be used
    // in a constructor. The name alice is the session that sign asks for.
    Inbox()
    {
        if (desk.pair({"--name", "alice"}).status != 0)
            throw std::runtime_error("the phone can't be paired");
        for (const auto& row : nlohmann::json::parse(test::data("../../keldo_wire/data/phone.json")))
            if (row["name"] == "Bitcoin")
                test::fill(desk / "request", base::text_of(test::unhex(row["request"].get<std::string>())));
    }

    // Reads the request file anew on each call, so a test can overwrite it to propose something
    // else. A refusal is thrown with the program's error text.
    nlohmann::json propose(const std::string& title = "Pay Bob") const
    {
        const auto proposed =
            desk.run({"propose", (desk / "request").string(), "--cbor", "--ur-type", "crypto-psbt", "--title", title});
        if (proposed.status != 0)
            throw std::runtime_error(proposed.err);
        return nlohmann::json::parse(proposed.out);
    }
    test::Finished run(std::vector<std::string> arguments) const
    {
        arguments.insert(arguments.begin(), "proposals");
        return desk.run(arguments);
    }
    // The link is put last and may be empty, which leaves the program without a way to the phone.
    test::Finished sign(const nlohmann::json& proposal, std::vector<std::string> link) const
    {
        link.insert(link.begin(),
                    {"sign", proposal["id"], "--expected-sha256", proposal["sha256"], "--session", "alice"});
        return run(link);
    }
    std::string status(const nlohmann::json& proposal) const
    {
        return nlohmann::json::parse(run({"show", proposal["id"]}).out)["status"];
    }

    test::Desk desk;
};

} // namespace

TEST_F(Inbox, BringsBackWhatThePhoneSigned)
{
    const auto proposal = propose();
    const auto signed_proposal = sign(proposal, desk.link);
    EXPECT_EQ(signed_proposal.err, "Sending approved proposal to alice; review and approve on Keldo.\n");
    const auto result = nlohmann::json::parse(signed_proposal.out)["result"];
    EXPECT_THAT(result["raw_hex"].get<std::string>(), StartsWith("70736274ff"));
    // The stored proposal is shown exactly as sign printed it, so a caller who lost the first
    // output can get it again.
    EXPECT_EQ(run({"show", proposal["id"]}).out, signed_proposal.out);
    EXPECT_THAT(sign(proposal, desk.link).err, EndsWith("proposal is no longer pending\n"));
    EXPECT_THAT(run({"list"}).out, AllOf(StartsWith("[{\"version\":2,"), EndsWith("\"status\":\"signed\"}]\n")));
}

TEST_F(Inbox, GivesUpAProposalOnlyToAPhoneThatIsThere)
{
    const auto proposal = propose();
    EXPECT_THAT(sign(proposal, {}).err, HasSubstr("choose a link"));
    EXPECT_THAT(sign(proposal, {"--tcp", "127.0.0.1:1"}).err, HasSubstr("Connection refused"));
    EXPECT_THAT(run({"sign", proposal["id"], "--expected-sha256", proposal["sha256"], "--session", "bob"}).err,
                HasSubstr("no pinned Keldo named bob"));
    // The phone now leaves during the handshake, before the proposal is sent. The proposal stays
    // pending, like after the failures above, and can be signed later.
    desk.restart_phone({"--vanish", "m1"});
    EXPECT_THAT(sign(proposal, desk.link).err,
                AllOf(StartsWith("If Keldo no longer lists this computer, run `keldo-cli pair` again.\n"),
                      HasSubstr("Keldo ended the connection before M2")));
    EXPECT_EQ(status(proposal), "pending");

    // This time the refusal comes after the proposal has been sent. Even a clear no makes it
    // uncertain, and both this attempt and the next advise a look at the chain.
    desk.restart_phone({"--refuse", "1", "no"});
    constexpr std::string_view uncertain = "Look at the chain before you propose it again.\n";
    EXPECT_THAT(sign(proposal, desk.link).err,
                AllOf(HasSubstr(uncertain), HasSubstr("Keldo refused (code 1): \"no\"")));
    EXPECT_EQ(status(proposal), "uncertain");
    EXPECT_THAT(sign(proposal, desk.link).err, AllOf(HasSubstr(uncertain), HasSubstr("is no longer pending")));
}

// People who read that a payment was lost would propose it again, and pay twice.
TEST_F(Inbox, CallsNothingLostWhileThePhoneAsks)
{
    const auto proposal = propose();
    desk.restart_phone({"--hang", "request"});
    const auto asking = desk.start({"proposals", "sign", proposal["id"], "--expected-sha256", proposal["sha256"],
                                    "--session", "alice", "--tcp", desk.address()});
    // By then the first process holds the proposal. An earlier second attempt could get hold of it
    // first, and the test would prove nothing.
    asking->wait_for("Sending approved proposal");
    EXPECT_THAT(sign(proposal, desk.link).err, StartsWith("Error: proposal is busy in another process\n"));
    // Uncertain is stored while the first process still waits, so the state is right even if that
    // process doesn't live to see an answer.
    EXPECT_EQ(status(proposal), "uncertain");
}

TEST_F(Inbox, TakesNoRequestThatNobodyCouldSign)
{
    // In CBOR 0x45 announces a byte string of five bytes, and the five that follow are just the
    // opening of a PSBT. The wrapping is valid but there is nothing to sign, so nothing may be
    // stored.
    test::fill(desk / "request", "\x45psbt\xff");
    EXPECT_THROW(propose(), std::runtime_error);
    EXPECT_EQ(run({"list"}).out, "[]\n");
}

// An agent that reads only of a failure would propose the payment again.
TEST_F(Inbox, TellsWhatWasProposedWhenItsOutputGoesNowhere)
{
    // Writing to /dev/full fails as on a full disk. The exec replaces the shell, so the status and
    // the error output are those of keldo-cli, which gets the request as `$1`.
    const auto proposed =
        test::run("/bin/sh",
                  {"-c", "exec \"$0\" propose \"$1\" --cbor --ur-type crypto-psbt --title Full >/dev/full",
                   BUILT_PROGRAMS "keldo-cli", desk / "request"},
                  {}, {{"KELDO_CLI_HOME", desk.home()}});
    EXPECT_EQ(proposed.status, 1);
    const auto listed = nlohmann::json::parse(run({"list"}).out);
    EXPECT_THAT(proposed.err, HasSubstr(listed.at(0)["id"].get<std::string>()));
}

TEST_F(Inbox, ShowsNoTitleThatMisleads)
{
    const auto proposal = propose("Pay \u202eboB");
    // U+202E turns the direction of the text that follows. Parsing gives the title back unchanged,
    // while the raw output below must show the character as an escape.
    EXPECT_EQ(proposal["title"], "Pay \u202eboB") << "as it is";
    EXPECT_THAT(run({"list"}).out, HasSubstr(R"("title":"Pay \u202eboB")"));
}

TEST_F(Inbox, NamesWhatItCannotRead)
{
    const auto rejected = propose();
    EXPECT_THAT(run({"reject", rejected["id"]}).out, EndsWith("\"status\":\"rejected\"}\n"));
    const std::filesystem::path root = desk.home() + "/proposals";
    // The line break in each name would split a warning in two if it weren't escaped, and the
    // count below would be wrong.
    for (int i = 0; i < 25; ++i)
        test::fill(root / fmt::format("stray\n{}", i), "");
    const auto listed = run({"list"});
    // Twenty entries are named and one last line gives the total of 25, so a crowded folder can't
    // flood the output.
    EXPECT_EQ(std::ranges::count(listed.err, '\n'), 21);
    EXPECT_THAT(listed.err,
                AllOf(StartsWith("warning: skipped unreadable inbox entry \"stray\\n0\": not a proposal ID\n"),
                      EndsWith("warning: 25 unreadable entries; `proposals archive --malformed` moves them aside\n")));
    const auto archived = nlohmann::json::parse(run({"archive", "--finished", "--malformed"}).out);
    EXPECT_EQ(archived["archived"], nlohmann::json::array({rejected["id"]}));
    EXPECT_EQ(archived["quarantined"].size(), 25);
    EXPECT_EQ(run({"list"}).out, "[]\n");
    const auto other = propose();
    // The proposal is whole and only its permissions are too wide, so archiving must leave it in
    // place and not treat it as malformed.
    std::filesystem::permissions(root / other["id"].get<std::string>(), std::filesystem::perms{0755});
    const auto left = run({"archive", "--malformed"});
    EXPECT_EQ(left.out, "{\"archived\":[],\"quarantined\":[]}\n") << "nothing is wrong with what it says";
    EXPECT_EQ(left.err, fmt::format("warning: 1 entries have the wrong permissions; `chmod -R u+rwX,go= '{}'` mends "
                                    "them\n",
                                    root.string()));
    // Runs the very command that the warning recommends, after which the proposal can be archived
    // by its ID.
    EXPECT_EQ(std::system(fmt::format("chmod -R u+rwX,go= '{}'", root.string()).c_str()), 0);
    EXPECT_EQ(run({"archive", other["id"]}).out,
              fmt::format("{{\"archived\":[{}],\"quarantined\":[]}}\n", other["id"].dump()));
}
