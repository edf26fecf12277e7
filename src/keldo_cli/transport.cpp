/*
 * Carries messages over a TCP connection, with a time limit on connecting, reading and writing.
 * `tcp_connect` resolves the address, prepares a socket that doesn't block, connects it through
 * `TcpStream` and hands the stream to `Framed`. `TcpStream` moves bytes: when a call can't go on,
 * `retry` and `wait` poll the socket until a deadline. `Framed` turns messages into frames and
 * back, and queues those that arrive together.
 */
#include "keldo_cli/transport.h"

#include "base/decimal.h"
#include "base/descriptor.h"

#include <cerrno>
#include <limits>

#include <fcntl.h>
#include <fmt/format.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

namespace keldo_cli::transport
{
namespace
{

using error::Io;
using Clock = std::chrono::steady_clock;

std::unexpected<Io> last_error()
{
    return std::unexpected(Io::last());
}

class TcpStream final : public ByteStream
{
public:
    TcpStream(base::Descriptor socket, std::chrono::seconds limit) : socket_(std::move(socket)), limit_(limit) {}

    IoResult<void> connect(const addrinfo& address)
    {
        if (::connect(socket_.number(), address.ai_addr, address.ai_addrlen) == 0)
            return {};
        // An interrupted `connect` goes on in the background, just as one in progress does, so
        // both wait for the outcome instead of calling again.
        if (errno != EINPROGRESS && errno != EINTR)
            return last_error();
        TRY(wait(POLLOUT, Clock::now() + limit_));
        int outcome = 0;
        socklen_t size = sizeof outcome;
        // A socket also becomes writable when connecting has failed; SO_ERROR tells the two apart.
        if (::getsockopt(socket_.number(), SOL_SOCKET, SO_ERROR, &outcome, &size) != 0)
            return last_error();
        if (outcome != 0)
            return std::unexpected(Io::of(outcome));
        return {};
    }

    IoResult<std::size_t> read(std::span<std::uint8_t> buffer) override
    {
        // Set once, so that interruptions and waits don't extend the limit. A count of 0 below is
        // the end of the stream.
        const auto deadline = Clock::now() + limit_;
        for (;;) {
            const auto count = ::recv(socket_.number(), buffer.data(), buffer.size(), 0);
            if (count >= 0)
                return static_cast<std::size_t>(count);
            TRY(retry(POLLIN, deadline));
        }
    }

