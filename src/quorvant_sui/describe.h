#pragma once

#include "quorvant_sui/ptb.h"

#include <optional>
#include <string>
#include <vector>

// Says in words what a coin or a balance is made of when a command consumes it. Where the transaction doesn't fix an
// amount, the words say so; nothing here fails.
namespace quorvant_sui
{

struct Description {
    std::string text;
    bool is_exact = false; // the transaction fixes the coin and its amount
};

class Describer
{
public:
    explicit Describer(const ptb::Block& block) : block_(&block) {}

    // The type of the coin helps where the transaction doesn't name it.
    Description describe_coin(const SuiArgument& coin, std::size_t consumer,
                              const std::optional<std::string>& type = {}, int depth = 0);

    // Nothing for an empty balance.
    std::optional<Description> describe_balance(const SuiArgument& balance, std::size_t consumer,
                                                const std::string& type, int depth = 0);

private:
    // What happened to a value between its producer and its consumer.
    struct Changes {
        bool is_reduced = false; // something was split off
        bool is_unknown = false;
        std::vector<Description> added;

        Description qualify(Description made) const;
    };

    bool is_exhausted(int depth);
    Changes find_changes(const SuiArgument& value, std::size_t producer, std::size_t consumer,
                         const std::optional<std::string>& type, int depth);
    void add_call(Changes& changes, const SuiProgrammableMoveCall& call, std::size_t place, const SuiArgument& value,
                  const std::optional<std::string>& type, int depth);
    Description describe_called(const SuiProgrammableMoveCall& call, std::size_t place,
                                const std::optional<std::string>& type, int depth);
    Description describe_split(const SplitCoins& split, const NestedResult& coin,
                               const std::optional<std::string>& type) const;
    Description describe_redeemed(const SuiArguments& arguments, std::size_t place, const std::string& type) const;

    const ptb::Block* block_;
    int left_ = 50; // descriptions that this transaction may still have: they can branch without end
};

} // namespace quorvant_sui
