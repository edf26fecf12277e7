#pragma once

#include <atomic>
#include <memory>

// Tells the job that is running that nobody waits for it any more. Only the browser host has such a flag; in every
// other command, jobs run to their end.
namespace keldo_cli::native_host::cancel
{

using Flag = std::shared_ptr<std::atomic<bool>>;

// The process's flag, made by the first call.
Flag create();

// The flag, or null when none was made.
Flag current();

} // namespace keldo_cli::native_host::cancel
