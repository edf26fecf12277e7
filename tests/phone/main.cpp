/*
 * Runs the test phone as a command-line program. The options are read first; then the phone either
 * prints the codes of an account and ends, or loads its identity and its paired desktops, starts
 * to listen and serves one desktop after another. Between conversations it waits for a connection
 * and for lines on standard input at the same time. Lines of the phone go through a callback that
 * first writes the state file and then prints, so that file and output agree. Errors that can't be
 * survived are thrown and end up in main().
 */
#include "base/hex.h"
#include "keldo_wire/entropy.h"
#include "keldo_wire/qr.h"
#include "tests/phone/phone.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <iostream>
#include <sstream>
#include <stdexcept>

#include <CLI/CLI.hpp>
#include <arpa/inet.h>
#include <fmt/format.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

namespace
{

using namespace keldo_wire;

// Scripts depend on these forms. The lines are put together by the calls of say here and of say_
// in the phone, so change them and this text together.
constexpr std::string_view about =
    R"(A phone for tests and demonstrations. It listens on 127.0.0.1, approves every request and signs with the
keys of a published test mnemonic ("abandon ... about"): never let it hold money.

It pairs with whoever made an invitation that it was given: with --pair, or as a line on standard input at any time.
It also takes the codes of a request there, a line each, and answers with codes of its own.

What it prints, one line each, for people and scripts alike:
  port: PORT                      it is listening
  identity: FINGERPRINT           who it is
  words: ONE TWO ... SIX          type the ones that the desktop asks for
  paired: FINGERPRINT NAME        with that desktop, from now on
  answered: TYPE: WHAT IT DID
  refused: TYPE: REASON
  code: UR                        of the answer to a request that it was given as codes
  shown: TYPE                     that was the last code of this answer
  ended: REASON                   a conversation ended early)";

constexpr std::string_view examples =
    R"(STEP is what the phone has just done: connect, m1, m3, request (or the pairing's confirmation), answer.

Example: a phone that stays the same and remembers its desktops from one run to the next
  test-phone --port 7000 --state phone.txt
To pair with it, run this in another terminal, and paste the code that it prints into the phone's:
  keldo-cli pair --tcp 127.0.0.1:7000 --name phone --text)";

// Who the phone is and whom it knows: a line "identity SEED", then a line "paired FINGERPRINT NAME" for each desktop.
class State
{
public:
    explicit State(std::string path) : path_(std::move(path)) {}

    // Must be called before save() has a file to write, because it is what sets the seed. A file
    // that isn't there gives no lines, and neither does an empty path, so both lead to a new
    // identity.
    identity::StaticKey load(std::map<identity::Fingerprint, std::string>& paired)
    {
        std::ifstream file(path_);
        for (std::string line; std::getline(file, line);)
            read(line, paired);
        if (!seed_) {
            entropy::OsEntropy entropy;
            seed_ = entropy::random<32>(entropy).value();
            // Written at once, so that the next run is the same phone even if nobody pairs with
            // this one.
            save(paired);
        }
        return identity::StaticKey::from_seed(*seed_);
    }

    void save(const std::map<identity::Fingerprint, std::string>& paired) const
    {
        if (path_.empty())
            return;
        // Written beside the old file, which thus stays whole if the phone is ended meanwhile.
        const auto beside = path_ + ".new";
        std::ofstream file(beside);
        file << "identity " << base::hex(*seed_) << '\n';
        for (const auto& [fingerprint, name] : paired)
            file << "paired " << base::hex(fingerprint) << ' ' << name << '\n';
        // Closing writes out what is still buffered, so that the check below also sees a write
        // that fails late, and the rename moves a complete file.
        file.close();
        if (!file || std::rename(beside.c_str(), path_.c_str()) != 0)
            throw std::runtime_error("can't write " + path_);
    }

private:
    // Any line that isn't understood is an error, an empty one included: going on would lose it at
    // the next save(). If a fingerprint appears twice, the later name holds.
    void read(const std::string& line, std::map<identity::Fingerprint, std::string>& paired)
    {
        std::istringstream words(line);
        std::string kind, hex, name;
        // Skipping the blanks here lets getline take the rest of the line as the name, with the
        // spaces inside it: "paired HEX My desk" gives "My desk".
        words >> kind >> hex >> std::ws;
        std::getline(words, name);
        // Text that isn't hex becomes an empty value, which has the wrong length, so both mistakes
        // end in the last branch.
        const auto bytes = base::exact<32>(base::unhex(hex).value_or(base::Bytes{}));
        if (bytes && kind == "identity")
            seed_ = base::Secret<32>(*bytes);
        else if (bytes && kind == "paired")
            paired[*bytes] = name;
        else
            throw std::runtime_error(fmt::format("{} holds a line that this phone doesn't know: {}", path_, line));
    }

