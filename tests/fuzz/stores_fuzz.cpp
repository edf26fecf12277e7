// Feeds: keldo_cli
#include "keldo_cli/proposals/proposal.h"
#include "keldo_cli/scan.h"

#include <cstdlib>

using namespace keldo_cli;

namespace
{

// What was read is written in one form, which reads as the same.
template<class Record>
void check_record(std::string_view text)
{
    const auto record = Record::from_json(text);
    if (record && Record::from_json(record->to_json()).value() != *record)
        std::abort();
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    auto text = base::text_of({data, size});
    check_record<proposals::Proposal>(text);
    check_record<proposals::ProposalResult>(text);

    // Each line is the text of a QR code. Whatever was scanned before, a good code is taken.
    scan::Slot slot(keldo_wire::qr::UrType::SolSignature);
    while (!text.empty()) {
        const auto line = text.substr(0, text.find('\n'));
        (void)slot.receive(line);
        text.remove_prefix(std::min(line.size() + 1, text.size()));
    }
    const auto good = keldo_wire::qr::encode_single(keldo_wire::qr::UrType::SolSignature, base::Bytes(3)).value();
    if (slot.receive(good).value() != base::Bytes(3))
        std::abort();
    return 0;
}
