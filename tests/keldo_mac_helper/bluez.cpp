/*
 * Starts a private D-Bus daemon and serves on it the adapter, the phones and the signals that a
 * BlueZ client expects. Calls arrive at answer(), which passes those about a phone to perform();
 * what follows from them later, such as finding, resolving or losing a phone, runs from timers on
 * the same event loop. Written values go to a phone's socket, and what the socket yields comes
 * back as changes of a characteristic's value. Once the constructor has started the thread,
 * objects_, devices_ and searching_ belong to that thread, so the public methods post their work
 * to the loop instead of touching them.
 */
#include "tests/keldo_mac_helper/bluez.h"

#include <algorithm>
#include <future>
#include <ranges>

#include <sys/socket.h>

namespace test
{
namespace
{

using namespace keldo_mac_helper::platform;

constexpr const char* adapterPath = "/org/bluez/hci0";
constexpr const char* adapterInterface = "org.bluez.Adapter1";
constexpr const char* deviceInterface = "org.bluez.Device1";
constexpr const char* characteristicInterface = "org.bluez.GattCharacteristic1";
constexpr const char* serviceUUID = "97d62d61-d20a-4ef4-827a-275aa9c69efb";
constexpr const char* tx = "/service0010/char0013"; // of a device
// perform() returns this text as it does any other failure, and answer() compares against it to
// choose the D-Bus error for an unknown object instead of BlueZ's general one.
constexpr const char* unknown =
    "Method \"Connect\" with signature \"\" on interface \"org.bluez.Device1\" doesn't exist\n";
constexpr std::chrono::milliseconds untilDisconnected{500}, untilForgotten{500};

// The bus address replaces the braces. The policy has to let anyone own any name, or the request
// for org.bluez would be refused.
constexpr std::string_view configuration = R"(<busconfig>
  <listen>{}</listen>
  <policy context="default">
    <allow user="*"/>
    <allow own="*"/>
    <allow send_destination="*"/>
    <allow receive_sender="*"/>
  </policy>
</busconfig>
)";

// sd-bus reports failure as a negative errno, hence the change of sign; zero and positive results
// pass.
void check(int result)
{
    if (result < 0)
        throw std::system_error(-result, std::system_category(), "the stand-in for BlueZ");
}

template<class... Cases>
struct Match : Cases... {
    using Cases::operator()...;
};

void append(sd_bus_message* message, const std::vector<std::string>& texts)
{
    check(sd_bus_message_open_container(message, 'a', "s"));
    for (const auto& text : texts)
        check(sd_bus_message_append(message, "s", text.c_str()));
    check(sd_bus_message_close_container(message));
}

void append(sd_bus_message* message, const Property& property)
{
    // The signature of the variant has to agree with what the visitor below appends. A Property
    // without a value, index 0, goes out as the signal strength -50 of type "n".
    constexpr const char* types[] = {"n", "b", "q", "s", "as", "ay"}; // in the order of Property
    check(sd_bus_message_open_container(message, 'v', types[property.index()]));
    std::visit(Match{
                   [&](std::monostate) { check(sd_bus_message_append(message, "n", -50)); },
                   [&](bool value) { check(sd_bus_message_append(message, "b", value)); },
                   [&](std::uint16_t value) { check(sd_bus_message_append(message, "q", value)); },
                   [&](const std::string& value) { check(sd_bus_message_append(message, "s", value.c_str())); },
                   [&](const std::vector<std::string>& value) { append(message, value); },
                   [&](const base::Bytes& value) {
                       check(sd_bus_message_append_array(message, 'y', value.data(), value.size()));
                   },
               },
               property);
    check(sd_bus_message_close_container(message));
}

// The entry is the signature of one key and value, and its first character is the key's type. For
// objects_ the calls nest: "oa{sa{sv}}" for paths, "sa{sv}" for interfaces, "sv" for properties,
// and there the overload for a single Property ends the recursion.
template<class Value>
void append(sd_bus_message* message, const std::map<std::string, Value, std::less<>>& dictionary, const char* entry)
{
    const std::string type(entry);
    check(sd_bus_message_open_container(message, 'a', ('{' + type + '}').c_str()));
    for (const auto& [key, value] : dictionary) {
        check(sd_bus_message_open_container(message, 'e', entry));
        check(sd_bus_message_append_basic(message, type[0], key.c_str()));
        if constexpr (std::is_same_v<Value, Property>)
            append(message, value);
        else
            append(message, value, std::is_same_v<Value, Properties> ? "sv" : "sa{sv}");
        check(sd_bus_message_close_container(message));
    }
    check(sd_bus_message_close_container(message));
}

Properties characteristic(const std::string& service, const char* uuid, const char* flag, std::size_t mtu)
{
    return {{"UUID", std::string(uuid)},
            {"Service", service},
            {"Flags", std::vector<std::string>{"extended-properties", flag}},
            {"MTU", static_cast<std::uint16_t>(mtu)}};
}

} // namespace

