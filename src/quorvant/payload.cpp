/*
 * Works out how much of a field was decoded by walking down its tree. `completeness` and
 * `completeness_of_all` call each other, one for a single field and one for a list, until they
 * reach a mark or a field without others inside.
 */
#include "quorvant/payload.h"

#include <utility>

namespace quorvant
{
namespace
{

Completeness completeness_of_all(const std::vector<AnnotatedPayloadField>& fields)
{
    std::optional<Completeness> all;
    for (const auto& field : fields) {
        const auto one = completeness(field.signable_payload_field);
        // The first field has nothing to differ from, so it sets the verdict. Two `Undecoded`
        // fields stay `Undecoded`, while `Complete` followed by `Undecoded` gives `Partial` at
        // once. An empty list is `Complete`.
        if (all.value_or(one) != one)
            return Completeness::Partial;
        all = one;
    }
    return all.value_or(Completeness::Complete);
}

bool has_fields(const std::optional<SignablePayloadFieldListLayout>& list)
{
    return list && !list->fields.empty();
}

} // namespace

// Defaulted here because `AnnotatedPayloadField` is still incomplete where the header defines the
// list.
bool SignablePayloadFieldListLayout::operator==(const SignablePayloadFieldListLayout&) const = default;

Completeness completeness(const SignablePayloadField& field)
{
    // A mark settles the matter, whatever the fields inside would say.
    if (field.mark)
        return *field.mark;
    if (const auto* list = field.as<SignablePayloadFieldListLayout>())
        return completeness_of_all(list->fields);
    if (const auto* preview = field.as<SignablePayloadFieldPreviewLayout>()) {
        // Only the list that is shown counts: with fields in the expanded list, the condensed one
        // isn't looked at.
        if (has_fields(preview->expanded))
            return completeness_of_all(preview->expanded->fields);
        return has_fields(preview->condensed) ? completeness_of_all(preview->condensed->fields)
                                              : Completeness::Complete;
    }
    return field.as<SignablePayloadFieldUnknown>() != nullptr ? Completeness::Undecoded : Completeness::Complete;
}

SignablePayload::SignablePayload(std::int64_t version_number, std::string title_text,
                                 std::optional<std::string> subtitle_text,
                                 std::vector<SignablePayloadField> payload_fields, std::string type)
    : version(std::to_string(version_number)),
      title(std::move(title_text)),
      subtitle(std::move(subtitle_text)),
      fields(std::move(payload_fields)),
      payload_type(std::move(type))
{
}

} // namespace quorvant
