/*
 * Checks how HyperCore operations are read, then runs the built keldo-cli against a Python
 * exchange on this machine. The fixture shares one folder with that exchange: a file named after a
 * question tells how to answer it, and the file posts is read back to count what arrived. Helpers
 * chain the usual path, from create through prepare to a signed answer or to submit, and carry the
 * proposal and request IDs along. Runs are separate processes, so what a later one shows of a
 * proposal was stored by an earlier one. A way of answering has to be set before the operation
 * that meets it.
 */
#include "base/text.h"
#include "keldo_cli/hypercore/operation.h"
#include "keldo_wire/qr.h"
#include "keldo_wire/urtypes/fields.h"
#include "tests/keldo_cli/extension.h"
#include "tests/keldo_cli/hypercore.h"

#include <sstream>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace test::hypercore;
using keldo_wire::qr::UrType;
using test::Finished;
using test::Program;

namespace
{

// The two forms are an object with the tag `op`, and an array that begins with the tag and goes on
// with the fields in their order.
TEST(HyperCoreOperation, IsReadInBothForms)
{
    // An unknown variant is refused with the full list in this order, so adding or moving an
    // operation changes the expected text.
    const std::string names = "`discover`, `import_account`, `accounts`, `create`, `list`, `show`, `prepare`, "
                              "`import_response`, `scan_response`, `receive_response`, `ble_sign`, `submit`, "
                              "`reconcile`";
    // Lengths don't count the tag: `["ble_sign","a","b","c"]` has length 3 where 4 are needed. The
    // submit with `"confirm":"true"` lacks its ID as well, but the wrong type is met first and is
    // what the refusal names.
    const std::pair<std::string, std::string> refused[] = {
        {R"("show")", R"(invalid type: string "show", expected internally tagged enum Operation)"},
        {"{}", "missing field `op`"},
        {"[]", "missing field `op`"},
        {R"({"op":1})", "invalid type: integer `1`, expected variant identifier"},
        {R"({"op":"Discover"})", "unknown variant `Discover`, expected one of " + names},
        {R"({"op":"accounts","x":1})", "unknown field `x`, there are no fields"},
        {R"({"op":"show","x":1})", "unknown field `x`, expected `id`"},
        {R"({"op":"discover","x":1})", "unknown field `x`, expected `network` or `address`"},
        {R"({"op":"discover","network":"main"})", "unknown variant `main`, expected `mainnet` or `testnet`"},
        {R"({"op":"submit","id":"a","expectedCommitment":"b"})", "missing field `confirm`"},
        {R"({"op":"submit","confirm":"true"})", R"(invalid type: string "true", expected a boolean)"},
        {R"({"op":"create","requestJson":{}})", "invalid type: map, expected a string"},
        {R"(["accounts",1])", "invalid length 1, expected 0 elements in sequence"},
        {R"(["show","a","b"])", "invalid length 2, expected 1 element in sequence"},
        {R"(["show"])", "invalid length 0, expected struct variant Operation::Show with 1 element"},
        {R"(["ble_sign","a","b","c"])", "invalid length 3, expected struct variant Operation::BleSign with 4 elements"},
    };
    for (const auto& [text, refusal] : refused) {
        const auto operation = keldo_cli::hypercore::read_operation(parsed(text));
        ASSERT_FALSE(operation) << text;
        EXPECT_EQ(operation.error().message(), refusal);
    }
    using keldo_cli::hypercore::Operation;
    // One operation written three ways: with `op` behind another member, as an array, and with the
    // role as a map holding an empty object. All must give the same signer and role.
    for (const auto* const text :
         {R"({"id":"a","op":"prepare","signer":"b","path":"c","role":"member"})", R"(["prepare","a","b","c","member"])",
          R"({"op":"prepare","id":"a","signer":"b","path":"c","role":{"member":{}}})"}) {
        const auto operation = keldo_cli::hypercore::read_operation(parsed(text));
        ASSERT_TRUE(operation) << operation.error().message();
        const auto& prepare = std::get<Operation::Prepare>(*operation);
        EXPECT_EQ(prepare.signer, "b");
        EXPECT_EQ(prepare.role, Role::Member);
    }
}

// The built program, which reaches an exchange on this machine through the real transfer program.
struct HyperCoreCommand : testing::Test, Desktop {
    // Has to stand before environment, because members are initialized in the order of their
    // declaration and the proxy address needs the port that this server reports.
    Program server{"/usr/bin/python3", {TEST_DATA "exchange.py", folder.path()}};
    Program::Environment environment{
        {"https_proxy", "http://127.0.0.1:" + server.value("port: ")},
        {"CURL_CA_BUNDLE", folder / "ca.pem"},
        {"no_proxy", ""},
    };
    // work_at replaces the home folder by its index 2, so the order of these arguments can't be
    // changed alone.
    std::vector<std::string> arguments{"hypercore", "--home", folder / "home", "--request", folder / "operation"};

