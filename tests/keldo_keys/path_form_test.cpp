/*
 * Checks that a derivation path fits a pattern only if both have the same number of levels and
 * each level matches, hardening mark included.
 */
#include "keldo_keys/path_form.h"

#include <gtest/gtest.h>

using namespace keldo_keys;

namespace
{

TEST(PathForm, ComparesLevelByLevel)
{
    struct Case {
        std::string_view path, pattern;
        bool fits;
    };
    // The # takes a plain decimal index up to 2147483647. Leading zeros, an empty number and
    // 2147483648 don't fit, nor does a trailing slash.
    const Case cases[] = {
        {"m/44'/501'/7'/0'", "m/44'/501'/#'/0'", true},
        {"m/44'/501'/7'", "m/44'/501'/#'/0'", false},
        {"m/44'/501'/7'/0'/0'", "m/44'/501'/#'/0'", false},
        {"m/44'/501'/7/0'", "m/44'/501'/#'/0'", false},
        {"m/44'/501'/7'/0", "m/44'/501'/#'/0'", false},
        {"m/44'/501'/2147483647'/0'", "m/44'/501'/#'/0'", true},
        {"m/44'/501'/2147483648'/0'", "m/44'/501'/#'/0'", false},
        {"m/44'/501'/07'/0'", "m/44'/501'/#'/0'", false},
        {"m/44'/501'/''/0'", "m/44'/501'/#'/0'", false},
        {"m/44'/501'/7'/0'/", "m/44'/501'/#'/0'", false},
        {"44'/501'/7'/0'", "m/44'/501'/#'/0'", false},
        {"m", "m", true},
        {"", "m", false},
    };
    for (const auto& [path, pattern, fits] : cases)
        EXPECT_EQ(has_form(path, pattern), fits) << path;
}

} // namespace
