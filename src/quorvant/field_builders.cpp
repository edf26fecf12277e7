/*
 * Builds labelled fields, each with a typed body and a one-line fallback text that says the same.
 * The builders all end in `field`, which puts the parts together without annotations. Those for
 * amounts and numbers first run `validate_number_string` and return its refusal instead of a
 * field; the others can't refuse.
 */
#include "quorvant/field_builders.h"

#include "base/hex.h"
#include "base/text.h"

#include <utility>

namespace quorvant::field_builders
{
namespace
{

AnnotatedPayloadField field(std::string_view label, std::string fallback_text, SignablePayloadField::Body body)
{
    // The two empty braces are the static and the dynamic annotation. The fallback text comes
    // before the label, as `SignablePayloadFieldCommon` declares them. No mark is set, so
    // `completeness` judges by the body.
    return {{}, {}, {{std::move(fallback_text), std::string(label)}, std::move(body)}};
}

bool is_number(std::string_view text)
{
    // Needs a text that isn't empty, as `front` has no meaning otherwise; `validate_number_string`
    // sees to that first.
    if (text.front() == '+' || text.front() == '-')
        text.remove_prefix(1);
    const auto point = text.find('.');
    // Without a point, `point` is `npos` and the first `substr` takes the whole text. "-12.50" is
    // checked as "12" and "50". "1.2.3" fails, because "2.3" is left behind the first point.
    return base::is_digits(text.substr(0, point)) && (point == text.npos || base::is_digits(text.substr(point + 1)));
}

std::string with_unit(std::string_view number, std::string_view unit)
{
    std::string text(number);
    if (!unit.empty())
        text.append(" ").append(unit);
    return text;
}

} // namespace

AnnotatedPayloadField create_text_field(std::string_view label, std::string_view text,
                                        std::optional<std::string> fallback_text)
{
    return field(label, fallback_text ? *std::move(fallback_text) : std::string(text),
                 SignablePayloadFieldTextV2{std::string(text)});
}

Result<AnnotatedPayloadField> create_amount_field(std::string_view label, std::string_view amount,
                                                  std::string_view abbreviation)
{
    TRY(validate_number_string(amount));
    // An empty amount and an empty abbreviation give the same `EmptyField` error, which doesn't
    // tell them apart.
    if (abbreviation.empty())
        return refuse(QuorvantError::Kind::EmptyField);
    return field(label, with_unit(amount, abbreviation),
                 SignablePayloadFieldAmountV2{std::string(amount), std::string(abbreviation)});
}

Result<AnnotatedPayloadField> create_number_field(std::string_view label, std::string_view number,
                                                  std::string_view unit)
{
    TRY(validate_number_string(number));
    // The unit goes into the fallback text only: "5" with "ms" reads "5 ms" there, while the body
    // holds just "5".
    return field(label, with_unit(number, unit), SignablePayloadFieldNumber{std::string(number)});
}

AnnotatedPayloadField create_address_field(std::string_view label, std::string_view address,
                                           std::optional<std::string> name, std::optional<std::string> note,
                                           std::optional<std::string> asset_label,
                                           std::optional<std::string> badge_text)
{
    // A missing name or asset label turns into an empty string, but a missing note or badge stays
    // absent, as the body's types ask.
    return field(label, std::string(address),
                 SignablePayloadFieldAddressV2{std::string(address), std::move(name).value_or(""), std::move(note),
                                               std::move(asset_label).value_or(""), std::move(badge_text)});
}

AnnotatedPayloadField create_raw_data_field(base::ByteView bytes, std::optional<std::string> hex_text)
{
    // If a text is given, the bytes aren't read at all.
    auto text = hex_text ? *std::move(hex_text) : base::hex(bytes);
    auto fallback_text = text;
    return field("Raw Data", std::move(fallback_text), SignablePayloadFieldTextV2{std::move(text)});
}

AnnotatedPayloadField create_preview_layout_field(std::string_view label, std::string_view fallback_text,
                                                  SignablePayloadFieldPreviewLayout preview)
{
    return field(label, std::string(fallback_text), std::move(preview));
}

AnnotatedPayloadField create_preview_field(std::string_view title, std::string_view summary,
                                           std::vector<AnnotatedPayloadField> rows)
{
    SignablePayloadFieldPreviewLayout preview{std::string(title), std::string(summary), {}, {}};
    // Without rows the expanded list stays absent, and the preview is left with its title and
    // summary. The condensed list is never filled here.
    if (!rows.empty())
        preview.expanded = {std::move(rows)};
    // The title doubles as the label, and the summary as the fallback text.
    return create_preview_layout_field(title, summary, std::move(preview));
}

Result<void> validate_number_string(std::string_view text)
{
    if (text.empty())
        return refuse(QuorvantError::Kind::EmptyField);
    // The refused text travels in the error, so "1,5" is quoted in the message.
    if (!is_number(text))
        return refuse(QuorvantError::Kind::InvalidNumberField, std::string(text));
    return {};
}

} // namespace quorvant::field_builders
