#pragma once

#include "quorvant_sui/visualizer.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// The calls of the Hashi bridge get amounts and recipients from other commands. The functions here trace these back to
// the transaction's inputs, and refuse every shape that they can't prove.
namespace quorvant_sui::protocols
{

struct HashiDeployment {
    SuiAddress package;
    SuiAddress type_origin; // the package's first version, after which the types are named
    bool is_sui_testnet;
    bool is_bitcoin_testnet;
};

inline constexpr HashiDeployment hashi_deployments[] = {
    {from_hex_literal("0x5e0b99c31f691742acea5de4ca1bf53c398d5639fed6503a51ffe8035dc68485"),
     from_hex_literal("0x5e0b99c31f691742acea5de4ca1bf53c398d5639fed6503a51ffe8035dc68485"), true, true},
    {from_hex_literal("0xd30fb3f8914efdbeb7b8e85fae1d65dc584b44a1281f66737b92bb9f03a59d06"),
     from_hex_literal("0xd30fb3f8914efdbeb7b8e85fae1d65dc584b44a1281f66737b92bb9f03a59d06"), false, false},
};

struct DepositUtxo {
    std::string txid;                    // as Bitcoin shows it
    std::optional<SuiAddress> recipient; // without one, nobody is credited
    std::uint64_t amount = 0;            // in satoshis
    std::uint32_t output_index = 0;
    std::vector<std::size_t> commands = {}; // that made it
};

struct HashiWithdrawal {
    std::string bitcoin_address;
    std::uint64_t amount = 0;
    std::vector<std::size_t> commands = {};
};

struct Cancellation {
    SuiAddress request_id{};
    SuiAddress recipient{};
    std::vector<std::size_t> commands = {}; // that send the refund
};

// Each is given the arguments of the bridge's call, which is the context's command.
quorvant::Result<DepositUtxo> resolve_utxo(const VisualizerContext& context, const SuiArguments& arguments,
                                           const HashiDeployment& deployment);
quorvant::Result<HashiWithdrawal> resolve_withdrawal(const VisualizerContext& context, const SuiArguments& arguments,
                                                     const HashiDeployment& deployment);
quorvant::Result<Cancellation> resolve_cancellation(const VisualizerContext& context, const SuiArguments& arguments,
                                                    const HashiDeployment& deployment);

const HashiDeployment* deployment_for(const SuiAddress& package);

// The calls that make a deposit's output.
bool is_utxo_call(const HashiDeployment& deployment, const SuiProgrammableMoveCall& call);

} // namespace quorvant_sui::protocols
