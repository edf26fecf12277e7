/*
 * Finds a vault's registered account on one chain by going through the list in order.
 */
#include "keldo_multisig/registry.h"

#include "base/text.h"

#include <algorithm>

namespace keldo_multisig::registry
{

// Null if none fits. The pointer leads into `registrations`, so it holds only until that vector
// changes.
const Registration* MultisigRegistry::lookup(const VaultId& vault_id, std::uint64_t chain_id,
                                             std::string_view address) const
{
    const auto found = std::ranges::find_if(registrations, [&](const Registration& known) {
        return known.vault_id == vault_id && known.config.chain_id == chain_id &&
               base::lowercase(known.config.address) == base::lowercase(address);
    });
    return found == registrations.end() ? nullptr : &*found;
}

} // namespace keldo_multisig::registry
