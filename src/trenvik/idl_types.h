#pragma once

#include "trenvik/idl.h"

namespace trenvik
{

// Finds the types that a document's types name, and makes sure that a value of them ends.
IdlResult<void> resolve_types(Idl& idl);

} // namespace trenvik
