/*
 * Hands log messages to one process-wide sink, which can be replaced atomically; without one, they
 * are dropped.
 */
#include "base/log.h"

#include <atomic>

namespace base::log
{
namespace
{

std::atomic<Sink> current = nullptr;

} // namespace

void set_sink(Sink sink)
{
    current = sink;
}

void write(Level level, std::string_view message)
{
    if (const Sink sink = current)
        sink(level, message);
}

} // namespace base::log
