/*
 * Seals frames at one end of a session and receives them at the other, to pin down the frame
 * format, the refusals and the end of a session. A Pair holds two ends with the same keys in
 * opposite order, so that one opens what the other seals. Frames are numbered from 0 in each
 * direction and taken in that order alone. A bad frame or a close ends the session for receiving
 * and sealing alike, while a plaintext that is too long is refused and leaves it open.
 */
#include "keldo_wire/session.h"
#include "tests/support.h"

#include <functional>

#include <gtest/gtest.h>
#include <sodium.h>

using namespace keldo_wire;
using namespace keldo_wire::session;

namespace
{

base::Secret<32> key(std::uint8_t byte)
{
    base::ByteArray<32> bytes;
    bytes.fill(byte);
    return base::Secret<32>(bytes);
}

// Both ends of one exchange.
struct Pair {
    identity::PeerIdentity peer =
        identity::PeerIdentity::from_bytes(identity::StaticKey::from_seed(key(9)).public_key()).value();
    Session desktop{key(1), key(2), base::Digest{3}, peer};
    Session phone{key(2), key(1), base::Digest{3}, peer};
};

// std::get throws if a close came in place of a message, so a test that uses this also checks that
// data arrived.
base::Bytes text(const Result<Incoming>& incoming)
{
    return base::copy(std::get<Message>(incoming.value()).plaintext());
}

TEST(Session, CarriesMessagesBothWaysUntilTheClose)
{
    Pair ends;
    const auto frame = ends.desktop.seal(base::bytes_of("hello")).value();
    // Node's chacha20-poly1305 with the same key, nonce and associated data.
    EXPECT_EQ(base::hex(frame), "01100000000000000000694221bd8185a6073da1a8bd8bae12bc0e8cb665b0");
    EXPECT_EQ(text(ends.phone.receive(frame)), base::copy(base::bytes_of("hello")));
    EXPECT_EQ(text(ends.phone.receive(ends.desktop.seal({}).value())), base::Bytes{});
    EXPECT_EQ(text(ends.desktop.receive(ends.phone.seal(frame).value())), frame);

    // The close ends the desktop's side in both directions: the same frame again is refused for
    // the closed session, not for its number.
    const auto close = ends.phone.seal_typed(FrameType::Close, {}).value();
    EXPECT_TRUE(std::holds_alternative<Closed>(ends.desktop.receive(close).value()));
    EXPECT_EQ(ends.desktop.receive(close).error().kind, Kind::SessionClosed);
    EXPECT_EQ(ends.desktop.seal({}).error().kind, Kind::SessionClosed);
}

TEST(Session, EndsAtTheFirstBadFrame)
{
    struct Case {
        std::string_view name, refusal;
        std::function<base::Bytes(Pair&)> frame;
    };
    // A "hello" frame has 31 bytes: 10 of header, 5 of text and 16 of tag. Place 0 is thus the
    // version, 1 the type, 12 lies in the text and 30 is the last byte of the tag. The inner
    // function copies place and value, because it runs after this call has returned.
    const auto altered = [](std::size_t place, std::uint8_t value) {
        return [=](Pair& ends) {
            auto frame = ends.phone.seal(base::bytes_of("hello")).value();
            frame[place] = value;
            return frame;
        };
    };
    const Case cases[] = {
        {"25 bytes", "malformed: short frame", [](Pair&) { return base::Bytes(25, 1); }},
        {"too long", "size limit exceeded: frame", [](Pair&) { return base::Bytes(max_frame + 1); }},
        {"version 2", "unsupported protocol version 2", altered(0, 2)},
        {"type 18", "unexpected message type", altered(1, 18)},
        {"data turned into close", "frame authentication failed", altered(1, 17)},
        {"altered text", "frame authentication failed", altered(12, 0)},
        {"altered tag", "frame authentication failed", altered(30, 0)},
        {"a later frame", "frame out of sequence: expected 0, got 1",
         [](Pair& ends) {
             // This frame takes number 0 and is never delivered, so the desktop still expects 0
             // when number 1 arrives.
             EXPECT_TRUE(ends.phone.seal({}));
             return ends.phone.seal({}).value();
         }},
        {"close with data", "malformed: close carries data",
         [](Pair& ends) { return ends.phone.seal_typed(FrameType::Close, base::bytes_of("x")).value(); }},
        {"another session's frame", "frame authentication failed",
         [](Pair& ends) { return Session(key(2), key(1), base::Digest{4}, ends.peer).seal({}).value(); }},
        {"its own frame sent back", "frame authentication failed",
         [](Pair& ends) { return ends.desktop.seal({}).value(); }},
    };
    for (const auto& [name, refusal, frame] : cases) {
        SCOPED_TRACE(name);
        Pair ends;
        const auto incoming = ends.desktop.receive(frame(ends));
        ASSERT_FALSE(incoming);
        EXPECT_EQ(incoming.error().message(), refusal);
        // The frame of a fresh Pair has the right keys and number 0, so nothing but the ended
        // session can be the reason for refusing it.
        EXPECT_EQ(ends.desktop.receive(Pair().phone.seal({}).value()).error().kind, Kind::SessionClosed);
        EXPECT_EQ(ends.desktop.seal({}).error().kind, Kind::SessionClosed);
    }
}

TEST(Session, RefusesAFrameReceivedTwice)
{
    Pair ends;
    const auto frame = ends.phone.seal({}).value();
    EXPECT_TRUE(ends.desktop.receive(frame));
    EXPECT_EQ(ends.desktop.receive(frame).error().message(), "frame out of sequence: expected 1, got 0");
}

TEST(Session, BoundsThePlaintextAndStaysOpen)
{
    Pair ends;
    const base::Bytes large(max_plaintext + 1, 7);
    EXPECT_EQ(ends.desktop.seal(large).error().message(), "size limit exceeded: frame plaintext");
    // The refused seal must not have used up a number: the phone expects 0 here.
    const auto frame = ends.desktop.seal(base::ByteView(large).first(max_plaintext)).value();
    EXPECT_EQ(frame.size(), max_frame);
    EXPECT_EQ(text(ends.phone.receive(frame)).size(), max_plaintext);
}

TEST(Session, EncryptsWithTheFastestCodeThatLibsodiumHas)
{
    // sodium_init picks the implementations that suit the processor. It returns 0 when it does the
    // work itself and 1 when that was done earlier, so 1 shows that something had already called
    // it.
    EXPECT_EQ(sodium_init(), 1) << "it was not started before";
}

} // namespace