    // Starts with members 1, 2 and 3 and a threshold of 2, so two approvals make a quorum. Tests
    // that need another membership overwrite the file.
    HyperCoreCommand() { answer_to("userToMultiSigSigners", signers({1, 2, 3}, 2)); }

    // Can be called again in the middle of a test, which changes how the exchange treats the next
    // question of that name.
    void answer_to(std::string_view question, std::string_view way) const { test::fill(folder / question, way); }

    // Hands over the outcome even if the program failed, for tests that expect a refusal. The
    // operation file is overwritten by each call, so a program still starting from it must not
    // overlap with another run.
    Finished run(const Value& operation) const
    {
        test::fill(folder / "operation", operation.dump());
        return test::run("keldo-cli", arguments, "", environment);
    }
    // For operations that have to succeed: a failure throws the program's own error text, which
    // then stands in the test's report.
    Value result(const Value& operation) const
    {
        const auto finished = run(operation);
        if (finished.status != 0)
            throw std::runtime_error(finished.err);
        return parsed(finished.out);
    }

    // From now on the operations are those of another desktop, with its phone within reach.
    void work_at(const test::Desk& desk)
    {
        arguments[2] = desk.home();
        environment.emplace_back("KELDO_MAC_HELPER", desk.companion());
    }

    // The requests that reached the exchange.
    std::vector<std::string> posts() const
    {
        // The file may record questions as well, so lines are picked by their beginning. The space
        // after the path keeps longer paths with the same start from being counted.
        std::istringstream lines(test::content(folder / "posts"));
        std::vector<std::string> out;
        for (std::string line; std::getline(lines, line);)
            if (line.starts_with("api.hyperliquid.xyz/exchange "))
                out.push_back(line);
        return out;
    }

    // Returns the ID under which the other operations find the stored proposal.
    std::string create(const Request& asked) const
    {
        return result({{"op", "create"}, {"requestJson", asked.to_json()}, {"title", "Buy"}}).at("id");
    }

    // Every call makes a new signing request, even for the same signer, and an answer binds to the
    // request ID it was made for. An earlier request can still be answered after a later one has
    // been prepared.
    Request prepare(const std::string& id, const std::string& signer, std::string_view role) const
    {
        const auto prepared =
            result({{"op", "prepare"}, {"id", id}, {"signer", signer}, {"path", "m/44'/60'/0'/0/0"}, {"role", role}});
        return Request::from_json(prepared.at("requestJson").get<std::string>()).value();
    }

