#pragma once

#include "keldo_decode/review.h"
#include "quorvant/payload.h"

#include <span>

namespace keldo_decode::near
{

// Adds what the visualiser shows. Its warnings become warnings of the review.
void add_fields(std::span<const quorvant::SignablePayloadField> fields, review::Review& review);

} // namespace keldo_decode::near
