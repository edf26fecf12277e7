#pragma once

#include "base/bytes.h"
#include "base/descriptor.h"
#include "keldo_wire/ble.h"

#include <deque>
#include <expected>
#include <string>

namespace phone
{

// Why a conversation ended early, for whoever reads the phone's output.
struct Trouble {
    std::string text;

    Trouble(std::string why) : text(std::move(why)) {}
    Trouble(const char* why) : text(why) {}
    Trouble(const keldo_wire::Error& error) : text(error.message()) {}
};

template<class T>
using Outcome = std::expected<T, Trouble>;

inline std::unexpected<Trouble> trouble(std::string why)
{
    return std::unexpected(Trouble(std::move(why)));
}

// Whole messages over a connected socket.
class Link
{
public:
    explicit Link(base::Descriptor socket) : socket_(std::move(socket)) {}

    // In pieces, the stream arrives cut at unlikely places: one byte, then two, then three.
    Outcome<void> send(base::ByteView message, bool in_pieces);
    Outcome<base::Bytes> receive();
    void accept_large_messages() { decoder_.set_max_length(keldo_wire::ble::max_message); }

    // Reads on, without an answer, until the other side gives up.
    void wait_for_the_end();

private:
    Outcome<void> write(base::ByteView bytes);
    Outcome<base::Bytes> read();

    base::Descriptor socket_;
    keldo_wire::ble::StreamDecoder decoder_{4096};
    std::deque<base::Bytes> messages_;
};

} // namespace phone
