/*
 * Runs play on made-up frames and compares what it prints, saves or reports with what is expected.
 * Tests of content go through played, which captures standard output and turns the outcome into a
 * message, empty on success. Those about window size and interrupts fork a child on a
 * pseudo-terminal instead, since they need a real size and a reader that can hold play up.
 */
#include "keldo_cli/play.h"
#include "keldo_cli/render.h"
#include "tests/keldo_cli/screen.h"
#include "tests/keldo_cli/temporary_folder.h"

#include <csignal>
#include <cstdio>

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <pty.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace keldo_cli;

namespace
{

constexpr double fast = 1000; // more than is allowed

// The parts 1-2, 2-2, 3-2 and so on, and an error behind the last.
FrameSource parts(int count)
{
    // The counter lives in the lambda, so every call of parts starts again at 1. parts(3) yields
    // 1-2, 2-2 and 3-2, then fails; the second number stays 2 however many follow.
    return [count, next = 1]() mutable -> Outcome<std::string> {
        if (next > count)
            return std::unexpected(Failure("no more parts"));
        return fmt::format("ur:bytes/{}-2/aeae", next++);
    };
}

struct Played {
    std::string output;
    std::string failure;
};

Played played(const FrameSource& source, std::optional<std::uint64_t> limit, const Show& show)
{
    ::testing::internal::CaptureStdout();
    const auto outcome = play(source, limit, show, fast);
    return {::testing::internal::GetCapturedStdout(), outcome ? "" : outcome.error().message()};
}

// The expected picture comes from the QR library and render::half_blocks, so the tests check which
// text is drawn and in what order, not the blocks themselves.
std::string drawn(std::string_view part, bool color)
{
    std::string out;
    const auto code = qrcode::QrCode::encode_text(part, qrcode::ErrorCorrection::L).value();
    for (const auto& line : render::half_blocks(code, color))
        out += line + '\n';
    return out;
}

std::vector<std::string> files_in(const std::filesystem::path& folder)
{
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder))
        names.push_back(entry.path().filename());
    std::ranges::sort(names);
    return names;
}

unsigned mode_of(const std::filesystem::path& file)
{
    return static_cast<unsigned>(std::filesystem::status(file).permissions());
}

TEST(Play, DrawsEachFrameOverTheOneBefore)
{
    const auto [output, failure] = played(parts(9), 2, {});
    EXPECT_EQ(failure, "");
    // A version 1 code has 21 modules a side and a margin of 4 on either edge, 29 in all. Two rows
    // share a line, which makes 15 lines, and the caption is the 16th: the cursor goes up 16 lines
    // and clears from there.
    EXPECT_EQ(output, drawn("UR:BYTES/1-2/AEAE", true) + "QR version 1  part 1-2\n" + "\x1b[16A\x1b[J" +
                          drawn("UR:BYTES/2-2/AEAE", true) + "QR version 1  part 2-2\n");
}

TEST(Play, ShowsASinglePart)
{
    const auto source = [] { return Outcome<std::string>("ur:bytes/aeaeaeae"); };
    EXPECT_EQ(played(source, 1, {.no_color = true, .png_dir = {}}).output,
              drawn("UR:BYTES/AEAEAEAE", false) + "QR version 1  single part\n");
    EXPECT_EQ(played(source, 0, {}).output, "");
}

TEST(Play, PrintsPartsAsText)
{
    const test::TemporaryFolder folder;
    const auto pictures = folder / "a" / "b";
    const auto [output, failure] = played(parts(3), std::nullopt, {.text = true, .png_dir = pictures});
    EXPECT_EQ(output, "UR:BYTES/1-2/AEAE\nUR:BYTES/2-2/AEAE\nUR:BYTES/3-2/AEAE\n");
    EXPECT_EQ(failure, "no more parts");
    // Text takes precedence over png_dir: the folder isn't even created.
    EXPECT_FALSE(std::filesystem::exists(pictures));
}

TEST(Play, SavesPictures)
{
    const test::TemporaryFolder folder;
    // Without a limit two of the five parts are saved, the total that 1-2 names; a limit of 3
    // saves three.
    played(parts(5), std::nullopt, {.png_dir = folder / "endless"});
    EXPECT_EQ(files_in(folder / "endless"), (std::vector<std::string>{"frame-0001.png", "frame-0002.png"}));
    played(parts(5), 3, {.png_dir = folder / "limited"});
    EXPECT_EQ(files_in(folder / "limited").size(), 3);

    const auto picture = test::content(folder / "limited" / "frame-0003.png");
    EXPECT_EQ(test::scan(test::read_png(base::bytes_of(picture))), "UR:BYTES/3-2/AEAE");
}

