#pragma once

#include "base/bytes.h"
#include "keldo_mac_helper/HelperError.h"
#include "keldo_mac_helper/platform/EventLoop.h"

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include <systemd/sd-bus.h>

// The system's message bus, as far as a client needs it that follows another program's objects.
namespace keldo_mac_helper::platform
{

// A property whose type isn't among these is there, but without its value.
using Property = std::variant<std::monostate, bool, std::uint16_t, std::string, std::vector<std::string>, base::Bytes>;
using Properties = std::map<std::string, Property, std::less<>>;
using Interfaces = std::map<std::string, Properties, std::less<>>;
using Objects = std::map<std::string, Interfaces, std::less<>>; // by path

struct BusMessageRelease {
    void operator()(sd_bus_message* message) const { sd_bus_message_unref(message); }
};
using BusMessage = std::unique_ptr<sd_bus_message, BusMessageRelease>;

struct BusError {
    std::string name;
    std::string text;
};
std::optional<BusError> errorOf(sd_bus_message* reply);

// Read the part of a message that stands next.
std::string readString(sd_bus_message* message);
std::vector<std::string> readStrings(sd_bus_message* message);
Properties readProperties(sd_bus_message* message);
Interfaces readInterfaces(sd_bus_message* message);
Objects readObjects(sd_bus_message* message);

class SystemBus
{
public:
    using OnMessage = std::function<void(sd_bus_message*)>;

    static Result<std::unique_ptr<SystemBus>> open(EventLoop& loop);
    SystemBus(sd_bus* bus, EventLoop& loop);
    SystemBus(const SystemBus&) = delete;
    SystemBus& operator=(const SystemBus&) = delete;
    ~SystemBus();

    // Calls the handler for each signal that a match rule of D-Bus selects.
    void onSignal(const std::string& rule, OnMessage handler);

    // A method call, for the caller to append its arguments to.
    BusMessage makeCall(const char* service, const std::string& path, const char* interface, const char* method);
    // The answer may take as long as it likes.
    void send(BusMessage call, OnMessage onReply);
    void send(BusMessage call);

private:
    void handleWaiting();

    sd_bus* bus_;
    sd_event_source* burst_ = nullptr; // fires once after each signal
};

} // namespace keldo_mac_helper::platform
