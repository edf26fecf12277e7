/*
 * Holds one cancel flag for the whole process, which the first call of create sets.
 */
#include "keldo_cli/native_host/cancel.h"

namespace keldo_cli::native_host::cancel
{
namespace
{

std::atomic<Flag> flag;

} // namespace

Flag create()
{
    Flag expected;
    const auto made = std::make_shared<std::atomic<bool>>(false);
    // When a flag already exists, the failed exchange copies it into expected, so later callers
    // share it.
    return flag.compare_exchange_strong(expected, made) ? made : expected;
}

Flag current()
{
    return flag.load();
}

} // namespace keldo_cli::native_host::cancel
