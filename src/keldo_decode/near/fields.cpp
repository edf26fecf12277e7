/*
 * Copies the visualiser's fields into the review one at a time, so that their order is kept and
 * each warning becomes a flag too.
 */
#include "keldo_decode/near/fields.h"

namespace keldo_decode::near
{

void add_fields(std::span<const quorvant::SignablePayloadField> fields, review::Review& review)
{
    for (const auto& field : fields) {
        const auto& [text, label] = field.common;
        if (label != "Warning") {
            review.rows.add({&field, 1});
            continue;
        }
        // A warning that isn't complete becomes a gap, which keeps its degree.
        const auto left = quorvant::completeness(field);
        if (left == review::Completeness::Complete)
            review.rows.local(label, text);
        else
            review.rows.gap(label, text, left);
        review.flags.push_back({text, review::FlagLevel::Warning});
    }
}

} // namespace keldo_decode::near
