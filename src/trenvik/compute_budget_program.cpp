/*
 * Holds the table by which the layout code knows the compute budget program's instructions and the
 * words for each, and puts into words why data doesn't fit it.
 */
#include "trenvik/compute_budget_program.h"

#include <fmt/format.h>

namespace trenvik::compute_budget_program
{
namespace
{

using enum layout::Kind;

constexpr layout::Instruction instructions[] = {
    {0, "unused", "Unused Compute Budget Instruction"},
    {1, "requestHeapFrame", "Request Heap Frame: {0} bytes", {{{"bytes", Word32}}}},
    {2, "setComputeUnitLimit", "Set Compute Unit Limit: {0} units", {{{"units", Word32}}}},
    {3,
     "setComputeUnitPrice",
     "Set Compute Unit Price: {0} micro-lamports per compute unit",
     {{{"microLamports", Word64}}}},
    {4, "setLoadedAccountsDataSizeLimit", "Set Loaded Accounts Data Size Limit: {0} bytes", {{{"bytes", Word32}}}},
};

} // namespace

const layout::Program program{instructions, 1};

std::string describe(layout::Fault fault, base::ByteView data)
{
    // The unknown tag is the first byte, so data must not be empty for that fault; for any other
    // fault it isn't touched.
    return fault == layout::Fault::UnknownTag ? fmt::format("Unexpected variant tag: {}", data[0])
                                              : "Unexpected length of input";
}

} // namespace trenvik::compute_budget_program
