#include "keldo_wire/qr.h"
#include "tests/keldo_cli/desk.h"
#include "tests/keldo_mac_helper/bluez.h"

#include <cstdlib>

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>

using testing::HasSubstr;
using testing::StartsWith;

namespace
{

// Takes just the port, which follows the first colon, and connects to it on the loopback
// interface.
base::Descriptor connect_to(const std::string& address)
{
    base::Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in phone{};
    phone.sin_family = AF_INET;
    phone.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    phone.sin_port = htons(static_cast<std::uint16_t>(std::stoi(address.substr(address.find(':') + 1))));
    if (connect(socket.number(), reinterpret_cast<const sockaddr*>(&phone), sizeof phone) != 0)
        throw std::runtime_error("the phone doesn't listen");
    return socket;
}

// The whole road: the coordinator, the companion, Bluetooth, and the phone.
struct Road : testing::Test {
    Road()
    {
        // Clients of the system bus read this variable, so it must be set before a program starts.
        // The destructor unsets it, or later tests would look for a bus that has gone.
        setenv("DBUS_SYSTEM_BUS_ADDRESS", bus.address().c_str(), 1);
        desk.link = {"--ble"};
    }
    ~Road() override { unsetenv("DBUS_SYSTEM_BUS_ADDRESS"); }

    test::Finished sign(const std::string& content) const
    {
        test::fill(desk / "payload", content);
        return desk.run({"sign", (desk / "payload").string(), "--chain-id", "1", "--session", "alice", "--ble",
                         "--device", test::BlueZ::identifier});
    }

    test::MessageBus bus;
    test::Desk desk;
    // Comes last because it needs the bus and its function uses the desk. Being destroyed first,
    // it joins its thread while both still exist. The desk's address is read at each subscription,
    // on that thread.
    test::BlueZ bluez{bus, {{test::BlueZ::address, [this] { return connect_to(desk.address()); }}}};
};

TEST_F(Road, PairsAndSignsOverBluetooth)
{
    const auto paired = desk.pair({"--name", "alice"});
    ASSERT_EQ(paired.status, 0) << paired.err;
    EXPECT_THAT(paired.out, HasSubstr("paired: alice  "));
    EXPECT_THAT(paired.err, HasSubstr("connecting to Keldo peripheral "));

    // A contract of 100,000 bytes.
    const auto transaction =
        "\x02\xfa\x01\x86\xac\x01\x80\x80\x80\x80\x80\x80\xba\x01\x86\xa0" + std::string(100'000, 'x') + '\xc0';
    const auto signed_by_phone = sign(transaction);
    EXPECT_EQ(signed_by_phone.status, 0) << signed_by_phone.err;
    EXPECT_THAT(signed_by_phone.out, StartsWith("eth-signature"));

    desk.restart_phone({"--vanish", "request"});
    const auto left_alone = sign(transaction);
    EXPECT_EQ(left_alone.status, 1);
    EXPECT_EQ(left_alone.out, "");
    EXPECT_THAT(left_alone.err, HasSubstr("Bluetooth disconnected\n"));
    EXPECT_THAT(left_alone.err, HasSubstr("Error: session ended without an authenticated close"));

    const auto refused = desk.run({"pair", "--text", "--ble", "--device", "zz"});
    EXPECT_EQ(refused.out, "");
    EXPECT_EQ(refused.err, "Error: keldo-mac-helper: invalid option/value: --device zz\n");

    bluez.switchOff();
    EXPECT_EQ(desk.run({"pair", "--text", "--ble"}).err, "Error: Bluetooth is powered off\n");
    // Pairing gives the companion's message as its own error, while signing shows that message
    // first and then adds its own.
    const auto without_bluetooth = sign(transaction);
    EXPECT_EQ(without_bluetooth.status, 1);
    EXPECT_THAT(without_bluetooth.err,
                StartsWith("Bluetooth is powered off\nNo signature arrived here.\nError: I/O: the desktop companion "
                           "ended before it reached Keldo; it says why above\n"));
}

// The camera sees the animated code of an account as a person holds it up.
TEST(Watching, ReceivesAnAccountFromAScreen)
{
    const std::filesystem::path records = TEST_DATA "../../keldo_wire/data/records";
    const auto record = test::content(records.lexically_normal() / "keldo-account-export");
    auto encoder =
        keldo_wire::qr::UrEncoder::make(keldo_wire::qr::UrType::KeldoAccountExport, base::bytes_of(record), 60).value();
    std::string codes;
    // Parts beyond fragment_count() mix several fragments, so the text holds more than one plain
    // pass through the record.
    for (std::uint32_t i = 0; i < 3 * encoder.fragment_count(); ++i)
        codes += encoder.next_part().value() + '\n';
    const test::TemporaryFolder folder;
    test::fill(folder / "video0", codes);
    const std::string home = folder / "home", frames = folder / "video0";

    const auto seen =
        test::run("keldo-cli", {"receive", "--qr", "--home", home}, {},
                  {{"KELDO_MAC_HELPER", BUILT_PROGRAMS "watching-companion"}, {"CAMERAS", folder.path()}});
    EXPECT_EQ(seen.status, 0) << seen.err;
    EXPECT_THAT(seen.out, StartsWith("{\n  \"version\": 1,"));
    // Reading the same codes straight from the file must give the same account as watching them,
    // also with a home that has already received it.
    EXPECT_EQ(seen.out, test::run("keldo-cli", {"receive", "--frames", frames, "--home", home}).out);
}

} // namespace
