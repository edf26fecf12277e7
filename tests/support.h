#pragma once

#include "base/hex.h"

#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>
#include <string_view>

// What the tests of every library share.
namespace test
{

inline base::Bytes unhex(std::string_view digits)
{
    auto bytes = base::unhex(digits);
    if (!bytes)
        throw std::invalid_argument("a test holds bad hex: " + std::string(digits));
    return *std::move(bytes);
}

inline std::string repeat(std::string_view piece, int times)
{
    std::string out;
    for (int i = 0; i < times; ++i)
        out += piece;
    return out;
}

// A file of this test program's data folder.
inline std::string data(std::string_view name)
{
    std::ifstream file(TEST_DATA + std::string(name), std::ios::binary);
    if (!file)
        throw std::runtime_error("no test data named " + std::string(name));
    return {std::istreambuf_iterator<char>(file), {}};
}

} // namespace test
