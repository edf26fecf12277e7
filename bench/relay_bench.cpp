// Measures: keldo_mac_helper

#include "base/descriptor.h"
#include "keldo_mac_helper/BluetoothCentral.h"
#include "keldo_mac_helper/platform/EventLoop.h"

#include <cstdlib>
#include <thread>

#include <benchmark/benchmark.h>
#include <sys/socket.h>

// What the companion's own work costs when it carries 4 MiB to the phone and 4 MiB back. The system's Bluetooth isn't
// counted: the phone is in this process, acknowledges every write and repeats it.
namespace
{

using namespace keldo_mac_helper;
using namespace platform;

// The length of the body alone, without the four bytes that announce it.
constexpr std::uint32_t messageLength = 4 << 20;

// The order of the characteristics matters: the echo answers on the second one, and the benchmark
// subscribes to that one.
const Service service{*UUID::parse("97D62D61-D20A-4EF4-827A-275AA9C69EFB"),
                      {{*UUID::parse("588960D5-F047-4390-B3EE-057C772BCED1"), true, false, "rx"},
                       {*UUID::parse("EA6B9321-9EF6-450D-9647-85761BCB4344"), false, true, "tx"}}};

// Does nothing and reports nothing. The benchmark itself calls the methods that tell the central
// what was found.
struct Radio final : CentralManager {
    void scan(const UUID&) override {}
    void stopScan() override {}
    void connect(Peripheral&) override {}
    void cancelConnection(Peripheral&) override {}
};

struct Machine final : Platform {
    MainQueue& mainQueue() override { return loop; }
    std::unique_ptr<CentralManager> makeCentralManager(CentralDelegate&) override { return std::make_unique<Radio>(); }
    Camera& camera() override { std::abort(); }
    EventLoop loop;
};

// Plays the phone: whatever is written to it comes back as received data.
struct Echo final : Peripheral {
    Echo(EventLoop& events, CentralDelegate& owner) : loop(events), delegate(owner) {}
    UUID identifier() const override { return service.uuid; }
    void discoverServices() override {}
    const std::vector<Service>& services() const override { return offered; }
    void discoverCharacteristics(const Service&) override {}
    void subscribe(const Characteristic&) override {}
    // With at most 512 bytes a write, the message and its length need at least 8,193 writes in
    // each direction.
    std::size_t maximumWriteLength() const override { return 512; }
    void write(const Characteristic& characteristic, base::ByteView value) override
    {
        // Posted, so that the answer comes from the loop and not from within the central's own
        // call of write. The value is copied because the view may be gone by then, while the
        // characteristic is held by reference and must outlive the task. The echo is delivered
        // before the acknowledgement.
        loop.post([this, &characteristic, said = base::copy(value)] {
            delegate.didReceive(service.characteristics[1], said, {});
            delegate.didWrite(characteristic, {});
        });
    }
    EventLoop& loop;
    CentralDelegate& delegate;
    std::vector<Service> offered{service};
};

void relay(benchmark::State& state)
{
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0)
        std::abort();
    // Input and output are the same end of the socket pair under two numbers. The other end plays
    // the parent process.
    const base::Descriptor parent(ends[0]), input(ends[1]), output(dup(ends[1]));
    Machine machine;
    const auto io = StandardIO::create(machine.loop, input.number(), output.number()).value();
    BluetoothCentral central(machine, *io, service.uuid, [](const auto&, int) { std::abort(); });
    io->onInput = [&](base::ByteView bytes) { return central.accept(bytes); };
    central.start();
    // The radio never reports anything, so the steps of a connection are played by hand, in their
    // order: the peripheral, its characteristics, then the subscription.
    central.didDiscover(std::make_shared<Echo>(machine.loop, central));
    central.didDiscoverCharacteristics(service, {});
    central.didUpdateSubscription(service.characteristics[1], true, {});

    // Four bytes of length, most significant first, then the body: 4,194,308 bytes in all.
    base::Bytes message = base::copy(base::big_endian(messageLength));
    message.resize(message.size() + messageLength);
    for (auto _ : state) {
        // Needs a thread of its own: send blocks when the socket's buffer is full, and only the
        // loop on the other thread empties it. MSG_WAITALL holds recv until the whole answer is
        // there.
        std::thread talk([&] {
            base::Bytes answer(message.size());
            if (send(parent.number(), message.data(), message.size(), 0) != static_cast<ssize_t>(message.size()) ||
                recv(parent.number(), answer.data(), answer.size(), MSG_WAITALL) != static_cast<ssize_t>(answer.size()))
                std::abort();
            // Posted, so that the loop is stopped from its own thread once the answer is complete.
            machine.loop.post([&] { machine.loop.stop(); });
        });
        // Must come before join, because the thread can't finish until the loop has carried its
        // message.
        machine.loop.run();
        talk.join();
    }
}
BENCHMARK(relay)->Unit(benchmark::kMillisecond)->Iterations(1);

} // namespace
