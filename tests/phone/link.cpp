/*
 * Carries framed messages over a stream socket. send() frames a message and writes it whole or in
 * growing pieces, while receive() feeds what it reads to the decoder and hands out the finished
 * messages in order. Those that arrive together wait in a queue for later calls.
 */
#include "tests/phone/link.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include <sys/socket.h>

namespace phone
{

Outcome<void> Link::write(base::ByteView bytes)
{
    while (!bytes.empty()) {
        // With MSG_NOSIGNAL, writing to a link that the other side has closed returns an error;
        // otherwise SIGPIPE would end the whole process.
        const auto written = ::send(socket_.number(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (written < 0 && errno != EINTR)
            return trouble(std::string("sending: ") + std::strerror(errno));
        // The socket may take only a part. After an interrupted call written is -1, which counts
        // as 0 here, so the same bytes are tried again.
        bytes = bytes.subspan(static_cast<std::size_t>(std::max<ssize_t>(written, 0)));
    }
    return {};
}

Outcome<base::Bytes> Link::read()
{
    base::Bytes buffer(65536);
    for (;;) {
        const auto count = ::recv(socket_.number(), buffer.data(), buffer.size(), 0);
        if (count < 0 && errno == EINTR)
            continue;
        if (count < 0)
            return trouble(std::string("receiving: ") + std::strerror(errno));
        // A count of 0 means that the other side has ended the stream; the callers recognise it by
        // the empty buffer.
        buffer.resize(static_cast<std::size_t>(count));
        return buffer;
    }
}

Outcome<void> Link::send(base::ByteView message, bool in_pieces)
{
    const auto framed = TRY(keldo_wire::ble::frame(message));
    if (!in_pieces)
        return write(framed);
    // A frame of 10 bytes goes out as 1, 2, 3 and 4; the last piece is whatever is left.
    std::size_t size = 1;
    for (base::ByteView rest = framed; !rest.empty(); ++size) {
        const auto piece = rest.first(std::min(size, rest.size()));
        TRY(write(piece));
        rest = rest.subspan(piece.size());
    }
    return {};
}

Outcome<base::Bytes> Link::receive()
{
    // One read may bring a part of a message or several at once, so this reads until at least one
    // is complete.
    while (messages_.empty()) {
        const auto bytes = TRY(read());
        if (bytes.empty())
            return trouble("the other side ended the link");
        for (auto& message : TRY(decoder_.push(bytes)))
            messages_.push_back(std::move(message));
    }
    auto message = std::move(messages_.front());
    messages_.pop_front();
    return message;
}

void Link::wait_for_the_end()
{
    // An error ends the wait just as the end of the stream does, and what arrives is dropped
    // without decoding.
    for (auto bytes = read(); bytes && !bytes->empty();)
        bytes = read();
}

} // namespace phone