MessageBus::MessageBus()
{
    std::string text(configuration);
    fill(folder_ / "bus.conf", text.replace(text.find("{}"), 2, address()));
    // The daemon prints its address once it listens, so waiting for that text keeps clients from
    // connecting too early.
    daemon_ = std::make_unique<Program>("/usr/bin/dbus-daemon",
                                        std::vector<std::string>{"--nofork", "--nopidfile", "--print-address",
                                                                 "--config-file=" + (folder_ / "bus.conf").string()});
    daemon_->wait_for("unix:path=");
}

BlueZ::BlueZ(const MessageBus& bus, std::vector<Phone> phones)
{
    // There is no bus connection yet, so this and the phones known before are stored without a
    // signal; clients learn of them from GetManagedObjects.
    add(adapterPath, adapterInterface, {{"Address", std::string("00:00:00:00:00:01")}, {"Powered", true}});
    // This phone has no answer function, so discover() passes over it, and as it was known before,
    // forget() keeps it.
    phones.push_back({"AA:AA:AA:AA:AA:AA", {}, true});
    for (auto& phone : phones) {
        std::string name = phone.address;
        // Colons aren't allowed in an object path, so 11:22:33:44:55:66 ends up as
        // dev_11_22_33_44_55_66 below the adapter.
        std::ranges::replace(name, ':', '_');
        devices_.push_back({std::move(phone), std::string(adapterPath) + "/dev_" + name});
    }
    for (const auto& device : devices_)
        if (device.phone.knownBefore)
            add(device.path, deviceInterface,
                {{"Address", device.phone.address},
                 {"UUIDs", std::vector<std::string>{"0000180a-0000-1000-8000-00805f9b34fb", serviceUUID}}});

    check(sd_bus_new(&bus_));
    check(sd_bus_set_address(bus_, bus.address().c_str()));
    check(sd_bus_set_bus_client(bus_, 1));
    check(sd_bus_start(bus_));
    const auto handle = [](sd_bus_message* call, void* self, sd_bus_error*) {
        return static_cast<BlueZ*>(self)->answer(call);
    };
    // A fallback at the root receives the calls for every path, so objects can come and go without
    // being registered.
    check(sd_bus_add_fallback(bus_, nullptr, "/", handle, this));
    // The signal carries a name, its old owner and its new one. The old one is read just to get
    // past it; an empty new owner means that the name has gone.
    const auto changeOfOwner = [](sd_bus_message* signal, void* self, sd_bus_error*) {
        const auto name = readString(signal);
        readString(signal);
        if (readString(signal).empty())
            static_cast<BlueZ*>(self)->left(name);
        return 0;
    };
    check(sd_bus_match_signal(bus_, nullptr, "org.freedesktop.DBus", nullptr, nullptr, "NameOwnerChanged",
                              changeOfOwner, this));
    // This waits for the bus's answer, so a program that starts after the constructor finds
    // org.bluez taken. The thread comes last because all the setup before it uses the connection
    // without a lock.
    check(sd_bus_request_name(bus_, "org.bluez", 0));
    check(sd_bus_attach_event(bus_, loop_.event(), 0));
    thread_ = std::thread([this] { loop_.run(); });
}

