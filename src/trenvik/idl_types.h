#pragma once

#include "trenvik/idl.h"

namespace trenvik
{

// Links the names of types to the document's definitions. Refuses types that directly contain themselves, because their
// values would have no end.
IdlResult<void> resolve_types(Idl& idl);

} // namespace trenvik
