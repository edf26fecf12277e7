/*
 * Replays recorded handshakes in two modes, "pairing" with a new phone and "pinned" with a known
 * one, and compares M1, M3, the words and the first frames with the recording. The path is start,
 * read_m2, read_m4; a pinned handshake then gives a Session, a pairing gives a PendingPairing that
 * still needs the typed words. Replay stands in for randomness, so the steps must draw in the
 * recorded order. Other tests alter one message or input and check the refusal, down to the choice
 * of words and the single use of an invite.
 */
#include "keldo_wire/handshake.h"
#include "tests/support.h"

#include <functional>
#include <string>

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using namespace keldo_wire;
using namespace keldo_wire::handshake;
using test::unhex;

namespace
{

// Gives out the bytes it was made with, and fails when they are used up.
struct Replay : entropy::Entropy {
    explicit Replay(base::Bytes recorded) : bytes(std::move(recorded)) {}
    // A request for more than is left fails as a whole, so a test can run a source dry at a chosen
    // draw.
    Result<void> fill(std::span<std::uint8_t> out) override
    {
        const auto taken = rest.take(out.size());
        if (!taken)
            return refuse(Kind::Rng);
        std::ranges::copy(*taken, out.begin());
        return {};
    }
    // Must stay before rest, whose initializer reads it: members are initialized in the order of
    // their declaration.
    base::Bytes bytes;
    base::Cursor rest{bytes};
};

base::Secret<32> secret(const std::string& hex)
{
    return base::Secret<32>(base::to_array<32>(unhex(hex)));
}

// The recorded exchange of one mode, up to the message that a test looks at.
struct Exchange {
    // Parsed at the first call and kept, since many tests make a new Exchange for each case.
    static const nlohmann::json& recorded()
    {
        static const auto all = nlohmann::json::parse(test::data("handshake.json"));
        return all;
    }
    // Reads an entry that both modes share, such as the seed; text reads one that belongs to the
    // mode.
    static std::string common(const char* name) { return recorded()[name].get<std::string>(); }

    explicit Exchange(std::string recorded_mode) : mode(std::move(recorded_mode)) {}

    std::string text(const char* name) const { return recorded()[mode][name].get<std::string>(); }
    base::Bytes bytes(const char* name) const { return unhex(text(name)); }
    identity::PeerIdentity phone() const
    {
        // The identity starts at byte 9 of M2, behind the version, the message type, two bytes for
        // the selected suite and the five-byte suite list. Its 1216 bytes are an ML-KEM-768 key of
        // 1184 and an X25519 key of 32.
        return identity::PeerIdentity::from_bytes(base::ByteView(bytes("m2")).subspan(9, 1216)).value();
    }
    // The suite matters in pinned mode alone; a new pairing brings the shared secret and has no
    // earlier suite to compare.
    InitiatorPin pin(Suite suite = suite_1) const
    {
        if (mode == "pairing")
            return NewPairing{secret(common("secret"))};
        return Pinned{suite, phone()};
    }

    Result<AwaitM2> start(InitiatorPin chosen)
    {
        // Draws from the entropy that read_m2 goes on with. One Exchange therefore serves one
        // handshake: a second start would get the bytes that follow and produce another M1.
        return Initiator::start(identity::StaticKey::from_seed(secret(common("seed"))), std::move(chosen), entropy);
    }
    Result<AwaitM4> read_m2(base::ByteView m2, InitiatorPin chosen)
    {
        return start(std::move(chosen)).value().read_m2(m2, entropy);
    }
    // Runs the whole handshake from the start with the recorded M2, so that only the M4 passed in
    // can be at fault.
    Result<Established> read_m4(base::ByteView m4) { return read_m2(bytes("m2"), pin()).value().read_m4(m4); }
    PendingPairing pending() { return std::get<PendingPairing>(read_m4(bytes("m4")).value()); }

