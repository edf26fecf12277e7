/*
 * Collects QR parts line by line until they make up a record that the caller wants. `scan` starts
 * the camera helper and `read_file` opens a recording; each wraps its input as a source of bytes
 * and leaves the rest to `read_body`. That loop keeps the limits on time, lines and bytes, and
 * passes each part to one `scan::Slot`, which holds the progress between lines. `json` serves the
 * step afterwards, when a decoded account is written out as a receipt.
 */
#include "keldo_cli/receive.h"

#include "base/json_record.h"
#include "base/text.h"
#include "keldo_cli/files.h"
#include "keldo_cli/receipt.h"
#include "keldo_cli/scan.h"
#include "keldo_cli/text.h"

#include <cerrno>

#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace keldo_cli::receive
{
namespace
{

using Clock = std::chrono::steady_clock;

constexpr std::size_t max_line = 4297; // the longest part, and the end of its line
constexpr std::size_t max_input = 16'777'216;
// With lines of the full 4297 bytes, `max_input` is passed first, at the 3905th line. The line
// count decides only when lines average 2048 bytes or less.
constexpr int max_lines = 8192;

// Found before a `refuse` of an enclosing namespace, so refusals here are an `Error` with the text
// as its payload.
std::unexpected<Error> refuse(std::string text)
{
    return std::unexpected<Error>(error::Payload{std::move(text)});
}

Result<helper::HelperStream> start_camera(Seconds limit)
{
    const auto program = TRY(helper::path());
    return TRY(helper::HelperStream::spawn(program, helper::arguments("scan-qr", limit), limit));
}

} // namespace

Outcome<base::Bytes> scan(UrType expected, Seconds limit, const Wanted& wanted)
{
    auto stream = TRY(start_camera(limit));
    const auto source = [&](std::span<std::uint8_t> buffer) -> IoResult<std::size_t> {
        auto count = stream.read(buffer);
        // A read error of this kind becomes the end of input if the helper's own messages are
        // shown. Otherwise the error is passed on, since the user has seen no reason yet.
        if (!count && count.error().number == EIO && helper::messages == process::Errors::Shown)
            return 0; // the companion has said why there are no codes
        return count;
    };
    return read_body(source, limit, expected, wanted);
}

Outcome<base::Bytes> read_file(const std::filesystem::path& frames, Seconds limit, UrType expected)
{
    const auto file = files::open_regular(frames);
    if (!file && file.error().fault == files::Fault::NotRegular)
        return refuse("--frames requires a regular file");
    if (!file)
        return std::unexpected(Error(file.error().io));
    const auto source = [&](std::span<std::uint8_t> buffer) -> IoResult<std::size_t> {
        const auto count = files::read_into(*file, buffer);
        if (!count)
            return std::unexpected(count.error().io);
        return *count;
    };
    return read_body(source, limit, expected);
}

Outcome<base::Bytes> read_body(const Lines::Source& source, Seconds limit, UrType expected, const Wanted& wanted)
{
    const auto start = Clock::now();
    Lines lines(source, max_line);
    scan::Slot slot(expected, fmt::format("payload: expected only {} QR frames", expected.as_str()));
    std::size_t total = 0;
    for (int count = 0; count < max_lines; ++count) {
        // Looked at before each read, so a limit of zero refuses without reading anything.
        if (Clock::now() - start >= limit)
            return refuse("QR receipt timed out");
        const auto line = TRY(lines.next());
        // An empty result means the end of the source. A blank line still carries its line end
        // here, and is dropped after the trim below.
        if (line.empty())
            break;
        // Counted before comments and blank lines are skipped, so they use up the allowance too.
        total += line.size();
        if (line.size() > max_line || total > max_input)
            return refuse("QR input exceeds resource limit");
        if (!base::is_utf8(line))
            return refuse("QR frame is not UTF-8");
        const auto part = base::trim(line);
        if (part.empty() || part.starts_with('#'))
            continue;
        auto body = slot.receive(part);
        // An error alone does not tell a damaged part from one of another type, so the slot is
        // asked again. Only the other type ends the read.
        if (!body && !slot.expects(part))
            return std::unexpected(body.error());
        // A broken code costs nothing: the phone shows each again.
        if (body && *body && wanted(**body))
            return **std::move(body);
    }
    return refuse("input ended or frame limit reached before the account export was complete");
}

Result<std::string> json(const AccountExport& account, std::string_view source)
{
    // Validated first, because the `Receipt` constructor converts whatever it is given.
    TRY(account.validate());
    return text::escape_json(base::json::write(Receipt(account, source)).dump(2)) + '\n';
}

} // namespace keldo_cli::receive