    // The operation that submits a new action, which has all its signatures.
    Value submission(std::uint64_t nonce = 1'700'000'000'000)
    {
        // The commitment is taken from the ready proposal, because submit has to name it beside
        // the ID. Tests that submit several actions pass different nonces.
        auto asked = request(Role::Member, parsed(order_text));
        asked.nonce = nonce;
        const auto proposal = ready(asked);
        return {{"op", "submit"}, {"id", proposal.id}, {"expectedCommitment", proposal.commitment}, {"confirm", true}};
    }
};

// Each case submits twice and expects one post: whatever the first attempt led to, the second is
// refused before anything leaves.
TEST_F(HyperCoreCommand, PostsAnActionOnceWhateverTheExchangeDoes)
{
    // Shared by failures after the post has reached the exchange. The action may have been taken
    // by then, so the text must not say that nothing was sent.
    const std::string unknown = "HyperCore request failed. Submission unknown.";
    struct Case {
        std::string_view way, status;
        testing::Matcher<std::string> error;
    };
    // Only a readable verdict of the exchange gives submitted or rejected. Every other ending is
    // uncertain and leaves its reason in the submission.
    const Case cases[] = {
        {R"({"status":"ok","response":{"type":"order","data":{"statuses":[{"resting":{"oid":7}}]}}})", "submitted", ""},
        {R"({"status":"err","response":"no"})", "rejected", ""},
        {"drop", "uncertain", unknown},
        {"redirect", "uncertain", unknown},
        {"error", "uncertain", unknown},
        // Newer versions of the transfer program end such a reply themselves.
        {"endless", "uncertain", testing::AnyOf("HyperCore HTTP response unavailable or too large", unknown)},
        {"no JSON", "uncertain", "invalid HyperCore HTTP JSON"},
    };
    std::size_t count = 0;
    for (const auto& [way, status, error] : cases) {
        SCOPED_TRACE(way);
        answer_to("exchange", way);
        // The nonces run from 1'700'000'000'000 for the first case to 1'700'000'000'006 for the
        // seventh, so each case has an action of its own.
        const auto submit = submission(1'700'000'000'000 + count);
        const auto proposal = result(submit);
        EXPECT_EQ(proposal.at("status"), status);
        EXPECT_THAT(proposal.at("submission").value("error", ""), error);
        EXPECT_EQ(run(submit).err,
                  "Error: proposal not ready; submitted/uncertain actions cannot be retried automatically\n");
        // The count rises by one per case although submit ran twice: 1 after the first case, 7
        // after the last.
        EXPECT_EQ(posts().size(), ++count);
    }
}

TEST_F(HyperCoreCommand, LeavesAnActionUncertainWhenItIsKilledWhilePosting)
{
    answer_to("exchange", "stall");
    const auto submit = submission();
    test::fill(folder / "operation", submit.dump());
    {
        // Leaving this scope destroys the program while the exchange still stalls. It can't store
        // anything afterwards, so the uncertain status found below must have been written before
        // the post.
        const Program submitting("keldo-cli", arguments, environment);
        // Ending the program before the request has arrived would test an action that may not have
        // left at all.
        while (posts().empty())
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    EXPECT_EQ(run(submit).status, 1);
    EXPECT_EQ(result({{"op", "show"}, {"id", submit.at("id")}}).at("status"), "uncertain");
    EXPECT_EQ(posts().size(), 1);
}

TEST_F(HyperCoreCommand, TellsWhatBecameOfAnActionWhereverItCan)
{
    answer_to("exchange", resting);
    test::fill(folder / "operation", submission().dump());
    Program submitting("keldo-cli", arguments, environment);
    // With the standard output closed the result has nowhere to go, and the error output must
    // carry it instead, or the caller wouldn't learn that the action was submitted.
    submitting.close_output();
    EXPECT_THAT(submitting.finish().err, testing::HasSubstr(R"("status":"submitted")"));
}

TEST_F(HyperCoreCommand, LearnsWhatBecameOfAnActionThoughTheBrowserHasGone)
{
    answer_to("exchange", "refuse late");
    const auto submit = submission();
    Program host("keldo-cli", {"native-host", "--home", folder / "home"}, environment);
    host.type(test::framed(Value{{"v", 1}, {"id", "1"}, {"method", "hypercore"}, {"params", submit}}.dump()));
    // The host is finished only after the post has arrived, so the late refusal comes when the
    // browser's end is already gone.
    while (posts().empty())
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_EQ(host.finish().status, 0);
    // Uncertain would mean that the host gave up on the reply. Rejected shows that it waited for
    // the refusal and stored it.
    EXPECT_EQ(result({{"op", "show"}, {"id", submit.at("id")}}).at("status"), "rejected");
}

TEST_F(HyperCoreCommand, KeepsAnActionReadyThatCouldNotLeave)
{
    const auto submit = submission();
    // First the question about the members fails, which comes before the post, so the action stays
    // ready and may be submitted again.
    answer_to("userToMultiSigSigners", "drop");
    const std::string unanswered = "Error: HyperCore request failed. It was a question, which submits nothing.\n";
    const std::string unconnected = "\nCaused by:\n    no secure connection to the exchange\n";
    EXPECT_EQ(run(submit).err, unanswered);
    answer_to("userToMultiSigSigners", signers({1, 2, 3}, 2));
    answer_to("last", ""); // the members are asked for before the action is posted
    // Now the members are known but the connection for the post can't be made. Here the program
    // can tell for sure that the action didn't leave.
    EXPECT_EQ(run(submit).err, "Error: HyperCore request failed. Nothing was sent.\n" + unconnected);
    EXPECT_EQ(posts().size(), 0);
    EXPECT_EQ(run({{"op", "reconcile"}, {"id", submit.at("id")}}).err, unanswered + unconnected)
        << "whoever asks what became of a payment mustn't read that it was never sent";

    // The nonce counts as a time in milliseconds and lies more than two days back. That warning
    // goes to the error output, so the standard output stays plain JSON.
    const auto shown = run({{"op", "show"}, {"id", submit.at("id")}});
    EXPECT_EQ(parsed(shown.out).at("status"), "ready");
    EXPECT_EQ(shown.err, "the exchange won't take this action any more: its nonce is older than two days\n");
}

// The code in which a phone shows its answer.
std::string code(const SignedResponse& response)
{
    // Packs the response as JSON text into field 2 and encodes it as a single frame, so one scan
    // is enough to complete it.
    const auto body = keldo_wire::urtypes::Writer().put(1, 1U).put(2, response.to_json()).encode();
    return keldo_wire::qr::encode_single(UrType::KeldoHypercoreSignature, body).value();
}

TEST_F(HyperCoreCommand, FindsTheAnswerAmongOthers)
{
    const std::string id = create(request(Role::Member, parsed(order_text)));
    // Answers a request that the next line follows with another for the same signer. Only the
    // request ID tells the two apart.
    const auto older = code(answer(prepare(id, address(2), "member"), 2));
    const auto second = prepare(id, address(2), "member"), third = prepare(id, address(3), "member");
    const auto scan = [&](const std::string& frame) {
        return result({{"op", "scan_response"}, {"id", id}, {"requestId", second.request_id}, {"frame", frame}});
    };
    // A foreign answer isn't a failure of the program, for which result would throw. It leaves the
    // scan incomplete, so the next code can be tried.
    EXPECT_EQ(scan(older).dump(), R"({"status":"incomplete","error":"invalid HyperCore request: response does not )"
                                  R"(bind this request/signer"})");
    // The compact alphanumeric mode of QR codes has capital letters only, so a frame read from a
    // screen may arrive in capitals and must mean the same.
    const auto scanned = scan(base::uppercase(code(answer(second, 2))));
    EXPECT_EQ(scanned.at("status"), "complete");
    EXPECT_EQ(scanned.at("proposal").at("status"), "collecting");

