/*
 * Builds signing requests, brings them to the phone and shows its answers. Sign does the whole
 * exchange over a live link, while the two QR commands split it: one plays a request as codes, the
 * other reads pasted parts of an answer. Requests pass through `build_request` and
 * `payload::check_request` before they leave, and answers end in `print_response`, which keeps
 * them visible when printing or saving fails.
 */
#include "base/hex.h"
#include "base/text.h"
#include "keldo_cli/commands/run.h"
#include "keldo_cli/connect.h"
#include "keldo_cli/console.h"
#include "keldo_cli/coordinator.h"
#include "keldo_cli/lines.h"
#include "keldo_cli/payload/response.h"
#include "keldo_cli/play.h"
#include "keldo_cli/text.h"
#include "keldo_wire/entropy.h"
#include "keldo_wire/envelope.h"

#include <algorithm>

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <unistd.h>

namespace keldo_cli::commands
{
namespace
{

using console::notice;
using keldo_wire::qr::UrEncoder;
using keldo_wire::qr::UrType;

constexpr std::size_t max_payload = 16 << 20; // the largest request in hex, with room for white space
constexpr std::size_t max_pasted = 32 << 20;  // more parts than a message can need

// Used when no fragment length was given; `fragment_length_for` fits it to the size of the body.
constexpr std::size_t usual_fragment = 200;

Outcome<std::uint32_t> parse_fingerprint(std::string_view digits)
{
    const auto bytes = base::unhex(digits);
    // The digits are read as a big-endian number: 1a2b3c4d becomes 0x1a2b3c4d. Four bytes are
    // exactly eight hex digits.
    if (!bytes || bytes->size() != 4)
        return refuse("--xfp: 8 hex digits");
    return base::read_big_endian<std::uint32_t>(*bytes);
}

// How many frames to play; nothing means no limit. With 3 fragments, text without cycles gives 3
// and 2 cycles give 6. A single fragment is shown once, whatever the cycles.
std::optional<std::uint64_t> frame_limit(std::uint64_t fragments, std::optional<std::uint64_t> cycles, bool as_text)
{
    if (fragments == 1)
        return 1;
    if (!cycles && as_text)
        return fragments; // no reader of text misses a part
    if (!cycles)
        return std::nullopt;
    // Zero cycles count as one. The upper bound of 2^32 keeps the product within 64 bits for any
    // count of fragments below 2^32.
    return fragments * std::clamp<std::uint64_t>(*cycles, 1, std::uint64_t{1} << 32);
}

Result<payload::Answer> send(const keldo_wire::identity::StaticKey& key, const home::Peer& phone,
                             payload::Request request, transport::Transport& link)
{
    keldo_wire::entropy::OsEntropy entropy;
    // The session is set up first, so the person is asked to approve only once the phone has been
    // reached.
    auto session = TRY(coordinator::reach(key, phone.pin(), link, entropy));
    notice(fmt::format("sending {} to {} ({}); approve it on Keldo\n", request.message().type.as_str(),
                       text::neutralize_label(phone.name), home::short_fingerprint(phone.identity.fingerprint())));
    return coordinator::sign(session, std::move(request), link, entropy);
}

Outcome<payload::Answer> ask_phone(const Sign& sign, const Home& home)
{
    const auto [key, phone] = TRY(home.load_pairing(sign.session));
    auto request = TRY(build_request(sign.request));
    // The payload file may be larger than this, as hex and white space take up room there; the
    // limit here is for the body that is sent.
    if (request.message().body.size() > keldo_wire::envelope::max_body)
        return refuse("the request is too large: Keldo takes 4 MiB at the most");
    TRY(payload::check_request(request));
    // Local checks end here. Nothing has been sent yet, so a bad --out costs no approval.
    if (sign.out)
        TRY(check_out(*sign.out, files::Existing::Replace));

    const auto link = TRY(connect(sign.link));
    auto answer = send(key, phone, std::move(request), *link);
    // A refusal or a protocol error also comes from the phone, so the notice below is kept for
    // failures in which no answer came.
    const bool has_answered =
        answer || answer.error().as<error::Refused>() != nullptr || answer.error().as<error::Protocol>() != nullptr;
    if (!has_answered)
        notice("No signature arrived here.\n");
    return TRY(std::move(answer));
}

} // namespace

Outcome<payload::Request> build_request(const ReqArgs& request)
{
    return build_request(request, TRY(read_bounded(request.payload, max_payload,
                                                   "the payload must be a regular file of at most 16 MiB")));
}

// Takes bytes instead of the file, so `request.payload` isn't read here. The options are parsed
// before the content is moved on.
Outcome<payload::Request> build_request(const ReqArgs& request, base::Bytes content)
{
    payload::RequestOptions options{.chain_id = request.chain_id, .key_path = request.path, .prepared = request.cbor};
    if (request.xfp)
        options.source_fingerprint = TRY(parse_fingerprint(*request.xfp));
    if (request.ur_type)
        options.ur_type =
            TRY(during(fmt::format("--ur-type takes one of {}", fmt::join(payload::request_types(), ", ")),
                       UrType::from_str(*request.ur_type)));
    keldo_wire::entropy::OsEntropy entropy;
    return TRY(payload::build_request(std::move(content), options, entropy));
}

Outcome<void> print_response(payload::Answer response, const std::optional<Path>& out)
{
    // Copied now, because `describe` takes the response over and the type is needed again below.
    const auto type = response.message.type;
    const auto [text, raw] = payload::describe(std::move(response));
    Outcome<void> printed;
    // After the first failure further pieces are skipped, and that failure is kept in `printed`.
    const auto show = [&](std::string_view piece) { printed = printed ? console::print(piece) : printed; };
    show(text);
    show("\n");
    if (out && !raw)
        notice("--out ignored: the response is a signature (printed above)\n");

    // Without a path or raw bytes nothing is written and this counts as a success, so the
    // condition below tests all three.
    const auto saved = out && raw ? save_out(*out, *raw, files::Existing::Replace) : Outcome<void>();
    if (out && raw && saved) {
        notice(fmt::format("wrote {}\n", base::neutralize(out->string())));
        return printed;
    }
    // The text of a PCZT doesn't contain the document, so it is shown in hex. The text of every other answer is
    // complete.
    const auto hex = type == UrType::ZcashPczt ? fmt::format("hex: {}\n", base::hex(*raw)) : "";
    // Reached only when no file was written. `hex` is empty except for a PCZT, which would
    // otherwise be lost here.
    show(hex);
    // Repeats the whole answer on the error output, even pieces that were already printed, since
    // the standard output may have stopped anywhere.
    if (!printed)
        notice(fmt::format("{}\n{}", text, hex));
    return saved ? printed : saved;
}

Outcome<void> run(const Sign& sign, const Home& home)
{
    return print_response(TRY(ask_phone(sign, home)), sign.out);
}

Outcome<void> run(const QrCmd::Send& send, const Home&)
{
    auto request = TRY(build_request(send.request));
    TRY(payload::check_request(request));
    const auto [type, body] = request.release();
    const auto usual = keldo_wire::qr::fragment_length_for(body.size(), usual_fragment);
    auto encoder = TRY(UrEncoder::make(type, body, send.fragment_len.value_or(usual)));
    const auto fragments = encoder.fragment_count();
    notice(fmt::format("{}: {} bytes, {} fragment(s)\n", type.as_str(), body.size(), fragments));
    const auto next_part = [&]() -> Outcome<std::string> { return TRY(encoder.next_part()); };
    // The encoder lives in this function and `next_part` refers to it, so playing has to end
    // before the return.
    return play(next_part, frame_limit(fragments, send.cycles, send.show.text), send.show, send.fps);
}

Outcome<void> run(const QrCmd::Receive& receive, const Home&)
{
    // Checked before the pasting starts, so that a bad --out doesn't waste it.
    if (receive.out)
        TRY(check_out(*receive.out, files::Existing::Replace));
    notice("paste UR parts, one per line (Ctrl-D to end):\n"
           "`keldo-mac-helper scan-qr` reads them with the camera\n");
    Lines lines(console::read, max_pasted);
    std::size_t total = 0;
    bool ended = false;
    const auto next_line = [&]() -> Outcome<std::string> {
        // An empty line from `Lines` marks the end of input. `ended` is set before the refusals
        // below, so the draining loop knows whether anything is left to read.
        auto line = TRY(during("reading the input", lines.next()));
        total += line.size();
        ended = line.empty();
        // `total` covers the whole input, not one line, so many short lines reach the limit too.
        if (total > max_pasted)
            return refuse(fmt::format("the input is larger than {} bytes", max_pasted));
        if (!base::is_utf8(line))
            return refuse("the input is not UTF-8 text");
        return line;
    };
    // A failure is held back until the rest of a terminal's input has been read; a TRY here would
    // leave that rest to the shell. Input from a file or pipe isn't drained.
    auto answer = payload::receive_parts(next_line);
    // What else was pasted must not become the shell's next commands.
    while (!ended && ::isatty(STDIN_FILENO) == 1)
        ended = lines.next().value_or("").empty();
    TRY(print_response(TRY(answer), receive.out));
    notice("Nothing was compared with the request: look at what was signed before you use it.\n");
    return {};
}

} // namespace keldo_cli::commands
