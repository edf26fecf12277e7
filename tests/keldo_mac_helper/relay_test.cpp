/*
 * Tests BluetoothCentral with the test playing both of its neighbours. What the parent writes into
 * a socket goes through StandardIO to the central and ends up in the writes of the fake phone;
 * what the phone sends is handed to didReceive and read back from the socket. The phone's side is
 * played by calling the did... methods in the order that connect shows, from the powered-on state
 * to the subscription. Timers and socket traffic move on when the fake queue is run or passed, so
 * the tests can check a limit to the millisecond.
 */
#include "fake_platform.h"
#include "keldo_mac_helper/BluetoothCentral.h"
#include "tests/socket_pair.h"
#include "tests/support.h"

#include <array>
#include <tuple>

#include <gtest/gtest.h>

using namespace keldo_mac_helper;
using namespace std::chrono_literals;
using platform::ManagerState;
using platform::UUID;
using test::unhex;

namespace
{

const UUID service = *UUID::parse("97d62d61-d20a-4ef4-827a-275aa9c69efb");
// The flags say whether a characteristic can be written and whether it notifies. The names are
// from the phone's side: the relay writes to rx and hears from tx.
const platform::Characteristic rx{*UUID::parse("588960d5-f047-4390-b3ee-057c772bced1"), true, false, "rx"};
const platform::Characteristic tx{*UUID::parse("ea6b9321-9ef6-450d-9647-85761bcb4344"), false, true, "tx"};

// The relay between a parent and a phone, which are both the test.
struct Relay {
    explicit Relay(std::optional<UUID> target = {})
    {
        std::tie(parent, input) = test::socket_pair(SOCK_NONBLOCK);
        // One socket serves both directions. dup gives the output a number of its own, so that the
        // two descriptors don't both own the same one.
        output = base::Descriptor(dup(input.number()));
        io = *StandardIO::create(machine.queue, input.number(), output.number());
        // Each end is reported with status 1, even the orderly one after the parent has closed its
        // side.
        central.emplace(machine, *io, target, [this](const auto& message, int status) {
            EXPECT_EQ(status, 1);
            finish(message.value_or("nothing said"));
        });
        // What accept and endInput return goes back to StandardIO, so a bad frame from the parent
        // ends in onError and its message starts with "transport I/O: ". Bad frames from the phone
        // are reported by the central itself.
        io->onInput = [this](base::ByteView bytes) { return central->accept(bytes); };
        io->onEOF = [this] { return central->endInput(); };
        io->onDrain = [this] { central->outputDrained(); };
        io->onError = [this](const HelperError& error) { finish("transport I/O: " + error.message); };
        central->start();
        phone->offered = {{service, {tx, rx}}};
    }

    void finish(const std::string& message)
    {
        if (end.empty())
            end = message;
    }

    void connect()
    {
        central->didUpdateState(ManagerState::PoweredOn);
        central->didDiscover(phone);
        // A phone that was found is connected only after two seconds, in which a second one could
        // still turn up.
        machine.queue.pass(2s);
        central->didConnect();
        central->didDiscoverServices({});
        central->didDiscoverCharacteristics(phone->offered[0], {});
        central->didUpdateSubscription(tx, true, {});
    }

    void parentSends(std::string_view hex)
    {
        const auto bytes = unhex(hex);
        EXPECT_EQ(write(parent.number(), bytes.data(), bytes.size()), static_cast<ssize_t>(bytes.size()));
        machine.queue.run();
    }
    void parentEnds()
    {
        // Closes only the sending direction: the relay sees the end of its input, and the parent
        // can still read answers.
        shutdown(parent.number(), SHUT_WR);
        machine.queue.run();
    }
    void phoneSends(std::string_view hex) { central->didReceive(tx, unhex(hex), {}); }
    std::string parentReceives()
    {
        machine.queue.run();
        std::array<std::uint8_t, 65536> buffer;
        // The socket doesn't block, so with nothing to read the result is -1, which becomes an
        // empty string. One call returns at most 65536 bytes.
        const auto length = std::max<ssize_t>(read(parent.number(), buffer.data(), buffer.size()), 0);
        return base::hex(base::ByteView(buffer).first(static_cast<std::size_t>(length)));
    }