    // The companion prints an outdated answer, a broken code and then the right one, and goes on
    // running. The operation must pass over the first two and return without waiting for the
    // companion to end.
    test::fill(folder / "codes", older + "\nur:keldo-hypercore-signature/broken\n" + code(answer(third, 3)) + '\n');
    test::fill(folder / "companion", "#!/bin/sh\ncat " + (folder / "codes").string() + "\nexec sleep 60\n", 0700);
    environment.emplace_back("KELDO_MAC_HELPER", folder / "companion");
    EXPECT_EQ(result({{"op", "receive_response"}, {"id", id}, {"requestId", third.request_id}}).at("status"), "quorum");
}

TEST_F(HyperCoreCommand, GivesOutAnAnswerThatItCantStore)
{
    const std::string id = create(request(Role::Member, parsed(order_text)));
    const auto scan = [&](const Request& asked, const SignedResponse& response) {
        return run({{"op", "scan_response"}, {"id", id}, {"requestId", asked.request_id}, {"frame", code(response)}});
    };
    const auto first = prepare(id, address(2), "member"), second = prepare(id, address(2), "member");
    EXPECT_EQ(scan(first, answer(first, 2)).status, 0);

    // Member 2 has already approved through the first request, so this second valid approval can't
    // be recorded. It is printed with the reason, since a signature once given shouldn't be lost.
    const auto approved_again = answer(second, 2);
    const auto kept = scan(second, approved_again);
    EXPECT_EQ(parsed(kept.out), (Value{{"status", "complete"},
                                       {"responseJson", approved_again.to_json()},
                                       {"unrecorded", "duplicate member approval"}}));
    EXPECT_EQ(kept.status, 1);
    EXPECT_EQ(kept.err, "Error: Keldo signed, but the answer could not be recorded; keep what is printed\n\n"
                        "Caused by:\n    duplicate member approval\n");

    // Member 3 has been removed since the request was prepared. The proposal is stale, so unlike
    // the duplicate above this answer isn't printed at all.
    const auto third = prepare(id, address(3), "member");
    answer_to("userToMultiSigSigners", signers({1, 2}, 2));
    const auto stored = scan(third, answer(third, 3));
    EXPECT_EQ(stored.out, "");
    EXPECT_EQ(stored.err, "Error: HyperCore membership changed. Proposal is stale.\n");
}

