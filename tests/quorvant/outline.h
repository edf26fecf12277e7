#pragma once

#include "quorvant/payload.h"

#include <optional>
#include <string>

namespace test
{

inline std::string outline(const quorvant::SignablePayloadField& field, std::size_t depth = 0)
{
    std::string text(2 * depth, ' ');
    text += field.common.label + ": " + field.common.fallback_text + "\n";
    if (const auto* preview = field.as<quorvant::SignablePayloadFieldPreviewLayout>()) {
        if (preview->expanded) {
            for (const auto& row : preview->expanded->fields)
                text += outline(row.signable_payload_field, depth + 1);
        }
    }
    return text;
}

// The same for several fields. Those that a visualiser marked as raw, or partly raw, end with a note of it.
inline std::string outline(const std::vector<quorvant::SignablePayloadField>& fields)
{
    std::string text;
    for (const auto& field : fields) {
        text += outline(field);
        if (field.mark && *field.mark != quorvant::Completeness::Complete)
            text.insert(text.size() - 1, *field.mark == quorvant::Completeness::Partial ? "  [partly raw]" : "  [raw]");
    }
    return text;
}

// What a person reads of a field: a line with its label and text, and below it, set in, its rows.
inline std::string outline(const std::optional<quorvant::SignablePayloadField>& field)
{
    return field ? outline(*field) : "nothing\n";
}

} // namespace test
