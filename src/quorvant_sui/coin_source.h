#pragma once

#include "quorvant_sui/ptb.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

// Where a coin comes from: from which object, how much of it, and out of whose pocket.
namespace quorvant_sui
{

struct CoinSource {
    SuiArgument root = {};                     // the gas coin, an input, or the result of a call
    std::optional<std::uint64_t> units = {};   // only if the transaction fixes the amount and nothing changes it
    std::optional<std::string> coin_type = {}; // only if the transaction names it
    std::vector<std::size_t> calls = {};       // the framework's calls that only passed it on
};

// Follows a coin or a balance back through splits and conversions, from the command that consumes it.
quorvant::Result<CoinSource> trace_coin(const ptb::Block& block, const SuiArgument& coin, std::size_t consumer);

// The number that a pure input holds when a command consumes it.
std::optional<std::uint64_t> decode_pure_amount(const ptb::Block& block, const SuiArgument& amount,
                                                std::size_t consumer);

// The withdrawal that stands first among a call's arguments, if nothing changes it before.
const FundsWithdrawal* redeemed_withdrawal(const ptb::Block& block, const SuiArguments& arguments, std::size_t place);

// Whose money each value holds after the commands that `pass` was told of. The gas coin and a sponsor's balance belong
// to the gas owner; all else that a transaction brings along is the sender's.
class Payers
{
public:
    Payers(const ptb::Block& block, const SuiAddress& sender, const SuiAddress& gas_owner);

    void pass(std::size_t command);
    bool has_owner(const SuiArgument& value) const;               // false for a number, and for what anybody may use
    std::vector<SuiAddress> of(const SuiArguments& values) const; // the sender, the gas owner, or both in this order

private:
    struct Shares {
        bool sender = false;
        bool gas_owner = false;

        void add(const Shares& other);
    };
    Shares shares(const SuiArgument& value) const;
    Shares shares(const SuiCallArg& input) const;

    const ptb::Block* block_;
    SuiAddress sender_;
    SuiAddress gas_owner_;
    std::vector<Shares> results_;          // of each command that was passed
    std::map<SuiArgument, Shares> merged_; // of values that others were merged into
};

} // namespace quorvant_sui
