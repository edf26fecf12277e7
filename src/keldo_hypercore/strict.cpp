/*
 * Bounds the size of a JSON text before the shared parser reads any of it.
 */
#include "keldo_hypercore/strict.h"

#include <nlohmann/json.hpp>

namespace keldo_hypercore::strict
{

Result<base::json::Value> parse(std::string_view text)
{
    if (text.size() > 262'144)
        return bad("JSON exceeds size limit");
    return TRY(base::json::parse(text));
}

} // namespace keldo_hypercore::strict
