#pragma once

#include "keldo_hypercore/encoding.h"
#include "keldo_hypercore/error.h"
#include "keldo_hypercore/request.h"

#include <optional>
#include <string_view>
#include <utility>
#include <vector>

namespace keldo_hypercore::action
{

// Actions that accounts sign field by field, as typed data, rather than by their hash.
struct UserSigned {
    std::string_view primary_type;
    std::vector<std::pair<std::string_view, std::string_view>> fields; // name and type
};

// The one form of an action that is shown, hashed and submitted, however the request spelled it.
struct Canonical {
    std::vector<Row> rows;
    std::optional<UserSigned> user_signed;
    encoding::Node action;
    bool removes_multisig = false;
};

// Refuses every action and every field that it doesn't know.
Result<Canonical> canonical(const Request& request);

} // namespace keldo_hypercore::action
