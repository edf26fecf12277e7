#pragma once

#include "keldo_mac_helper/platform/SystemBus.h"

#include <functional>
#include <string>
#include <string_view>

namespace keldo_mac_helper::platform
{

namespace bluez
{
constexpr const char* service = "org.bluez";
constexpr const char* adapter = "org.bluez.Adapter1";
constexpr const char* device = "org.bluez.Device1";
constexpr const char* gattService = "org.bluez.GattService1";
constexpr const char* gattCharacteristic = "org.bluez.GattCharacteristic1";
} // namespace bluez

template<class Value>
Value valueOf(const Properties& properties, std::string_view name)
{
    const auto found = properties.find(name);
    const auto* const value = found == properties.end() ? nullptr : std::get_if<Value>(&found->second);
    return value == nullptr ? Value{} : *value;
}

// A copy of the objects that BlueZ publishes: adapters, phones, and what the phones offer.
class BlueZObjects
{
public:
    explicit BlueZObjects(SystemBus& bus);

    Handler onChange;
    std::function<void(const std::string& path, base::ByteView value)> onValue; // of a characteristic
    std::function<void(const BusError& error)> onFailure;                       // the copy is no longer kept

    // Asks for all objects anew, because signals about them may lag behind an answer.
    void refresh(Handler afterwards = {});

    const Objects& all() const { return objects_; }
    // Empty when there is no such object or interface.
    const Properties& find(std::string_view path, std::string_view interface) const;

private:
    void said(sd_bus_message* signal);
    void added(sd_bus_message* signal);
    void removed(sd_bus_message* signal);
    void changed(sd_bus_message* signal);

    SystemBus& bus_;
    std::string owner_; // BlueZ's own name on the bus, so that nobody else speaks for it
    Objects objects_;
};

} // namespace keldo_mac_helper::platform