// The loop is stopped from within its own thread. After the join no handler can run any more, so
// the timers and devices that handlers refer to can go, and then the bus.
BlueZ::~BlueZ()
{
    loop_.post([this] { loop_.stop(); });
    thread_.join();
    timers_.clear();
    devices_.clear();
    sd_bus_detach_event(bus_);
    sd_bus_flush_close_unref(bus_);
}

void BlueZ::switchOff()
{
    loop_.post([this] { change(adapterPath, adapterInterface, {{"Powered", false}}); });
}

// One of the phones given to the constructor must have this address, as the result of the search
// is dereferenced unchecked.
BlueZ::Device& BlueZ::known()
{
    return *std::ranges::find(devices_, address, [](const Device& device) { return device.phone.address; });
}

void BlueZ::rest()
{
    loop_.post([this] { known().resting = true; });
}

void BlueZ::restartApp()
{
    // The list of services is emptied before the phone is lost. When it is found again, discover()
    // sees that its object still exists and reports only the signal strength, so the list stays
    // empty.
    loop_.post([this] {
        change(known().path, deviceInterface, {{"UUIDs", std::vector<std::string>{}}});
        lose(known());
    });
}

bool BlueZ::isConnected()
{
    // The handler refers to a local promise, which lives long enough because get() blocks until it
    // is set. Called on the loop's own thread, this would wait forever.
    std::promise<bool> answer;
    loop_.post([&] { answer.set_value(known().connected); });
    return answer.get_future().get();
}

// Puts an effect off to a later turn of the loop, so that the client has the reply to its call
// before the signals that follow from it. The timers are kept until the destructor.
void BlueZ::soon(Handler handler)
{
    timers_.push_back(loop_.after(std::chrono::milliseconds(10), std::move(handler)));
}

void BlueZ::add(const std::string& path, const std::string& interface, Properties properties)
{
    objects_[path][interface] = std::move(properties);
    if (bus_ == nullptr)
        return;
    sd_bus_message* signal = nullptr;
    check(sd_bus_message_new_signal(bus_, &signal, "/", "org.freedesktop.DBus.ObjectManager", "InterfacesAdded"));
    const BusMessage owned(signal);
    check(sd_bus_message_append(signal, "o", path.c_str()));
    // The signal lists all interfaces at the path, so the new one must have been stored before.
    append(signal, objects_[path], "sa{sv}");
    check(sd_bus_send(bus_, signal, nullptr));
}

void BlueZ::change(const std::string& path, const std::string& interface, Properties changes)
{
    sd_bus_message* signal = nullptr;
    check(
        sd_bus_message_new_signal(bus_, &signal, path.c_str(), "org.freedesktop.DBus.Properties", "PropertiesChanged"));
    const BusMessage owned(signal);
    check(sd_bus_message_append(signal, "s", interface.c_str()));
    append(signal, changes, "sv");
    // The signal ends with the names of properties that became invalid, of which there are none
    // here.
    append(signal, std::vector<std::string>{});
    check(sd_bus_send(bus_, signal, nullptr));
    // The values are moved into the store only after they have been sent, since moving leaves them
    // empty.
    for (auto& [name, value] : changes)
        objects_[path][interface][name] = std::move(value);
}

int BlueZ::answer(sd_bus_message* call)
{
    const std::string method = sd_bus_message_get_member(call);
    const std::string path = sd_bus_message_get_path(call);
    if (method == "GetManagedObjects") {
        sd_bus_message* reply = nullptr;
        check(sd_bus_message_new_method_return(call, &reply));
        const BusMessage owned(reply);
        append(reply, objects_, "oa{sa{sv}}");
        return sd_bus_send(bus_, reply, nullptr);
    }
    std::string problem;
    if (method == "StartDiscovery") {
        searching_.insert(sd_bus_message_get_sender(call));
        soon([this] { discover(); });
    }
    if (method == "StopDiscovery")
        endSearch(sd_bus_message_get_sender(call));
    // RemoveDevice is called on the adapter and names the phone in its argument; other calls go to
    // the phone's path or one below it. Comparing the beginning of the path therefore also catches
    // calls to characteristics.
    const auto subject = method == "RemoveDevice" ? readString(call) : path;
    for (auto& device : devices_)
        if (subject.starts_with(device.path))
            problem = perform(call, device);
    if (problem == unknown)
        return sd_bus_reply_method_errorf(call, SD_BUS_ERROR_UNKNOWN_OBJECT, "%s", problem.c_str());
    if (!problem.empty())
        return sd_bus_reply_method_errorf(call, "org.bluez.Error.Failed", "%s", problem.c_str());
    return sd_bus_reply_method_return(call, "");
}

