#pragma once

#include <atomic>

namespace keldo_cli::native_host
{

// Tells the job that is running that nobody waits for it any more. Only the browser host raises it; in every other
// command, jobs run to their end.
inline std::atomic<bool> cancelled = false;

} // namespace keldo_cli::native_host
