#include "keldo_mac_helper/ByteQueue.h"
#include "tests/keldo_mac_helper/bluez.h"
#include "tests/socket_pair.h"

#include <csignal>
#include <tuple>

#include <gtest/gtest.h>
#include <sys/resource.h>

using namespace std::chrono_literals;
using test::Program;

namespace
{

const std::string connected = "Keldo GATT connected, TX subscribed; RX writes require acknowledgement\n";

// A phone whose words are the test's.
class SpokenPhone
{
public:
    explicit SpokenPhone(std::string address) : address_(std::move(address))
    {
        std::tie(mine_, *theirs_) = test::socket_pair();
        // A minute at most for each read, so a helper that delivers nothing fails the test instead
        // of hanging it.
        const timeval patience{60, 0};
        setsockopt(mine_.number(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    }

    test::BlueZ::Phone description() const
    {
        // The socket is moved out on the first call, so a SpokenPhone is good for one connection.
        // The shared pointer lets copies of the description refer to that same socket.
        return {address_, [socket = theirs_] { return std::move(*socket); }};
    }

    void say(std::string_view bytes) { send(mine_.number(), bytes.data(), bytes.size(), MSG_NOSIGNAL); }
    std::string hear(std::size_t length)
    {
        std::string bytes(length, '\0');
        // MSG_WAITALL waits for the full length. A closed or silent peer gives a shorter string,
        // and an error, which is -1, gives an empty one.
        bytes.resize(
            static_cast<std::size_t>(std::max<ssize_t>(recv(mine_.number(), bytes.data(), length, MSG_WAITALL), 0)));
        return bytes;
    }
    void vanish() { mine_.close(); }

private:
    std::string address_;
    base::Descriptor mine_;
    std::shared_ptr<base::Descriptor> theirs_ = std::make_shared<base::Descriptor>();
};

// A frame as the relay expects it: four bytes of length, highest first, then a pattern that shows
// lost or swapped bytes. message(300) starts with 0, 0, 1, 44 and is 304 bytes long.
std::string message(std::size_t length)
{
    std::string text(length + 4, '\0');
    for (std::size_t i = 0; i < 4; ++i)
        text[i] = static_cast<char>(length >> (24 - 8 * i));
    for (std::size_t i = 4; i < text.size(); ++i)
        text[i] = static_cast<char>(i * i >> 3);
    return text;
}

// What the processes that have ended used.
rusage usage()
{
    rusage children{};
    getrusage(RUSAGE_CHILDREN, &children);
    return children;
}

double milliseconds(const timeval& from, const timeval& to)
{
    // The microseconds may go down while the seconds go up: from 1.9 s to 2.1 s is 1000 - 800 =
    // 200 ms.
    return 1e3 * static_cast<double>(to.tv_sec - from.tv_sec) + 1e-3 * static_cast<double>(to.tv_usec - from.tv_usec);
}

class Bluetooth : public testing::Test
{
protected:
    // A helper that is told its phone doesn't look around for another one first.
    std::unique_ptr<Program> start(std::vector<std::string> options = {})
    {
        // The command has to stand before its options. The list is taken by value, so the
        // fixture's own stays as it is.
        options.insert(options.begin(), "ble");
        return std::make_unique<Program>("keldo-mac-helper", options,
                                         Program::Environment{{"DBUS_SYSTEM_BUS_ADDRESS", bus.address()}});
    }

    test::MessageBus bus;
    SpokenPhone phone{test::BlueZ::address}, other{"66:55:44:33:22:11"};
    const std::vector<std::string> named{"--device", test::BlueZ::identifier};
};

TEST_F(Bluetooth, RelaysBothWaysAndEndsWhenAllIsDelivered)
{
    auto known = phone.description();
    known.knownBefore = true;
    known.misses = 2;
    test::BlueZ bluez(bus, {known});
    const auto helper = start();
    // Two frames typed in one go, 20,009 bytes together with their lengths.
    const auto request = message(20'000) + message(1);
    helper->type(request);
    EXPECT_TRUE(phone.hear(request.size()) == request);
    // The input ends before the phone has answered. The helper must still pass on the 9,004 bytes
    // of the answer before it leaves.
    helper->close_input();
    const auto answer = message(9000);
    phone.say(answer);
    const auto finished = helper->finish();
    EXPECT_TRUE(finished.out == answer);
    EXPECT_EQ(finished.status, 1);
    EXPECT_EQ(finished.err, "scanning for Keldo service\nconnecting to Keldo peripheral " + test::BlueZ::identifier +
                                "; the coordinator verifies the pairing identity\n" + connected +
                                "stdin EOF; Bluetooth transport drained\n");
}

TEST_F(Bluetooth, RelaysLargeMessagesAtALowCost)
{
    const auto large = message(4 << 20);
    auto fast = phone.description();
    fast.cutsAnywhere = false;
    test::BlueZ bluez(bus, {fast});
    const auto helper = start(named);
    helper->wait_for(connected);
    helper->forget();
    // hear() blocks until the whole message is there, so the phone needs a thread of its own while
    // the test types.
    std::thread echo([&] {
        phone.say(phone.hear(large.size()));
        phone.vanish();
    });
    helper->type(large);
    // Only children that were waited for count in these figures, so this reading leaves the helper
    // out and the one after finish() takes it in.
    const auto before = usage();
    const auto finished = helper->finish();
    echo.join();
    EXPECT_TRUE(finished.out == large);
    const auto after = usage();
    std::printf("4 MiB each way: %.0f ms in the program, %.0f ms in the system, %ld MiB of memory at most\n",
                milliseconds(before.ru_utime, after.ru_utime), milliseconds(before.ru_stime, after.ru_stime),
                after.ru_maxrss >> 10);
#ifndef KELDO_SANITIZED
    // Both sides are in KiB: 8 MiB for the program itself plus twice the limit of a transport
    // queue. ru_maxrss is a peak and not a sum, so it is compared as it stands. Sanitizers need
    // far more memory, so their builds skip this.
    constexpr long program = 8 << 10;
    EXPECT_LT(after.ru_maxrss, program + static_cast<long>(2 * keldo_mac_helper::transportQueueLimit >> 10));
#endif
}

TEST_F(Bluetooth, RefusesToChooseBetweenTwoPhonesButTakesTheOneThatIsNamed)
{
    test::BlueZ bluez(bus, {other.description(), phone.description()});
    start()->wait_for("Bluetooth selection failed: multiple Keldos found; turn off the others or pass --device UUID\n");
    const auto helper = start(named);
    helper->wait_for(connected);
    helper->type(message(3));
    // Four bytes of length and three of content.
    EXPECT_EQ(phone.hear(7), message(3));
}

// A phone that repeats what it hears, in every conversation.
base::Descriptor echo()
{
    // Each call makes a new pair, so such a phone can be connected to again and again. The
    // detached thread owns its end and stops once the other end is closed.
    auto [ours, theirs] = test::socket_pair();
    std::thread([phone = std::move(ours)] {
        char byte = 0;
        while (recv(phone.number(), &byte, 1, 0) == 1)
            send(phone.number(), &byte, 1, MSG_NOSIGNAL);
    }).detach();
    // A structured binding isn't moved from implicitly on return, so the move is spelled out.
    return std::move(theirs);
}

// A companion that is killed leaves its phone connected, which nobody else can find then.
TEST_F(Bluetooth, TakesNoNoticeOfAPhoneThatIsOnlyStillConnected)
{
    test::BlueZ bluez(bus, {{test::BlueZ::address, echo}, other.description()});
    start(named)->wait_for(connected);
    EXPECT_TRUE(bluez.isConnected());
    const auto again = start(named);
    again->type(message(50));
    again->wait_for(message(50));

    bluez.rest();
    // SIGKILL leaves the helper no chance to disconnect its phone.
    kill(again->id(), SIGKILL);
    // With no phone named, two candidates would be refused as in the test above. Connecting shows
    // that the phone which is merely still connected isn't counted.
    start()->wait_for(connected);
}

TEST_F(Bluetooth, WaitsForAPhoneThatAnotherCommandUses)
{
    test::BlueZ bluez(bus, {{test::BlueZ::address, echo}});
    const auto first = start(named);
    first->wait_for(connected);
    const auto second = start(named);
    // Typed long before there is a connection; the message has to be kept until the second helper
    // gets the phone.
    second->type(message(50));
    second->wait_for("scanning");
    std::this_thread::sleep_for(3s); // longer than an idle connection lasts
    first->type(message(100));
    EXPECT_EQ(first->read(104), message(100));
    // Drops the output so far, so the check below sees only what is printed after the signal.
    first->forget();
    // SIGUSR1 asks the helper to end without a complaint, which frees the phone for the second
    // one.
    kill(first->id(), SIGUSR1);
    EXPECT_EQ(first->finish().err, "") << "it was told to end";
    second->wait_for(message(50));
}

TEST_F(Bluetooth, FindsAPhoneWhoseAppWasClosedMeanwhile)
{
    test::BlueZ::Phone known{test::BlueZ::address, echo};
    known.knownBefore = true;
    test::BlueZ bluez(bus, {known});
    const auto helper = start(named);
    helper->wait_for(connected);
    // The running helper reports the loss and ends; it is a newly started one that has to find the
    // phone again.
    bluez.restartApp();
    helper->wait_for("Bluetooth disconnected\n");
    helper->finish();
    start(named)->wait_for(connected);
}

TEST_F(Bluetooth, FindsAPhoneAgainThatIsForgottenBeforeItIsConnected)
{
    // Once with the phone named and once with a search for whichever is there.
    for (const auto& options : {named, {}}) {
        test::BlueZ::Phone unlucky{test::BlueZ::address, echo};
        unlucky.forgotten = true;
        unlucky.misses = 1;
        test::BlueZ bluez(bus, {unlucky});
        start(options)->wait_for(connected);
    }
}

TEST_F(Bluetooth, LeavesABondedPhoneConnected)
{
    test::BlueZ::Phone bonded{test::BlueZ::address, echo};
    bonded.bonded = true;
    test::BlueZ bluez(bus, {bonded});
    // The second round starts with the phone still connected from the first and has to work just
    // the same.
    for (int i = 0; i < 2; ++i) {
        const auto helper = start(named);
        helper->type(message(50));
        helper->wait_for(message(50));
        kill(helper->id(), SIGUSR1);
        helper->finish();
        std::this_thread::sleep_for(1s); // longer than it takes to disconnect
        EXPECT_TRUE(bluez.isConnected());
    }
}

TEST_F(Bluetooth, SaysHowItLostThePhone)
{
    {
        test::BlueZ bluez(bus, {phone.description()});
        const auto helper = start(named);
        helper->wait_for(connected);
        // One whole frame, then the first 50 of the next one's 104 bytes, so the connection ends
        // in the middle of a frame.
        phone.say(message(100) + message(100).substr(0, 50));
        phone.vanish();
        const auto finished = helper->finish();
        EXPECT_TRUE(finished.err.ends_with("Bluetooth truncated incoming frame: EOF inside BLE frame\n"))
            << finished.err;
    }
    // The first phone has given its socket away and closed its own end, so a second conversation
    // needs a new one.
    SpokenPhone again(test::BlueZ::address);
    test::BlueZ bluez(bus, {again.description()});
    const auto helper = start(named);
    helper->wait_for(connected);
    bluez.switchOff();
    helper->wait_for("Bluetooth is powered off\n");
}

// A bus without BlueZ and a bus that can't be reached must give the same advice.
TEST_F(Bluetooth, SaysWhenThereIsNone)
{
    const auto reason = "Bluetooth LE is not supported; check that this computer has an adapter, and that the service "
                        "bluetooth of the package bluez runs\n";
    EXPECT_EQ(start()->finish().err, reason) << "on a bus without BlueZ";
    const auto finished = test::run("keldo-mac-helper", {"ble"}, {}, {{"DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/none"}});
    EXPECT_EQ(finished.err, reason) << "without a bus";
}

TEST_F(Bluetooth, EndsWithItsParentAtASignalAndInTime)
{
    const test::BlueZ bluez(bus, {});
    // The shell stands for a parent; what it started writes to the same pipes.
    const std::string start = BUILT_PROGRAMS "keldo-mac-helper ble ";
    const Program::Environment environment{{"DBUS_SYSTEM_BUS_ADDRESS", bus.address()}};
    // The helper runs in the background while the shell waits, so the shell can be killed and
    // leave the helper behind.
    Program parent("/bin/sh", {"-c", start + "<&0 & wait"}, environment);
    parent.wait_for("scanning");
    // The shell can't pass SIGKILL on, so the helper has to notice by itself that its parent is
    // gone.
    kill(parent.id(), SIGKILL);
    parent.wait_for("parent exited\n");

    for (const int signal : {SIGINT, SIGTERM}) {
        Program helper("keldo-mac-helper", {"ble"}, environment);
        helper.wait_for("scanning");
        kill(helper.id(), signal);
        helper.wait_for("interrupted\n");
        EXPECT_EQ(helper.finish().status, 1);
    }
    // No phone is on the bus, so the search can only end at its time limit.
    Program helper("keldo-mac-helper", {"ble", "--timeout", "1"}, environment);
    helper.wait_for("ble timed out after 1.0 seconds\n");
}

} // namespace
