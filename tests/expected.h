#pragma once

#include "tests/support.h"

#include <cstdlib>
#include <fstream>
#include <string>
#include <string_view>

#include <gtest/gtest.h>

namespace test
{

// Compares a text that people read with the one that stands under its name in data/expected.txt. With
// KELDO_WRITE_EXPECTED=1 in the environment, the test program writes the file anew instead: read the difference before
// you commit it, because each line there is a promise.
inline void expect_text(std::string_view name, std::string_view text)
{
    const auto path = std::string(TEST_DATA) + "expected.txt";
    std::string all;
    if (std::ifstream(path))
        all = data("expected.txt");

    const auto heading = "=== " + std::string(name) + "\n";
    auto start = all.starts_with(heading) ? 0 : all.find("\n" + heading);
    if (start != all.npos)
        start += heading.size() + (start == 0 ? 0 : 1);
    const auto end = start == all.npos ? all.npos : std::min(all.find("\n=== ", start - 1), all.size() - 1) + 1;

    if (std::getenv("KELDO_WRITE_EXPECTED") == nullptr) {
        ASSERT_NE(start, all.npos) << "data/expected.txt has no text named " << name << "; this is it:\n" << text;
        EXPECT_EQ(text, std::string_view(all).substr(start, end - start)) << name;
        return;
    }
    if (start == all.npos)
        all += heading + std::string(text);
    else
        all.replace(start, end - start, text);
    std::ofstream(path, std::ios::binary) << all;
}

} // namespace test
