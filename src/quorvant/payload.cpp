#include "quorvant/payload.h"

#include <utility>

namespace quorvant
{

bool SignablePayloadFieldListLayout::operator==(const SignablePayloadFieldListLayout&) const = default;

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
