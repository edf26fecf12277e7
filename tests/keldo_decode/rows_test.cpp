/*
 * Checks how a tree of visualiser fields is flattened into the labelled rows that a person reads,
 * and how complete the result claims to be. rows_of() adds one tree to an empty Rows, while other
 * tests push single rows. A row carries a flag for whether it was decoded, and completeness() sums
 * up the flags together with what was left out for depth or size.
 */
#include "keldo_decode/review/rows.h"
#include "quorvant/field_builders.h"

#include <gtest/gtest.h>

using namespace keldo_decode::review;
using namespace quorvant::field_builders;
using quorvant::marked;
using quorvant::SignablePayloadField;
using quorvant::SignablePayloadFieldListLayout;

namespace
{

// The field is a parameter that dies on return, while the tests read the rows afterwards, so Rows
// has to keep copies of the text and no pointers into the tree.
Rows rows_of(SignablePayloadField field)
{
    Rows rows;
    rows.add({&field, 1});
    return rows;
}

// "all of it" is the list's own fallback text. It turns up in a row just where no children are
// shown, as for an empty list or one that is too deep.
SignablePayloadField list(std::string label, std::vector<quorvant::AnnotatedPayloadField> fields)
{
    return {{"all of it", std::move(label)}, SignablePayloadFieldListLayout{std::move(fields)}};
}

} // namespace

TEST(Rows, AreTheFieldsOfTheTreeUnderTheLabelsThatLeadThere)
{
    // A child without a label goes under its parent's label alone, and the empty list still gets a
    // row, so that it doesn't vanish.
    auto swap = create_preview_field("Swap", "1 for 2",
                                     {create_text_field("", "no label"),
                                      create_address_field("Token", "0x12", "USDC", {}, {}, "Proxy"),
                                      *create_amount_field("Amount", "5", "USDC"),
                                      {{}, {}, list("Fees", {})}});
    const auto rows = rows_of(std::move(swap));
    EXPECT_EQ(rows.fields(), (std::vector<ReviewField>{{"Swap", "1 for 2"},
                                                       {"Swap", "no label"},
                                                       {"Swap / Token", "0x12 (USDC, Proxy)"},
                                                       {"Swap / Amount", "5 USDC"},
                                                       {"Swap / Fees", "all of it"}}));
    EXPECT_EQ(rows.completeness(), Completeness::Complete);
}

TEST(Rows, AreRawWhereTheVisualiserSaysSo)
{
    const auto raw = marked(Completeness::Undecoded, create_text_field("Raw", "0x12"));
    const auto known = create_text_field("Known", "yes");
    // A mark on a list passes down to its children, as in "Marked". It can lower what they claim
    // but not raise it: a raw child below a Complete mark stays undecoded and makes the whole
    // Partial.
    struct {
        SignablePayloadField field;
        Completeness completeness;
        std::vector<bool> decoded;
    } cases[] = {
        {raw.signable_payload_field, Completeness::Undecoded, {false}},
        {list("Both", {known, raw}), Completeness::Partial, {true, false}},
        {marked(Completeness::Undecoded, list("Marked", {known})), Completeness::Undecoded, {false}},
        {marked(Completeness::Complete, list("A mark can't hide what is raw", {raw})), Completeness::Partial, {false}},
        {marked(Completeness::Partial, known).signable_payload_field, Completeness::Partial, {false}},
    };
    for (const auto& [field, completeness, decoded] : cases) {
        const auto rows = rows_of(field);
        EXPECT_EQ(rows.completeness(), completeness) << field.common.label;
        // Stops the test here on a mismatch, as the loop below indexes the rows by the expected
        // count.
        ASSERT_EQ(rows.fields().size(), decoded.size());
        for (std::size_t i = 0; i < decoded.size(); ++i)
            EXPECT_EQ(rows.fields()[i].decoded, decoded[i]) << rows.fields()[i].label;
    }
}

TEST(Rows, SayWhereATreeIsTooDeepToShow)
{
    SignablePayloadField field = create_text_field("leaf", "x");
    // Eight lists around the leaf are still shown. The ninth, added below, isn't opened: its
    // fallback text stands in for the leaf in a row that counts as undecoded.
    for (int i = 0; i < 8; ++i)
        field = list("l", {{{}, {}, std::move(field)}});
    EXPECT_EQ(rows_of(field).completeness(), Completeness::Complete);
    const auto rows = rows_of(list("l", {{{}, {}, field}}));
    EXPECT_EQ(rows.completeness(), Completeness::Partial);
    EXPECT_EQ(rows.fields(), (std::vector<ReviewField>{{"l / l / l / l / l / l / l / l / l", "all of it", false}}));
}

TEST(Rows, KeepOutsideTextOnItsLine)
{
    Rows rows;
    // Unquoted, the line break would let a memo pose as a separate row "Amount: 5". Letters
    // outside ASCII are no such danger and stay as they are.
    rows.push("Memo\nFee", "thanks\nAmount: 5");
    rows.push("Memo", "grüezi");
    EXPECT_EQ(rows.fields(),
              (std::vector<ReviewField>{{R"("Memo\nFee")", R"("thanks\nAmount: 5")"}, {"Memo", "grüezi"}}));
}

TEST(Rows, EndWhereNobodyWouldReadOn)
{
    Rows rows;
    for (int i = 0; i < 20'000; ++i)
        rows.push("a", "b");
    EXPECT_EQ(rows.completeness(), Completeness::Complete);
    // The first push beyond 20'000 adds the notice and the second adds nothing, hence 20'001 rows.
    // The total becomes Undecoded although the earlier rows were fine.
    rows.push("a", "b");
    rows.push("a", "b");
    EXPECT_EQ(rows.completeness(), Completeness::Undecoded);
    EXPECT_EQ(rows.fields().size(), 20'001U);
    EXPECT_EQ(rows.fields().back().label, "Too much to show");

    Rows text;
    // 40 MiB in a single row: the amount of text is limited too, not just the number of rows.
    text.push("a", std::string(40 << 20, 'b'));
    EXPECT_EQ(text.fields().front().label, "Too much to show");
}