    // Must stay before entropy, whose initializer looks up the recording under this mode.
    std::string mode;
    Replay entropy{bytes("entropy")};
};

TEST(Handshake, AgreesWithAnIndependentPhone)
{
    // Takes a session just established: the recorded frames are the first in their directions.
    const auto talks = [](session::Session session, const Exchange& exchange) {
        EXPECT_EQ(base::hex(session.seal(base::bytes_of("from the desktop")).value()),
                  exchange.text("frameFromDesktop"));
        const auto incoming = session.receive(exchange.bytes("frameFromPhone")).value();
        EXPECT_EQ(base::text_of(std::get<session::Message>(incoming).plaintext()), "from the phone");
    };
    for (const std::string mode : {"pairing", "pinned"}) {
        SCOPED_TRACE(mode);
        Exchange exchange(mode);
        auto await_m2 = exchange.start(exchange.pin()).value();
        EXPECT_EQ(base::hex(await_m2.m1()), exchange.text("m1"));
        auto await_m4 = std::move(await_m2).read_m2(exchange.bytes("m2"), exchange.entropy).value();
        EXPECT_EQ(base::hex(await_m4.m3()), exchange.text("m3"));
        auto established = std::move(await_m4).read_m4(exchange.bytes("m4")).value();
        if (mode == "pinned") {
            talks(std::get<session::Session>(std::move(established)), exchange);
            continue;
        }
        auto pending = std::get<PendingPairing>(std::move(established));
        const auto words = pending.sas().words();
        EXPECT_EQ(nlohmann::json(words), Exchange::recorded()[mode]["words"]);
        // The byte 0 selects places 0 and 1, so the first two words are the ones to type.
        Replay first_two({0});
        const auto check = SasCheck::make(pending.sas(), first_two).value();
        auto confirmed = std::move(pending).confirm_typed(check, std::string(words[0]) + " " + std::string(words[1]));
        EXPECT_EQ(confirmed.value().peer, exchange.phone());
        talks(std::move(confirmed->session), exchange);
    }
}

TEST(Handshake, RefusesAnOfferItCouldNotKeep)
{
    const std::pair<std::vector<Suite>, std::string_view> cases[] = {
        {{}, "malformed: suite list length"},
        {{1, 2, 3, 4, 5, 6, 7, 8, 9}, "malformed: suite list length"},
        {{1, 1, 2}, "malformed: duplicate suite"},
        {{1, 2}, "malformed: offer contains an unsupported suite"},
    };
    Exchange exchange("pairing");
    const auto key = identity::StaticKey::from_seed({});
    for (const auto& [offer, refusal] : cases)
        EXPECT_EQ(Initiator::start_with(key, exchange.pin(), offer, exchange.entropy).error().message(), refusal);
    // Neither an empty source nor one of 32 bytes is enough for start, so running dry has to come
    // back as an error in both cases.
    for (const std::size_t drawn : {0, 32}) {
        Replay dry(base::Bytes(drawn, 1));
        EXPECT_EQ(Initiator::start(key, exchange.pin(), dry).error().kind, Kind::Rng);
    }
}

TEST(Handshake, RefusesAFalseM2)
{
    using Change = std::function<void(base::Bytes&)>;
    struct Case {
        std::string_view name, mode, refusal;
        Change change;
        Suite pinned_suite = suite_1;
    };
    // Also lengthens: the recorded M2 has 3497 bytes, and a resize to 3498 adds a zero behind it.
    const auto cut = [](std::size_t size) { return [=](base::Bytes& m2) { m2.resize(size); }; };
    const auto set = [](std::size_t place, std::uint8_t value) { return [=](base::Bytes& m2) { m2[place] = value; }; };
    // Puts another suite list in the place of the recorded one, which is 9 and 1.
    const auto suites = [](base::Bytes list) {
        // A list is a count and then two bytes for a suite, so {1, 0, 2} lists suite 2 alone. The
        // recorded list takes bytes 4 to 8; a list of another length moves what follows.
        return [=](base::Bytes& m2) {
            m2.erase(m2.begin() + 4, m2.begin() + 9);
            m2.insert(m2.begin() + 4, list.begin(), list.end());
        };
    };
    // The last two rows use pairing mode, because a pinned phone with a changed identity would
    // already fail at the pin. Three bytes of 255 make two 12-bit coefficients of 4095, above the
    // ML-KEM maximum of 3328. The low-order share is the X25519 part of the first ciphertext,
    // which lies behind the identity and 1088 bytes of ML-KEM. Selecting suite 9 is refused
    // although the phone's list contains it.
    const Case cases[] = {
        {"nothing", "pinned", "malformed: truncated", cut(0)},
        {"one byte", "pinned", "malformed: truncated", cut(1)},
        {"no suite", "pinned", "malformed: truncated", cut(3)},
        {"half a suite list", "pinned", "malformed: truncated", cut(8)},
        {"one byte short", "pinned", "malformed: truncated", cut(3496)},
        {"one byte more", "pinned", "malformed: trailing bytes", cut(3498)},
        {"version 2", "pinned", "unsupported protocol version 2", set(0, 2)},
        {"M4 in its place", "pinned", "unexpected message type", set(1, 4)},
        {"no suites", "pinned", "malformed: suite list length", suites({0})},
        {"nine suites", "pinned", "malformed: suite list length",
         suites({9, 0, 1, 0, 2, 0, 3, 0, 4, 0, 5, 0, 6, 0, 7, 0, 8, 0, 9})},
        {"a suite twice", "pinned", "malformed: duplicate suite", suites({2, 0, 1, 0, 1})},
        {"suite 1 selected, not listed", "pinned", "suite negotiation downgraded", suites({1, 0, 2})},
        {"another suite selected", "pinned", "suite negotiation downgraded", set(3, 9)},
        {"paired with another suite", "pinned", "suite differs from the pairing record", [](auto&) {}, 2},
        {"another phone", "pinned", "peer identity does not match the pin", set(9, 0)},
        {"no valid identity", "pairing", "invalid KEM key or ciphertext",
         [](auto& m2) { std::fill_n(&m2[9], 3, 255); }},
        {"low-order share", "pairing", "invalid KEM key or ciphertext",
         [](auto& m2) { std::fill_n(&m2[9 + 1216 + 1088], 32, 0); }},
    };
    for (const auto& [name, mode, refusal, change, pinned_suite] : cases) {
        SCOPED_TRACE(name);
        Exchange exchange{std::string(mode)};
        auto m2 = exchange.bytes("m2");
        change(m2);
        const auto result = exchange.read_m2(m2, exchange.pin(pinned_suite));
        ASSERT_FALSE(result);
        EXPECT_EQ(result.error().message(), refusal);
    }
}

TEST(Handshake, RefusesAFalseM4)
{
    const auto m4 = Exchange("pinned").bytes("m4");
    auto longer = m4, altered = m4;
    longer.push_back(0);
    altered.back() ^= 1;
    // The M4 of the pairing has the right length but belongs to other keys, so it gets as far as
    // the confirmation and fails there.
    const std::pair<base::Bytes, std::string_view> cases[] = {
        {{m4.begin(), m4.end() - 1}, "malformed: truncated"},
        {longer, "malformed: trailing bytes"},
        {altered, "key confirmation failed"},
        {Exchange("pairing").bytes("m4"), "key confirmation failed"},
    };
    for (const auto& [bytes, refusal] : cases)
        EXPECT_EQ(Exchange("pinned").read_m4(bytes).error().message(), refusal);
}

TEST(Sas, TakesElevenBitsAWord)
{
    const auto words = [](std::string_view first_bytes) {
        auto digest = unhex(first_bytes);
        digest.resize(32, 0x3f); // what is behind the 66th bit doesn't count
        std::string out;
        for (const auto word : Sas(base::to_array<32>(digest)).words())
            out += std::string(word) + " ";
        return out;
    };
    EXPECT_EQ(words("000000000000000000"), "abandon abandon abandon abandon abandon abandon ");
    EXPECT_EQ(words("ffffffffffffffffff"), "zoo zoo zoo zoo zoo zoo ");
    // Six words take 66 bits, eight bytes and two bits. In 0020 the eleventh bit is the first one
    // set, which makes the first index 1, the second word of the list.
    EXPECT_EQ(words("002000000000000000"), "ability abandon abandon abandon abandon abandon ");
}

TEST(SasCheck, AsksForTwoPlacesEachEquallyLikely)
{
    const auto places = [](base::Bytes drawn) -> std::string {
        Replay entropy(std::move(drawn));
        const auto check = SasCheck::make(Sas(base::Digest{}), entropy);
        if (!check)
            return check.error().message();
        return std::to_string(check->first_position()) + std::to_string(check->second_position());
    };
    // Six places give 15 pairs, and a byte selects one by its remainder: 15 gives pair 0, 239
    // gives pair 14, places 4 and 5. Bytes from 240 up are drawn again, as they would make the
    // first pair likelier than the others.
    EXPECT_EQ(places({0}), "01");
    EXPECT_EQ(places({15}), "01");
    EXPECT_EQ(places({239}), "45");
    base::Bytes high(63, 255);
    high.push_back(1);
    EXPECT_EQ(places(high), "02");
    // Now 64 unusable bytes come first. The draw gives up there, although a usable 1 follows; were
    // 240 accepted, the answer would be "01".
    high.back() = 240;
    high.push_back(1);
    EXPECT_EQ(places(high), "randomness unavailable");
    EXPECT_EQ(places({}), "randomness unavailable");
}

TEST(SasCheck, JudgesWhatIsTyped)
{
    // Case and the kind of white space don't matter, not even an em space. Being well formed says
    // nothing of whether the words are the right ones.
    for (const auto* typed : {"abandon zoo", "  ABANDON\tZoo  ", "zoo\u2003abandon"})
        EXPECT_TRUE(SasCheck::is_well_formed(typed)) << typed;
    for (const auto* typed : {"", "abandon", "abandon zoo able", "abandon zooo", "abandon, zoo", "abando zoo", "n zoo"})
        EXPECT_FALSE(SasCheck::is_well_formed(typed)) << typed;

    // The recorded words begin with "type broccoli".
    const auto outcome = [](std::optional<std::string_view> typed, std::optional<Sas> other = {}) -> std::string {
        Exchange exchange("pairing");
        auto pending = exchange.pending();
        Replay first_two({0});
        const auto check = SasCheck::make(other.value_or(pending.sas()), first_two).value();
        const auto confirmed = std::move(pending).confirm_typed(check, typed);
        return confirmed ? "confirmed" : confirmed.error().message();
    };
    const std::string mismatch = "SAS words do not match";
    EXPECT_EQ(outcome("Type  broccoli"), "confirmed");
    EXPECT_EQ(outcome("broccoli type"), mismatch);
    EXPECT_EQ(outcome("type"), mismatch);
    EXPECT_EQ(outcome("type broccoli broccoli"), mismatch);
    // These are the right words for the check itself, so the refusal shows that the check is also
    // held against the pairing.
    EXPECT_EQ(outcome("abandon abandon", Sas(base::Digest{})), mismatch) << "a check made for another pairing";
    EXPECT_EQ(outcome({}), "Keldo shows no SAS words");
}

TEST(PairingInvite, ServesOneHandshake)
{
    const auto key = identity::StaticKey::from_seed({}).public_key();
    Replay entropy(base::Bytes(64, 7));
    EXPECT_EQ(PairingInvite::make(key, std::string(65, 'x'), entropy).error().message(),
              "malformed: pairing name too long");

    auto invite = PairingInvite::make(key, std::string(64, 'x'), entropy).value();
    // Has to be read before take_secret, after which the invite gives out neither the code nor the
    // secret. Until then qr may be called repeatedly and gives the same content.
    const auto shown = invite.qr().value();
    EXPECT_EQ(shown.fingerprint, identity::fingerprint(key));
    EXPECT_EQ(shown.to_cbor(), invite.qr().value().to_cbor());
    EXPECT_TRUE(base::equal(invite.take_secret().value(), shown.psk));
    EXPECT_EQ(invite.qr().error().message(), "pairing secret already used");
    EXPECT_EQ(invite.take_secret().error().message(), "pairing secret already used");
}

} // namespace
