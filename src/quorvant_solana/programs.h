#pragma once

#include "quorvant_solana/preset.h"

#include <span>
#include <string_view>

// The programs that this visualiser knows by their ids.
namespace quorvant_solana
{

namespace presets
{
struct Layout;
struct Described;
} // namespace presets

enum class VisualizerKind : std::uint8_t { Dex, Lending, StakingPools, Payments };

struct Program {
    Address id;
    std::string_view name; // as a person reads it
    VisualizerKind kind = VisualizerKind::Payments;
    Show* show = nullptr; // none for a program that is only known by name

    // The chain's own programs and the most used ones; nobody else may carry their names.
    bool is_builtin = false;

    // Whether the intermediate output has a decoder of its own for it.
    bool is_native = false;

    // The document that describes its instructions, by its name in data/idl. Not all that are named here are there.
    std::string_view idl = {};
    const presets::Layout* layout = nullptr;

    // Shows some instructions in better words than the document's.
    void (*details)(const presets::Described& described, Shown& shown) = nullptr;
};

std::span<const Program> programs();

// Nothing for a program without a row.
const Program* find_program(const Address& id);

} // namespace quorvant_solana
