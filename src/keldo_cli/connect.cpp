#include "keldo_cli/connect.h"

#include "keldo_cli/bluetooth.h"

#include <algorithm>
#include <chrono>

#include <fmt/format.h>

namespace keldo_cli
{

Outcome<void> check_link(const Link& link)
{
    if (!link.ble && !link.tcp)
        return refuse("choose a link: --tcp HOST:PORT (development) or --ble");
    if (link.tcp)
        return during(fmt::format("connecting to {}", *link.tcp), transport::check_address(*link.tcp));
    return {};
}

Outcome<std::unique_ptr<transport::Transport>> connect(const Link& link)
{
    TRY(check_link(link));
    // A limit of more than thirty years is as good as none, and a much longer one would overflow the clock.
    const std::chrono::seconds limit(std::clamp<std::uint64_t>(link.timeout, 1, 1'000'000'000));
    if (link.ble)
        return TRY(transport::BleCentral::connect(link.device, limit));
    return during(fmt::format("connecting to {}", *link.tcp), transport::tcp_connect(*link.tcp, limit));
}

} // namespace keldo_cli
