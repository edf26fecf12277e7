/*
 * Tests the encoder that cuts a message into UR texts and the decoder that puts it together again
 * from whatever a camera catches. Messages come from a fixed byte pattern, so results can be
 * compared with stored hashes and with the input. A decoder carries state from text to text: it
 * ignores what follows completion, gives its message out once, survives foreign texts, but stays
 * failed after a bad checksum or too many parts. Refusals are compared by their full wording,
 * which also fixes which check comes first.
 */
#include "base/hash.h"
#include "base/hex.h"
#include "base/text.h"
#include "keldo_wire/bytewords.h"
#include "keldo_wire/qr.h"
#include "tests/support.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using namespace keldo_wire;
using namespace keldo_wire::qr;
using test::unhex;

namespace
{

// The first term alone repeats after 256 bytes, which would make all full fragments of 512 bytes
// equal and hide a mix-up. The second adds 17 for each block: byte 0 is 0, byte 1 is 31, and byte
// 256 is 17 instead of 0 again. The stored hashes of the known texts depend on this formula.
base::Bytes message_of(std::size_t length)
{
    base::Bytes message(length);
    for (std::size_t i = 0; i < length; ++i)
        message[i] = static_cast<std::uint8_t>(31 * i + 17 * (i >> 8));
    return message;
}

// Throws when the encoder refuses the lengths, so tests of such refusals call UrEncoder::make
// themselves.
UrEncoder encoder_of(const base::Bytes& message, std::size_t max_fragment_length)
{
    return UrEncoder::make(UrType::CryptoPsbt, message, max_fragment_length).value();
}

// Turns success into a word of its own, so that one column of a table can expect either acceptance
// or a certain error.
std::string refusal(const Result<UrProgress>& result)
{
    return result ? "accepted" : result.error().message();
}

// A part with the fields given as hex, under indices that may say something else.
std::string part(std::string_view indices, std::string_view hex)
{
    // The body passes through the real bytewords encoder, so a refusal of such a part comes from
    // its indices or its CBOR and not from its letters.
    return fmt::format("ur:bytes/{}/{}", indices, bytewords::encode(unhex(hex)));
}

TEST(Ur, WritesTheTextsThatOthersWrite)
{
    const auto cases = nlohmann::json::parse(test::data("ur_parts.json"));
    for (const auto& known : cases) {
        SCOPED_TRACE(known["message_length"]);
        auto encoder = encoder_of(message_of(known["message_length"]), known["max_fragment_length"]);
        std::string lines, last;
        for (int i = 0; i < known["parts"]; ++i) {
            last = encoder.next_part().value();
            // The hash covers the texts joined by line feeds, with none after the last one. The
            // last text is also compared in the clear, which shows at once how a wrong text
            // differs.
            lines += (lines.empty() ? "" : "\n") + last;
        }
        EXPECT_EQ(last, known["last"].get<std::string>());
        EXPECT_EQ(base::hex(base::sha256(base::bytes_of(lines))), known["sha256_of_lines"].get<std::string>());
    }
}

TEST(Ur, ReadsWhatACameraBrings)
{
    struct Case {
        std::string name;
        std::size_t length, max_fragment_length;
        // Tells whether the camera catches the part with this sequence number, counted from 1.
        bool (*seen)(int sequence);
    };
    // The sizes are chosen for their fragment counts. 2001 bytes at 2000 need a second fragment
    // for one byte. 5000 at 50 make 100 fragments, so dropping parts 1 to 100 leaves only the
    // parts that follow the plain run. 524288 at 512 make 1024, the largest count allowed, and
    // skipping part 1024 withholds the last fragment until a later part brings it.
    const Case cases[] = {
        {"one fragment", 1, 2000, [](int) { return true; }},
        {"all parts", 2001, 2000, [](int) { return true; }},
        {"every third part missed", 30000, 100, [](int i) { return i % 3 != 0; }},
        {"the plain fragments missed", 5000, 50, [](int i) { return i > 100; }},
        {"the last fragment missed for long", 524288, 512, [](int i) { return i != 1024; }},
    };
    for (const auto& [name, length, max_fragment_length, seen] : cases) {
        SCOPED_TRACE(name);
        const auto message = message_of(length);
        auto encoder = encoder_of(message, max_fragment_length);
        UrDecoder decoder;
        UrProgress progress;
        // The bound of 5000 turns a decoder that never completes into a failed test instead of an
        // endless loop.
        for (int i = 1; !progress.complete && i < 5000; ++i) {
            const auto text = encoder.next_part().value();
            if (seen(i))
                progress = decoder.receive(i % 2 != 0 ? text : base::uppercase(text)).value();
        }
        // Once complete, the decoder no longer looks at the text: this one has no valid scheme and
        // would otherwise be refused.
        EXPECT_EQ(refusal(decoder.receive("whatever comes after the end")), "accepted");
        const auto read = decoder.into_message();
        ASSERT_TRUE(read);
        EXPECT_EQ(read->type, UrType::CryptoPsbt);
        EXPECT_EQ(read->body, message);
        // The message is moved out to the first caller, and a second call finds nothing.
        EXPECT_FALSE(decoder.into_message());
    }
}

TEST(Ur, CountsTheFragmentsThatAreKnown)
{
    auto encoder = encoder_of(message_of(400), 100);
    const auto first = encoder.next_part().value();
    const auto second = encoder.next_part().value();
    UrDecoder decoder;
    // 400 bytes at 100 make four fragments. Progress counts distinct fragments and not texts
    // received, so showing the first part twice leaves it at 1 of 4.
    EXPECT_EQ(decoder.receive(first), (UrProgress{false, 1, 4}));
    EXPECT_EQ(decoder.receive(first), (UrProgress{false, 1, 4}));
    EXPECT_EQ(decoder.receive(second), (UrProgress{false, 2, 4}));
}

TEST(Ur, GoesOnAfterForeignTexts)
{
    const auto message = message_of(300);
    auto encoder = encoder_of(message, 100);
    UrDecoder decoder;
    ASSERT_TRUE(decoder.receive(encoder.next_part().value()));

    struct Case {
        std::string name, text, refusal;
    };
    // The 299 bytes also make three fragments of up to 100, so a matching count alone must not let
    // the part in. The second case has the very same message and differs only in its type.
    const Case cases[] = {
        {"another message", encoder_of(message_of(299), 100).next_part().value(), "UR: part from a different message"},
        {"another type", UrEncoder::make(UrType::Psbt, message, 100)->next_part().value(),
         "UR: part from a different message"},
        {"a single text", encode_single(UrType::Bytes, message).value(), "UR: single-part UR during a multi-part scan"},
        {"a web address", "https://example.org", "UR: scheme"},
    };
    for (const auto& [name, text, expected] : cases) {
        SCOPED_TRACE(name);
        EXPECT_EQ(refusal(decoder.receive(text)), expected);
    }

    // None of the refusals may have touched the state: the two parts still missing must complete
    // the original message.
    ASSERT_TRUE(decoder.receive(encoder.next_part().value()));
    EXPECT_TRUE(decoder.receive(encoder.next_part().value())->complete);
    EXPECT_EQ(decoder.into_message()->body, message);
}

TEST(Ur, RefusesParts)
{
    // Fields: sequence 1, 2 fragments, 3 bytes of message, checksum 0, two bytes of fragment.
    constexpr auto sound = "85010203004261ff";
    struct Case {
        std::string name, text, refusal;
    };
    // The checks run in a visible order. 4296 characters pass the size limit and fail at the
    // scheme, while 4297 fail at the size. A count of 1025 in the header is refused for its size
    // although it also disagrees with the indices. The number of fragments must fit the lengths: 3
    // bytes in pieces of 2 need 2, but 2 bytes need 1 and 5 bytes need 3, so announcing 2 for
    // either is refused.
    const Case cases[] = {
        {"sound", part("1-2", sound), "accepted"},
        {"leading zero", part("01-2", sound), "accepted"},
        {"empty", "", "UR: scheme"},
        {"space before", " ur:bytes/aeaeaeae", "UR: scheme"},
        {"longest", std::string(4296, 'x'), "UR: scheme"},
        {"too long", std::string(4297, 'x'), "size limit exceeded: UR part"},
        {"not ASCII", "ur:bytes/\xc3\xa9", "UR: non-ASCII"},
        {"no type", "ur:bytes", "UR: missing type"},
        {"unknown type", "ur:words/aeaeaeae", "UR: unknown type"},
        {"blind signing", "ur:SUI-sign-hash-request/aeaeaeae",
         "UR: sui-sign-hash-request refused: signing a bare hash is blind signing"},
        {"viewing key", "ur:zcash-unified-full-viewing-key/aeaeaeae",
         "UR: zcash-unified-full-viewing-key is export-only"},
        {"empty message", "ur:bytes/aeaeaeae", "UR: empty message"},
        {"wrong checksum", "ur:bytes/aeaeaeaeae", "UR: bytewords"},
        {"odd number of letters", "ur:bytes/aeaeaeaea", "UR: bytewords"},
        {"too few letters", "ur:bytes/aeaeae", "UR: bytewords"},
        {"letters of no word", "ur:bytes/aaaeaeae", "UR: bytewords"},
        {"no letters", "ur:bytes/ae!eaeae", "UR: bytewords"},
        {"wrong checksum in a part", "ur:bytes/1-2/aeaeaeaeae", "UR: bytewords"},
        {"no dash", part("12", sound), "UR: indices"},
        {"sequence 0", part("0-2", sound), "UR: indices"},
        {"count 0", part("1-0", sound), "UR: indices"},
        {"11 digits", part("00000000001-2", sound), "UR: indices"},
        {"sign", part("+1-2", sound), "UR: indices"},
        {"two dashes", part("1-2-3", sound), "UR: indices"},
        {"33 bits", part("1-4294967296", sound), "UR: indices"},
        {"1025 fragments announced", part("1-1025", sound), "size limit exceeded: UR fragment count"},
        {"other sequence", part("2-2", sound), "UR: URI indices disagree with part header"},
        {"other count", part("1-3", sound), "UR: URI indices disagree with part header"},
        {"trailing byte", part("1-2", "85010203004261ff00"), "CBOR: trailing bytes"},
        {"cut", part("1-2", "85010203004261"), "CBOR: truncated"},
        {"no array", part("1-2", "01"), "UR: part header"},
        {"four fields", part("1-2", "8401020300"), "UR: part header"},
        {"text for a number", part("1-2", "85010260004261ff"), "UR: part header"},
        {"33-bit checksum", part("1-2", "850102031b00000001000000004261ff"), "UR: part header"},
        {"number for the fragment", part("1-2", "850102030000"), "UR: part header"},
        {"empty fragment", part("1-2", "850102030040"), "UR: part header"},
        {"sequence 0 in the header", part("1-2", "85000203004261ff"), "UR: part header"},
        {"1025 fragments", part("1-2", "850119040103004261ff"), "size limit exceeded: UR fragment count"},
        {"message above the limit", part("1-2", "8501021a00080001004261ff"), "size limit exceeded: UR message"},
        {"a fragment too many", part("1-2", "85010202004261ff"), "UR: fragment count inconsistent with lengths"},
        {"a fragment too few", part("1-2", "85010205004261ff"), "UR: fragment count inconsistent with lengths"},
    };
    // Each text meets a fresh decoder, so no case depends on the one before it.
    for (const auto& [name, text, expected] : cases) {
        SCOPED_TRACE(name);
        EXPECT_EQ(refusal(UrDecoder().receive(text)), expected);
    }
}

TEST(Ur, GivesUpOnAMessageThatNeverCompletes)
{
    const auto message = message_of(20);
    auto encoder = encoder_of(message, 10);
    // Predicts which fragments the encoder mixes into each part. It must be given the same
    // fragment count, 20 / 10 = 2, and the checksum of the same message.
    const fountain::Mixer mixer(2, base::crc32(message));
    UrDecoder decoder;
    int accepted = 0;
    std::string outcome = "accepted";
    for (std::uint32_t sequence = 1; outcome == "accepted"; ++sequence) {
        // Has to be called even for parts that are then skipped, or the encoder would fall behind
        // the sequence number asked of the mixer.
        const auto text = encoder.next_part().value();
        if (mixer(sequence) != fountain::Mixer::Mix(1))
            continue; // only the first fragment ever arrives
        outcome = refusal(decoder.receive(text));
        accepted += outcome == "accepted";
    }
    // Parts that bring nothing new are accepted but still counted: four for each of the 2
    // fragments plus 64 make 72, and the next one is refused.
    EXPECT_EQ(accepted, 4 * 2 + 64);
    EXPECT_EQ(outcome, "size limit exceeded: UR parts");
    // Giving up is final for this decoder. Even a sound text gets no further, unlike after a
    // foreign text.
    EXPECT_EQ(refusal(decoder.receive(encode_single(UrType::Bytes, message).value())), "UR: decoder failed; reset");
}

TEST(Ur, RefusesAMessageWithAWrongChecksum)
{
    UrDecoder decoder;
    // The announced checksum of 0 can only be judged when both fragments are there, so the first
    // part is accepted and the refusal comes with the second.
    ASSERT_TRUE(decoder.receive(part("1-2", "85010203004261ff")));
    EXPECT_EQ(refusal(decoder.receive(part("2-2", "85020203004261ff"))), "UR: reassembled message invalid");
    EXPECT_EQ(refusal(decoder.receive(part("1-2", "85010203004261ff"))), "UR: decoder failed; reset");
    EXPECT_FALSE(decoder.into_message());
}

TEST(Ur, BoundsWhatItWrites)
{
    struct Case {
        std::string name;
        std::size_t length, max_fragment_length;
        std::string refusal;
    };
    // 524289 is one byte above the message limit and 2001 one above the longest fragment. In the
    // last case both lengths are allowed on their own, but 524288 / 500 rounds up to 1049
    // fragments, more than 1024.
    const Case cases[] = {
        {"nothing", 0, 100, "UR: empty message"},
        {"too much", 524289, 2000, "size limit exceeded: UR message"},
        {"no fragment length", 1, 0, "UR: fragment length out of range"},
        {"long fragments", 1, 2001, "UR: fragment length out of range"},
        {"1049 fragments", 524288, 500, "size limit exceeded: UR fragment count"},
    };
    for (const auto& [name, length, max_fragment_length, expected] : cases) {
        SCOPED_TRACE(name);
        const auto encoder = UrEncoder::make(UrType::Bytes, message_of(length), max_fragment_length);
        ASSERT_FALSE(encoder);
        EXPECT_EQ(encoder.error().message(), expected);
    }
    // The wanted length is kept while it gives at most 1024 fragments: 204800 / 200 is exactly
    // 1024. One byte more would need 1025, so the length grows to 201. The largest message gets
    // 512, again 1024 fragments.
    EXPECT_EQ(fragment_length_for(204800, 200), 200);
    EXPECT_EQ(fragment_length_for(204801, 200), 201);
    EXPECT_EQ(encoder_of(message_of(524288), fragment_length_for(524288, 200)).fragment_count(), 1024);

    // "ur:crypto-psbt/" and the checksum leave room for 2136 bytes.
    EXPECT_EQ(encode_single(UrType::CryptoPsbt, message_of(2136))->size(), 4295);
    // Each byte takes two letters and the checksum adds four bytes: 15 + 2 * (2136 + 4) = 4295.
    // One byte more makes 4297, above the limit of 4296.
    EXPECT_EQ(encode_single(UrType::CryptoPsbt, message_of(2137)).error().message(),
              "size limit exceeded: single-part UR; use UrEncoder");
}

TEST(Ur, KnowsItsTypesByTheirExactNames)
{
    // from_str compares exactly, so capitals make a name unknown here. Capitals in a scanned text
    // are accepted because the decoder deals with them before it looks up the type.
    EXPECT_EQ(UrType::from_str("keldo-near-nep413-signature"), UrType::KeldoNearNep413Signature);
    EXPECT_EQ(UrType::from_str("Eth-Sign-Request").error().message(), "UR: unknown type");
    EXPECT_EQ(UrType::from_str("sui-sign-hash-request").error().message(),
              "UR: sui-sign-hash-request refused: signing a bare hash is blind signing");
}

} // namespace
