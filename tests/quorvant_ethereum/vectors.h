#pragma once

#include "tests/support.h"

#include <string>
#include <string_view>
#include <vector>

namespace test
{

// A text of data/vectors.json; the sections are "metadata", "transactions", "calls" and "hostile".
std::string vector_text(std::string_view section, std::string_view name);
std::vector<std::string> vector_names(std::string_view section);

inline base::Bytes vector(std::string_view section, std::string_view name)
{
    return unhex(vector_text(section, name).substr(2));
}

} // namespace test
