/*
 * Plays the desktop against the test phone, first over a socket pair and then by direct calls.
 * Desk holds the desktop's key and one phone, Talk runs a conversation of that phone on its own
 * thread, and shake_hands brings the link to an established state. Pairing has to come first,
 * because the second conversation pins the peer that the first one yielded. The later tests skip
 * the link and hand request bodies straight to phone::answer, comparing what comes back with
 * stored answers, with a verifier or with another format of the same data.
 */
#include "keldo_hypercore/request.h"
#include "keldo_wire/account_sync.h"
#include "keldo_wire/envelope.h"
#include "keldo_wire/handshake.h"
#include "keldo_wire/hypercore.h"
#include "keldo_wire/qr.h"
#include "tests/phone/phone.h"
#include "tests/phone/sign.h"
#include "tests/socket_pair.h"
#include "tests/support.h"

#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using namespace keldo_wire;

namespace
{

// Runs one conversation of a phone on a thread. It ends when `link`, the desktop's end, is closed.
struct Talk {
    // The thread keeps only a reference to the phone, so the phone must outlive the Talk. The
    // lambda is mutable because it moves its captured socket on into talk().
    Talk(phone::Phone& phone, std::pair<base::Descriptor, base::Descriptor> sockets)
        : thread([&phone, socket = std::move(sockets.second)]() mutable { phone.talk(std::move(socket)); }),
          link(std::move(sockets.first))
    {
    }
    // Must stay declared before the link. Members are destroyed in reverse order, so the link goes
    // first, which ends the conversation, and then the jthread joins. The other way round, the
    // join would wait for a conversation whose link is still open.
    std::jthread thread;
    phone::Link link;
};

// The order of the members matters: the entropy source is used to generate both keys, and the
// phone's callback writes into the list of lines. The callback captures this, so a Desk must stay
// where it was built.
struct Desk {
    Talk talk() { return {phone, test::socket_pair()}; }
    // Sends m1 and m3 and reads m2 and m4, strictly in turn. Each step consumes the state before
    // it, and value() throws on a refused message, which fails the test. The pin decides what
    // comes out: a NewPairing ends in a PendingPairing, a Pinned peer directly in a Session.
    handshake::Established shake_hands(phone::Link& link, handshake::InitiatorPin pin)
    {
        auto await_m2 = handshake::Initiator::start(key, std::move(pin), entropy).value();
        EXPECT_TRUE(link.send(await_m2.m1(), false));
        auto await_m4 = std::move(await_m2).read_m2(link.receive().value(), entropy).value();
        EXPECT_TRUE(link.send(await_m4.m3(), false));
        return std::move(await_m4).read_m4(link.receive().value()).value();
    }

