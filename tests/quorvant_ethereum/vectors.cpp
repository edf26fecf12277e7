/*
 * Hands out the test vectors by section and name from one JSON file, which is parsed on first use
 * and then kept; a section or name that is missing throws.
 */
#include "tests/quorvant_ethereum/vectors.h"

#include <nlohmann/json.hpp>

namespace test
{
namespace
{

const nlohmann::json& vectors(std::string_view section)
{
    static const auto all = nlohmann::json::parse(data("vectors.json"));
    return all.at(std::string(section));
}

} // namespace

std::string vector_text(std::string_view section, std::string_view name)
{
    return vectors(section).at(std::string(name));
}

std::vector<std::string> vector_names(std::string_view section)
{
    std::vector<std::string> names;
    for (const auto& [name, text] : vectors(section).items())
        names.push_back(name);
    return names;
}

} // namespace test
