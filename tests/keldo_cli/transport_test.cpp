/*
 * Checks the framed TCP transport against a phone's end that the test plays itself. Listener opens
 * a local port, and the fixture connects a link to it and accepts the other side; say() writes raw
 * bytes there, and hear() tells what the link made of them. The last test looks at the messages
 * for links that cannot be made.
 */
#include "base/descriptor.h"
#include "keldo_cli/connect.h"
#include "keldo_cli/transport.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>

using namespace keldo_cli;
using base::Bytes;
using base::bytes_of;
using namespace std::chrono_literals;

namespace
{

// A phone's end of a TCP link, which says and does what a test tells it.
class Listener
{
public:
    Listener() : socket_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0))
    {
        // The port stays 0, so the system picks a free one, and getsockname then writes it back
        // for name() to use.
        address_.sin_family = AF_INET;
        address_.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address_;
        if (::bind(socket_.number(), raw(), size) != 0 || ::listen(socket_.number(), 1) != 0 ||
            ::getsockname(socket_.number(), raw(), &size) != 0)
            throw std::runtime_error("no listener");
    }
    std::string name() const { return fmt::format("127.0.0.1:{}", ntohs(address_.sin_port)); }
    base::Descriptor accept() { return base::Descriptor(::accept(socket_.number(), nullptr, nullptr)); }

private:
    sockaddr* raw() { return reinterpret_cast<sockaddr*>(&address_); }

    base::Descriptor socket_;
    sockaddr_in address_ = {};
};

struct TcpTest : testing::Test {
    // The order of these members matters, as each needs the one before. The connection is complete
    // once it waits in the listener's queue, so connecting can return before accept is called.
    Listener listener;
    std::unique_ptr<transport::Transport> link = transport::tcp_connect(listener.name(), 1s).value();
    base::Descriptor phone = listener.accept();

    void say(std::string_view bytes) { ASSERT_EQ(::write(phone.number(), bytes.data(), bytes.size()), bytes.size()); }
    // Puts the three outcomes into one text: an error's message, the content of a message, or "the
    // end" when the link reports a proper end.
    std::string hear()
    {
        const auto message = link->recv();
        if (!message)
            return message.error().message();
        return *message ? std::string(base::text_of(**message)) : "the end";
    }
};

using namespace std::string_view_literals;

} // namespace

TEST_F(TcpTest, CarriesWholeMessages)
{
    // A message has its length in front, in 4 bytes with the highest first. The third announces 5
    // bytes but brings 2, so it must wait for "ree". The sv suffix keeps the zero bytes.
    say("\0\0\0\3one\0\0\0\3two\0\0\0\5th"sv);
    EXPECT_EQ(hear(), "one");
    EXPECT_EQ(hear(), "two");
    say("ree");
    EXPECT_EQ(hear(), "three");
    ASSERT_TRUE(link->send(bytes_of("answer")));
    ASSERT_TRUE(link->finish());
    std::array<char, 64> heard{};
    // Asks for 64 bytes and waits for them all, so it returns only because finish() ends the
    // stream: 4 bytes of length and 6 of "answer".
    EXPECT_EQ(::recv(phone.number(), heard.data(), heard.size(), MSG_WAITALL), 10);
    EXPECT_EQ(std::string_view(heard.data(), 10), "\0\0\0\6answer"sv);
    phone.close();
    EXPECT_EQ(hear(), "the end");
    EXPECT_TRUE(link->finish()) << "ending what has ended is no failure";
}

TEST_F(TcpTest, NoticesWhereTheStreamEnds)
{
    say("\0\0"sv);
    phone.close();
    EXPECT_EQ(hear(), "protocol: stream ended inside a message");
}

TEST_F(TcpTest, AcceptsLargeMessagesFromAPairedPhoneAlone)
{
    // The length 0x1001 is 4097, one byte more than 4 KiB.
    say(std::string("\0\0\x10\1"sv) + std::string(4097, 'x'));
    EXPECT_THAT(hear(), testing::HasSubstr("size limit exceeded"));

    // Starts over with a new connection, which differs only in being marked as established.
    link = transport::tcp_connect(listener.name(), 1s).value();
    phone = listener.accept();
    link->mark_established();
    say(std::string("\0\0\x10\1"sv) + std::string(4097, 'x'));
    EXPECT_EQ(hear().size(), 4097);
}

TEST_F(TcpTest, WaitsNoLongerThanItsLimit)
{
    const auto start = std::chrono::steady_clock::now();
    EXPECT_THAT(hear(), testing::StartsWith("I/O: no reaction within 1 s"));
    link->mark_established();
    // The system's buffers may take some of the data although nobody reads it, so sending goes on
    // until it fails.
    Result<void> sent;
    while (sent)
        sent = link->send(Bytes(4'000'000));
    EXPECT_THAT(sent.error().message(), testing::StartsWith("I/O: no reaction within 1 s"))
        << "the phone reads nothing";
    EXPECT_LT(std::chrono::steady_clock::now() - start, 20s);
}

TEST(Connect, SaysWhyThereIsNoLink)
{
    const auto refusal = [](const std::optional<std::string>& address) {
        Link link;
        link.tcp = address;
        // No time to wait, so that a refusal comes quickly.
        link.timeout = 0;
        return connect(link).error().report();
    };
    EXPECT_EQ(refusal(std::nullopt), "Error: choose a link: --tcp HOST:PORT (development) or --ble\n");
    EXPECT_THAT(refusal("localhost"), testing::StartsWith("Error: connecting to localhost\n\nCaused by:\n"));
    // Names under .invalid are reserved and never resolve. The system's own reason varies, so it
    // is not compared.
    EXPECT_THAT(refusal("no.such.host.invalid:1"), testing::StartsWith("Error: connecting to "));
    EXPECT_THAT(refusal("[::1]:1"), testing::StartsWith("Error: connecting to [::1]:1"));
    EXPECT_THAT(refusal("127.0.0.1:1"), testing::HasSubstr("1: Connection refused"));
}
