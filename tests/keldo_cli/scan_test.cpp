/*
 * Tests the two parts that keep a scan going and bring it to an end. A slot takes one code after
 * another and yields a record once its parts are complete; a budget counts attempts and fails when
 * they are used up.
 */
#include "keldo_cli/scan.h"

#include <gtest/gtest.h>

using namespace keldo_cli;
using keldo_wire::qr::UrType;

namespace
{

// A part holds at most 50 bytes, so 150 bytes make three codes and 20 bytes make one.
std::vector<std::string> codes(UrType type, std::uint8_t content, std::size_t size)
{
    return keldo_wire::qr::encode_parts(type, base::Bytes(size, content), 50).value();
}

// What the slot makes of the codes: the first byte of each record, '.' while it waits, '!' for a refusal.
std::string shown(scan::Slot& slot, const std::vector<std::string>& parts)
{
    std::string out;
    for (const auto& part : parts) {
        // There are two layers: an error is a refusal, and a success without a value means that
        // parts are still to come.
        const auto body = slot.receive(part);
        out += !body ? '!' : *body ? static_cast<char>((**body)[0]) : '.';
    }
    return out;
}

} // namespace

TEST(Scan, IsNeverBlockedByWhatCameBefore)
{
    scan::Slot slot(UrType::SolSignature);
    const auto older = codes(UrType::SolSignature, 'o', 150);
    const auto right = codes(UrType::SolSignature, 'r', 150);
    const auto small = codes(UrType::SolSignature, 's', 20);
    const auto other = codes(UrType::EthSignature, 'e', 20);

    EXPECT_EQ(shown(slot, {older[0], older[1]}), "..");
    EXPECT_EQ(shown(slot, right), "..r") << "an older code was begun";
    // Neither the wrong type nor the broken part discards right[0], so the two remaining parts
    // complete the record.
    EXPECT_EQ(shown(slot, {right[0], other[0], "UR:SOL-SIGNATURE/1-3/junk", right[1], right[2]}), ".!!.r")
        << "noise costs nothing";
    // A record in a single code is given out at once, even while another one is half read.
    EXPECT_EQ(shown(slot, {older[0], small[0], older[0], older[1], older[2]}), ".s..o");
    EXPECT_EQ(slot.receive(other[0]).error().message(), "unexpected QR response type");
    // The prefix adds 17 characters, so the frame has 4313 and is over the limit.
    EXPECT_EQ(slot.receive("ur:sol-signature/" + std::string(4296, 'a')).error().message(), "QR frame too large");
}

TEST(Scan, EndsWithItsBudget)
{
    scan::Budget budget("enough");
    // Exactly 8192 attempts succeed; the next one fails with the text given at the start.
    for (int i = 0; i < 8192; ++i)
        ASSERT_TRUE(budget.spend());
    EXPECT_EQ(budget.spend().error().message(), "enough");
}
