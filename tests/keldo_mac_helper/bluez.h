#pragma once

#include "base/descriptor.h"
#include "keldo_mac_helper/platform/EventLoop.h"
#include "keldo_mac_helper/platform/SystemBus.h"
#include "tests/keldo_cli/program.h"
#include "tests/keldo_cli/temporary_folder.h"

#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <vector>

namespace test
{

// A message bus of the test's own, which programs take for the system's.
class MessageBus
{
public:
    MessageBus();
    std::string address() const { return "unix:path=" + (folder_ / "bus").string(); }

private:
    TemporaryFolder folder_;
    std::unique_ptr<Program> daemon_;
};

// Stands in for BlueZ, with one adapter. It also remembers a phone that is long gone.
class BlueZ
{
public:
    // A phone's address, and the identifier by which the companion knows it behind this adapter.
    static inline const std::string address = "11:22:33:44:55:66";
    static inline const std::string identifier = "D2ABF2BF-4F77-8E50-BA6F-257EDDC47625";

    struct Phone {
        std::string address;
        // Called when a central subscribes: the socket that speaks for the phone. The phone is out of reach when it
        // ends.
        std::function<base::Descriptor()> answer;
        bool knownBefore = false;
        bool cutsAnywhere = true; // notifications of one byte, then two, and so on
        std::size_t mtu = 517;
    };

    BlueZ(const MessageBus& bus, std::vector<Phone> phones);
    BlueZ(const BlueZ&) = delete;
    BlueZ& operator=(const BlueZ&) = delete;
    ~BlueZ();

    void switchOff();

private:
    using Properties = keldo_mac_helper::platform::Properties;

    struct Device {
        Phone phone;
        std::string path;
        base::Descriptor socket{};
        std::unique_ptr<keldo_mac_helper::platform::Source> answers{};
        std::size_t nextCut = 1;
    };

    int answer(sd_bus_message* call);
    std::string perform(sd_bus_message* call, Device& device);
    void discover();
    void resolve(Device& device);
    void notify(Device& device);
    void lose(Device& device);
    void add(const std::string& path, const std::string& interface, Properties properties);
    void change(const std::string& path, const std::string& interface, Properties changes);
    void soon(keldo_mac_helper::platform::Handler handler);

    keldo_mac_helper::platform::EventLoop loop_;
    sd_bus* bus_ = nullptr;
    keldo_mac_helper::platform::Objects objects_;
    std::deque<Device> devices_;
    std::vector<std::unique_ptr<keldo_mac_helper::platform::Source>> timers_;
    std::thread thread_;
};

} // namespace test
