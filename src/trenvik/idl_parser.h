#pragma once

#include "base/json.h"
#include "trenvik/idl.h"
#include "trenvik/structs.h"

#include <map>
#include <span>

// Puts names and types to an instruction's data with the document of its program.
namespace trenvik
{

// The first instruction whose discriminator the data begins with. An empty discriminator fits any data.
IdlResult<const IdlInstruction*> find_instruction_by_discriminator_ref(base::ByteView data, const Idl& idl);

// The arguments as a JSON object, in the document's order. All of the data must be theirs.
IdlResult<base::json::Boxed> parse_data_into_args(base::ByteView data, const IdlInstruction& instruction,
                                                  const Idl& idl);

// The addresses by the names of the accounts. Accounts beyond those that have names are left out.
IdlResult<std::map<std::string, std::string>> create_accounts_map(std::span<const AccountAddress> accounts,
                                                                  const IdlInstruction& instruction);

} // namespace trenvik