    IoResult<void> write_all(base::ByteView bytes) override
    {
        // One deadline for all the bytes, however many calls they take. If `send` accepts 600 of
        // 1000, the next call starts at the other 400. After an error, some may already be sent.
        const auto deadline = Clock::now() + limit_;
        while (!bytes.empty()) {
            // Without MSG_NOSIGNAL, writing to a closed connection would raise SIGPIPE, which by
            // default ends the program, instead of just returning an error.
            const auto count = ::send(socket_.number(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
            if (count >= 0)
                bytes = bytes.subspan(static_cast<std::size_t>(count));
            else
                TRY(retry(POLLOUT, deadline));
        }
        return {};
    }

    IoResult<void> shutdown_write() override
    {
        if (::shutdown(socket_.number(), SHUT_WR) == 0 || errno == ENOTCONN)
            return {};
        return last_error();
    }

private:
    // After a failed call, waits until another try may succeed. Returns the error if waiting doesn't help.
    IoResult<void> retry(short event, Clock::time_point deadline) const
    {
        if (errno == EINTR)
            return {};
        if (errno != EAGAIN && errno != EWOULDBLOCK)
            return last_error();
        return wait(event, deadline);
    }

    IoResult<void> wait(short event, Clock::time_point deadline) const
    {
        for (;;) {
            // Rounded up, so that a last fraction of a millisecond is still waited for and doesn't
            // count as a timeout.
            const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now()).count();
            if (left <= 0)
                return std::unexpected(Io{
                    ETIMEDOUT, fmt::format("no reaction within {} s (is Keldo open and unlocked?)", limit_.count())});
            pollfd socket{socket_.number(), event, 0};
            constexpr auto longest = std::numeric_limits<int>::max();
            // `poll` takes an int: a longer wait is cut, and the loop goes on with the rest.
            const int ready = ::poll(&socket, 1, left < longest ? static_cast<int>(left) : longest);
            if (ready > 0)
                return {};
            if (ready < 0 && errno != EINTR)
                return last_error();
        }
    }

    base::Descriptor socket_;
    std::chrono::seconds limit_;
};

using Addresses = std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)>;

IoResult<Addresses> resolve(std::string_view address)
{
    TRY(check_address(address));
    // The last colon, since an IPv6 host has its own; `check_address` has made sure that there is
    // one. `getaddrinfo` wants such a host without its brackets.
    const auto colon = address.rfind(':');
    auto host = address.substr(0, colon);
    if (host.starts_with('[') && host.ends_with(']'))
        host = host.substr(1, host.size() - 2);
    addrinfo hints = {};
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_flags = AI_NUMERICSERV;
    addrinfo* found = nullptr;
    const int failure =
        ::getaddrinfo(std::string(host).c_str(), std::string(address.substr(colon + 1)).c_str(), &hints, &found);
    if (failure != 0)
        return std::unexpected(Io{0, ::gai_strerror(failure)});
    return Addresses(found, &::freeaddrinfo);
}

} // namespace

IoResult<void> check_address(std::string_view address)
{
    const auto colon = address.rfind(':');
    if (colon == std::string_view::npos)
        return std::unexpected(Io{EINVAL, "the address has no port (write HOST:PORT)"});
    // Parsed as a wide number, so that 70000 is refused and not cut to 4464.
    const auto port = base::u128_from_decimal(address.substr(colon + 1));
    if (!port || *port == 0 || *port > 65535)
        return std::unexpected(Io{EINVAL, "the port must be a number from 1 to 65535"});
    return {};
}

Result<void> Framed::send(base::ByteView message)
{
    const auto framed = TRY(keldo_wire::ble::frame(message));
    TRY(stream_->write_all(framed));
    return {};
}

Result<std::optional<base::Bytes>> Framed::recv()
{
    // A read may complete no message or several. The queue is emptied first, so the end of the
    // stream shows only after the last message.
    while (messages_.empty()) {
        const auto count = TRY(stream_->read(buffer_));
        if (count == 0 && decoder_.at_boundary())
            return std::nullopt;
        if (count == 0)
            return std::unexpected(error::Protocol{"stream ended inside a message"});
        for (auto& message : TRY(decoder_.push(std::span(buffer_).first(count))))
            messages_.push_back(std::move(message));
    }
    auto message = std::move(messages_.front());
    messages_.pop_front();
    return message;
}

void Framed::mark_established()
{
    decoder_.set_max_length(keldo_wire::ble::max_message);
}

// Closes only the sending direction: `recv` can still take what the other side sends.
Result<void> Framed::finish()
{
    TRY(stream_->shutdown_write());
    return {};
}

Result<std::unique_ptr<Transport>> tcp_connect(const std::string& address, std::chrono::seconds limit)
{
    const auto found = TRY(resolve(address));
    if (found == nullptr)
        return std::unexpected(error::Config{fmt::format("cannot resolve {}", address)});
    base::Descriptor socket(::socket(found->ai_family, SOCK_STREAM, 0));
    // `TcpStream` relies on O_NONBLOCK: a blocking `recv` would ignore the deadline. FD_CLOEXEC
    // keeps the socket from programs that this one starts.
    if (!socket || ::fcntl(socket.number(), F_SETFD, FD_CLOEXEC) != 0 ||
        ::fcntl(socket.number(), F_SETFL, O_NONBLOCK) != 0)
        return std::unexpected(Io::last());
    // Otherwise, a small message could be held back until earlier ones are acknowledged.
    const int no_delay = 1;
    if (::setsockopt(socket.number(), IPPROTO_TCP, TCP_NODELAY, &no_delay, sizeof no_delay) != 0)
        return std::unexpected(Io::last());
    auto stream = std::make_unique<TcpStream>(std::move(socket), limit);
    TRY(stream->connect(*found));
    return std::make_unique<Framed>(std::move(stream));
}

} // namespace keldo_cli::transport
