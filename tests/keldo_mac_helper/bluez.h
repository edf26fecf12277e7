#pragma once

#include "base/descriptor.h"
#include "keldo_mac_helper/platform/EventLoop.h"
#include "keldo_mac_helper/platform/SystemBus.h"
#include "tests/keldo_cli/program.h"
#include "tests/keldo_cli/temporary_folder.h"

#include <deque>
#include <functional>
#include <memory>
#include <set>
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

// Stands in for BlueZ, with one adapter. As the real one does, it keeps a phone connected when the program that wanted
// it has gone, takes its time to disconnect it, and forgets phones that it no longer hears. It also remembers one that
// is long gone.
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
        bool bonded = false;
        bool cutsAnywhere = true; // notifications of one byte, then two, and so on
        int misses = 0;           // connections that fail before the first one
        bool forgotten = false;   // just when it is to be connected for the first time
        std::size_t mtu = 517;
    };

    BlueZ(const MessageBus& bus, std::vector<Phone> phones);
    BlueZ(const BlueZ&) = delete;
    BlueZ& operator=(const BlueZ&) = delete;
    ~BlueZ();

    void switchOff();
    // Of the phone with the address above: from now on it isn't advertised, but stays connected if it is.
    void rest();
    // Its app is closed, the phone leaves, and both come back. What BlueZ knows of the phone then lacks the service.
    void restartApp();
    bool isConnected();

private:
    using Properties = keldo_mac_helper::platform::Properties;

    struct Device {
        Phone phone;
        std::string path;
        bool resting = false, connected = false, leaving = false;
        std::string listener{}; // the program that has subscribed
        base::Descriptor socket{};
        std::unique_ptr<keldo_mac_helper::platform::Source> answers{};
        std::size_t nextCut = 1;
    };

    int answer(sd_bus_message* call);
    std::string perform(sd_bus_message* call, Device& device);
    void discover();
    void resolve(Device& device);
    void notify(Device& device);
    void hangUp(Device& device);
    void lose(Device& device);
    void left(const std::string& program);
    void endSearch(const std::string& program);
    void forget();
    void remove(const Device& device);
    Device& known();
    void add(const std::string& path, const std::string& interface, Properties properties);
    void change(const std::string& path, const std::string& interface, Properties changes);
    void soon(keldo_mac_helper::platform::Handler handler);

    keldo_mac_helper::platform::EventLoop loop_;
    sd_bus* bus_ = nullptr;
    keldo_mac_helper::platform::Objects objects_;
    std::deque<Device> devices_;
    std::set<std::string> searching_; // programs
    std::vector<std::unique_ptr<keldo_mac_helper::platform::Source>> timers_;
    std::thread thread_;
};

} // namespace test
