#pragma once

#include <string_view>

namespace base::log
{

enum class Level { Error, Warn, Info, Debug, Trace };

// Receives every event. Without a sink, an event costs one comparison and goes nowhere.
using Sink = void (*)(Level level, std::string_view message);

void set_sink(Sink sink);
void write(Level level, std::string_view message);

} // namespace base::log