    entropy::OsEntropy entropy;
    identity::StaticKey key = identity::StaticKey::generate(entropy).value();
    std::vector<std::string> said;
    phone::Phone phone{identity::StaticKey::generate(entropy).value(),
                       [this](const std::string& line) { said.push_back(line); }};
};

TEST(Phone, PairsAndThenAnswersRequests)
{
    Desk desk;
    auto invite = handshake::PairingInvite::make(desk.key.public_key(), "a desk", desk.entropy).value();
    // The phone has to know the invite before the conversation starts, since the handshake below
    // uses the secret of the same invite.
    ASSERT_TRUE(desk.phone.scan(qr::encode_single(qr::UrType::KeldoPair, invite.qr()->to_cbor()).value()));

    std::optional<identity::PeerIdentity> peer;
    {
        // The block ends this Talk, and with it joins its thread, before the lines that the phone
        // said are read. Without the block the test could read the list while the phone still
        // writes to it.
        auto talk = desk.talk();
        auto pending = std::get<handshake::PendingPairing>(
            desk.shake_hands(talk.link, handshake::NewPairing{invite.take_secret().value()}));
        // The check picks two positions among the words, and the user proves to have compared them
        // by typing those two, first position first, with a space between.
        const auto check = handshake::SasCheck::make(pending.sas(), desk.entropy).value();
        const auto words = pending.sas().words();
        const auto typed =
            std::string(words[check.first_position()]) + " " + std::string(words[check.second_position()]);
        auto confirmed = std::move(pending).confirm_typed(check, typed).value();
        const auto frame = confirmed.session.seal(base::bytes_of("keldo/pair-confirmed/v1")).value();
        EXPECT_TRUE(talk.link.send(frame, false));
        // The phone's reply to the confirmation is already the end of the session, so what is read
        // here is Closed and not a message.
        const auto last = confirmed.session.receive(talk.link.receive().value()).value();
        EXPECT_TRUE(std::holds_alternative<session::Closed>(last));
        peer = confirmed.peer;
    }
    EXPECT_THAT(desk.said, testing::ElementsAre(testing::StartsWith("words: "), testing::EndsWith(" a desk")));

    auto talk = desk.talk();
    // A known peer needs no words: the same handshake now gives a session at once.
    auto session = std::get<session::Session>(desk.shake_hands(talk.link, handshake::Pinned{1, *peer}));
    const auto request = envelope::Payload::request(qr::UrType::Bytes, {1}, desk.entropy).value();
    EXPECT_TRUE(talk.link.send(session.seal(request.encode()).value(), false));
    const auto answer = session.receive(talk.link.receive().value()).value();
    // Decoding takes the id of the request, which ties the reply to the question asked. The
    // refusal is a well-formed reply inside the session, and the phone closes only after it.
    const auto reply =
        envelope::Reply::decode(std::get<session::Message>(answer).plaintext(), request.request_id).value();
    EXPECT_EQ(std::get<envelope::Refusal>(reply).reason, "this phone has no answer to a bytes");
    EXPECT_TRUE(std::holds_alternative<session::Closed>(session.receive(talk.link.receive().value()).value()));
}

TEST(Phone, SignsAsOtherWalletsDo)
{
    for (const auto& row : nlohmann::json::parse(test::data("phone.json"))) {
        const auto text = [&](const char* name) { return row[name].get<std::string>(); };
        SCOPED_TRACE(text("name"));
        // The answers are compared byte for byte with the stored ones, so this works only as long
        // as signing the same request gives the same signature each time.
        const auto answer = phone::answer(qr::UrType::from_str(text("type")).value(), test::unhex(text("request")));
        ASSERT_TRUE(answer) << answer.error().text;
        EXPECT_EQ(answer->message.type.as_str(), text("answerType"));
        EXPECT_EQ(base::hex(answer->message.body), text("answer"));
    }
}

TEST(Phone, SignsForWhoeverIsMeantWhenNobodyIsNamed)
{
    // Both requests hold empty data, one path without components and an empty list of addresses,
    // which is key 4 for Sui and key 5 for Cosmos. An empty list must not be taken for an address
    // that fails to match.
    const auto no_address = test::unhex("a302400381d90130a101800480");
    const auto no_address_either = test::unhex("a402400302"
                                               "0481d90130a101800580");
    EXPECT_TRUE(phone::answer(qr::UrType::SuiSignRequest, no_address));
    EXPECT_TRUE(phone::answer(qr::UrType::CosmosSignRequest, no_address_either));
}

TEST(Phone, SignsForHyperCore)
{
    // One address is signer, leader and the only authorized user at threshold 1. The request
    // travels as CBOR to the phone, and the original object then verifies the decoded response, so
    // a field lost on the way would show up as a failed verification.
    const auto request = keldo_hypercore::Request::from_json(R"({"version":1,
        "request_id":"000102030405060708090a0b0c0d0e0f","network":"mainnet","role":"member",
        "signer":"0x9858effd232b4033e47d90003d41ec34ecaeda94","path":"m/44'/60'/0'/0/0",
        "multisig":{"address":"0x1111111111111111111111111111111111111111","threshold":1,
            "authorized_users":["0x9858effd232b4033e47d90003d41ec34ecaeda94"]},
        "leader":"0x9858effd232b4033e47d90003d41ec34ecaeda94",
        "action":{"type":"scheduleCancel"},"nonce":1700000000000,"signatures":[]})");
    ASSERT_TRUE(request) << request.error().message();
    const auto answer = phone::answer(qr::UrType::KeldoHypercoreRequest, hypercore::request_to_cbor(*request).value());
    ASSERT_TRUE(answer) << answer.error().text;
    const auto response = hypercore::response_from_cbor(answer->message.body).value();
    const auto verified = request->verify_response(response);
    EXPECT_TRUE(verified) << verified.error().message();
}

TEST(Phone, TellsItsAccounts)
{
    const auto told = [](const std::string& chain, bool watch_only) {
        const auto answer = phone::answer(qr::UrType::KeldoAccountRequest, {}, {chain, watch_only});
        return account_export::AccountExport::from_cbor(answer.value().message.body).value();
    };
    const auto ask = [](const base::Bytes& request) {
        const auto answer = phone::answer(qr::UrType::KeldoAddressSyncRequest, request);
        return account_sync::SharedAddressSync::from_cbor(answer.value().message.body).value();
    };
    // The kind of request selects the format of the answer: the first version yields alternative
    // 0, the second alternative 1.
    const auto first = ask(account_sync::AddressSyncRequest::to_cbor());
    EXPECT_EQ(first.index(), 0);
    EXPECT_EQ(ask(account_sync::AddressSyncRequestV2::to_cbor()).index(), 1);
    // Ties the two ways of asking together. For each synced chain, the watch-only export must
    // carry the same value, and the full export must equal the whole entry.
    for (const auto& entry : first.entries()) {
        SCOPED_TRACE(entry.chain);
        EXPECT_EQ(told(entry.chain, true).value, entry.value);
        EXPECT_EQ(told(entry.chain, false), entry);
    }
    // What every wallet shows for this mnemonic.
    EXPECT_EQ(told("bitcoin", true).value, "bc1qcr8te4kr609gcawutmrza0j4xv80jy8z306fyu");
    EXPECT_EQ(told("solana", true).value, "HAgk14JpMQLgt6rVgv7cBQFJWFto5Dqxi472uT3DKpqk");
}

} // namespace
