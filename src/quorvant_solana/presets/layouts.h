#pragma once

#include "quorvant_solana/presets/described.h"

#include <array>

// What is shown of a document's words, piece by piece. The instruction's data always stands at the end.
namespace quorvant_solana::presets
{

using Piece = void(Rows& rows, const Described& described);

// A row for each account, under its name.
Piece accounts;

struct Layout {
    std::array<Piece*, 3> condensed;
    std::array<Piece*, 6> expanded;
    bool has_subtitle = false; // the program's name
};

extern const Layout plain, short_and_sorted, market, sorted_market, whirlpool, metadao, neutral_trade, onre_app, drift,
    marginfi, jupiter_lend, dflow;

Shown lay_out(const Layout& layout, const Described& described);

} // namespace quorvant_solana::presets
