#pragma once

#include "base/bytes.h"
#include "quorvant/errors.h"
#include "quorvant/payload.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The everyday fields, so that every chain spells them alike.
namespace quorvant::field_builders
{

// The fallback text is the text itself unless another one is given.
AnnotatedPayloadField create_text_field(std::string_view label, std::string_view text,
                                        std::optional<std::string> fallback_text = {});

// Refuse what `validate_number_string` refuses; an amount needs an abbreviation, a number may do without a unit.
Result<AnnotatedPayloadField> create_amount_field(std::string_view label, std::string_view amount,
                                                  std::string_view abbreviation);
Result<AnnotatedPayloadField> create_number_field(std::string_view label, std::string_view number,
                                                  std::string_view unit);

AnnotatedPayloadField create_address_field(std::string_view label, std::string_view address,
                                           std::optional<std::string> name = {}, std::optional<std::string> note = {},
                                           std::optional<std::string> asset_label = {},
                                           std::optional<std::string> badge_text = {});

// Shows the text given, or else the bytes in hex.
AnnotatedPayloadField create_raw_data_field(base::ByteView bytes, std::optional<std::string> hex_text = {});

// A field with a short and a full form, as most chains show an instruction.
AnnotatedPayloadField create_preview_layout_field(std::string_view label, std::string_view fallback_text,
                                                  SignablePayloadFieldPreviewLayout preview);

// One call or instruction: a title, a summary that says it all in one line, and a row for each of its details.
AnnotatedPayloadField create_preview_field(std::string_view title, std::string_view summary,
                                           std::vector<AnnotatedPayloadField> rows);

// Takes an optional sign, digits, and optionally a point with digits behind it.
Result<void> validate_number_string(std::string_view text);

} // namespace quorvant::field_builders
