#pragma once

#include "base/bytes.h"
#include "keldo_mac_helper/platform/UUID.h"

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Bluetooth LE as a central sees it. Every call is made on the main queue, and so is every answer, never from within
// the call that asked for it.
namespace keldo_mac_helper::platform
{

enum class ManagerState { Unknown, Resetting, Unsupported, Unauthorized, PoweredOff, PoweredOn, Unavailable };

struct Characteristic {
    UUID uuid;
    bool canWrite = false; // with a response
    bool canNotify = false;
    std::string handle; // the platform's own name for it, by which two with one UUID are told apart

    bool operator==(const Characteristic&) const = default;
};

struct Service {
    UUID uuid;
    std::vector<Characteristic> characteristics;
};

class Peripheral
{
public:
    virtual ~Peripheral() = default;

    virtual UUID identifier() const = 0;
    virtual void discoverServices() = 0;
    // Those found so far; valid until the next discovery.
    virtual const std::vector<Service>& services() const = 0;
    virtual void discoverCharacteristics(const Service& service) = 0;
    virtual void subscribe(const Characteristic& characteristic) = 0;
    // The most bytes that one write with a response carries at this moment.
    virtual std::size_t maximumWriteLength() const = 0;
    virtual void write(const Characteristic& characteristic, base::ByteView value) = 0;
};

// What went wrong, in the platform's words; nothing when all went well.
using Problem = std::optional<std::string>;

class CentralDelegate
{
public:
    virtual ~CentralDelegate() = default;

    virtual void didUpdateState(ManagerState state) = 0;
    virtual void didDiscover(std::shared_ptr<Peripheral> peripheral) = 0;
    virtual void didConnect() = 0;
    virtual void didFailToConnect(Problem problem) = 0;
    virtual void didDisconnect(Problem problem) = 0;

    virtual void didDiscoverServices(Problem problem) = 0;
    virtual void didDiscoverCharacteristics(const Service& service, Problem problem) = 0;
    virtual void didUpdateSubscription(const Characteristic& characteristic, bool subscribed, Problem problem) = 0;
    // The value is valid during the call alone.
    virtual void didReceive(const Characteristic& characteristic, std::optional<base::ByteView> value,
                            Problem problem) = 0;
    virtual void didWrite(const Characteristic& characteristic, Problem problem) = 0;
};

// Reports its state to the delegate once it is known, and again whenever it changes.
class CentralManager
{
public:
    virtual ~CentralManager() = default;

    // What a person can do on this system about a state without Bluetooth, if the state doesn't say it all.
    virtual std::string_view advice(ManagerState) const { return {}; }

    // Reports each peripheral that offers the service once.
    virtual void scan(const UUID& service) = 0;
    virtual void stopScan() = 0;
    virtual void connect(Peripheral& peripheral) = 0;
    // Also right before the process ends.
    virtual void cancelConnection(Peripheral& peripheral) = 0;
};

} // namespace keldo_mac_helper::platform
