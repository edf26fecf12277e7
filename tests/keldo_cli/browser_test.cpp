/*
 * Drives a headless Chromium, with the extension loaded, against the host that the install script
 * sets up, and checks the script itself for several browsers. In the first test the script runs
 * before the browser starts, and messages then go through the extension's page to the host and on
 * to the test phone. Chromium turns post and receive into script run in that page, and command
 * matches each request to its answer by number. The second test starts no browser: it runs the
 * launcher named in the manifest as a browser would.
 */
#include "base/hash.h"
#include "base/hex.h"
#include "tests/keldo_cli/extension.h"

#include <filesystem>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

namespace
{

using test::Value;

// The ID is a hash of this very text, so a symlink left in the path would give another ID than
// Chromium's.
const std::string extension = std::filesystem::canonical(TEST_DATA "extension");

// Chromium makes the ID of an unpacked extension from the path of its folder.
std::string extension_id()
{
    // The first 32 hex digits, half of the hash, move from 0-f to a-p: 0 becomes a, 9 becomes j
    // and f becomes p.
    auto id = base::hex(base::sha256(base::bytes_of(extension))).substr(0, 32);
    for (char& c : id)
        c = static_cast<char>('a' + base::hex_digit(c));
    return id;
}

using Environment = test::Program::Environment;

// Somebody who uses this machine, with an empty home.
Environment user(const std::filesystem::path& home)
{
    return {{"HOME", home}, {"XDG_CONFIG_HOME", home / ".config"}, {"KELDO_CLI", BUILT_PROGRAMS "keldo-cli"}};
}

test::Finished install(const std::vector<std::string>& arguments, const Environment& environment)
{
    return test::run(TEST_DATA "../../../scripts/install-browser-host", arguments, "", environment);
}

// Folders are not listed, so empty ones left behind do not count.
std::vector<std::string> files_in(const std::filesystem::path& folder)
{
    std::vector<std::string> files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
        if (entry.is_regular_file())
            files.push_back(entry.path());
    return files;
}

// The extension within Chromium, which is driven through its pipe for debuggers: JSON texts, each with a zero behind
// it.
class Chromium final : public test::Extension
{
public:
    // The profile lies in the home that the first test installs the host for. The companion holds
    // the port of the phone running now, so a phone restarted later would not be reached through
    // it.
    explicit Chromium(const test::Desk& desk)
        : browser_("/bin/bash", arguments(desk / "user/.config/chromium"),
                   {{"HOME", desk / "user"}, {"KELDO_MAC_HELPER", desk.companion()}})
    {
        const auto page = "chrome-extension://" + extension_id() + "/page.html";
        // session_ is still empty for these two commands, so they go to the browser itself; later
        // ones carry the page's session.
        const auto target = command("Target.createTarget", {{"url", page}})["targetId"];
        session_ = command("Target.attachToTarget", {{"targetId", target}, {"flatten", true}})["sessionId"];
        // The blank page may be complete as well, so the expression stays false until the URL has
        // changed and only then gives readyState.
        while (evaluate("document.URL != 'about:blank' && document.readyState") != "complete")
            ::usleep(20'000);
    }
    ~Chromium() override { browser_.finish(); }

    Value receive() override { return evaluate("next()"); }

private:
    static std::vector<std::string> arguments(const std::string& profile)
    {
        // Chromium reads commands from descriptor 3 and answers on 4. 4>&1 has to stand before
        // >&2: it keeps the real output for the answers, while whatever Chromium prints goes to
        // the error stream and cannot mix with them. The "chromium" after the script is only its
        // $0.
        std::vector<std::string> all = {"-c",
                                        "exec chromium \"$@\" 3<&0 4>&1 >&2",
                                        "chromium",
                                        "--headless=new",
                                        "--remote-debugging-pipe",
                                        "--disable-background-networking",
                                        "--disable-component-update",
                                        "--no-first-run",
                                        "--user-data-dir=" + profile,
                                        "--disable-features=DisableLoadExtensionCommandLineSwitch",
                                        "--load-extension=" + extension};
        // Chromium refuses to run as root with its sandbox on.
        if (::geteuid() == 0)
            all.push_back("--no-sandbox");
        return all;
    }

    void post(const Value& message) override { evaluate("port.postMessage(" + message.dump() + ")"); }

    Value evaluate(const std::string& expression)
    {
        const auto done =
            command("Runtime.evaluate", {{"expression", expression}, {"awaitPromise", true}, {"returnByValue", true}});
        if (done.contains("exceptionDetails"))
            throw std::runtime_error(done.dump());
        // A result of undefined comes without a value and becomes null.
        return done["result"].value("value", Value());
    }

    Value command(std::string_view method, const Value& params)
    {
        Value message = {{"id", ++commands_}, {"method", method}, {"params", params}};
        if (!session_.empty())
            message["sessionId"] = session_;
        browser_.type(message.dump() + '\0');
        // Events have no id and count as 0, which no command has, since numbers start at 1; they
        // are skipped. If the answer holds an error instead of a result, at throws.
        for (;;) {
            std::string text;
            while (!text.ends_with('\0'))
                text += browser_.read(1);
            text.pop_back();
            const auto answer = Value::parse(text);
            if (answer.value("id", 0) == commands_)
                return answer.at("result");
        }
    }

    test::Program browser_;
    std::string session_;
    int commands_ = 0;
};

TEST(Browser, ReachesThePhoneThroughTheInstalledHost)
{
    test::Desk desk;
    desk.restart_phone({"--account", "ethereum", "--address-only"});
    const auto installed = install({"org.keldo.test", extension_id(), desk.home()}, user(desk / "user"));
    ASSERT_EQ(installed.status, 0) << installed.err;
    Chromium page(desk);

    const auto invitation = page.ask("pairQr", {{"name", "shop"}});
    for (const std::string frame : invitation["frames"])
        desk.phone().type(frame + "\n");
    // Sent without waiting for its answer, because the next message to read is the question for
    // the words.
    const auto start = page.send("pairStart", {{"name", "phone"}});
    const auto words = test::right_words(desk, page.receive()["result"]["positions"]);
    EXPECT_EQ(page.ask("pairConfirm", {{"words", words}}), Value({{"confirmed", true}}));
    EXPECT_EQ(page.receive()["result"]["stage"], "paired");

    test::converse("extensions.md", [&](const Value& message) { return page.answer_to(message); });
}

TEST(Browser, IsToldOfTheHostAndForgetsIt)
{
    const test::TemporaryFolder folder;
    const auto home = user(folder.path());
    const std::string letters(32, 'a');
    const auto info = test::framed(R"({"v":1,"id":"1","method":"info","params":{}})");
    struct Case {
        std::string id, manifest;
        std::vector<std::string> caller; // what the browser tells the host
    };
    // The callers imitate the browsers: Chromium passes the extension's origin, Firefox the
    // manifest's path and an ID.
    const Case cases[] = {
        {letters, ".config/chromium/NativeMessagingHosts/", {"chrome-extension://" + letters + "/"}},
        {letters, ".config/google-chrome/NativeMessagingHosts/", {"chrome-extension://" + letters + "/"}},
        {"shop@example.org", ".mozilla/native-messaging-hosts/", {"/manifest.json", "shop@example.org"}},
        {"{01234567-89ab-cdef-0123-456789abcdef}", ".mozilla/native-messaging-hosts/", {"/manifest.json", "{}"}},
    };
    for (const auto& [id, manifest, caller] : cases) {
        // The second host is there to show that removing it leaves the first one working.
        for (const auto* const name : {"org.keldo", "org.keldo.old"})
            ASSERT_EQ(install({name, id}, home).status, 0) << id;
        EXPECT_EQ(install({"--remove", "org.keldo.old"}, home).status, 0);
        const auto told = Value::parse(test::content(folder / (manifest + "org.keldo.json")));
        const std::string launcher = told["path"];
        EXPECT_EQ(test::run(launcher, caller, info, home).status, 0);
        // Only the Chromium cases have a single argument; an origin other than the installed one
        // must be turned away.
        if (caller.size() == 1) {
            EXPECT_THAT(test::run(launcher, {"chrome-extension://" + std::string(32, 'b') + "/"}, info, home).err,
                        testing::HasSubstr("this extension may not start keldo-cli"));
        }
        EXPECT_EQ(install({"--remove", "org.keldo"}, home).status, 0);
        EXPECT_THAT(files_in(folder.path()), testing::IsEmpty());
    }

    // KELDO_CLI is unset below and PATH lacks this folder, so the script has to find the program
    // through HOME.
    const auto installed = folder / ".local/bin/keldo-cli";
    std::filesystem::create_directories(installed.parent_path());
    test::fill(installed, "#!/bin/sh\n", 0700);
    const auto said = install({"org.keldo", letters}, {{"HOME", folder.path()}, {"PATH", "/usr/bin:/bin"}}).out;
    EXPECT_EQ(said, letters + " can connect to org.keldo: that starts " + installed.string() +
                        " with the configuration in " + folder.path().string() +
                        "/Library/Application Support/keldo-cli.\n");
    EXPECT_EQ(install({"--remove", "org.keldo"}, home).status, 0);
    std::filesystem::remove(installed);

    const auto foreign = folder / ".mozilla/native-messaging-hosts/org.other.json";
    test::fill(foreign, R"({"path": "/usr/bin/other"})");
    // The first two would replace or remove another program's manifest; the others have a path
    // where a name or an ID belongs.
    const std::vector<std::string> refused[] = {
        {"org.other", "shop@example.org"}, {"--remove", "org.other"}, {"../keldo", letters}, {"org.keldo", "../x"}};
    for (const auto& arguments : refused)
        EXPECT_EQ(install(arguments, home).status, 1) << arguments.front();
    EXPECT_THAT(files_in(folder.path()), testing::ElementsAre(foreign.string()));
}

} // namespace
