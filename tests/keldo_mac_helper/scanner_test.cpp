/*
 * Tests CameraScanner with a fake camera, and isURFrame on its own. Scan gives the scanner one
 * socket for input and output; allow grants access to the camera and waits for it to run, and show
 * holds a QR code in front of it and returns what was printed. The order matters, as a picture can
 * be shown only once the camera is running. The time between repeats is that of the fake queue, so
 * the tests move it by hand.
 */
#include "fake_platform.h"
#include "keldo_mac_helper/CameraScanner.h"
#include "keldo_mac_helper/platform/QRCode.h"
#include "tests/socket_pair.h"

#include <array>
#include <cstdlib>
#include <thread>
#include <tuple>

#include <fcntl.h>
#include <gtest/gtest.h>

using namespace keldo_mac_helper;
using namespace std::chrono_literals;

namespace
{

struct Scan {
    Scan()
    {
        std::tie(parent, pipe) = test::socket_pair(SOCK_NONBLOCK);
        io = *StandardIO::create(machine.queue, pipe.number(), pipe.number());
        scanner = std::make_shared<CameraScanner>(machine, *io, [this](const auto& message, int status) {
            EXPECT_EQ(status, 1);
            end = message.value_or("nothing said");
        });
        scanner->start();
    }

    // Lets the machine run until the camera does, or says that it can't.
    void allow()
    {
        machine.pictures.answerAccess(true);
        // Polls in real time and runs the queue in each round, so that work posted to it gets
        // done. A camera that can't start never sets running, and then it is end that stops the
        // loop.
        while (!machine.pictures.running && end.empty()) {
            machine.queue.run();
            std::this_thread::sleep_for(1ms);
        }
    }

    std::string show(std::string_view text)
    {
        machine.pictures.show(*platform::drawQRCode(text));
        machine.queue.run();
        std::array<char, 4096> buffer;
        // Nothing printed means -1 from the socket, which doesn't block, and so an empty string.
        const auto length = std::max<ssize_t>(read(parent.number(), buffer.data(), buffer.size()), 0);
        return {buffer.data(), static_cast<std::size_t>(length)};
    }

    test::FakePlatform machine;
    base::Descriptor parent, pipe;
    std::unique_ptr<StandardIO> io;
    std::shared_ptr<CameraScanner> scanner;
    std::string end;
};

TEST(Scanner, PrintsEachPartWhenItComesIntoViewAndOnceASecond)
{
    Scan scan;
    scan.allow();
    // Each text has a second of its own. The first one isn't printed again at 0 ms although
    // another came in between, nor at 999 ms, but it is at 1000 ms. Being seen without being
    // printed doesn't start its second anew.
    EXPECT_EQ(scan.show("ur:keldo-a/1-2/x"), "ur:keldo-a/1-2/x\n");
    EXPECT_EQ(scan.show("UR:KELDO-A/2-2/Y"), "UR:KELDO-A/2-2/Y\n");
    EXPECT_EQ(scan.show("ur:keldo-a/1-2/x"), "");
    EXPECT_EQ(scan.show("https://docs.example.org/"), "");
    scan.machine.queue.pass(999ms);
    EXPECT_EQ(scan.show("ur:keldo-a/1-2/x"), "");
    scan.machine.queue.pass(1ms);
    EXPECT_EQ(scan.show("ur:keldo-a/1-2/x"), "ur:keldo-a/1-2/x\n");
    // Stopping is not an error: later pictures are ignored and no end is reported.
    scan.scanner->stop();
    EXPECT_EQ(scan.show("ur:keldo-a/1-2/z"), "");
    EXPECT_EQ(scan.end, "");
}

TEST(Scanner, SaysWhyThereIsNoPicture)
{
    struct Case {
        std::string end;
        void (*set)(test::FakeCamera&);
    };
    const Case cases[] = {
        {"camera error: no camera available", [](test::FakeCamera& camera) { camera.present = false; }},
        {"camera error: cannot add camera input", [](test::FakeCamera& camera) { camera.takesInput = false; }},
        {"camera error: cannot add camera output", [](test::FakeCamera& camera) { camera.takesOutput = false; }},
        {"camera error: camera capture could not start", [](test::FakeCamera& camera) { camera.starts = false; }},
    };
    for (const auto& [end, set] : cases) {
        Scan scan;
        set(scan.machine.pictures);
        // The camera is set up when access is granted, so its faults have to be set before this.
        scan.allow();
        EXPECT_EQ(scan.end, end);
    }
    Scan denied;
    denied.machine.pictures.answerAccess(false);
    denied.machine.queue.run();
    EXPECT_EQ(denied.end, "camera access denied; enable Keldo (or your terminal app) in System Settings > Privacy & "
                          "Security > Camera");
}

TEST(Scanner, NeverStartsOnceItWasStopped)
{
    Scan scan;
    // Stops while the question for access is still open. The answer that comes later must not
    // start the camera.
    scan.scanner->stop();
    scan.machine.pictures.answerAccess(true);
    scan.machine.queue.run();
    scan.scanner.reset(); // waits for what the camera was told
    EXPECT_FALSE(scan.machine.pictures.running);
    EXPECT_FALSE(scan.machine.pictures.show);
}

TEST(Scanner, LeavesATerminalAsItFoundIt)
{
    // O_NOCTTY keeps the new terminal from becoming the controlling terminal of the test.
    const base::Descriptor terminal(posix_openpt(O_RDWR | O_NOCTTY));
    const int flags = fcntl(terminal.number(), F_GETFL);
    test::FakeQueue queue;
    ASSERT_TRUE(StandardIO::create(queue, terminal.number(), terminal.number()));
    // The StandardIO is already gone here. The flags belong to the open terminal and are shared
    // with other processes that hold it, such as a shell, so a nonblocking mode left behind would
    // change how they read.
    EXPECT_EQ(fcntl(terminal.number(), F_GETFL), flags);
}

TEST(Scanner, TakesNothingButURTexts)
{
    // With the prefix this is 3 + 16381 = 16384 bytes, the longest text that is taken; one more is
    // refused.
    const std::string longest = "ur:" + std::string(16'381, 'a');
    // The prefix counts in either case, but only at the very start and with its colon. Spaces,
    // line breaks and bytes beyond ASCII are refused; as each text is printed on a line of its
    // own, a line break inside one would look like two texts.
    const std::pair<std::string, bool> cases[] = {
        {"ur:keldo-account-export/1-2/lpadaabkcsfnaocyaeaeaeae", true},
        {"UR:KELDO/X", true},
        {longest, true},
        {longest + 'a', false},
        {"", false},
        {"ur", false},
        {"https://docs.example.org/ur:x", false},
        {"ur:two words", false},
        {"ur:two\nlines", false},
        {"ur:caf\xc3\xa9", false},
    };
    for (const auto& [text, taken] : cases)
        EXPECT_EQ(isURFrame(text), taken) << text.substr(0, 60);
}

} // namespace
