// Feeds: keldo_cli
#include "keldo_cli/payload/pczt/binding.h"
#include "keldo_cli/payload/pczt/document.h"
#include "keldo_cli/payload/psbt/binding.h"

#include <cstdlib>

using namespace keldo_cli::payload;

// Reads a request and an answer that stands behind it, with the request's length before both.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    base::Cursor input({data, size});
    const auto request = input.take(input.take_little_endian<std::uint16_t>().value_or(0));
    if (!request)
        return 0;
    const auto answer = input.rest();
    const auto try_with = [&](const auto& check_answer) {
        if (!check_answer)
            return;
        for (const auto arrival : {Arrival::Session, Arrival::Codes}) {
            (void)(*check_answer)(answer, arrival);
            if ((*check_answer)(*request, arrival))
                std::abort(); // the request itself is no answer: nothing in it is signed
        }
    };
    try_with(psbt::read_request(base::copy(*request)));
    try_with(pczt::read_request(*request));

    const auto document = pczt::Document::read(*request);
    if (document && document->ironwood.actions.empty() && !pczt::Document::read(document->write()))
        std::abort();
    return 0;
}
