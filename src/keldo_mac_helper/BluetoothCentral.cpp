/*
 * Relays bytes between a StandardIO and a phone over Bluetooth LE. The platform's callbacks drive
 * it step by step: powered on, scan, choose a peripheral, connect, find the service and its two
 * characteristics, subscribe; only then does ready_ let pump write. Bytes from accept wait in
 * pending_ and go out one acknowledged write at a time, while notifications pass through relay to
 * the output. After the end of input, checkDrain waits for both directions to empty and then for a
 * grace. The regular end goes through fail too, with a message of its own.
 */
#include "keldo_mac_helper/BluetoothCentral.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include <fmt/format.h>

namespace keldo_mac_helper
{
namespace
{

using platform::Characteristic;
using platform::ManagerState;
using platform::Problem;
using platform::Seconds;
using platform::UUID;

const UUID serviceID = *UUID::parse("97D62D61-D20A-4EF4-827A-275AA9C69EFB");
// RX and TX are named from the phone's side: this code writes to RX and subscribes to TX.
const UUID rxID = *UUID::parse("588960D5-F047-4390-B3EE-057C772BCED1");
const UUID txID = *UUID::parse("EA6B9321-9EF6-450D-9647-85761BCB4344");

// Two are enough to know that the choice is ambiguous, so further devices needn't be remembered.
constexpr std::size_t maxCandidates = 2;
constexpr std::size_t maxWriteLength = 512;
constexpr Seconds scanWindow{2.0};
constexpr Seconds grace{2.0};

// What a state without Bluetooth means to the user; nothing for a state that passes.
std::string_view reasonToEnd(ManagerState state)
{
    switch (state) {
    // Unknown and Resetting can still turn into PoweredOn, so they don't end anything;
    // didUpdateState waits for the next report.
    case ManagerState::Unknown:
    case ManagerState::Resetting:
    case ManagerState::PoweredOn:
        return {};
    case ManagerState::Unsupported:
        return "Bluetooth LE is not supported";
    case ManagerState::Unauthorized:
        return "Bluetooth access denied; enable Keldo (or your terminal app) in System Settings > Privacy & Security > "
               "Bluetooth";
    case ManagerState::PoweredOff:
        return "Bluetooth is powered off";
    case ManagerState::Unavailable:
        break;
    }
    return "Bluetooth unavailable";
}

// A characteristic with the right UUID but without the property counts as missing.
std::optional<Characteristic> find(const platform::Service& service, const UUID& uuid, bool Characteristic::* property)
{
    const auto& all = service.characteristics;
    const auto found = std::ranges::find_if(
        all, [&](const Characteristic& candidate) { return candidate.uuid == uuid && candidate.*property; });
    return found == all.end() ? std::nullopt : std::optional(*found);
}

} // namespace

// Hands out the next chunk and notes its length in submitted_. The bytes leave the queue only in
// acknowledge: of 700 queued bytes with a limit of 512, the first chunk has 512 and the second,
// after the acknowledgement, 188.
std::optional<base::Bytes> AcknowledgedWrites::begin(std::size_t maxLength)
{
    if (inFlight() || maxLength == 0 || queue_.isEmpty())
        return std::nullopt;
    auto chunk = queue_.prefix(maxLength);
    submitted_ = chunk.size();
    return chunk;
}

Result<void> AcknowledgedWrites::acknowledge()
{
    if (!inFlight())
        return failure("unexpected ATT write acknowledgement");
    // submitted_ goes back to 0 in the same step, so no chunk is consumed twice.
    queue_.consume(std::exchange(submitted_, 0));
    return {};
}

void PeripheralSelection::observe(const UUID& identifier)
{
    if ((!target_ || *target_ == identifier) && candidates_.size() < maxCandidates)
        candidates_.insert(identifier);
}

Result<UUID> PeripheralSelection::selected() const
{
    if (candidates_.empty())
        return failure("no matching Keldo found");
    if (candidates_.size() > 1)
        return failure("multiple Keldos found; turn off the others or pass --device UUID");
    return *candidates_.begin();
}

BluetoothCentral::BluetoothCentral(platform::Platform& platform, StandardIO& io, std::optional<UUID> target,
                                   Finish finish)
    : platform_(platform), io_(io), target_(target), finish_(std::move(finish)), selection_(target)
{
}

void BluetoothCentral::start()
{
    // didUpdateState uses central_, which is set only when this call returns, so the manager must
    // not report a state from inside it.
    central_ = platform_.makeCentralManager(*this);
}

void BluetoothCentral::stop()
{
    // Stopping before start is allowed and does nothing.
    if (!central_)
        return;
    central_->stopScan();
    if (peripheral_)
        central_->cancelConnection(*peripheral_);
}

void BluetoothCentral::didUpdateState(ManagerState state)
{
    if (const auto reason = reasonToEnd(state); !reason.empty()) {
        const auto advice = central_->advice(state);
        return fail(fmt::format("{}{}{}", reason, advice.empty() ? "" : "; ", advice));
    }
    if (state != ManagerState::PoweredOn)
        return;
    diagnostic(target_ ? "scanning for Keldo service on " + target_->text() : "scanning for Keldo service");
    central_->scan(serviceID);
}

void BluetoothCentral::didDiscover(std::shared_ptr<platform::Peripheral> peripheral)
{
    const auto identifier = peripheral->identifier();
    if (target_ && *target_ != identifier)
        return;
    // The map takes a new identifier under the same limit as selection_, so whatever selection_
    // chooses can be found here. A device that is seen again replaces its earlier entry.
    if (candidates_.size() < maxCandidates || candidates_.contains(identifier))
        candidates_[identifier] = std::move(peripheral);
    selection_.observe(identifier);
    // A named target is connected at once. Otherwise the first find opens a window of two seconds
    // in which a second device can show up and make the choice ambiguous; later finds don't extend
    // it.
    if (target_)
        connectSelected();
    else if (!scanWindow_)
        scanWindow_ = platform_.mainQueue().after(scanWindow, [this] { connectSelected(); });
}

void BluetoothCentral::connectSelected()
{
    // With a target, each repeated discovery leads here again, and only the first may connect.
    if (peripheral_)
        return;
    auto selected = selectedPeripheral();
    if (!selected)
        return fail("Bluetooth selection failed: " + selected.error().message);
    peripheral_ = *std::move(selected);
    central_->stopScan();
    diagnostic("connecting to Keldo peripheral " + peripheral_->identifier().text() +
               "; the coordinator verifies the pairing identity");
    central_->connect(*peripheral_);
}

Result<std::shared_ptr<platform::Peripheral>> BluetoothCentral::selectedPeripheral() const
{
    const auto found = candidates_.find(TRY(selection_.selected()));
    if (found == candidates_.end())
        return failure("selected peripheral disappeared");
    return found->second;
}

void BluetoothCentral::didConnect()
{
    peripheral_->discoverServices();
}

void BluetoothCentral::didFailToConnect(Problem problem)
{
    fail("Bluetooth connection failed: " + problem.value_or("unknown error"));
}

void BluetoothCentral::didDiscoverServices(Problem problem)
{
    const auto& services = peripheral_->services();
    const auto service = std::ranges::find(services, serviceID, &platform::Service::uuid);
    // This must return before the service is dereferenced, since the search may have ended without
    // a match.
    if (problem || service == services.end())
        return fail("Keldo service discovery failed: " + problem.value_or("service missing"));
    peripheral_->discoverCharacteristics(*service);
}

void BluetoothCentral::didDiscoverCharacteristics(const platform::Service& service, Problem problem)
{
    // Both may be set even when a problem is reported. That does no harm to the order of steps,
    // because pump writes nothing until ready_ is set.
    rx_ = find(service, rxID, &Characteristic::canWrite);
    tx_ = find(service, txID, &Characteristic::canNotify);
    if (problem || !rx_ || !tx_)
        return fail("Keldo RX write/TX notify characteristics missing: " + problem.value_or("invalid GATT service"));
    peripheral_->subscribe(*tx_);
}

void BluetoothCentral::didUpdateSubscription(const Characteristic& characteristic, bool subscribed, Problem problem)
{
    // Reports about other characteristics are ignored, and so are all reports while tx_ is still
    // empty.
    if (characteristic != tx_)
        return;
    if (problem || !subscribed)
        return fail("Keldo TX notification subscription failed");
    // Writing starts only now, because an answer sent before the subscription would not reach this
    // side. Bytes that accept queued in the meantime go out with this pump.
    ready_ = true;
    diagnostic("Keldo GATT connected, TX subscribed; RX writes require acknowledgement");
    pump();
}

Result<void> BluetoothCentral::accept(base::ByteView bytes)
{
    // outgoing_ sees the bytes first, so what it refuses is never queued.
    TRY(outgoing_.accept(bytes));
    TRY(pending_.append(bytes));
    pump();
    return {};
}

void BluetoothCentral::pump()
{
    // With nothing to write at the moment, the transfer may be complete, so each such call looks
    // for the end.
    if (!ready_ || pending_.inFlight() || pending_.pendingCount() == 0)
        return checkDrain();
    const auto capacity = peripheral_->maximumWriteLength();
    // With a limit of zero, begin would return nothing and the queue would stall without a
    // message.
    if (capacity == 0)
        return fail("Bluetooth reported zero write capacity");
    // A reported capacity of 600 is cut to 512, so 1,000 pending bytes go out as 512 and 488. The
    // capacity is asked for again before each write.
    if (const auto chunk = pending_.begin(std::min(capacity, maxWriteLength)))
        peripheral_->write(*rx_, *chunk);
}

void BluetoothCentral::didWrite(const Characteristic& characteristic, Problem problem)
{
    if (characteristic != rx_ || !pending_.inFlight())
        return;
    if (problem)
        return fail("Bluetooth RX write failed: " + *problem);
    if (const auto acknowledged = pending_.acknowledge(); !acknowledged)
        return fail("Bluetooth acknowledgement failed: " + acknowledged.error().message);
    // Sends the next chunk, or looks for the end if this was the last one.
    pump();
}

void BluetoothCentral::didReceive(const Characteristic& characteristic, std::optional<base::ByteView> value,
                                  Problem problem)
{
    if (characteristic != tx_)
        return;
    if (const auto relayed = relay(value, problem); !relayed)
        fail("Bluetooth notification failed: " + relayed.error().message);
}

Result<void> BluetoothCentral::relay(std::optional<base::ByteView> value, const Problem& problem)
{
    // A missing value is a failure even without a problem, whereas a value of zero bytes passes.
    if (problem || !value)
        return failure(problem.value_or("empty notification"));
    // incoming_ checks the bytes before they are sent on, so what it refuses never reaches the
    // output.
    TRY(incoming_.accept(*value));
    TRY(io_.send(*value));
    // The phone is still answering: the grace begins again once these bytes have been written.
    if (!value->empty())
        eofGrace_.reset();
    return {};
}

Result<void> BluetoothCentral::endInput()
{
    // If outgoing_ refuses the end, drain_ isn't told of it and the caller gets the error.
    TRY(outgoing_.finish());
    drain_.endInput();
    // Everything may have been sent already, in which case no later write would start the grace.
    checkDrain();
    return {};
}

// Starts the grace again after relay has cancelled it, and completes a disconnection that was
// waiting for the output.
void BluetoothCentral::outputDrained()
{
    checkDrain();
}

void BluetoothCentral::checkDrain()
{
    // After a disconnection the bytes already received are still written out before the end is
    // reported.
    if (disconnected_ && io_.pendingOutput() == 0)
        return fail("Bluetooth disconnected");
    // A grace that is already running is left alone; starting it anew on each call would keep
    // putting off the end.
    if (!drain_.canFinish(pending_.pendingCount(), pending_.inFlight(), io_.pendingOutput()) || eofGrace_)
        return;
    eofGrace_ = platform_.mainQueue().after(grace, [this] { endGrace(); });
}

void BluetoothCentral::endGrace()
{
    // The end of input doesn't excuse an incomplete answer, so a frame that was cut off gets a
    // different message.
    if (const auto ended = incoming_.finish(); !ended)
        return fail("Bluetooth ended with partial frame: " + ended.error().message);
    fail("stdin EOF; Bluetooth transport drained");
}

void BluetoothCentral::didDisconnect(Problem problem)
{
    // Both flags are set before anything can return: ready_ stops further writes, and
    // disconnected_ lets checkDrain finish later.
    disconnected_ = true;
    ready_ = false;
    if (const auto ended = incoming_.finish(); !ended)
        return fail("Bluetooth truncated incoming frame: " + ended.error().message);
    // With output still pending nothing is reported here. checkDrain does it once the output is
    // empty, without the text of the problem.
    if (io_.pendingOutput() == 0)
        fail(problem ? "Bluetooth disconnected: " + *problem : "Bluetooth disconnected");
}

} // namespace keldo_mac_helper
