/*
 * Tries the basic file operations on real files in temporary folders: which files may be opened,
 * how much is read, what a write does to an existing file, and how a lock keeps others out. Tests
 * set up a file of a certain kind, mode or size and compare the content or the fault that comes
 * back. One test stops a writer at many points and checks what it leaves behind.
 */
#include "keldo_cli/files.h"
#include "tests/keldo_cli/killed.h"
#include "tests/keldo_cli/temporary_folder.h"

#include <cerrno>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace keldo_cli;
using base::bytes_of;
using files::Existing;
using files::Fault;
using test::content;

TEST(Files, OpensPrivateFilesAlone)
{
    const test::TemporaryFolder folder;
    test::fill(folder / "good", "content", 0400);
    test::fill(folder / "shared", "content", 0640);
    std::filesystem::create_symlink("good", folder / "link");
    // Opening a pipe for reading normally blocks until somebody opens it for writing. Here nobody
    // does, so code that opened it that way would hang the test.
    ASSERT_EQ(::mkfifo((folder / "pipe").c_str(), 0600), 0);

    const auto good = files::open_private(folder / "good");
    ASSERT_TRUE(good);
    EXPECT_EQ(base::text_of(files::read(*good, 7).value()), "content");

    const auto fault = [&](std::string_view name) { return files::open_private(folder / name).error().fault; };
    EXPECT_EQ(fault("shared"), Fault::Mode);
    EXPECT_EQ(fault("link"), Fault::Link);
    EXPECT_EQ(fault("pipe"), Fault::NotRegular) << "and without waiting for a writer";
    EXPECT_EQ(files::open_regular(folder / "pipe").error().fault, Fault::NotRegular);
    // A link to a regular file is accepted here, whereas open_private() refuses the same link
    // above.
    EXPECT_TRUE(files::open_regular(folder / "link"));
    EXPECT_TRUE(files::open_private(folder / "none").error().missing());
}

TEST(Files, ReadsNoMoreThanItsBound)
{
    const test::TemporaryFolder folder;
    // The sizes include the empty file and both neighbours of 4096, a common buffer size, where a
    // reading loop easily stops too early or goes too far. The limit is inclusive: 4096 bytes pass
    // with a limit of 4096 and fail with 4095.
    for (const std::size_t size : {0, 1, 4095, 4096, 4097, 100'000}) {
        const std::string text(size, 'x');
        test::fill(folder / "file", text);
        const auto read = [&](std::size_t limit) { return files::read(*files::open_private(folder / "file"), limit); };
        EXPECT_EQ(base::text_of(read(size).value()), text);
        if (size > 0) {
            EXPECT_EQ(read(size - 1).error().fault, Fault::TooLarge);
        }
    }
    // This file has no end and no useful size, so the reader has to give up by counting what it
    // has received.
    const base::Descriptor endless(::open("/dev/zero", O_RDONLY | O_CLOEXEC));
    EXPECT_EQ(files::read(endless, 1 << 20).error().fault, Fault::TooLarge);
}

TEST(Files, KeepsOrReplacesWhatExists)
{
    const test::TemporaryFolder folder;
    // The mode is one that open_private() refuses, so its success after the replacement shows that
    // the new file doesn't take over the old mode.
    test::fill(folder / "file", "old", 0644);
    EXPECT_EQ(files::write(folder / "file", bytes_of("new"), Existing::Keep).error().io.number, EEXIST);
    EXPECT_EQ(content(folder / "file"), "old");
    EXPECT_TRUE(files::write(folder / "file", bytes_of("new"), Existing::Replace));
    EXPECT_EQ(content(folder / "file"), "new");
    EXPECT_TRUE(files::open_private(folder / "file")) << "its mode is that of a private file";
    // 255 bytes is the usual limit for a name, so a temporary name made by lengthening this one
    // could not be created.
    EXPECT_TRUE(files::write(folder / std::string(255, 'n'), bytes_of("new"), Existing::Keep)) << "the longest name";
    // Just the two files written above may remain; a forgotten temporary file would be a third.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 2);
}

TEST(Files, WritesIntoAFolderThatMayNotBeRead)
{
    const test::TemporaryFolder folder;
    const auto user = ::geteuid();
    // Permission checks don't apply to root, so the test would prove nothing. The folder must
    // change hands before the user does, since afterwards the process may no longer give it away.
    if (user == 0) { // who may read everything
        constexpr uid_t nobody = 65534;
        ASSERT_EQ(::chown(folder.path().c_str(), nobody, static_cast<gid_t>(-1)), 0);
        ASSERT_EQ(::seteuid(nobody), 0);
    }
    // Entries can be created and reached but not listed, and opening the folder itself for reading
    // fails.
    ASSERT_EQ(::chmod(folder.path().c_str(), S_IWUSR | S_IXUSR), 0);
    // The outcome is kept and checked only once mode and user are restored, because the content is
    // then read under normal conditions.
    const auto written = files::write(folder / "file", bytes_of("content"), Existing::Keep);
    ASSERT_EQ(::chmod(folder.path().c_str(), S_IRWXU), 0);
    ASSERT_EQ(::seteuid(user), 0);
    EXPECT_TRUE(written);
    EXPECT_EQ(content(folder / "file"), "content");
}

TEST(Files, AWriterMayDieAtAnyPoint)
{
    for (const auto existing : {Existing::Replace, Existing::Keep}) {
        const test::TemporaryFolder folder;
        const auto path = folder / "file";
        // With Keep there is no file at the start, which the comparison below treats as empty
        // content.
        const std::string before = existing == Existing::Replace ? "old" : "";
        const std::string after(100'000, 'n');
        bool kept = false;
        // Each run has to start from the same state, so this is called once before the first run
        // and again after each check.
        const auto prepare = [&] {
            std::filesystem::remove(path);
            if (existing == Existing::Replace)
                test::fill(path, before);
        };
        prepare();
        const int stops = test::killed_everywhere([&] { (void)files::write(path, bytes_of(after), existing); },
                                                  [&] {
                                                      // Either the old or the complete new content may be
                                                      // there. With 100'000 bytes a partial write would
                                                      // show by its size, which the message prints.
                                                      const auto now = content(path);
                                                      EXPECT_TRUE(now == before || now == after) << now.size();
                                                      kept |= now == before;
                                                      prepare();
                                                  });
        // At least one stop must have come before the new content was in place, and there must
        // have been several stops; otherwise the check above would say little.
        EXPECT_TRUE(kept);
        EXPECT_GT(stops, 5);
    }
}

TEST(Files, ALockHoldsOtherProcessesOff)
{
    const test::TemporaryFolder folder;
    const auto path = folder / "lock";
    {
        const auto held = files::open_lock(path);
        ASSERT_TRUE(held && files::lock(*held));
        // The lock belongs to the opened file, not to the process. Opening the path a second time
        // therefore conflicts even here, and one process can play both parts. The lock ends with
        // the descriptor at the end of the block.
        EXPECT_EQ(files::lock(*files::open_lock(path)).error().fault, Fault::Busy);
    }
    EXPECT_TRUE(files::lock(*files::open_lock(path)));
}
