#pragma once

#include "keldo_hypercore/action/fields.h"

#include <string_view>
#include <utility>

namespace keldo_hypercore::action
{

// One kind of action. Only actions that accounts sign field by field have a primary type and signed fields.
struct Action {
    std::string_view type;
    Shape shape;
    std::string_view primary_type = {};
    std::string_view signed_fields = {};                       // each a type and a name
    std::pair<std::string_view, std::string_view> notice = {}; // a warning below the other rows
};

// The declaration of an action's type, or nothing.
const Action* find(std::string_view type);

} // namespace keldo_hypercore::action
