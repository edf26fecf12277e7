#include "keldo_mac_helper/platform/BlueZObjects.h"

#include <filesystem>
#include <utility>

namespace keldo_mac_helper::platform
{
namespace
{

constexpr const char* objectManager = "org.freedesktop.DBus.ObjectManager";
constexpr const char* propertiesInterface = "org.freedesktop.DBus.Properties";
const BusError gone{"org.freedesktop.DBus.Error.Disconnected", "the Bluetooth service is gone"};

} // namespace

BlueZObjects::BlueZObjects(SystemBus& bus) : bus_(bus)
{
    bus_.onSignal("type='signal',sender='org.bluez'", [this](sd_bus_message* signal) { said(signal); });
    bus_.onSignal("type='signal',interface='org.freedesktop.DBus.Local',member='Disconnected'",
                  [this](sd_bus_message*) { onFailure(gone); });
    bus_.onSignal("type='signal',sender='org.freedesktop.DBus',member='NameOwnerChanged',arg0='org.bluez'",
                  [this](sd_bus_message* signal) {
                      readString(signal);
                      if (!owner_.empty() && readString(signal) == owner_)
                          onFailure(gone);
                  });
}

void BlueZObjects::said(sd_bus_message* signal)
{
    if (sd_bus_message_get_sender(signal) != owner_)
        return;
    if (sd_bus_message_is_signal(signal, propertiesInterface, "PropertiesChanged"))
        changed(signal);
    else if (sd_bus_message_is_signal(signal, objectManager, "InterfacesAdded"))
        added(signal);
    else if (sd_bus_message_is_signal(signal, objectManager, "InterfacesRemoved"))
        removed(signal);
}

void BlueZObjects::refresh(Handler afterwards)
{
    auto call = bus_.makeCall(bluez::service, "/", objectManager, "GetManagedObjects");
    // Without an adapter the service never starts, but the bus would wait for it.
    sd_bus_message_set_auto_start(call.get(), static_cast<int>(std::filesystem::exists("/sys/class/bluetooth")));
    bus_.send(std::move(call), [this, afterwards = std::move(afterwards)](sd_bus_message* reply) {
        if (const auto error = errorOf(reply))
            return onFailure(*error);
        owner_ = sd_bus_message_get_sender(reply);
        objects_ = readObjects(reply);
        onChange();
        if (afterwards)
            afterwards();
    });
}

const Properties& BlueZObjects::find(std::string_view path, std::string_view interface) const
{
    static const Properties none;
    const auto object = objects_.find(path);
    if (object == objects_.end())
        return none;
    const auto found = object->second.find(interface);
    return found == object->second.end() ? none : found->second;
}

void BlueZObjects::added(sd_bus_message* signal)
{
    auto& object = objects_[readString(signal)];
    for (auto& [interface, properties] : readInterfaces(signal))
        object[interface] = std::move(properties);
    onChange();
}

void BlueZObjects::removed(sd_bus_message* signal)
{
    const auto path = readString(signal);
    for (const auto& interface : readStrings(signal))
        objects_[path].erase(interface);
    if (objects_[path].empty())
        objects_.erase(path);
    onChange();
}

void BlueZObjects::changed(sd_bus_message* signal)
{
    const std::string path = sd_bus_message_get_path(signal);
    const auto interface = readString(signal);
    auto changes = readProperties(signal);
    if (const auto value = changes.extract("Value"); value && interface == bluez::gattCharacteristic)
        onValue(path, std::get<base::Bytes>(value.mapped()));
    const auto invalidated = readStrings(signal);
    if (changes.empty() && invalidated.empty())
        return;
    auto& properties = objects_[path][interface];
    for (auto& [name, value] : changes)
        properties[name] = std::move(value);
    for (const auto& name : invalidated)
        properties.erase(name);
    onChange();
}

} // namespace keldo_mac_helper::platform
