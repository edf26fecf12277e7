/*
 * Checks the parts that depend on no particular chain: payload values, the builders of their
 * fields, error texts and the layered registry. Fields are made with the builders and read back
 * through as<...>(), which points at the layout that a field holds. Builders that can refuse their
 * input return a result, which is either dereferenced for the field or asked for its error. The
 * tests share no state and can run in any order.
 */
#include "quorvant/errors.h"
#include "quorvant/field_builders.h"
#include "quorvant/payload.h"
#include "quorvant/registry.h"

#include <map>

#include <gtest/gtest.h>

using namespace quorvant;
using namespace quorvant::field_builders;

namespace
{

TEST(SignablePayload, CopiesAreWholeAndShareNothing)
{
    SignablePayloadField inner = create_preview_field("Call", "call it", {create_text_field("Deep", "down")});
    inner.as<SignablePayloadFieldPreviewLayout>()->condensed.emplace();
    const SignablePayload payload(-1, "Title", {}, {create_preview_field("Outer", "", {{{}, {}, inner}})}, "Test");
    EXPECT_EQ(payload.version, "-1");
    EXPECT_FALSE(payload.subtitle);

    auto copy = payload;
    EXPECT_EQ(copy, payload);
    auto& call = copy.fields[0].as<SignablePayloadFieldPreviewLayout>()->expanded->fields[0].signable_payload_field;
    auto* preview = call.as<SignablePayloadFieldPreviewLayout>();
    EXPECT_TRUE(preview->condensed && preview->condensed->fields.empty()) << "an empty list is not an absent one";
    // This changes a text three levels down in the copy. If one level were shared, the original
    // would change too and no longer hold inner.
    preview->expanded->fields[0].signable_payload_field.common.label = "changed";
    EXPECT_NE(copy, payload);
    EXPECT_EQ(payload.fields[0].as<SignablePayloadFieldPreviewLayout>()->expanded->fields[0].signable_payload_field,
              inner);
}

TEST(FieldBuilders, TakePlainNumbersAlone)
{
    for (const auto* number : {"0", "-0", "+0", "007", "12.50", "-3.14159", "+1.0"})
        EXPECT_TRUE(validate_number_string(number)) << number;
    // A point needs digits on both sides, and one sign may stand in front. Exponents, separators
    // and white space are refused.
    for (const auto* text : {"1.", ".5", "1e5", "1,000", "1_000", " 1", "1 ", "1\n", "0x1f", "--1", "+", "-", "1.2.3"})
        EXPECT_EQ(validate_number_string(text).error().message(),
                  "Invalid number field: '" + std::string(text) + "' contains non-numeric characters or is empty.");
    EXPECT_EQ(create_amount_field("Amount", "", "").error().message(), "Empty field provided");
    // The number is checked before the unit: here both are wrong and the number is reported.
    EXPECT_EQ(create_amount_field("Amount", "x", "").error().kind, QuorvantError::Kind::InvalidNumberField);
    EXPECT_EQ(create_amount_field("Amount", "1", "").error().kind, QuorvantError::Kind::EmptyField);
}

TEST(FieldBuilders, SayEverythingInTheFallbackText)
{
    const auto fallback = [](const AnnotatedPayloadField& field) {
        return field.signable_payload_field.common.fallback_text;
    };
    EXPECT_EQ(fallback(*create_amount_field("Amount", "1.5", "ETH")), "1.5 ETH");
    // Unlike an amount, a number may go without a unit, and then no space trails it.
    EXPECT_EQ(fallback(*create_number_field("Fee", "42", "")), "42");
    EXPECT_EQ(fallback(*create_number_field("Fee", "42", "bps")), "42 bps");
    EXPECT_EQ(fallback(create_raw_data_field(base::Bytes{1, 171, 255})), "01abff");
    EXPECT_EQ(fallback(create_raw_data_field({}, "as given")), "as given");

    const auto field = create_address_field("To", "0xab");
    const auto* address = field.signable_payload_field.as<SignablePayloadFieldAddressV2>();
    ASSERT_TRUE(address);
    EXPECT_EQ(*address, (SignablePayloadFieldAddressV2{"0xab", "", {}, "", {}}));
}

TEST(QuorvantError, WrapsTheReaderError)
{
    const TransactionParseError inner{TransactionParseError::Kind::DecodeError, "Input too short"};
    EXPECT_EQ(QuorvantError(inner).message(), "Failed to parse transaction: Decode error: Input too short");
    EXPECT_EQ(QuorvantError(QuorvantError::Kind::MissingField, "fee").message(), "Missing required field 'fee'");
}

TEST(LayeredRegistry, AsksTheRequestFirst)
{
    using Names = std::map<int, std::string>;
    const auto find = [](int key) {
        // An empty optional is what sends the lookup on to the next layer.
        return [key](const Names& names) { return names.contains(key) ? std::optional(names.at(key)) : std::nullopt; };
    };
    // Key 1 is in both layers, key 2 only in the known one and key 3 in neither, so the lookups
    // below take each path once.
    const auto known = std::make_shared<const Names>(Names{{1, "known"}, {2, "known"}});
    const registry::LayeredRegistry layered(known, std::optional(Names{{1, "request"}}));
    EXPECT_EQ(layered.lookup(find(1)), "request");
    EXPECT_EQ(layered.lookup(find(2)), "known");
    EXPECT_EQ(layered.lookup(find(3)), std::nullopt);
    EXPECT_EQ(registry::LayeredRegistry<Names>(known).lookup(find(1)), "known");
}

} // namespace