// Returns an empty string on success and otherwise the text of the error, which answer() sends.
// Methods that it doesn't know succeed without effect.
std::string BlueZ::perform(sd_bus_message* call, Device& device)
{
    const std::string method = sd_bus_message_get_member(call);
    // The flag is cleared as it is read, so this happens on one Connect only: the object vanishes
    // and the next condition reports it as unknown.
    if (method == "Connect" && std::exchange(device.phone.forgotten, false))
        remove(device);
    if (method == "Connect" && !objects_.contains(device.path))
        return unknown;
    if (method == "Connect" && device.connected)
        return "br-connection-profile-unavailable";
    // With two misses the first two calls find 2 and 1 and fail; the third finds 0 and connects.
    if (method == "Connect" && device.phone.misses-- > 0)
        return "le-connection-abort-by-local";
    if (method == "Connect") {
        device.connected = true;
        change(device.path, deviceInterface, {{"Connected", true}});
        soon([this, &device] { resolve(device); });
    }
    // An unconnected phone is removed at once. A connected one is marked as leaving and lost after
    // untilDisconnected; lose() then removes it. A second RemoveDevice in between finds the mark
    // and starts no further timer.
    if (method == "RemoveDevice" && !device.connected)
        remove(device);
    else if (method == "RemoveDevice" && !std::exchange(device.leaving, true))
        timers_.push_back(loop_.after(untilDisconnected, [this, &device] { lose(device); }));
    if (method == "RemoveDevice")
        soon([this] { discover(); });
    if (method == "StartNotify" && (device.leaving || !device.connected))
        return "Not Connected";
    // The phone isn't told of a second program that subscribes.
    if (method == "StartNotify" && device.listener.empty()) {
        device.listener = sd_bus_message_get_sender(call);
        device.socket = device.phone.answer();
        device.answers = loop_.whenReadable(device.socket.number(), [this, &device] { notify(device); });
        change(device.path + tx, characteristicInterface, {{"Notifying", true}});
    }
    if (method != "WriteValue")
        return {};
    const void* value = nullptr;
    std::size_t size = 0;
    check(sd_bus_message_read_array(call, 'y', &value, &size));
    // Three bytes of each packet are the attribute protocol's own, so an mtu of 517 leaves 514 for
    // the value.
    if (size > device.phone.mtu - 3)
        return "the value needs more than one write";
    // MSG_NOSIGNAL makes a closed socket an error here instead of a signal that ends the test
    // program. A partial write counts as a lost phone too.
    if (send(device.socket.number(), value, size, MSG_NOSIGNAL) == static_cast<ssize_t>(size))
        return {};
    soon([this, &device] { lose(device); });
    return "Not connected";
}

void BlueZ::discover()
{
    for (const auto& device : devices_) {
        // A phone advertises as soon as nobody talks with it, also while it is still connected.
        if (!device.phone.answer || (device.connected && !device.leaving) || device.resting || searching_.empty())
            continue;
        // A phone whose object exists shows up as a change of its signal strength, a new one as an
        // added object. Clients have to watch for both.
        if (objects_.contains(device.path))
            change(device.path, deviceInterface, {{"RSSI", {}}});
        else
            add(device.path, deviceInterface,
                {{"Address", device.phone.address},
                 {"UUIDs", std::vector<std::string>{serviceUUID}},
                 {"Paired", device.phone.bonded},
                 {"RSSI", {}}});
    }
}

