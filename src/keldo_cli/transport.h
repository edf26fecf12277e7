#pragma once

#include "base/bytes.h"
#include "keldo_cli/error.h"
#include "keldo_wire/ble.h"

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

// The links to a phone: channels of whole messages in both directions.
namespace keldo_cli::transport
{

// One link, for one conversation. Destroying it closes it, whatever state it is in.
class Transport
{
public:
    virtual ~Transport() = default;

    // Returns once the whole message is on its way.
    virtual Result<void> send(base::ByteView message) = 0;

    // Waits for the next message. Nothing means that the phone ended the stream where a message ended.
    virtual Result<std::optional<base::Bytes>> recv() = 0;

    // From here on large messages are accepted, because they come from the phone that was paired.
    virtual void mark_established() = 0;

    // Tells the phone that nothing more follows.
    virtual Result<void> finish() = 0;
};

// What carries the bytes of a link. Every wait is bounded.
class ByteStream
{
public:
    virtual ~ByteStream() = default;

    // Waits for some bytes, and returns how many; 0 is the end of the stream.
    virtual IoResult<std::size_t> read(std::span<std::uint8_t> buffer) = 0;
    virtual IoResult<void> write_all(base::ByteView bytes) = 0;
    virtual IoResult<void> shutdown_write() = 0;
};

// A link over any stream of bytes, with each message behind its length.
class Framed final : public Transport
{
public:
    explicit Framed(std::unique_ptr<ByteStream> stream) : stream_(std::move(stream)) {}

    Result<void> send(base::ByteView message) override;
    Result<std::optional<base::Bytes>> recv() override;
    void mark_established() override;
    Result<void> finish() override;

private:
    std::unique_ptr<ByteStream> stream_;
    keldo_wire::ble::StreamDecoder decoder_{4096};
    std::deque<base::Bytes> messages_;
    base::Bytes buffer_ = base::Bytes(65536);
};

// Whether a text can be an address of the form HOST:PORT.
IoResult<void> check_address(std::string_view address);

// Connects to HOST:PORT, with an IPv6 address in brackets. The limit holds for connecting, for each message sent, and
// for each wait for an answer.
Result<std::unique_ptr<Transport>> tcp_connect(const std::string& address, std::chrono::seconds limit);

} // namespace keldo_cli::transport
