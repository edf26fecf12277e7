#include "keldo_mac_helper/platform/BlueZ.h"

#include "base/hash.h"
#include "keldo_mac_helper/platform/BlueZObjects.h"

#include <algorithm>
#include <set>
#include <utility>

namespace keldo_mac_helper::platform
{
namespace
{

// What a connection carries before a larger size is agreed, and what a write needs of it.
constexpr std::size_t smallestMTU = 23;
constexpr std::size_t writeHeader = 3;

constexpr Seconds untilLossIsKnown{0.5};

// Radios miss each other now and then. BlueZ leaves it to its callers to try again.
constexpr int connectionAttempts = 3;
constexpr std::string_view missedEachOther = "le-connection-abort-by-local";

// BlueZ forgets a phone that it hasn't heard for a while, even one that it found a moment ago. The names of the errors
// then begin like this.
constexpr std::string_view noSuchPhone = "org.freedesktop.DBus.Error.Unknown";
constexpr Seconds untilSearchHasEnded{0.5}; // BlueZ refuses to begin another one before

// BlueZ takes as long to let go of a phone. A program that has just connected one begins to use it sooner.
constexpr Seconds untilLinkIsIdle{2.0};

bool contains(const std::vector<std::string>& texts, std::string_view text)
{
    return std::ranges::find(texts, text) != texts.end();
}

bool offers(const Properties& device, const UUID& wanted)
{
    const auto uuids = valueOf<std::vector<std::string>>(device, "UUIDs");
    return std::ranges::any_of(uuids, [&](const std::string& text) { return UUID::parse(text) == wanted; });
}

UUID uuidOf(const Properties& gattObject)
{
    return UUID::parse(valueOf<std::string>(gattObject, "UUID")).value_or(UUID{});
}

// BlueZ has no name for a phone but its address, so the identifier is made from it and the adapter's own.
UUID identify(const Properties& adapter, const Properties& device)
{
    const auto addresses = valueOf<std::string>(adapter, "Address") + '/' + valueOf<std::string>(device, "Address");
    UUID uuid{base::to_array<16>(base::ByteView(base::sha256(base::bytes_of(addresses))).first(16))};
    uuid.bytes[6] = static_cast<std::uint8_t>((uuid.bytes[6] & 0x0f) | 0x80);
    uuid.bytes[8] = static_cast<std::uint8_t>((uuid.bytes[8] & 0x3f) | 0x80);
    return uuid;
}

ManagerState stateAfter(const BusError& error)
{
    struct Row {
        std::string_view name;
        ManagerState state;
    };
    constexpr Row rows[] = {
        {"org.freedesktop.DBus.Error.ServiceUnknown", ManagerState::Unsupported},
        {"org.freedesktop.DBus.Error.NameHasNoOwner", ManagerState::Unsupported},
        {"org.bluez.Error.NotSupported", ManagerState::Unsupported},
        {"org.bluez.Error.NotReady", ManagerState::PoweredOff},
    };
    const auto* const row = std::ranges::find(rows, error.name, &Row::name);
    return row == std::end(rows) ? ManagerState::Unavailable : row->state;
}

// The characteristics of a phone that some program uses.
std::vector<std::string> inUse(const BlueZObjects& objects, const std::string& phone)
{
    std::vector<std::string> paths;
    for (const auto& [path, interfaces] : objects.all()) {
        const auto& characteristic = objects.find(path, bluez::gattCharacteristic);
        const auto isSet = [&](std::string_view name) { return valueOf<bool>(characteristic, name); };
        if (path.starts_with(phone + '/') && (isSet("Notifying") || isSet("NotifyAcquired") || isSet("WriteAcquired")))
            paths.push_back(path);
    }
    return paths;
}

// Whether others count on a phone's connection: it has bonded with the computer, or serves other programs.
bool isShared(const Properties& device, const std::vector<std::string>& used)
{
    return valueOf<bool>(device, "Paired") || !used.empty();
}

Problem problemOf(sd_bus_message* reply)
{
    const auto error = errorOf(reply);
    return error ? Problem(error->text) : std::nullopt;
}

// The bus, and what BlueZ publishes on it.
struct Connection {
    explicit Connection(std::unique_ptr<SystemBus> opened) : bus(std::move(opened)), objects(*bus) {}

    BusMessage makeCall(const std::string& path, const char* interface, const char* method)
    {
        return bus->makeCall(bluez::service, path, interface, method);
    }
    void call(const std::string& path, const char* interface, const char* method, SystemBus::OnMessage onReply)
    {
        bus->send(makeCall(path, interface, method), std::move(onReply));
    }
    // Disconnects a phone, and drops what BlueZ knows of it: of a phone whose app was closed meanwhile, it would go on
    // to believe that there is no such service, whatever the phone advertises.
    void forget(const std::string& phone)
    {
        auto call = makeCall(phone.substr(0, phone.rfind('/')), bluez::adapter, "RemoveDevice");
        sd_bus_message_append(call.get(), "o", phone.c_str());
        bus->send(std::move(call));
    }

