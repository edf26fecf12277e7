/*
 * Checks a Folder that follows the proposal rules: the words in which it refuses files and
 * directories, moving and adding without replacement, cleaning up after interrupted writers, and
 * locking. The fixture only names the folder, so tests call create() before they put anything in.
 * Most expectations compare the error's single line as text.
 */
#include "keldo_cli/folder.h"
#include "tests/keldo_cli/killed.h"
#include "tests/keldo_cli/temporary_folder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace keldo_cli;
using base::bytes_of;
using files::Existing;
using testing::ElementsAre;
using testing::StartsWith;

namespace
{

// The order of members matters, as the folder's path is made from the temporary folder above it.
// Neither "a" nor "b" exists yet, so create() has to make both.
struct FolderTest : testing::Test {
    test::TemporaryFolder above;
    Folder folder{above / "a/b", proposal_rules};
    const std::vector<Folder::File> files = {{"one", bytes_of("1")}, {"two", bytes_of("22")}};
};

// Success gives a text as well, so an outcome that should have failed shows up as an ordinary
// mismatch.
template<class T>
std::string refusal(const Outcome<T>& outcome)
{
    return outcome ? "no refusal" : outcome.error().line();
}

} // namespace

TEST_F(FolderTest, RefusesWhatIsNotPrivateInItsOwnWords)
{
    // A missing directory counts as a plain "no" and not as an error.
    EXPECT_FALSE(folder.has("file").value()) << "nor is there a folder";
    ASSERT_TRUE(folder.create());
    test::fill(folder.path() / "good", "12345678");
    test::fill(folder.path() / "shared", "", 0640);
    // Relative targets are resolved from where the link lies: "good" beside the first link, and
    // "b" inside "a" for the second.
    std::filesystem::create_symlink("good", folder.path() / "link");
    std::filesystem::create_directory_symlink("b", above / "a/link");

    EXPECT_EQ(base::text_of(folder.read("good", 8).value()), "12345678");
    EXPECT_EQ(refusal(folder.read("good", 7)), "file exceeds 7 byte limit");
    EXPECT_EQ(refusal(folder.read("shared", 7)), "proposal file must have mode 0600");
    EXPECT_EQ(refusal(folder.open("link")),
              "proposal file must be a regular file: " + (folder.path() / "link").string());
    EXPECT_THAT(refusal(folder.open("none")), StartsWith("I/O: No such file or directory ("));
    EXPECT_EQ(refusal(Folder(above / "a/link", proposal_rules).names()),
              "proposal directory must not be a symlink: " + (above / "a/link").string());
    // Group access to the directory is enough to stop all three operations, including create() on
    // a directory that already exists.
    std::filesystem::permissions(folder.path(), std::filesystem::perms{0750});
    for (const auto& outcome : {folder.write("new", {}, Existing::Keep), folder.create(), folder.add("new", files)})
        EXPECT_EQ(refusal(outcome), "proposal directory must have mode 0700: " + folder.path().string());
}

TEST_F(FolderTest, MovesAndAddsWithoutReplacing)
{
    ASSERT_TRUE(folder.create() && folder.add("new", files));
    EXPECT_EQ(base::text_of(folder.within("new").read("two", 2).value()), "22");
    // The name is taken by the first add, and an equal content makes no difference.
    EXPECT_THAT(refusal(folder.add("new", files)), StartsWith("I/O: File exists ("));
    const auto other = folder.within("other");
    ASSERT_TRUE(other.create() && other.write("file", {}, Existing::Keep));
    EXPECT_FALSE(folder.move("new", folder, "other"));
    // A plain rename would silently replace one file with another, so a move has to rule this out
    // itself.
    EXPECT_FALSE(folder.within("new").move("one", other, "file"));
    // The refused moves have left both folders where they were.
    EXPECT_THAT(folder.names().value(), ElementsAre("new", "other"));
    EXPECT_TRUE(folder.move("new", other, "moved"));
    EXPECT_THAT(other.names().value(), ElementsAre("file", "moved"));
}

TEST_F(FolderTest, AddsAFolderWholeOrNotAtAll)
{
    ASSERT_TRUE(folder.create());
    int added = 0;
    test::killed_everywhere([&] { (void)folder.add("new", files); },
                            [&] {
                                // If the name is visible at all, both files must be in it. The
                                // folder is then removed, so that the next run can add it again.
                                if (folder.has("new").value()) {
                                    ++added;
                                    EXPECT_THAT(folder.within("new").names().value(), ElementsAre("one", "two"));
                                    std::filesystem::remove_all(folder.path() / "new");
                                }
                                // What an interrupted writer leaves under a temporary name must be
                                // gone after the sweep, so the list is empty whether or not the
                                // folder had been added.
                                folder.sweep();
                                EXPECT_THAT(folder.names().value(), ElementsAre());
                            });
    // At least one stop has to come after the folder appeared, or its content would never have
    // been checked.
    EXPECT_GT(added, 0);
}

TEST_F(FolderTest, SweepsOnlyWhatWritersLeft)
{
    ASSERT_TRUE(folder.create());
    // sweep("a") takes ".a.1.0.tmp" and ".new-a" but spares ".ab.1.0.tmp", so the name has to
    // match as a whole and not just at its start. The last two names fit neither pattern and
    // survive the general sweep as well.
    for (const auto* const name : {".a.1.0.tmp", ".ab.1.0.tmp", ".new-a", ".archive", "a.tmp"})
        test::fill(folder.path() / name, "");
    folder.sweep("a");
    EXPECT_THAT(folder.names().value(), ElementsAre(".ab.1.0.tmp", ".archive", "a.tmp"));
    folder.sweep();
    EXPECT_THAT(folder.names().value(), ElementsAre(".archive", "a.tmp"));
}

TEST_F(FolderTest, LocksOneAtATime)
{
    ASSERT_TRUE(folder.create());
    // lock() expects the lock file to exist, whereas make_lock() creates it.
    EXPECT_THAT(refusal(folder.lock("lock", "busy")), StartsWith("I/O: No such file"));
    const auto held = folder.make_lock("lock", "busy");
    ASSERT_TRUE(held);
    EXPECT_EQ(refusal(folder.lock("lock", "busy")), "busy: lock acquisition failed because the operation would block");
}
