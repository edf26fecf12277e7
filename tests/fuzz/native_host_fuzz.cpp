// Feeds: keldo_cli
#include "keldo_cli/browser.h"
#include "keldo_cli/native_host/host.h"

#include <algorithm>
#include <cstdlib>

#include <nlohmann/json.hpp>

using namespace keldo_cli::native_host;

// What an extension sends, one request a line, as far as neither a phone nor the exchange is needed.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    // Requests with another method are skipped, so a new method is only tried once its name stands
    // here.
    constexpr std::string_view methods[] = {"prepare",      "scanResponse",      "importAccount",  "importFrame",
                                            "syncAccounts", "importSyncFrame",   "accountAddress", "cancelQrSigning",
                                            "pairQr",       "listSyncedAccounts"};
    // /dev/null is no directory, so no file can exist or be created under this path.
    const keldo_cli::Home home("/dev/null/home");
    Frames frames(1);
    // One host serves all lines of an input, so a later request can build on an earlier one.
    Host host{.home = home, .frames = frames};
    std::string_view rest(reinterpret_cast<const char*>(data), size);
    while (!rest.empty()) {
        const auto line = rest.substr(0, rest.find('\n'));
        // The last line may have no line break to skip: with "cd" left, 3 is cut to 2. Even an
        // empty line removes one byte, so the loop ends.
        rest.remove_prefix(std::min(rest.size(), line.size() + 1));
        auto request = Request::parse(line);
        if (!request || std::ranges::find(methods, request->method) == std::end(methods))
            continue;
        const auto result = dispatch(host, *std::move(request));
        // A longer reply would not fit into one message to the browser.
        if (result && result->dump().size() > keldo_cli::browser::max_message)
            std::abort();
    }
    return 0;
}
