#include "keldo_wire/ble.h"

#include "keldo_wire/session.h"

#include <algorithm>
#include <utility>

namespace keldo_wire::ble
{
namespace
{

constexpr std::size_t prefix_size = sizeof(std::uint32_t);
static_assert(max_message == session::max_frame);

// Moves bytes from the input to the buffer until the buffer holds `size` bytes or the input is empty. The buffer grows
// only as bytes arrive, so announcing a long message doesn't take any memory.
bool fill(base::Bytes& buffer, std::size_t size, base::Cursor& input)
{
    base::append(buffer, *input.take(std::min(size - buffer.size(), input.left())));
    return buffer.size() == size;
}

} // namespace

Result<base::Bytes> frame(base::ByteView message)
{
    if (message.empty())
        return refuse(Kind::Malformed, "zero-length message");
    if (message.size() > max_message)
        return refuse(Kind::TooLarge, "ble message");
    base::Bytes framed;
    framed.reserve(prefix_size + message.size());
    base::append(framed, base::big_endian(static_cast<std::uint32_t>(message.size())));
    base::append(framed, message);
    return framed;
}

Result<std::vector<base::Bytes>> StreamDecoder::push(base::ByteView bytes)
{
    if (failed_)
        return refuse(Kind::SessionClosed);
    auto messages = cut(base::Cursor(bytes));
    failed_ = !messages;
    return messages;
}

Result<std::vector<base::Bytes>> StreamDecoder::cut(base::Cursor input)
{
    std::vector<base::Bytes> messages;
    while (!input.done()) {
        if (prefix_.size() < prefix_size) {
            if (fill(prefix_, prefix_size, input))
                TRY(check(base::read_big_endian<std::uint32_t>(prefix_)));
        } else if (fill(body_, base::read_big_endian<std::uint32_t>(prefix_), input)) {
            messages.push_back(std::exchange(body_, {}));
            prefix_.clear();
        }
    }
    return messages;
}

Result<void> StreamDecoder::check(std::uint32_t length) const
{
    if (length == 0)
        return refuse(Kind::Malformed, "zero-length message");
    if (length > max_length_)
        return refuse(Kind::TooLarge, "ble message");
    return {};
}

} // namespace keldo_wire::ble
