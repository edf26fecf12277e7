#pragma once

#include "quorvant_ethereum/abi/reader.h"

#include <expected>
#include <string>
#include <string_view>
#include <vector>

namespace quorvant_ethereum::abi
{

struct Parameter {
    std::string name; // may be empty
    std::string type; // as the document writes it
};

struct Function {
    std::string name;
    std::vector<Parameter> inputs;
    Selector selector;
};

// The functions of a contract, in the order of their names and, among equal names, of the document.
struct JsonAbi {
    std::vector<Function> functions;

    const Function* find_function_by_selector(const Selector& selector) const;
};

std::expected<JsonAbi, std::string> parse_json_abi(std::string_view text);

} // namespace quorvant_ethereum::abi
