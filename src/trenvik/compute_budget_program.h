#pragma once

#include "trenvik/layout.h"

// The program that a transaction tells how much work it may do and what it pays for that.
namespace trenvik::compute_budget_program
{

inline constexpr auto id = address("ComputeBudget111111111111111111111111111111");

enum Tag : std::uint32_t { Unused = 0, SetComputeUnitLimit = 2, SetComputeUnitPrice = 3 };

extern const layout::Program program;

// Why data is no instruction of this program.
std::string describe(layout::Fault fault, base::ByteView data);

} // namespace trenvik::compute_budget_program