// The service and its characteristics are added before ServicesResolved is announced, so a client
// that waits for that finds them. Their paths begin with the phone's, by which remove() finds them
// again.
void BlueZ::resolve(Device& device)
{
    const auto service = device.path + "/service0010";
    add(service, "org.bluez.GattService1", {{"UUID", std::string(serviceUUID)}});
    add(service + "/char0011", characteristicInterface,
        characteristic(service, "588960d5-f047-4390-b3ee-057c772bced1", "write", device.phone.mtu));
    add(device.path + tx, characteristicInterface,
        characteristic(service, "ea6b9321-9ef6-450d-9647-85761bcb4344", "notify", device.phone.mtu));
    change(device.path, deviceInterface, {{"ServicesResolved", true}});
}

void BlueZ::notify(Device& device)
{
    const auto most = device.phone.mtu - 3;
    // With an mtu of 517 and nextCut at 1, the limits run 2, 3 and so on up to 514, then 1 again.
    // The mtu must be above 3, or there would be nothing to divide by.
    device.nextCut = device.phone.cutsAnywhere ? device.nextCut % most + 1 : most;
    base::Bytes value(device.nextCut);
    const auto length = recv(device.socket.number(), value.data(), value.size(), 0);
    // Zero is the end of the phone's stream and a negative number an error; both mean that the
    // phone is out of reach.
    if (length <= 0)
        return lose(device);
    value.resize(static_cast<std::size_t>(length));
    change(device.path + tx, characteristicInterface, {{"Value", std::move(value)}});
}

// Ends the subscription but not the connection, which lets a phone stay connected when its program
// has gone. The loop stops watching the socket before it is closed.
void BlueZ::hangUp(Device& device)
{
    device.answers.reset();
    device.socket.close();
    if (!std::exchange(device.listener, {}).empty())
        change(device.path + tx, characteristicInterface, {{"Notifying", false}});
}

void BlueZ::lose(Device& device)
{
    hangUp(device);
    device.connected = false;
    change(device.path, deviceInterface, {{"Connected", false}, {"ServicesResolved", false}});
    // The mark is read and cleared now, but acted on later: a phone that was told to leave loses
    // its object first, and discover() can then add it afresh if someone still searches.
    soon([this, &device, wasTold = std::exchange(device.leaving, false)] {
        if (wasTold)
            remove(device);
        discover();
    });
    // No program has an empty name, so this ends nobody's search. It starts the time until the
    // phone is forgotten, provided that nobody searches.
    endSearch({});
}

void BlueZ::left(const std::string& program)
{
    for (auto& device : devices_)
        if (device.listener == program)
            hangUp(device);
    endSearch(program);
}

void BlueZ::endSearch(const std::string& program)
{
    searching_.erase(program);
    if (!searching_.empty())
        return;
    // The signal strength disappears from the store without a signal; the next GetManagedObjects
    // shows the phone without it.
    for (const auto& device : devices_)
        if (const auto known = objects_.find(device.path); known != objects_.end())
            known->second[deviceInterface].erase("RSSI");
    timers_.push_back(loop_.after(untilForgotten, [this] { forget(); }));
}

// A search or connection may have begun since the timer was set, and timers aren't cancelled, so
// the conditions are checked again here.
void BlueZ::forget()
{
    for (const auto& device : devices_)
        if (searching_.empty() && !device.connected && !device.phone.knownBefore)
            remove(device);
}

// Announces and erases the phone's object and those below it, each with the names of its
// interfaces. If there are none, nothing is sent.
void BlueZ::remove(const Device& device)
{
    std::erase_if(objects_, [&](const auto& object) {
        const auto& [path, interfaces] = object;
        if (!path.starts_with(device.path))
            return false;
        sd_bus_message* signal = nullptr;
        check(sd_bus_message_new_signal(bus_, &signal, "/", "org.freedesktop.DBus.ObjectManager", "InterfacesRemoved"));
        const BusMessage owned(signal);
        check(sd_bus_message_append(signal, "o", path.c_str()));
        std::vector<std::string> names;
        std::ranges::copy(interfaces | std::views::keys, std::back_inserter(names));
        append(signal, names);
        check(sd_bus_send(bus_, signal, nullptr));
        return true;
    });
}

} // namespace test
