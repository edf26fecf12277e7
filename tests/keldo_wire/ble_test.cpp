/*
 * Checks the framing of messages on a byte stream: frame puts a 4-byte big-endian length in front,
 * and StreamDecoder finds the messages again from pieces of whatever size. The decoder keeps
 * unfinished input between calls to push, and a refusal closes it for good.
 */
#include "keldo_wire/ble.h"
#include "tests/support.h"

#include <gtest/gtest.h>

using namespace keldo_wire;
using ble::StreamDecoder;
using test::unhex;

namespace
{

using Messages = std::vector<base::Bytes>;

TEST(Frame, PutsTheLengthInFront)
{
    EXPECT_EQ(ble::frame(unhex("ab")), unhex("00000001ab"));
    EXPECT_EQ(ble::frame({}).error().message(), "malformed: zero-length message");
    EXPECT_TRUE(ble::frame(base::Bytes(ble::max_message)));
    EXPECT_EQ(ble::frame(base::Bytes(ble::max_message + 1)).error().message(), "size limit exceeded: ble message");
}

TEST(StreamDecoder, FindsTheSameMessagesHoweverTheyArrive)
{
    const auto stream = unhex("0000000201020000000103");
    const Messages expected{{1, 2}, {3}};
    // Piece sizes run from single bytes to the whole 11, so cuts fall inside lengths as well as
    // inside messages.
    for (std::size_t piece = 1; piece <= stream.size(); ++piece) {
        StreamDecoder decoder(4096);
        Messages found;
        for (std::size_t at = 0; at < stream.size(); at += piece) {
            // The first message ends after 4 + 2 = 6 bytes, the one place inside the stream where
            // nothing is pending.
            EXPECT_EQ(decoder.at_boundary(), at == 0 || at == 6);
            auto messages = decoder.push(base::ByteView(stream).subspan(at, std::min(piece, stream.size() - at)));
            ASSERT_TRUE(messages);
            std::ranges::move(*messages, std::back_inserter(found));
        }
        EXPECT_EQ(found, expected) << "in pieces of " << piece;
        EXPECT_TRUE(decoder.at_boundary());
    }
}

TEST(StreamDecoder, RefusesLengthsForGood)
{
    StreamDecoder zero(4096);
    // The first message here is complete, but the zero length behind it makes the whole push fail.
    EXPECT_EQ(zero.push(unhex("000000010100000000")).error().message(), "malformed: zero-length message");
    EXPECT_EQ(zero.push(unhex("0000000101")).error().kind, Kind::SessionClosed);

    StreamDecoder decoder(4096);
    EXPECT_EQ(decoder.push(*ble::frame(base::Bytes(4096)))->size(), 1);
    decoder.set_max_length(ble::max_message);
    EXPECT_EQ(decoder.push(*ble::frame(base::Bytes(4097)))->size(), 1);
    // The limit can be lowered between messages. 1001 in hex is 4097, refused from the length
    // alone, before any content arrives.
    decoder.set_max_length(4096);
    EXPECT_EQ(decoder.push(unhex("00001001")).error().message(), "size limit exceeded: ble message");
}

} // namespace
