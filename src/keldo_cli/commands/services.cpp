/*
 * Runs the two commands through which other programs drive this one. The native host serves a
 * browser extension, whose origin is checked first if one was given. The Hypercore command reads
 * one operation from a bounded JSON file, dispatches it and prints the result.
 */
#include "base/json.h"
#include "keldo_cli/commands/run.h"
#include "keldo_cli/files.h"
#include "keldo_cli/hypercore.h"
#include "keldo_cli/native_host/host.h"

#include <algorithm>
#include <optional>
#include <string_view>

#include <nlohmann/json.hpp>

namespace keldo_cli::commands
{
namespace
{

// 1 MiB, in bytes.
constexpr std::size_t max_operation = 1 << 20;

// The id in "chrome-extension://ID/": 32 letters from a to p.
std::optional<std::string_view> extension_id(std::string_view origin)
{
    constexpr std::string_view scheme = "chrome-extension://";
    // The 33 are the 32 letters of the id and the closing slash, so a full origin has 19 + 33 = 52
    // characters.
    if (origin.size() != scheme.size() + 33 || !origin.starts_with(scheme) || !origin.ends_with('/'))
        return std::nullopt;
    const auto id = origin.substr(scheme.size(), 32);
    return std::ranges::all_of(id, [](char c) { return c >= 'a' && c <= 'p'; }) ? std::optional(id) : std::nullopt;
}

// Each extension that may start this program has a launcher in the configuration directory.
Outcome<void> check_caller(std::string_view origin, const Home& home)
{
    // The id becomes part of a path below. As it holds only letters from a to p, it can't contain
    // a slash or dots that lead elsewhere.
    const auto id = extension_id(origin);
    if (!id)
        return refuse("invalid Chrome extension origin");
    // An error while looking counts as no launcher, so the caller is refused.
    if (!files::exists(home.directory() / "browser-extensions" / *id).value_or(false))
        return refuse("this extension may not start keldo-cli; see scripts/install-browser-host");
    return {};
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
    if (host.origin)
        TRY(check_caller(*host.origin, home));
    return native_host::run(home);
}

Outcome<void> run(const Hypercore& command, const Home& home)
{
    auto answers = hypercore::answer_slot();
    // A file that can't be read or parsed returns here, before anything is dispatched.
    const auto result = TRY(hypercore::dispatch(home, TRY(read_operation(command.request)), answers));
    // Printed before "unrecorded" is looked at: that failure tells the user to keep what was
    // printed. The value under that key must be a string.
    TRY(report_done(json_line(result.dump())));
    if (const auto reason = result.find("unrecorded"); reason != result.end())
        return unrecorded(Failure(reason->get<std::string>()));
    return {};
}

} // namespace keldo_cli::commands
