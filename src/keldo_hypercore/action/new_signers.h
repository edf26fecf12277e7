#pragma once

#include "keldo_hypercore/error.h"
#include "keldo_hypercore/request.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace keldo_hypercore::action
{

// Who will sign for an account from now on. An action carries it as a JSON document within a text. Without users, the
// account's own key alone signs again.
struct NewSigners {
    std::vector<std::string> users; // in ascending order
    std::uint64_t threshold = 0;

    static Result<NewSigners> from_json(const Request& request, std::string_view text);
    std::string to_json() const;
};

} // namespace keldo_hypercore::action
