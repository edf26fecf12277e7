#pragma once

#include "quorvant_ethereum/uniswap/router_texts.h"

#include <map>

namespace quorvant_ethereum::uniswap
{

// What a call may leave in the router, where whoever calls it next can take it: for each token, the most that can be
// left. Only what is sure to be taken out counts as gone.
class RouterBalance
{
public:
    using Amounts = std::map<Address, base::U256>;

    static constexpr base::U256 any = ~base::U256(0); // the most that a swap can bring

    RouterBalance(const Address& router, const base::U256& value) : router_(router), held_{{RouterTexts::coin, value}}
    {
    }

    // Takes an amount, or the whole balance, out of the router. Returns the most that this can be.
    base::U256 take(const Address& token, const base::U256& amount);

    // Gives a recipient what was taken or bought. It stays in the balance if the recipient is the router itself.
    void give(const Address& recipient, const Address& token, const base::U256& amount);

    // For a command that isn't understood, which may take anything out.
    void forget() { held_.clear(); }

    const Amounts& held() const { return held_; }

    bool command_may_fail = false; // then it isn't sure to take anything out

private:
    Address router_;
    Amounts held_;
};

} // namespace quorvant_ethereum::uniswap
