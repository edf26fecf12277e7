#include "base/json.h"
#include "keldo_cli/commands/run.h"
#include "keldo_cli/console.h"
#include "keldo_cli/hypercore.h"
#include "keldo_cli/native_host/host.h"
#include "keldo_cli/text.h"

#include <algorithm>

#include <nlohmann/json.hpp>

namespace keldo_cli::commands
{
namespace
{

constexpr std::size_t max_operation = 1 << 20;

// "chrome-extension://", 32 letters from a to p, "/"
bool is_extension_origin(std::string_view origin)
{
    constexpr std::string_view scheme = "chrome-extension://";
    if (origin.size() != scheme.size() + 33 || !origin.starts_with(scheme) || !origin.ends_with('/'))
        return false;
    return std::ranges::all_of(origin.substr(scheme.size(), 32), [](char c) { return c >= 'a' && c <= 'p'; });
}

Outcome<base::json::Value> read_operation(const Path& path)
{
    const auto content = TRY(read_bounded(path, max_operation, "operation requires a bounded regular JSON file"));
    auto operation = base::json::parse(base::text_of(content), base::json::Numbers::Any, base::json::Repeats::Replace);
    if (!operation)
        return std::unexpected(Failure(operation.error()));
    return *std::move(operation);
}

} // namespace

Outcome<void> run(const NativeHost& host, const Home& home)
{
    if (host.origin && !is_extension_origin(*host.origin))
        return std::unexpected(Failure("invalid Chrome extension origin"));
    return native_host::run(home);
}

Outcome<void> run(const Hypercore& command, const Home& home)
{
    auto answers = hypercore::answer_slot();
    const auto result = TRY(hypercore::dispatch(home, TRY(read_operation(command.request)), answers));
    return console::print(text::escape_json(result.dump()) + '\n');
}

} // namespace keldo_cli::commands
