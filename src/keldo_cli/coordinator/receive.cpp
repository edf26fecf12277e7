/*
 * Makes one exchange with a pinned phone and returns the body of its answer if that has the
 * expected type.
 */
#include "keldo_cli/coordinator/receive.h"

#include <fmt/format.h>

namespace keldo_cli::coordinator
{

Result<base::Bytes> receive_body(const StaticKey& key, const Pinned& phone, UrMessage request,
                                 keldo_wire::qr::UrType answer, Transport& link, Entropy& entropy)
{
    auto response = TRY(exchange(key, phone, std::move(request), link, entropy));
    // The session is already closed here, so a wrong type only discards the answer.
    if (response.type != answer)
        return std::unexpected(error::Protocol{fmt::format("expected {} response", answer.as_str())});
    return std::move(response.body);
}

} // namespace keldo_cli::coordinator