    std::unique_ptr<SystemBus> bus;
    BlueZObjects objects;
};

class Phone final : public Peripheral
{
public:
    Phone(EventLoop& loop, Connection& connection, CentralDelegate& delegate, std::string path, UUID identifier)
        : loop_(loop), connection_(connection), delegate_(delegate), path_(std::move(path)), identifier_(identifier)
    {
    }

    void connect();
    void disconnect();
    // Acts on what has changed of the phone.
    void follow();
    void received(const std::string& characteristic, base::ByteView value);

    const std::string& path() const { return path_; }
    Handler onForgotten; // has BlueZ find the phone again, without which it can't be connected

    UUID identifier() const override { return identifier_; }
    void discoverServices() override;
    const std::vector<Service>& services() const override { return services_; }
    void discoverCharacteristics(const Service& service) override;
    void subscribe(const Characteristic& characteristic) override;
    std::size_t maximumWriteLength() const override;
    void write(const Characteristic& characteristic, base::ByteView value) override;

private:
    const Properties& device() const { return connection_.objects.find(path_, bluez::device); }
    bool isReachable() const;
    void connected();
    void readServices();

    EventLoop& loop_;
    Connection& connection_;
    CentralDelegate& delegate_;
    std::string path_;
    UUID identifier_;
    std::vector<Service> services_;
    std::unique_ptr<Source> soon_; // an answer that is known already
    std::optional<Characteristic> subscribed_;
    int attempts_ = 0;
    bool connectedHere_ = false; // not by another program
    bool linked_ = false;
    bool discovering_ = false;
};

void Phone::connect()
{
    // Asked to connect a phone that is there already, BlueZ would look for another way to reach it.
    if (isReachable())
        return connected();
    connectedHere_ = !valueOf<bool>(device(), "Connected");
    connection_.call(path_, bluez::device, "Connect", [this](sd_bus_message* reply) {
        if (const auto error = errorOf(reply)) {
            const bool isWanted = std::exchange(connectedHere_, false); // not given up meanwhile
            const bool mayTryAgain = isWanted && ++attempts_ < connectionAttempts;
            if (mayTryAgain && error->text == missedEachOther)
                return connect();
            if (mayTryAgain && error->name.starts_with(noSuchPhone)) {
                soon_ = loop_.after(untilSearchHasEnded, onForgotten);
                return;
            }
            return delegate_.didFailToConnect(error->text);
        }
        connected();
    });
}

void Phone::connected()
{
    connection_.objects.refresh([this] {
        linked_ = true;
        delegate_.didConnect();
        follow();
    });
}

// What a phone offers has a message size once it can be used, and keeps it when the phone has left.
bool Phone::isReachable() const
{
    return valueOf<bool>(device(), "Connected") &&
           std::ranges::any_of(connection_.objects.all(), [this](const auto& object) {
               return object.first.starts_with(path_ + '/') &&
                      connection_.objects.find(object.first, bluez::gattCharacteristic).contains("MTU");
           });
}

void Phone::disconnect()
{
    linked_ = false;
    auto used = inUse(connection_.objects, path_);
    if (subscribed_)
        std::erase(used, subscribed_->handle);
    if (std::exchange(connectedHere_, false) && !isShared(device(), used))
        connection_.forget(path_);
}

void Phone::follow()
{
    if (!linked_)
        return;
    if (!valueOf<bool>(device(), "Connected")) {
        linked_ = false;
        return delegate_.didDisconnect({});
    }
    if (!discovering_ || !valueOf<bool>(device(), "ServicesResolved"))
        return;
    discovering_ = false;
    connection_.objects.refresh([this] {
        if (!linked_)
            return;
        readServices();
        delegate_.didDiscoverServices({});
    });
}

void Phone::discoverServices()
{
    discovering_ = true;
    soon_ = loop_.after(Seconds{0}, [this] { follow(); });
}

void Phone::readServices()
{
    services_.clear();
    const auto& objects = connection_.objects.all();
    // An object's path begins with that of the object to which it belongs.
    const auto prefix = path_ + '/';
    for (auto object = objects.lower_bound(prefix); object != objects.end(); ++object) {
        const auto& [path, interfaces] = *object;
        if (!path.starts_with(prefix))
            break;
        if (interfaces.contains(bluez::gattService))
            services_.push_back({uuidOf(connection_.objects.find(path, bluez::gattService)), {}});
        if (!interfaces.contains(bluez::gattCharacteristic) || services_.empty())
            continue;
        const auto& characteristic = connection_.objects.find(path, bluez::gattCharacteristic);
        const auto flags = valueOf<std::vector<std::string>>(characteristic, "Flags");
        services_.back().characteristics.push_back(
            {uuidOf(characteristic), contains(flags, "write"), contains(flags, "notify"), path});
    }
}

void Phone::discoverCharacteristics(const Service& service)
{
    soon_ = loop_.after(Seconds{0}, [this, &service] { delegate_.didDiscoverCharacteristics(service, {}); });
}

void Phone::subscribe(const Characteristic& characteristic)
{
    // Two conversations at once would be one to the phone.
    if (contains(inUse(connection_.objects, path_), characteristic.handle)) {
        soon_ = loop_.after(Seconds{0}, [this, characteristic] {
            delegate_.didUpdateSubscription(characteristic, false, "in use by another program");
        });
        return;
    }
    subscribed_ = characteristic;
    connection_.call(characteristic.handle, bluez::gattCharacteristic, "StartNotify", [this](sd_bus_message* reply) {
        const auto problem = problemOf(reply);
        delegate_.didUpdateSubscription(*subscribed_, !problem, problem);
    });
}

void Phone::received(const std::string& characteristic, base::ByteView value)
{
    if (subscribed_ && subscribed_->handle == characteristic)
        delegate_.didReceive(*subscribed_, value, {});
}

std::size_t Phone::maximumWriteLength() const
{
    // A longer value would be written in several steps, which not every phone takes.
    const auto& characteristic = connection_.objects.find(subscribed_->handle, bluez::gattCharacteristic);
    return std::max<std::size_t>(valueOf<std::uint16_t>(characteristic, "MTU"), smallestMTU) - writeHeader;
}

void Phone::write(const Characteristic& characteristic, base::ByteView value)
{
    auto call = connection_.makeCall(characteristic.handle, bluez::gattCharacteristic, "WriteValue");
    sd_bus_message_append_array(call.get(), SD_BUS_TYPE_BYTE, value.data(), value.size());
    sd_bus_message_append(call.get(), "a{sv}", 1, "type", "s", "request");
    connection_.bus->send(std::move(call), [this, characteristic](sd_bus_message* reply) {
        const auto problem = problemOf(reply);
        if (!problem)
            return delegate_.didWrite(characteristic, {});
        // A write also fails when the phone has left, which BlueZ tells a moment later.
        soon_ = loop_.after(untilLossIsKnown, [this, characteristic, problem] {
            if (linked_)
                delegate_.didWrite(characteristic, problem);
        });
    });
}

class BlueZCentral final : public CentralManager
{
public:
    BlueZCentral(EventLoop& loop, CentralDelegate& delegate);

