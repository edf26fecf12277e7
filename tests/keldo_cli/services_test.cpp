/*
 * Starts keldo-cli once for each row of a table of bad arguments and files, and expects status 1,
 * an empty stdout and a stderr that begins with the row's words.
 */
#include "tests/keldo_cli/desk.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

// What the inbox, the browser host and HyperCore refuse before they begin.
TEST(Services, CheckTheirInputFirst)
{
    const test::TemporaryFolder folder;
    const auto file = [&](std::string_view name, std::string_view content) {
        test::fill(folder / name, content);
        return (folder / name).string();
    };
    // An extension id is 32 letters from a to p. The rows below break this rule with 31 letters,
    // and with 32 of which the last is q; the full id is well formed and gets as far as the next
    // refusal.
    const std::string letters(32, 'p');
    // One byte over the limit: 4 MiB are 4194304 bytes, the file has 4194305.
    const auto too_large = file("large", std::string((4 << 20) + 1, ' '));
    // Six characters and then nothing, hence "column 6" in the message.
    const auto bad_json = file("bad", "{\"op\":");
    const auto good_json = file("good", "{\"op\":\"list\"}");
    const auto repeated_key = file("repeated", "{\"op\":\"list\",\"op\":\"last\"}");
    const auto missing = (folder / "missing").string();

    const std::pair<std::vector<std::string>, std::string> cases[] = {
        {{"propose", "--title", "t", folder.path()}, "proposal input must be a regular file of at most 4 MiB\n"},
        {{"propose", "--title", "t", too_large}, "proposal input must be a regular file of at most 4 MiB\n"},
        {{"propose", "--title", "t", missing},
         "reading " + missing + "\n\nCaused by:\n    No such file or directory\n"},
        {{"propose", "--title", "t", good_json, "--cbor"}, "payload: --cbor needs --ur-type\n"},
        {{"native-host", "https://extension/"}, "invalid Chrome extension origin\n"},
        {{"native-host", "chrome-extension://" + letters.substr(1) + "/"}, "invalid Chrome extension origin\n"},
        {{"native-host", "chrome-extension://" + letters.substr(1) + "q/"}, "invalid Chrome extension origin\n"},
        {{"native-host", "chrome-extension://" + letters + "/"}, "this extension may not start keldo-cli; see "},
        {{"hypercore", "--request", too_large}, "operation requires a bounded regular JSON file\n"},
        {{"hypercore", "--request", bad_json}, "EOF while parsing a value at line 1 column 6\n"},
        {{"hypercore", "--request", repeated_key}, "unknown variant `last`, expected one of `discover`"},
    };
    for (const auto& [arguments, error] : cases) {
        // The home is a temporary folder, which keeps the run away from the user's own data.
        const auto refused = test::run("keldo-cli", arguments, "", {{"KELDO_CLI_HOME", folder.path()}});
        EXPECT_EQ(refused.status, 1);
        EXPECT_EQ(refused.out, "");
        // Only the start is compared, so a row may stop before the part that varies, as the one
        // ending in "see " does.
        EXPECT_THAT(refused.err, testing::StartsWith("Error: " + error));
    }
}
