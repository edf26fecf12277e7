/*
 * Formats an error for debugging, with the bare reason in quotes.
 */
#include "keldo_hypercore/error.h"

#include "base/text.h"

namespace keldo_hypercore
{

std::string Error::debug() const
{
    return "Error(" + base::quote(reason) + ')';
}

} // namespace keldo_hypercore
