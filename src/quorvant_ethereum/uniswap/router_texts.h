#pragma once

#include "quorvant_ethereum/registry.h"

#include <string>

namespace quorvant_ethereum::uniswap
{

// Says what the router's arguments mean. Some of its tokens, amounts and recipients stand for something else; here, and
// nowhere else, they are put into words.
class RouterTexts
{
public:
    explicit RouterTexts(const Tokens& tokens) : tokens_(&tokens) {}

    const Tokens& tokens() const { return *tokens_; }

    static constexpr Address coin{}; // the chain's own coin, where the router takes a token

    // As `Tokens` says them.
    std::string name(const Address& token) const;
    std::string amount(const Address& token, const base::U256& amount) const;
    std::string amount_and_name(const Address& token, const base::U256& amount) const;

    // An amount that is paid or swapped. `whole_balance` stands for as much as the router holds.
    static constexpr base::U256 whole_balance = base::U256(1) << 255;
    std::string spent(const Address& token, const base::U256& amount) const;
    std::string spent_and_name(const Address& token, const base::U256& amount) const;

    // Whether a recipient stands for the router itself.
    static bool is_router(const Address& recipient);

    // "the signer", "the router", or an address in lowercase or with its checksum.
    static std::string recipient(const Address& address);
    static std::string recipient_checksummed(const Address& address);

private:
    const Tokens* tokens_;
};

} // namespace quorvant_ethereum::uniswap
