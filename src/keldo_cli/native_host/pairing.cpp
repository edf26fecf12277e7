/*
 * Lets a running pairStart job ask the extension for the words that the phone shows. The method
 * ask sends the question, then receives messages from the host until a usable pairConfirm comes,
 * and keeps the id of that request; checked has to follow, and answers it with the outcome.
 * Failures become protocol errors, which stop the pairing.
 */
#include "keldo_cli/native_host/pairing.h"

#include "base/json_record.h"
#include "base/text.h"
#include "keldo_cli/text.h"

#include <fmt/format.h>

namespace keldo_cli::native_host
{
namespace
{

namespace json = base::json;

struct Confirm {
    std::string words;
    static const json::Record record;
};
constexpr json::Field confirm_fields[] = {json::field<&Confirm::words>("words")};
const json::Record Confirm::record{"Confirm", confirm_fields};

std::unexpected<Error> stop(std::string text)
{
    return std::unexpected<Error>(error::Protocol{std::move(text)});
}

// Sends a frame; the pairing can't go on when nobody takes it.
Result<void> tell(const Value& frame)
{
    // Turns the failure of writing into the kind of error that the pairing code passes on.
    const auto written = write_frame(frame);
    if (!written)
        return stop(written.error().message());
    return {};
}

Outcome<std::string> read_words(Request&& request)
{
    // Counts bytes, as the refusal below says, not words.
    constexpr std::size_t max_words = 128;
    if (request.method != "pairConfirm")
        return refuse("expected a separate pairConfirm request");
    auto [words] = TRY(stated(json::from_value<Confirm>(std::move(*request.params))));
    // Spaces alone count as empty, but the words are handed on untrimmed.
    if (base::trim(words).empty() || !text::is_plain(words, max_words))
        return refuse("pairConfirm needs the typed words (1 to 128 bytes, no control characters)");
    return words;
}

} // namespace

Result<std::optional<std::string>> NativePrompt::ask(std::size_t first, std::size_t second)
{
    // So pairStart is answered twice under its id. With "7" for pairStart and "8" for pairConfirm,
    // the extension gets the question as 7, the confirmation as 8 and the paired phone as 7.
    TRY(tell(success(host_.request_id, {{"stage", "sas"}, {"positions", {first, second}}})));
    for (;;) {
        const auto text = host_.receive();
        if (!text)
            return stop(text.error().message());
        // The browser has closed its end, so no words can come any more.
        if (!*text)
            return stop("channel is empty and sending half is closed");
        auto request = Request::parse(**text);
        if (!request)
            return stop(request.error().message());
        // With the id of pairStart, the two answers couldn't be told apart.
        if (request->id == host_.request_id)
            return stop("expected a separate pairConfirm request");
        const auto id = request->id;
        auto words = read_words(*std::move(request));
        if (!words) {
            // Another method or unusable text is answered under its own id and ends the pairing,
            // whereas words that are merely not well formed lead to another round below.
            TRY(tell(failure(id, words.error())));
            return stop(words.error().message());
        }
        if (keldo_wire::handshake::SasCheck::is_well_formed(*words)) {
            // Left for checked, as the words haven't been compared yet and this request has no
            // answer so far.
            confirmation_ = id;
            return *std::move(words);
        }
        TRY(tell(failure(id, "Type the two words from your iPhone. Nothing checked yet.", "SAS_RETRY")));
    }
}

Result<void> NativePrompt::checked(const keldo_wire::Error* reason)
{
    // Emptied on reading, so that a confirmation is answered once. An empty id means that none is
    // open, since Request::parse lets no empty one through.
    const auto id = std::exchange(confirmation_, {});
    if (id.empty())
        return stop("no pairConfirm to answer");
    // No reason means that the words were right.
    return tell(reason == nullptr ? success(id, {{"confirmed", true}})
                                  : failure(id, fmt::format("{}. Pairing canceled. Start over.", reason->message())));
}

} // namespace keldo_cli::native_host
