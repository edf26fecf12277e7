#pragma once

#include "tests/support.h"

#include <string>
#include <string_view>

#include <nlohmann/json.hpp>

namespace test
{

// A text of data/vectors.json; the sections are "metadata", "transactions", "calls" and "hostile".
inline const nlohmann::json& vectors(std::string_view section)
{
    static const auto all = nlohmann::json::parse(data("vectors.json"));
    return all.at(std::string(section));
}

inline base::Bytes vector(std::string_view section, std::string_view name)
{
    return unhex(vectors(section).at(std::string(name)).get_ref<const std::string&>().substr(2));
}

} // namespace test
