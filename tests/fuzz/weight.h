/*
 * Estimates the memory of a shown field, following the expanded rows of preview layouts down
 * recursively, so that fuzz targets can bound what is shown by the input's size.
 */
#pragma once

#include "quorvant/payload.h"

#include <cstddef>

// The memory that a field takes, about.
inline std::size_t weight(const quorvant::SignablePayloadField& field)
{
    std::size_t sum = sizeof(field) + 2 * field.common.fallback_text.size();
    const auto* preview = field.as<quorvant::SignablePayloadFieldPreviewLayout>();
    if (preview == nullptr || !preview->expanded)
        return sum;
    for (const auto& row : preview->expanded->fields)
        sum += weight(row.signable_payload_field);
    return sum;
}
