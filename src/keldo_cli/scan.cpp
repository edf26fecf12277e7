/*
 * Feeds scanned parts to a decoder until one record is complete, and counts codes against a
 * budget.
 */
#include "keldo_cli/scan.h"

#include "base/text.h"

#include <fmt/format.h>

namespace keldo_cli::scan
{
namespace
{

constexpr std::size_t max_part = 4296;

} // namespace

Outcome<void> Budget::spend()
{
    if (left_ == 0)
        return refuse(exhausted_);
    --left_;
    return {};
}

bool Slot::expects(std::string_view part) const
{
    // Only the text before the first slash counts, in any letter case. Without a slash the whole
    // part is compared.
    return base::lowercase(part.substr(0, part.find('/'))) == fmt::format("ur:{}", expected_.as_str());
}

Outcome<std::optional<base::Bytes>> Slot::receive(std::string_view part)
{
    if (part.size() > max_part)
        return refuse("QR frame too large");
    if (!expects(part))
        return std::unexpected(Failure(refusal_));
    auto progress = decoder_.receive(part);
    // A part that does not fit may begin another record, so a fresh decoder tries it. The old
    // decoder is replaced only if that succeeds; a garbled part returns its error before the
    // assignment.
    if (!progress) {
        keldo_wire::qr::UrDecoder fresh;
        progress = TRY(fresh.receive(part));
        decoder_ = std::move(fresh);
    }
    if (!progress->complete)
        return std::nullopt;
    return decoder_.into_message()->body;
}

} // namespace keldo_cli::scan
