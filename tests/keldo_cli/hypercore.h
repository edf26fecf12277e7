/*
 * Sets up a signing desk for the store tests: a store in a temporary folder and a fake exchange
 * whose replies are plain callbacks. A test picks the replies, then takes a proposal through
 * create, prepare, import and submit. The exchange is handed over with each call that takes one,
 * so a test can change its answers between two steps.
 */
#pragma once

#include "keldo_cli/hypercore/store.h"
#include "tests/keldo_cli/temporary_folder.h"
#include "tests/keldo_hypercore/signers.h"

#include <functional>
#include <stdexcept>
#include <string>
#include <vector>

namespace test::hypercore
{

using keldo_cli::Outcome;
using keldo_cli::hypercore::network::Reply;
using namespace keldo_cli::hypercore::store;

inline constexpr std::string_view resting = R"({"status":"ok","response":{"type":"order","data":{"statuses":[)"
                                            R"({"resting":{"oid":77}}]}}})";

inline std::string signers(std::initializer_list<int> numbers, int threshold)
{
    auto users = Value::array();
    for (const int number : numbers)
        users.push_back(address(number));
    return Value{{"authorizedUsers", users}, {"threshold", threshold}}.dump();
}

// An exchange that answers as it is told, and counts what it was sent.
class Exchange final : public NetworkClient
{
public:
    std::function<Reply()> membership = [] { return parsed(signers({3, 2, 1}, 2)); };
    std::function<Reply(const Value&)> order = [](const Value&) { return Value{{"status", "unknownOid"}}; };
    std::function<Reply()> submission = [] { return parsed(resting); };
    std::vector<std::string> questions, posts;

    // Both kinds of post are recorded before they are answered, so a request whose reply is a
    // failure counts too. What isn't an orderStatus question gets the membership reply.
    Reply post(Network, std::string_view, const Value& request) override
    {
        questions.push_back(request.dump());
        return request.at("type") == "orderStatus" ? order(request) : membership();
    }
    Reply post_exchange(Network, base::ByteView body) override
    {
        posts.emplace_back(base::text_of(body));
        return submission();
    }
};

// Turns a refusal into an exception that carries the store's message, so a test stops there
// instead of reading a result that isn't there.
template<class T>
T valid(Outcome<T> outcome)
{
    if (!outcome)
        throw std::runtime_error(outcome.error().line());
    return *std::move(outcome);
}

// A desktop with proposals of the account of three signers.
struct Desktop {
    // Must stay above the store, whose initialiser takes its home from this folder.
    TemporaryFolder folder;
    Exchange exchange;
    Store store{keldo_cli::Home(folder / "home")};
    const std::string path = "m/44'/60'/0'/0/0";

    Proposal create(const Request& asked) { return valid(store.create(asked, "Buy", exchange)); }
    Proposal create() { return create(request(Role::Member, parsed(order_text))); }

    Proposal sign_as(const Proposal& proposal, int signer, Role role = Role::Member)
    {
        const auto prepared = valid(store.prepare(proposal.id, address(signer), path, role, exchange));
        return valid(store.import_response(proposal.id, answer(prepared.request, signer), exchange));
    }

    // One that has all its signatures.
    Proposal ready(const Request& asked)
    {
        // Two members reach the threshold of 2 first, because the store refuses a leader's request
        // before there is a quorum.
        const auto proposal = create(asked);
        sign_as(proposal, 2);
        sign_as(proposal, 3);
        return sign_as(proposal, 1, Role::Leader);
    }
    Proposal ready() { return ready(request(Role::Member, parsed(order_text))); }
};

} // namespace test::hypercore
