#pragma once

#include "keldo_mac_helper/ByteQueue.h"
#include "keldo_mac_helper/FrameValidator.h"
#include "keldo_mac_helper/StandardIO.h"
#include "keldo_mac_helper/platform/Bluetooth.h"
#include "keldo_mac_helper/platform/Platform.h"

#include <map>
#include <memory>
#include <optional>
#include <set>

namespace keldo_mac_helper
{

// The bytes on their way to the phone. They leave the queue when the phone has acknowledged them, one write at a time.
class AcknowledgedWrites
{
public:
    explicit AcknowledgedWrites(std::size_t limit) : queue_(limit) {}

    std::size_t pendingCount() const { return queue_.count(); } // those in flight included
    bool inFlight() const { return submitted_ > 0; }

    Result<void> append(base::ByteView bytes) { return queue_.append(bytes); }
    // The next chunk to write; nothing while a write is in flight or when there is nothing to write.
    std::optional<base::Bytes> begin(std::size_t maxLength);
    Result<void> acknowledge();

private:
    ByteQueue queue_;
    std::size_t submitted_ = 0;
};

// The choice among the phones in sight: the target if there is one, else the only one.
class PeripheralSelection
{
public:
    explicit PeripheralSelection(std::optional<platform::UUID> target = {}) : target_(target) {}

    void observe(const platform::UUID& identifier);
    Result<platform::UUID> selected() const;

private:
    std::optional<platform::UUID> target_;
    std::set<platform::UUID> candidates_; // at most two: the second is enough to refuse
};

// Whether everything has been delivered once the input has ended.
class DrainState
{
public:
    void endInput() { ended_ = true; }
    bool canFinish(std::size_t pendingInput, bool writeInFlight, std::size_t pendingOutput) const
    {
        return ended_ && pendingInput == 0 && !writeInFlight && pendingOutput == 0;
    }

private:
    bool ended_ = false;
};

// Finds the phone and relays the framed stream between it and the parent's pipes. It doesn't know whose phone it is:
// the coordinator proves that within the stream. Every end of it goes through `finish`.
class BluetoothCentral final : public platform::CentralDelegate
{
public:
    BluetoothCentral(platform::Platform& platform, StandardIO& io, std::optional<platform::UUID> target, Finish finish);

    void start();
    void stop();

    // What the pump reports.
    Result<void> accept(base::ByteView bytes);
    Result<void> endInput();
    void outputDrained();

    void didUpdateState(platform::ManagerState state) override;
    void didDiscover(std::shared_ptr<platform::Peripheral> peripheral) override;
    void didConnect() override;
    void didFailToConnect(platform::Problem problem) override;
    void didDisconnect(platform::Problem problem) override;
    void didDiscoverServices(platform::Problem problem) override;
    void didDiscoverCharacteristics(const platform::Service& service, platform::Problem problem) override;
    void didUpdateSubscription(const platform::Characteristic& characteristic, bool subscribed,
                               platform::Problem problem) override;
    void didReceive(const platform::Characteristic& characteristic, std::optional<base::ByteView> value,
                    platform::Problem problem) override;
    void didWrite(const platform::Characteristic& characteristic, platform::Problem problem) override;

private:
    void connectSelected();
    Result<std::shared_ptr<platform::Peripheral>> selectedPeripheral() const;
    Result<void> relay(std::optional<base::ByteView> value, const platform::Problem& problem);
    void pump();
    void checkDrain();
    void endGrace();
    void fail(std::string message) const { finish_(std::move(message), 1); }

    platform::Platform& platform_;
    StandardIO& io_;
    std::optional<platform::UUID> target_;
    Finish finish_;

    std::unique_ptr<platform::CentralManager> central_;
    std::map<platform::UUID, std::shared_ptr<platform::Peripheral>> candidates_; // at most two
    PeripheralSelection selection_;
    std::unique_ptr<platform::Source> scanWindow_;
    std::shared_ptr<platform::Peripheral> peripheral_; // the chosen one
    std::optional<platform::Characteristic> rx_;       // to the phone
    std::optional<platform::Characteristic> tx_;       // from the phone
    bool ready_ = false;
    bool disconnected_ = false;

    AcknowledgedWrites pending_{transportQueueLimit};
    FrameValidator incoming_;
    FrameValidator outgoing_;
    DrainState drain_;
    std::unique_ptr<platform::Source> eofGrace_;
};

} // namespace keldo_mac_helper
