/*
 * Feeds the table of records with sound and damaged bodies. Files of valid bodies are matched to
 * their readers by name, and each must come back unchanged when written. The same bodies are then
 * cut short, changed by one bit or given absurd counts, while a table of handwritten bodies fixes
 * the exact wording of refusals. Separate tests cover the tags of the two PSBT types and the size
 * limit of a PCZT.
 */
#include "tests/keldo_wire/records.h"
#include "tests/support.h"

#include <algorithm>
#include <filesystem>
#include <string>

#include <fmt/format.h>
#include <gtest/gtest.h>

using namespace keldo_wire;
using test::repeat;
using test::unhex;

namespace
{

// Throws for an unknown name, so a misspelt file or table row fails its test instead of being
// passed over.
test::Rewrite reader_of(std::string_view name)
{
    const auto* const record = std::ranges::find(test::records, name, &test::Record::name);
    if (record == std::end(test::records))
        throw std::invalid_argument("no record is named " + std::string(name));
    return record->rewrite;
}

struct Body {
    std::string file;
    base::Bytes bytes;
    test::Rewrite read;
};

// Valid bodies, written by an independent encoder. The name of a file, up to the first ".", is the type of its record.
std::vector<Body> valid_bodies()
{
    std::vector<Body> bodies;
    // The order of a directory is unspecified, so tests must not rely on it and name the file in
    // their messages.
    for (const auto& entry : std::filesystem::directory_iterator(TEST_DATA "records")) {
        const auto file = entry.path().filename().string();
        const auto content = test::data("records/" + file);
        // The content dies at the end of each round, so its bytes are copied into the body. A file
        // called "psbt.x" would get the reader of "psbt".
        bodies.push_back({file, base::copy(base::bytes_of(content)), reader_of(file.substr(0, file.find('.')))});
    }
    return bodies;
}

// A byte string of so many bytes, with a head of two size bytes.
std::string blob(int size, std::string_view byte = "aa")
{
    // The head is the byte 59 and four hex digits, so 65 gives 590041 and 3310 gives 590cee. Sizes
    // above 65535 would need more digits and spoil the head.
    return fmt::format("59{:04x}", size) + repeat(byte, size);
}

TEST(Records, WriteBackWhatTheyRead)
{
    const auto bodies = valid_bodies();
    // Keeps the loop from passing with few or no files.
    ASSERT_GE(bodies.size(), std::size(test::records));
    for (const auto& [file, body, read] : bodies) {
        SCOPED_TRACE(file);
        const auto written = read(body);
        ASSERT_TRUE(written) << written.error().message();
        // A record without a writer gives nothing back, and value_or then compares the body with
        // itself. For those records only the successful reading is tested.
        EXPECT_EQ(base::hex(written->value_or(body)), base::hex(body));
    }
}

TEST(Records, RefuseWhatTheTableOfTheirFieldsRefuses)
{
    // The smallest keypath: tag 304 around a map whose key 1 is an empty list of components. The
    // ids below are tag 37 around 16 bytes, and around 15 for the wrong one.
    const std::string path = "d90130a10180";
    const std::string id = "d82550" + repeat("11", 16);
    const std::string short_id = "d8254f" + repeat("11", 15);
    struct Case {
        std::string_view record, name;
        std::string hex;
        std::string_view refusal;
    };
    // Some bodies have two faults, to fix which one is reported. A Solana id of 15 bytes is
    // refused before the missing data is noticed, but in a post-quantum signature the short key is
    // reported and not the short id, although the id comes first. The NEP-413 recipient shows that
    // the limit counts bytes: 32 letters of two bytes and one of a single byte are 33 characters
    // but 65 bytes.
    const Case cases[] = {
        {"psbt", "the other type's tag",
         "d90136"
         "4570736274ff",
         "PSBT tag does not match the UR type"},
        {"crypto-psbt", "a text in its tag", "d9013660", "expected byte string"},
        {"crypto-psbt", "half the magic", "4470736274", "missing PSBT magic"},
        {"zcash-pczt", "nothing in it", "a10140", "missing PCZT magic"},
        {"zcash-pczt", "a second key", "a2014002f6", "unexpected map key"},
        {"zcash-accounts", "an account without its tag", "a201400281a201600200", "expected tag 49203 UFVK"},
        {"zcash-accounts", "account 2^32", "a201400281d9c033a20160021b0000000100000000", "account index"},

        {"sol-sign-request", "an id of 15 bytes and no data", "a101" + short_id, "UUID must be 16 bytes"},
        {"sol-sign-request", "no sign type", "a2024003" + path, "missing required key"},
        {"sol-sign-request", "sign type 0", "a3024003" + path + "0600", "unknown sol sign type"},
        {"sol-sign-request", "sign type 3", "a3024003" + path + "0603", "unknown sol sign type"},
        {"sol-signature", "65 bytes", "a102" + blob(65), "sol signature length"},

        {"near-sign-request", "data as text", "a10260", "near sign data"},
        {"near-sign-request", "no transaction", "a10280", "empty near sign data"},
        {"near-sign-request", "a text among the transactions", "a102824060", "expected byte string"},
        {"near-signature", "no signature", "a10280", "no near signature"},
        {"near-signature", "65 bytes", "a10281" + blob(65), "near signature length or tag"},
        {"near-signature", "the long form with another tag", "a10281" + blob(3310, "03"),
         "near signature length or tag"},
        {"keldo-near-nep413-request", "a short nonce and no id", "a10340", "NEP-413 nonce must be 32 bytes"},
        {"keldo-near-nep413-request", "no id", "a103" + blob(32), "missing required key"},
        {"keldo-near-nep413-request", "a message of 65537 bytes",
         "a303" + blob(32) + "01" + id + "027a00010001" + repeat("61", 65537), "NEP-413 message too long"},
        {"keldo-near-nep413-request", "a recipient of 33 characters and 65 bytes",
         "a403" + blob(32) + "01" + id + "0260047841" + repeat("c3bc", 32) + "61", "NEP-413 recipient too long"},
        {"keldo-near-nep413-signature", "a key of 33 bytes", "a301" + id + "02" + blob(64) + "03" + blob(33),
         "NEP-413 public key must be 32 bytes"},

        {"sui-sign-request", "a path outside a list", "a2024003" + path, "expected keypath array"},
        {"sui-sign-request", "no path", "a202400380", "no derivation path"},
        {"sui-sign-request", "an address outside a list", "a302400381" + path + "0440", "expected array"},
        {"sui-signature", "65 bytes", "a102" + blob(65), "sui signature length"},
        {"sui-signature", "a flag before an Ed25519 key", "a202" + blob(64) + "03" + blob(33, "00"),
         "sui public key encoding"},
        {"sui-signature", "a key off the curve", "a202" + blob(64) + "03" + blob(33, "03"), "sui public key encoding"},

        {"cosmos-sign-request", "data type 5", "a202400305", "unknown cosmos data type"},
        {"cosmos-sign-request", "a path outside a list", "a30240030104" + path, "expected keypath array"},
        {"cosmos-sign-request", "no path", "a3024003010480", "no derivation path"},
        {"cosmos-sign-request", "an address as bytes", "a4024003010481" + path + "058140", "expected text"},
        {"cosmos-signature", "65 bytes", "a102" + blob(65), "cosmos signature length"},
        {"cosmos-signature", "no public key", "a102" + blob(64), "missing required key"},

        {"tron-sign-request", "data type 3", "a202400303", "unknown tron data type"},
        {"tron-sign-request", "a list of paths", "a3024003010481" + path, "expected tag 304 keypath"},
        {"tron-signature", "64 bytes", "a102" + blob(64), "tron signature length"},

        {"keldo-pq-signature", "another scheme", "a10202", "unknown PQ scheme"},
        {"keldo-pq-signature", "a short key and a short id",
         "a4" + ("01" + short_id) + "020103" + blob(3309) + "04" + blob(1951), "ML-DSA-65 length"},
        {"keldo-pq-signature", "a public key's record", "a2010102" + blob(1952), "expected unsigned integer"},
        {"keldo-pq-public-key", "a path without its tag", "a3010102" + blob(1952) + "03a10180",
         "expected tag 304 keypath"},
    };
    for (const auto& [record, name, hex, refusal] : cases) {
        SCOPED_TRACE(fmt::format("{}: {}", record, name));
        const auto written = reader_of(record)(unhex(hex));
        ASSERT_FALSE(written);
        // The table leaves out the prefix that all these errors share.
        EXPECT_EQ(written.error().message(), fmt::format("CBOR: {}", refusal));
    }
}

TEST(Psbt, IsReadFromTheTagOfItsOwnType)
{
    using enum qr::UrType::Member;
    // The magic with one more byte after it. In the bodies below, d90136 is tag 310, d99d76 is tag
    // 40310, and 46 starts a string of six bytes.
    const auto psbt = unhex("70736274ff00");
    EXPECT_EQ(urtypes::psbt_from_ur(CryptoPsbt, unhex("d901364670736274ff00")), psbt);
    EXPECT_EQ(urtypes::psbt_from_ur(Psbt, unhex("d99d764670736274ff00")), psbt);
    // The type is judged before the body: an empty body gets the complaint about the type and not
    // one about missing bytes.
    EXPECT_EQ(urtypes::psbt_from_ur(ZcashPczt, {}).error().message(), "CBOR: not a PSBT UR type");
}

TEST(ZcashPczt, OfTheLargestSizeFillsAnEnvelope)
{
    urtypes::ZcashPczt record{base::copy(base::bytes_of("PCZT"))};
    // Fills up with zeros behind the magic. The reader accepts that, so it does not look into the
    // content any further.
    record.pczt.resize(urtypes::ZcashPczt::max_size);
    const auto body = record.to_cbor();
    // Ties the two limits together: the PCZT limit leaves just enough room for the CBOR around it.
    // Raising one without the other breaks this line.
    EXPECT_EQ(body.size(), envelope::max_body);
    EXPECT_TRUE(urtypes::ZcashPczt::from_cbor(body));

    // The writer does not enforce the limit, so an oversized record can still be encoded here, and
    // it is the reader that refuses it.
    record.pczt.push_back(0);
    EXPECT_EQ(urtypes::ZcashPczt::from_cbor(record.to_cbor()).error().message(), "size limit exceeded: PCZT");
}

TEST(Records, RefuseEveryBodyThatIsCutShort)
{
    // Tries each proper prefix, from nothing at all up to one byte short. The work grows with the
    // square of the size, which is a reason to keep the data files small.
    for (const auto& [file, body, read] : valid_bodies())
        for (std::size_t size = 0; size < body.size(); ++size)
            EXPECT_FALSE(read(base::ByteView(body).first(size))) << file << " cut after " << size << " bytes";
}

// Whatever is accepted must have one meaning: writing it, reading that and writing it again changes nothing.
void expect_stable(const Body& body, base::ByteView changed, std::size_t place)
{
    const auto written = body.read(changed);
    // Nothing more to compare when the change was refused or when the record has no writer. Both
    // are fine outcomes for a damaged body.
    if (!written || !*written)
        return;
    // The first writing may differ from the changed input, for instance where that had a longer
    // form of a number. From then on the bytes must stay the same.
    const auto again = body.read(**written);
    ASSERT_TRUE(again) << body.file << " changed at " << place;
    EXPECT_EQ(*again, *written) << body.file << " changed at " << place;
}

TEST(Records, SurviveFlippedBits)
{
    for (const auto& body : valid_bodies())
        for (std::size_t bit = 0; bit < 8 * body.bytes.size(); ++bit) {
            // Starts again from the valid body each time, so exactly one bit differs. Bit 13, for
            // example, is bit 5 of byte 1.
            auto changed = body.bytes;
            changed[bit / 8] ^= 1 << (bit % 8);
            expect_stable(body, changed, bit / 8);
        }
}

TEST(Records, RefuseCountsThatLie)
{
    // A reader that reserved memory by the announced count would fail here, so counts must be held
    // against the bytes that are left.
    for (const auto& [file, body, read] : valid_bodies())
        for (std::size_t place = 0; place < body.size(); ++place)
            for (const std::uint8_t head : {0x5b, 0x7b, 0x9b, 0xbb}) { // bytes, text, array and map of 2^64 - 1
                auto changed = body;
                changed[place] = head;
                // Eight bytes of ff after the head form its 64-bit count, and the rest of the body
                // moves back by eight. If the place lies inside a string, the head is mere data,
                // but the shifted bytes still have to be refused.
                changed.insert(changed.begin() + place + 1, 8, 0xff);
                EXPECT_FALSE(read(changed)) << file << " lies at " << place;
            }
}

} // namespace