    void scan(const UUID& service) override;
    void stopScan() override;
    void connect(Peripheral& peripheral) override;
    void cancelConnection(Peripheral& peripheral) override;
    std::string_view advice(ManagerState state) const override;

private:
    void update();
    void chooseAdapter();
    void setState(ManagerState state);
    void reportPhones();
    void endIfIdle(const std::string& path, const Properties& device, const std::vector<std::string>& used);
    bool isInSight(const Properties& device, const std::vector<std::string>& used) const;
    bool isTalking(const std::vector<std::string>& used) const;
    const Properties& adapter() const { return connection_->objects.find(adapter_, bluez::adapter); }

    EventLoop& loop_;
    CentralDelegate& delegate_;
    std::unique_ptr<Source> soon_;
    std::unique_ptr<Connection> connection_; // null without a system bus
    std::string adapter_;
    ManagerState state_ = ManagerState::Unknown;
    UUID wanted_; // the service that phones are to offer
    bool scanning_ = false;
    std::set<std::string> reported_;
    std::map<std::string, std::unique_ptr<Source>> idle_; // phones that were connected for nobody
    Phone* phone_ = nullptr;                              // the chosen one
};

BlueZCentral::BlueZCentral(EventLoop& loop, CentralDelegate& delegate) : loop_(loop), delegate_(delegate)
{
    auto bus = SystemBus::open(loop);
    if (!bus) {
        soon_ = loop.after(Seconds{0}, [this] { setState(ManagerState::Unsupported); });
        return;
    }
    connection_ = std::make_unique<Connection>(*std::move(bus));
    auto& objects = connection_->objects;
    objects.onChange = [this] { update(); };
    objects.onFailure = [this](const BusError& error) { setState(stateAfter(error)); };
    objects.onValue = [this](const std::string& path, base::ByteView value) {
        if (phone_ != nullptr)
            phone_->received(path, value);
    };
    objects.refresh();
}

void BlueZCentral::update()
{
    chooseAdapter();
    if (adapter_.empty())
        setState(ManagerState::Unsupported);
    else
        setState(valueOf<bool>(adapter(), "Powered") ? ManagerState::PoweredOn : ManagerState::PoweredOff);
    reportPhones();
    if (phone_ != nullptr)
        phone_->follow();
}

void BlueZCentral::chooseAdapter()
{
    if (!adapter().empty())
        return;
    adapter_.clear();
    for (const auto& [path, interfaces] : connection_->objects.all()) {
        if (!interfaces.contains(bluez::adapter))
            continue;
        if (adapter_.empty() || !valueOf<bool>(adapter(), "Powered"))
            adapter_ = path;
    }
}

void BlueZCentral::setState(ManagerState state)
{
    if (std::exchange(state_, state) != state)
        delegate_.didUpdateState(state);
}

void BlueZCentral::scan(const UUID& service)
{
    wanted_ = service;
    scanning_ = true;
    reported_.clear();
    auto filter = connection_->makeCall(adapter_, bluez::adapter, "SetDiscoveryFilter");
    sd_bus_message_append(filter.get(), "a{sv}", 2, "UUIDs", "as", 1, service.text().c_str(), "Transport", "s", "le");
    connection_->bus->send(std::move(filter));
    connection_->call(adapter_, bluez::adapter, "StartDiscovery", [this](sd_bus_message* reply) {
        if (const auto error = errorOf(reply))
            setState(stateAfter(*error));
    });
}

void BlueZCentral::stopScan()
{
    idle_.clear();
    if (std::exchange(scanning_, false))
        connection_->bus->send(connection_->makeCall(adapter_, bluez::adapter, "StopDiscovery"));
}

void BlueZCentral::reportPhones()
{
    const auto& objects = connection_->objects;
    std::erase_if(idle_, [&](const auto& phone) { return objects.find(phone.first, bluez::device).empty(); });
    for (const auto& [path, interfaces] : objects.all()) {
        if (!scanning_)
            return;
        const auto& device = objects.find(path, bluez::device);
        if (!path.starts_with(adapter_ + '/') || !offers(device, wanted_))
            continue;
        const auto used = inUse(objects, path);
        endIfIdle(path, device, used);
        if (idle_.contains(path) || !isInSight(device, used) || !reported_.insert(path).second)
            continue;
        if (phone_ == nullptr) {
            delegate_.didDiscover(
                std::make_shared<Phone>(loop_, *connection_, delegate_, path, identify(adapter(), device)));
        } else if (phone_->path() == path) {
            stopScan();
            phone_->connect();
        }
    }
}

// A phone that is connected doesn't advertise. If that is for nobody, it is heard again once its connection has ended
// and BlueZ has forgotten it; until then it can't be connected.
void BlueZCentral::endIfIdle(const std::string& path, const Properties& device, const std::vector<std::string>& used)
{
    if (isShared(device, used))
        idle_.erase(path);
    else if (valueOf<bool>(device, "Connected") && valueOf<bool>(device, "ServicesResolved") && !idle_.contains(path))
        idle_[path] = loop_.after(untilLinkIsIdle, [this, path] { connection_->forget(path); });
}

// Whether a phone can be taken now.
bool BlueZCentral::isInSight(const Properties& device, const std::vector<std::string>& used) const
{
    if (valueOf<bool>(device, "Connected"))
        return isShared(device, used) && !isTalking(used);
    return device.contains("RSSI"); // BlueZ remembers phones that are long gone, but not their signal strength
}

// Whether one of these characteristics belongs to the service that is looked for.
bool BlueZCentral::isTalking(const std::vector<std::string>& used) const
{
    const auto& objects = connection_->objects;
    return std::ranges::any_of(used, [&](const std::string& path) {
        const auto service = valueOf<std::string>(objects.find(path, bluez::gattCharacteristic), "Service");
        return uuidOf(objects.find(service, bluez::gattService)) == wanted_;
    });
}

std::string_view BlueZCentral::advice(ManagerState state) const
{
    if (state == ManagerState::PoweredOff)
        return {};
    return "check that this computer has an adapter, and that the service bluetooth of the package bluez runs";
}

void BlueZCentral::connect(Peripheral& peripheral)
{
    phone_ = &static_cast<Phone&>(peripheral);
    phone_->onForgotten = [this] { scan(wanted_); };
    phone_->connect();
}

void BlueZCentral::cancelConnection(Peripheral& peripheral)
{
    static_cast<Phone&>(peripheral).disconnect();
}

} // namespace

std::unique_ptr<CentralManager> makeBlueZCentral(EventLoop& loop, CentralDelegate& delegate)
{
    return std::make_unique<BlueZCentral>(loop, delegate);
}

} // namespace keldo_mac_helper::platform
