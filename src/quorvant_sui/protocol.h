#pragma once

#include "quorvant_sui/call_card.h"
#include "quorvant_sui/visualizer.h"

#include <cstdint>
#include <span>
#include <string_view>
#include <variant>

// The protocols whose calls are known. One lookup finds what shows a call.
namespace quorvant_sui
{

enum class VisualizerKind : std::uint8_t { Dex, Lending, StakingPools, Payments, Bridge };

using Show = quorvant::Result<VisualizeResult>(const VisualizerContext& context, const SuiProgrammableMoveCall& call);

struct KnownCall {
    std::string_view module;
    std::string_view function;
    std::variant<CallCard, Show*> shown;
};

struct Protocol {
    VisualizerKind kind;
    std::string_view name;
    std::span<const SuiAddress> packages; // one for each version that was published; calls name the newest
    std::span<const KnownCall> calls;
};

struct FoundCall {
    const Protocol& protocol;
    const KnownCall& call;
};
std::optional<FoundCall> find_call(const SuiProgrammableMoveCall& call);

// Whether a call is known to leave the numbers and addresses that it is given as they are.
bool copies_numbers(const SuiProgrammableMoveCall& call);

} // namespace quorvant_sui

namespace quorvant_sui::protocols
{

extern const Protocol momentum, suilend, sui_native_staking, cetus, fluid, hashi;

} // namespace quorvant_sui::protocols
