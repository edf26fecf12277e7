/*
 * Checks with explicit clock values that a stored value can be taken once, and only before its
 * lifetime ends.
 */
#include "keldo_policy/review.h"

#include <string>

#include <gtest/gtest.h>

using keldo_policy::review::ReviewError;
using keldo_policy::review::ReviewRegistry;

TEST(ReviewRegistry, GivesAValueBackOnceWithinItsLifetime)
{
    ReviewRegistry<std::string> registry(60);
    EXPECT_EQ(registry.insert("a", 100), 1U);
    EXPECT_EQ(registry.insert("b", 100), 2U);
    EXPECT_EQ(registry.insert("c", 100), 3U);

    // Stored at 100 with a lifetime of 60, a value can be taken at 159 but no longer at 160.
    EXPECT_EQ(registry.take(1, 159), "a");
    EXPECT_EQ(registry.take(1, 159), std::unexpected(ReviewError::Consumed));
    EXPECT_EQ(registry.take(2, 160), std::unexpected(ReviewError::Expired));
    // Once found expired, an entry stays so even for an earlier clock.
    EXPECT_EQ(registry.take(2, 100), std::unexpected(ReviewError::Expired));
    EXPECT_EQ(registry.take(3, 99), std::unexpected(ReviewError::Expired)) << "the clock went back";
    EXPECT_EQ(registry.take(4, 100), std::unexpected(ReviewError::Unknown));
}