    // When it is empty, nothing is kept from one run to the next.
    std::string path_;
    // Empty until load() has read an identity line or made a seed.
    std::optional<base::Secret<32>> seed_;
};

// Takes the reason from errno, so call it before anything else can change that.
[[noreturn]] void fail(const std::string& what)
{
    throw std::runtime_error(what + ": " + std::strerror(errno));
}

std::pair<base::Descriptor, std::uint16_t> listen_on(std::uint16_t port)
{
    base::Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const int yes = 1;
    // Lets the phone be started again on the same port while connections of the previous run are
    // still in TIME_WAIT.
    setsockopt(socket.number(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    sockaddr_in address{};
    socklen_t size = sizeof address;
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (bind(socket.number(), reinterpret_cast<const sockaddr*>(&address), size) != 0 ||
        listen(socket.number(), 8) != 0)
        fail(fmt::format("can't listen on port {}", port));
    // Port 0 asks the system for a free port, and only the bound socket knows which one that is.
    getsockname(socket.number(), reinterpret_cast<sockaddr*>(&address), &size);
    return {std::move(socket), ntohs(address.sin_port)};
}

base::Descriptor accept_from(const base::Descriptor& listener)
{
    base::Descriptor socket(accept4(listener.number(), nullptr, nullptr, SOCK_CLOEXEC));
    const int yes = 1;
    // Otherwise the system could hold back small writes and join them, which would undo the cuts
    // of --in-pieces.
    setsockopt(socket.number(), IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
    return socket;
}

void say(const std::string& line)
{
    // endl also flushes, so a script that reads from a pipe gets the line at once.
    std::cout << line << std::endl;
}

void scan_lines(phone::Phone& phone)
{
    std::string line;
    // One read may bring several lines into the buffer of cin, where poll can't see them. The loop
    // therefore goes on until the buffer is empty; a line left in it would wait until more input
    // came.
    do {
        std::getline(std::cin, line);
        // An empty line scans nothing, and neither does the end of the input. A bad code is
        // reported, and the phone goes on.
        const auto scanned = line.empty() ? phone::Outcome<void>{} : phone.scan(line);
        if (!scanned)
            say("ended: " + scanned.error().text);
    } while (std::cin.rdbuf()->in_avail() > 0);
}

// Whether the phone can read its input. The system would stop a background program that reads from its terminal.
bool may_read_input()
{
    // After the end of the input cin is no longer good. It must not be watched then, because poll
    // would report it as ready again and again. A file or a pipe may always be read, a terminal
    // only while this program's process group is in the foreground.
    return std::cin.good() && (isatty(STDIN_FILENO) == 0 || tcgetpgrp(STDIN_FILENO) == getpgrp());
}

// Waits for a desktop, and takes the invitations that arrive on standard input meanwhile.
base::Descriptor next_desktop(const base::Descriptor& listener, phone::Phone& phone)
{
    for (;;) {
        // poll passes over a negative descriptor and leaves its revents at 0, so -1 turns the
        // input off without a second way to wait. The question is asked anew on each turn.
        pollfd events[] = {{listener.number(), POLLIN, 0}, {may_read_input() ? STDIN_FILENO : -1, POLLIN, 0}};
        // An interrupted wait leaves both revents at 0, so neither branch below is taken and the
        // loop waits again.
        if (poll(events, 2, -1) < 0 && errno != EINTR)
            fail("waiting");
        // Input goes first: if an invitation and its desktop are both there, the phone must know
        // the invitation before the conversation begins.
        if (events[1].revents != 0)
            scan_lines(phone);
        else if (events[0].revents != 0)
            return accept_from(listener);
    }
}

// An unknown chain is thrown as an error here, whereas in a conversation it becomes a refusal.
int print_codes(const phone::Choice& choice)
{
    const auto account = phone::account(choice);
    if (!account)
        throw std::runtime_error(account.error().text);
    const auto parts = qr::encode_parts(qr::UrType::KeldoAccountExport, account->to_cbor(), 200).value();
    for (const auto& part : parts)
        say(part);
    return 0;
}

int run(int argc, char** argv)
{
    std::uint16_t port = 0;
    std::string state_file, invitation;
    unsigned conversations = 0;
    phone::Misbehaviour misbehaviour;
    std::vector<std::string> refusal;
    phone::Choice choice;
    bool address_only = false, show_account = false;

    CLI::App app{std::string(about), "test-phone"};
    app.footer(std::string(examples));
    app.add_option("--port", port, "Listen on this port; without it, on a free one");
    app.add_option("--state", state_file,
                   "Keep the identity and the paired desktops in this file; it is made if it isn't there.\n"
                   "Without it, every run is another phone that knows nobody")
        ->type_name("FILE");
    app.add_option("--pair", invitation, "Accept the pairing that this invitation asks for")
        ->type_name("ur:keldo-pair/...");
    app.add_option("--conversations", conversations, "End after so many; without it, go on until stopped");

    app.add_option("--account", choice.chain, "Tell of its account on this chain when it is asked for one")
        ->type_name("CHAIN")
        ->capture_default_str();
    app.add_flag("--address-only", address_only, "Tell the account's address, not what it takes to watch the account");
    app.add_flag("--show-account", show_account, "Print the codes that show this account, one a line, and end");

    const std::string group = "Misbehaviour";
    const std::map<std::string, phone::Step> steps = {{"connect", phone::Step::Connect},
                                                      {"m1", phone::Step::M1},
                                                      {"m3", phone::Step::M3},
                                                      {"request", phone::Step::Request},
                                                      {"answer", phone::Step::Answer}};
    // Each entry points into misbehaviour, so parsing fills in the fields directly. The phone is
    // given them further down, when they are complete.
    const std::tuple<const char*, bool*, const char*> flags[] = {
        {"--wrong-tag", &misbehaviour.wrong_tag, "Prove nothing at the end of the handshake"},
        {"--wrong-frame", &misbehaviour.wrong_frame, "Answer with a frame that doesn't decrypt"},
        {"--other-request", &misbehaviour.other_request, "Answer another request"},
        {"--other-type", &misbehaviour.other_type, "Answer with a record of another type"},
        {"--more-data", &misbehaviour.more_data, "Send more data where the close is due"},
        {"--close-at-once", &misbehaviour.close_at_once, "Close where the answer is due"},
        {"--no-close", &misbehaviour.no_close, "End the link without a close"},
        {"--in-pieces", &misbehaviour.in_pieces, "Send every message in small pieces"},
    };
    for (const auto& [name, flag, description] : flags)
        app.add_flag(name, *flag, description)->group(group);
    // Turns the word into its Step. Its own description is emptied so that the help shows STEP and
    // not the whole table.
    const auto step = CLI::Transformer(steps).description("");
    app.add_option("--vanish", misbehaviour.vanish, "End the link after this step")
        ->transform(step)
        ->type_name("STEP")
        ->group(group);
    app.add_option("--hang", misbehaviour.hang, "Say nothing more after this step, and leave the link open")
        ->transform(step)
        ->type_name("STEP")
        ->group(group);
    // Takes exactly two values, so a refusal that isn't empty has both the code and the reason
    // that are read below.
    app.add_option("--refuse", refusal, "Refuse every request with this code and reason")
        ->type_name("CODE REASON")
        ->expected(2)
        ->group(group);
    // Returns from run() after --help or a wrong option, so nothing below happens in those cases.
    CLI11_PARSE(app, argc, argv);
    if (!refusal.empty())
        misbehaviour.refuse = phone::Refusal{std::stoull(refusal[0]), refusal[1]};

    choice.watch_only = !address_only;
    // Comes before the state is loaded, so showing an account neither makes a state file nor opens
    // a port.
    if (show_account)
        return print_codes(choice);

    State state(state_file);
    std::map<identity::Fingerprint, std::string> paired;
    const auto key = state.load(paired);
    // The phone changes its list of desktops before it says "paired", so the save in this callback
    // already contains the new one.
    phone::Phone phone(
        key,
        [&](const std::string& line) {
            state.save(phone.paired); // before anybody hears of it
            say(line);
        },
        misbehaviour);
    // Must stand before the first scan or conversation. A line said earlier would save an empty
    // list over the known desktops, and the phone would turn those desktops away.
    phone.paired = std::move(paired);
    phone.choice = choice;
    if (!invitation.empty())
        if (const auto scanned = phone.scan(invitation); !scanned)
            throw std::runtime_error("--pair: " + scanned.error().text);

    const auto [listener, chosen_port] = listen_on(port);
    say(fmt::format("identity: {}", base::hex(key.fingerprint())));
    // Printed when the socket already listens, so a script may connect as soon as it reads this
    // line.
    say(fmt::format("port: {}", chosen_port));
    // 0 means no limit. A conversation that ends early counts too. They run one at a time, and
    // further desktops wait in the socket's queue.
    for (unsigned done = 0; conversations == 0 || done < conversations; ++done)
        phone.talk(next_desktop(listener, phone));
    return 0;
}

} // namespace

int main(int argc, char** argv)
{
    // Must come before any input or output. It gives cin a buffer of its own, and scan_lines()
    // relies on that buffer to tell whether more lines are there.
    std::ios::sync_with_stdio(false);
    try {
        return run(argc, argv);
    } catch (const std::exception& error) {
        std::cerr << "test-phone: " << error.what() << '\n';
        return 1;
    }
}