TEST(Play, KeepsThePictureOfAnInvitationPrivate)
{
    const test::TemporaryFolder folder;
    const auto picture = folder / "frame-0001.png";
    // This name starts like a picture's but has no number, so it must survive when old pictures
    // are cleared away.
    test::fill(folder / "frame-by-frame.png", "somebody's own");
    played(parts(3), 2, {.png_dir = folder.path()});
    // The wider mode shows whether rewriting an existing picture narrows it to 0600 or keeps what
    // was there.
    std::filesystem::permissions(picture, std::filesystem::perms{0644});
    const auto source = [] { return Outcome<std::string>("ur:keldo-pair/aeaeaeae"); };
    EXPECT_EQ(played(source, 1, {.png_dir = folder.path()}).failure, "");
    EXPECT_EQ(mode_of(picture), 0600);
    EXPECT_EQ(test::scan(test::read_png(base::bytes_of(test::content(picture)))), "UR:KELDO-PAIR/AEAEAEAE");
    // frame-0002.png of the earlier run has to be gone.
    EXPECT_EQ(files_in(folder.path()), (std::vector<std::string>{"frame-0001.png", "frame-by-frame.png"}));
}

TEST(Play, SaysWhatItCouldNotDo)
{
    const test::TemporaryFolder folder;
    test::fill(folder / "file", "");
    EXPECT_EQ(played(parts(1), 1, {.png_dir = folder / "file"}).failure,
              fmt::format("creating {}", (folder / "file").string()));
    // The name fits a numbered picture but the content isn't one, so play has to stop and leave
    // the file as it is.
    const auto holiday = folder / "frame-0007.png";
    test::fill(holiday, "a holiday");
    EXPECT_EQ(played(parts(1), 1, {.png_dir = folder.path()}).failure,
              fmt::format("{} isn't from here (choose another --png-dir)", holiday.string()));
    EXPECT_EQ(test::content(holiday), "a holiday");
    // The largest QR code takes 4296 letters and digits, fewer than these 5000.
    const auto endless_text = [] { return Outcome<std::string>(std::string(5000, 'a')); };
    EXPECT_EQ(played(endless_text, 1, {}).failure, "data too long for a QR code");
}

TEST(Play, SaysWhenTheWindowIsTooSmall)
{
    const auto seen_in = [](unsigned short rows, unsigned short columns) {
        // Text still buffered here would be copied into the child and could be printed twice.
        std::fflush(stdout);
        const winsize window{rows, columns, 0, 0};
        int terminal = -1;
        const pid_t child = ::forkpty(&terminal, nullptr, nullptr, &window);
        if (child == 0)
            ::_exit(play(parts(2), 2, {}, fast) ? 0 : 1);
        std::string output;
        char buffer[4096];
        // Reading comes before waitpid, since the child would block once the terminal's buffer is
        // full. When the child has closed its side, read gives 0 or an error, and either ends the
        // loop.
        for (ssize_t count; (count = ::read(terminal, buffer, sizeof buffer)) > 0;)
            output.append(buffer, static_cast<std::size_t>(count));
        ::waitpid(child, nullptr, 0);
        ::close(terminal);
        return output.substr(output.rfind("QR version"));
    };
    EXPECT_EQ(seen_in(20, 29), "QR version 1  part 2-2\r\n");
    // The longest line of the advice has 28 characters, so it breaks at the same words in windows
    // of 28 and 29 columns.
    const auto advice =
        "QR version 1  part 2-2\r\nThis window may not show the\r\nwhole code: make it 29\r\ncolumns wide and "
        "20 lines\r\nhigh.\r\n";
    EXPECT_EQ(seen_in(19, 29), advice);
    EXPECT_EQ(seen_in(20, 28), advice);
}

// The terminal takes less than a frame while nobody reads from it, so the signal arrives in the middle of one.
TEST(Play, EndsBetweenFramesWhenInterrupted)
{
    std::fflush(stdout);
    int terminal = -1;
    const pid_t child = ::forkpty(&terminal, nullptr, nullptr, nullptr);
    ASSERT_GE(child, 0);
    if (child == 0) {
        std::signal(SIGINT, SIG_DFL); // the tests may run behind a shell that ignores it
        const auto source = [] { return Outcome<std::string>("ur:bytes/1-2/" + std::string(2000, 'a')); };
        (void)play(source, std::nullopt, {}, fast);
        ::_exit(1);
    }
    std::string output(1, '\0');
    ASSERT_EQ(::read(terminal, output.data(), 1), 1); // it has begun to draw
    ::usleep(100'000);
    ::kill(child, SIGINT);

    char buffer[4096];
    for (ssize_t count; (count = ::read(terminal, buffer, sizeof buffer)) > 0;)
        output.append(buffer, static_cast<std::size_t>(count));
    int status = 0;
    ASSERT_EQ(::waitpid(child, &status, 0), child);
    ::close(terminal);
    // The child must die of the signal itself; had play returned, it would have exited with 1.
    EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == SIGINT);
    EXPECT_THAT(output, testing::EndsWith("\x1b[0m\r\nQR version 27  part 1-2\r\nScan this with Keldo until it has all "
                                          "parts, then press Ctrl-C here.\r\n"));
    // A single caption means that the started frame was finished and no second one was begun.
    EXPECT_EQ(output.find("QR version"), output.rfind("QR version"));
}

} // namespace
