/*
 * Gives each reason for a refused take its text.
 */
#include "keldo_policy/review.h"

namespace keldo_policy::review
{

std::string_view message(ReviewError error)
{
    // Ordered like ReviewError, whose number is the index.
    constexpr std::string_view messages[] = {"unknown review", "review expired", "review already used"};
    return messages[static_cast<std::size_t>(error)];
}

} // namespace keldo_policy::review
