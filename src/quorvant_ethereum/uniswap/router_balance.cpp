/*
 * Keeps an upper limit of what the router holds of each token, which `take` lowers and `give`
 * raises.
 */
#include "quorvant_ethereum/uniswap/router_balance.h"

#include <algorithm>

namespace quorvant_ethereum::uniswap
{

base::U256 RouterBalance::take(const Address& token, const base::U256& amount)
{
    auto& held = held_[token];
    const base::U256 taken = amount == RouterTexts::whole_balance ? held : amount;
    // A command that may fail can leave everything where it was, so the limit stays.
    if (!command_may_fail)
        held -= std::min(held, taken);
    return taken;
}

void RouterBalance::give(const Address& recipient, const Address& token, const base::U256& amount)
{
    if (!RouterTexts::is_router(recipient) && recipient != router_)
        return;
    auto& held = held_[token];
    // Adding at most `any - held` stops the sum from wrapping: 5 plus `any` gives `any`.
    held += std::min<base::U256>(amount, any - held);
}

} // namespace quorvant_ethereum::uniswap