TEST_F(HyperCoreCommand, AsksThePairedPhoneOverBluetooth)
{
    test::Desk desk;
    ASSERT_EQ(desk.pair({"--name", "alice"}).status, 0);
    work_at(desk);
    answer_to("userToMultiSigSigners", "null");

    // The signers are JSON text inside the action, hence the dump. They name one authorized user
    // and a threshold of 1.
    auto asked =
        request(Role::Conversion, {{"type", "convertToMultiSigUser"},
                                   {"signers", Value{{"authorizedUsers", {address(2)}}, {"threshold", 1}}.dump()},
                                   {"nonce", 1'700'000'000'000}});
    asked.signer = "0x9858effd232b4033e47d90003d41ec34ecaeda94"; // the phone's first account
    const std::string id = create(asked);
    const auto prepared = prepare(id, asked.signer, "conversion");
    Value sign{{"op", "ble_sign"}, {"id", id}, {"requestId", prepared.request_id}, {"peer", "alice"}};
    const std::pair<Value, std::string> refused[] = {
        {{{"peer", ""}}, "invalid peer"},
        {{{"peer", "a\tb"}}, "invalid peer"},
        {{{"peer", std::string(257, 'a')}}, "invalid peer"},
        {{{"device", "0123456789ab"}}, "device must be a peripheral UUID"},
        {{{"requestId", "x"}}, "unknown signing request"},
    };
    for (const auto& [change, refusal] : refused) {
        // Starts each time from the complete operation and changes one member, so the refusal
        // belongs to that member.
        auto changed = sign;
        changed.update(change);
        EXPECT_EQ(run(changed).err, "Error: " + refusal + '\n');
    }
    // A device in the grouped form is taken with capital and small letters mixed, while the 12
    // digits above are refused.
    sign["device"] = "01234567-89AB-cdef-0123-456789abcdef";
    // A conversion is signed by the account itself, so this one answer makes it ready.
    EXPECT_EQ(result(sign).at("status"), "ready");
}

TEST_F(HyperCoreCommand, DoesWhatItsPageSays)
{
    test::Desk desk;
    ASSERT_EQ(desk.pair({"--name", "phone"}).status, 0);
    work_at(desk);
    answer_to("userToMultiSigSigners", "null");
    answer_to("exchange", R"({"status":"ok","response":{"type":"default"}})");
    // The operations come from the page itself, so its examples have to keep working in their
    // order. The exchange's answers change after the first submit, because from then on the
    // account has two authorized users and a threshold of 2.
    test::converse("hypercore.md", [&](const Value& operation) {
        const auto answer = result(operation);
        if (operation.at("op") == "submit") { // the first one shares the account, the second one places an order
            answer_to("userToMultiSigSigners", R"({"authorizedUsers":["0x6fac4d18c912343bf86fa7049364dd4e424ab9c0",)"
                                               R"("0xb6716976a3ebe8d39aceb04372f22ff8e6802d7a"],"threshold":2})");
            answer_to("exchange", resting);
            answer_to("orderStatus", R"({"status":"order","order":{}})");
        }
        return answer;
    });
}

} // namespace
