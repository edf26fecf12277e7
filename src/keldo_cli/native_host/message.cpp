/*
 * Converts between the byte streams of the browser and JSON messages, in both directions as a
 * four-byte little-endian length and then the text, bounded by the same maximum. Incoming text
 * goes from read_frame to Request::parse, which checks the envelope and leaves the method's own
 * parameters to the handlers. Answers are built by success or failure and go out through
 * write_frame.
 */
#include "keldo_cli/native_host/message.h"

#include "base/bytes.h"
#include "base/json_record.h"
#include "base/text.h"
#include "keldo_cli/browser.h"
#include "keldo_cli/console.h"
#include "keldo_cli/text.h"

#include <span>

namespace keldo_cli::native_host
{
namespace
{

namespace json = base::json;

constexpr json::Field request_fields[] = {
    json::field<&Request::v>("v"),
    json::field<&Request::id>("id"),
    json::field<&Request::method>("method"),
    json::field<&Request::params>("params"),
};

// Fills the buffer as far as the input reaches.
Outcome<std::size_t> read_all(std::span<std::uint8_t> buffer)
{
    std::size_t size = 0;
    while (size < buffer.size()) {
        // One read may bring less than was asked for, so the rest of the buffer is tried again
        // until it is full or the input ends. Callers notice the end by a size below the buffer's.
        const auto count = TRY(console::read(buffer.subspan(size)));
        if (count == 0)
            break;
        size += count;
    }
    return size;
}

// Takes characters off a copy of the view and keeps what has gone, so the cut falls between
// characters: two characters of "héllo" are three bytes, 6 - 3. Needs valid UTF-8.
std::string first_characters(std::string_view text, std::size_t count)
{
    auto rest = text;
    while (count-- > 0 && !rest.empty())
        base::take_character(rest);
    return std::string(text.substr(0, text.size() - rest.size()));
}

} // namespace

const json::Record Request::record{"Request", request_fields};

Outcome<std::optional<std::string>> read_frame()
{
    base::ByteArray<4> head;
    const auto got = TRY(read_all(head));
    // No byte at all is an orderly end; one to three bytes are a message cut off in its head,
    // which is refused further down.
    if (got == 0)
        return std::nullopt;
    const auto size = base::read_little_endian<std::uint32_t>(head);
    // Checked before the buffer is made, so that a huge length reserves no memory.
    if (got == head.size() && (size == 0 || size > browser::max_message))
        return refuse("native message size");
    std::string text(got == head.size() ? size : 1, '\0');
    // With a cut head the length means nothing; the first condition then refuses without another
    // read.
    if (got < head.size() || TRY(read_all({reinterpret_cast<std::uint8_t*>(text.data()), text.size()})) < text.size())
        return refuse("unexpected end of file");
    return text;
}

Outcome<void> write_frame(const Value& message)
{
    // Bytes that aren't UTF-8 are replaced, where dump would otherwise throw.
    const auto text = message.dump(-1, ' ', false, Value::error_handler_t::replace);
    // In serve, this refusal ends the session, so a handler with large results has to bound them
    // itself.
    if (text.size() > browser::max_message)
        return refuse("native message size");
    const auto head = base::little_endian(static_cast<std::uint32_t>(text.size()));
    return console::print(std::string(base::text_of(head)) + text);
}

Outcome<Request> Request::parse(std::string_view text)
{
    // Any numbers and repeated keys are accepted, because browsers accept them, too.
    auto value = TRY(stated(json::parse(text, json::Numbers::Any, json::Repeats::Replace)));
    if (value.is_array())
        return refuse("invalid type: sequence, expected struct Request");
    auto request = TRY(stated(json::from_value<Request>(std::move(value))));
    // An id that fails here isn't sent back; serve answers with an empty one. NativePrompt relies
    // on ids not being empty.
    if (request.v != 1 || request.id.empty() || !text::is_plain(request.id, 128))
        return refuse("invalid native protocol version or request ID");
    // Handlers can count on an object, even those that take no parameters.
    if (!(*request.params).is_object() || request.method.size() > 32)
        return refuse("invalid native request");
    return request;
}

Value success(std::string_view id, Value result)
{
    return {{"v", 1}, {"id", id}, {"ok", true}, {"result", std::move(result)}};
}

Value failure(std::string_view id, std::string_view message, std::string_view code)
{
    constexpr std::size_t max_characters = 1024;
    // The bound counts characters, not bytes, so the text can take up to 4096 bytes before JSON
    // escapes. Other bytes than UTF-8 can't be cut by characters and give way to a fixed text.
    const auto text =
        base::is_utf8(message) ? first_characters(message, max_characters) : std::string("an error that is no text");
    return {{"v", 1}, {"id", id}, {"ok", false}, {"error", {{"code", code}, {"message", text}}}};
}

Value failure(std::string_view id, const Failure& reason)
{
    return failure(id, reason.message());
}

} // namespace keldo_cli::native_host