    // Comes first and so is destroyed last, because io and central are built on it.
    test::FakePlatform machine;
    base::Descriptor parent, input, output;
    std::unique_ptr<StandardIO> io;
    std::optional<BluetoothCentral> central;
    std::shared_ptr<test::FakePhone> phone = std::make_shared<test::FakePhone>();
    std::string end; // the first reason to end
};

TEST(Relay, WritesOneAcknowledgedChunkAtATime)
{
    Relay relay;
    // The header 00000064 announces 100 bytes, which are the 200 digits that follow. With the
    // header that makes 104 bytes, or 208 digits.
    const std::string message = "00000064" + std::string(200, 'a');
    relay.parentSends(message); // before there is a phone
    relay.phone->capacity = 20;
    relay.connect();
    // The first chunk of 20 bytes has already gone out. The new capacity counts from the next
    // chunk on, so the 104 bytes are cut into 20, 70 and 14.
    relay.phone->capacity = 70;
    relay.central->didWrite(tx, {});
    const auto& writes = relay.phone->writes;
    ASSERT_EQ(writes.size(), 1U) << "an acknowledgement of another characteristic counts";
    // The first two acknowledgements each release a chunk. The third is for the last chunk, and
    // without it the next message would have to wait.
    for (int i = 0; i < 3; ++i)
        relay.central->didWrite(rx, {});
    ASSERT_EQ(writes.size(), 3U);
    EXPECT_EQ(base::hex(writes[0]), message.substr(0, 40));
    EXPECT_EQ(base::hex(writes[1]), message.substr(40, 140));
    EXPECT_EQ(base::hex(writes[2]), message.substr(180));

    relay.phone->capacity = 4000;
    // The frame has 4 + 1024 bytes and the phone would take 4000 at once, but a chunk is never
    // longer than 512.
    relay.parentSends("00000400" + std::string(2048, 'b'));
    EXPECT_EQ(writes.back().size(), 512U);
    EXPECT_EQ(relay.end, "");
}

TEST(Relay, PassesNotificationsOnHoweverTheyAreCut)
{
    Relay relay;
    relay.connect();
    // The first header is cut after one byte, and the last piece ends one frame, holds another and
    // begins a third. The parent gets these last three bytes of a header too, so nothing is held
    // back until a frame is complete. An empty piece does no harm, unlike a notification without a
    // value, which ends the relay in SaysWhyItEnds.
    for (const std::string_view piece : {"00", "000003aa", "", "bb", "cc00000001dd000000"})
        relay.phoneSends(piece);
    EXPECT_EQ(relay.parentReceives(), "00000003aabbcc00000001dd000000");
    EXPECT_EQ(relay.end, "");
}

TEST(Relay, StaysUntilAnAnswerIsComplete)
{
    Relay relay;
    relay.connect();
    relay.parentSends("0000000101");
    relay.parentEnds();
    // The two seconds of silence that end the relay don't count while a write is unacknowledged,
    // however long that takes.
    relay.machine.queue.pass(10s);
    EXPECT_EQ(relay.end, "") << "the phone hasn't acknowledged the request yet";
    relay.central->didWrite(rx, {});
    // The pieces take 7.6 seconds in all, but each comes 1.9 seconds after the one before. That is
    // enough only because every piece starts the two seconds anew.
    for (const std::string_view piece : {"00000003", "aa", "bb", "cc"}) {
        relay.machine.queue.pass(1900ms);
        relay.phoneSends(piece);
        EXPECT_EQ(relay.parentReceives(), piece);
    }
    relay.machine.queue.pass(1900ms);
    EXPECT_EQ(relay.end, "");
    relay.machine.queue.pass(100ms);
    EXPECT_EQ(relay.end, "stdin EOF; Bluetooth transport drained");
}

TEST(Relay, WritesOutWhatAPhoneSaidBeforeItLeft)
{
    Relay relay;
    relay.connect();
    relay.phoneSends("0000000101");
    relay.central->didDisconnect({});
    // The reason is held back while there is output left to write. parentReceives runs the queue,
    // which writes it out, and only then does the relay end.
    EXPECT_EQ(relay.end, "");
    EXPECT_EQ(relay.parentReceives(), "0000000101");
    EXPECT_EQ(relay.end, "Bluetooth disconnected");
}

TEST(Relay, ChoosesTheOnlyPhoneOrTheOneThatIsNamed)
{
    const auto other = std::make_shared<test::FakePhone>();
    Relay relay;
    relay.central->didUpdateState(ManagerState::PoweredOn);
    // Waiting for a first phone has no limit of two seconds; that starts with the discovery.
    relay.machine.queue.pass(100s);
    relay.central->didDiscover(relay.phone);
    relay.machine.queue.pass(1900ms);
    // The same phone seen again is neither a second phone nor a reason to wait longer: the
    // connection still comes 1900 + 100 ms after the first sighting.
    relay.central->didDiscover(relay.phone);
    EXPECT_EQ(relay.machine.asked, "scan ");
    relay.machine.queue.pass(100ms);
    EXPECT_EQ(relay.machine.asked, "scan stop connect ");

    Relay torn;
    torn.central->didDiscover(torn.phone);
    torn.central->didDiscover(other);
    torn.machine.queue.pass(2s);
    EXPECT_EQ(torn.end, "Bluetooth selection failed: multiple Keldos found; turn off the others or pass --device UUID");

    // With a phone named there is nothing to wait for. Others are passed over, and the right one
    // is connected as soon as it is seen, without any time passing.
    Relay told(other->id);
    told.central->didDiscover(told.phone);
    EXPECT_EQ(told.machine.asked, "");
    told.central->didDiscover(other);
    EXPECT_EQ(told.machine.asked, "stop connect ");
}

TEST(Relay, SaysWhyItEnds)
{
    struct Case {
        std::string end;
        // A plain function pointer, so the lambdas can't capture anything and get all they need
        // from the Relay.
        void (*happens)(Relay&);
    };
    const Case cases[] = {
        {"Bluetooth LE is not supported", [](Relay& r) { r.central->didUpdateState(ManagerState::Unsupported); }},
        {"Bluetooth access denied; enable Keldo (or your terminal app) in System Settings > Privacy & Security > "
         "Bluetooth",
         [](Relay& r) { r.central->didUpdateState(ManagerState::Unauthorized); }},
        {"Bluetooth is powered off", [](Relay& r) { r.central->didUpdateState(ManagerState::PoweredOff); }},
        {"Bluetooth unavailable", [](Relay& r) { r.central->didUpdateState(ManagerState::Unavailable); }},
        {"Bluetooth connection failed: unknown error", [](Relay& r) { r.central->didFailToConnect({}); }},
        {"Keldo service discovery failed: out of reach",
         [](Relay& r) { r.central->didDiscoverServices("out of reach"); }},
        {"Keldo service discovery failed: service missing",
         [](Relay& r) {
             r.phone->offered.clear();
             r.central->didDiscoverServices({});
         }},
        {"Keldo RX write/TX notify characteristics missing: invalid GATT service",
         [](Relay& r) {
             // The second characteristic has the UUID of tx but can't notify, so a matching UUID
             // alone isn't enough.
             r.central->didDiscoverCharacteristics({service, {rx, {tx.uuid, true, false, "silent"}}}, {});
         }},
        {"Keldo TX notification subscription failed",
         [](Relay& r) { r.central->didUpdateSubscription(tx, false, {}); }},
        {"Bluetooth reported zero write capacity",
         [](Relay& r) {
             // Set after connecting, as the capacity is asked for when there is something to
             // write.
             r.phone->capacity = 0;
             r.parentSends("0000000101");
         }},
        {"Bluetooth RX write failed: refused",
         [](Relay& r) {
             r.parentSends("0000000101");
             r.central->didWrite(rx, "refused");
         }},
        {"Bluetooth notification failed: empty notification", [](Relay& r) { r.central->didReceive(tx, {}, {}); }},
        {"Bluetooth notification failed: invalid BLE frame length 0",
         [](Relay& r) { r.phoneSends("000000010100000000"); }},
        {"Bluetooth notification failed: invalid BLE frame length 4259867",
         [](Relay& r) {
             // 0x0041001a is 4259866, the greatest length that is taken, with two digits for each
             // byte. The frame is complete, so what follows is read as a new header, and one byte
             // more is refused from the header alone.
             r.phoneSends("0041001a" + std::string(2 * 4'259'866, '0'));
             r.phoneSends("0041001b");
         }},
        {"transport I/O: invalid BLE frame length 4294967295", [](Relay& r) { r.parentSends("ffffffff"); }},
        {"transport I/O: EOF inside BLE frame",
         [](Relay& r) {
             r.parentSends("0000000201");
             r.parentEnds();
         }},
        {"Bluetooth disconnected: out of reach", [](Relay& r) { r.central->didDisconnect("out of reach"); }},
        {"Bluetooth truncated incoming frame: EOF inside BLE frame",
         [](Relay& r) {
             r.phoneSends("0000000201");
             r.central->didDisconnect({});
         }},
        {"Bluetooth ended with partial frame: EOF inside BLE frame",
         [](Relay& r) {
             // After the parent's end the relay waits for two seconds of silence. The frame that
             // is still open by then, with one of its two bytes, makes this an error instead of an
             // orderly end.
             r.parentEnds();
             r.phoneSends("0000000201");
             r.machine.queue.pass(2s);
         }},
        {"Bluetooth notification failed: transport buffer limit exceeded; peer/parent is not keeping up",
         [](Relay& r) {
             // The queue doesn't run in between, so nothing is passed on to the parent. Each frame
             // has 4259870 bytes and a single one is accepted, but three together are more than
             // the buffer may hold.
             for (int i = 0; i < 3; ++i)
                 r.phoneSends("0041001a" + std::string(2 * 4'259'866, '0'));
         }},
    };
    for (const auto& [end, happens] : cases) {
        SCOPED_TRACE(end);
        Relay relay;
        relay.connect();
        happens(relay);
        EXPECT_EQ(relay.end, end);
    }
}

} // namespace
