/*
 * Turns a command line into a `Cli` record, or into a `Usage` with a status and the text to print.
 * `parse` builds a Grammar, which registers the tree of commands with CLI11; the `declare`
 * overloads tie options to the members of a command's record, and the readers check each text
 * before it is stored. When parsing succeeds, a callback moves the finished record into the `Cli`.
 * Parse errors and requests for help travel as exceptions up to `parse_words`, which turns them
 * into a `Usage`. Usage lines, help and several of the messages are composed here from what CLI11
 * knows about the commands.
 */
#include "keldo_cli/cli.h"

#include "base/result.h"
#include "base/text.h"
#include "keldo_cli/text.h"
#include "keldo_cli/version.h"

#include <algorithm>
#include <charconv>
#include <memory>
#include <ranges>
#include <set>
#include <system_error>
#include <vector>

#include <CLI/CLI.hpp>
#include <fmt/format.h>
#include <fmt/ranges.h>

namespace keldo_cli
{
namespace
{

// An argument's value, or what is wrong with its text.
template<class T>
using Read = std::expected<T, std::string>;

Read<std::string> read_text(std::string_view text)
{
    if (!base::is_utf8(text))
        return std::unexpected("the text must be valid UTF-8");
    return std::string(text);
}

// An empty name, as from a shell variable that isn't set, must not choose a phone.
Read<std::string> read_phone(std::string_view text)
{
    if (text.empty())
        return std::unexpected("the name is empty");
    return read_text(text);
}

Read<std::uint64_t> read_number(std::string_view text)
{
    // from_chars takes no plus sign, so one is cut off first. "+12" gives 12, while "", "-1",
    // "++1" and "12a" are refused, the last because the digits don't reach the end.
    const auto digits = text.substr(text.starts_with('+') ? 1 : 0);
    std::uint64_t value = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value);
    if (error == std::errc::result_out_of_range)
        return std::unexpected(fmt::format("{} is too large a number", text));
    if (error != std::errc() || end != digits.data() + digits.size())
        return std::unexpected(fmt::format("{} is not a whole number", text));
    return value;
}

Read<std::uint64_t> read_receive_timeout(std::string_view text)
{
    const auto seconds = TRY(read_number(text));
    if (seconds < 1 || seconds > 3600)
        return std::unexpected(fmt::format("{} is not a number from 1 to 3600", text));
    return seconds;
}

// Picks the reader by the type of the target. What is neither a path nor a string is read as a
// whole number, so a member of another kind needs a reader of its own, as `--fps` has.
template<class T>
Read<T> read(std::string_view text)
{
    // A path is taken as it is, without the check for UTF-8, since file names on Unix may hold
    // other bytes.
    if constexpr (std::is_same_v<T, Path>)
        return Path(text);
    else if constexpr (std::is_same_v<T, std::string>)
        return read_text(text);
    else
        return read_number(text);
}

template<class T>
struct Target {
    using Value = T;
};
// Lets an optional member use the reader of the type inside it. The member stays empty when the
// option isn't given, which keeps that case apart from a value such as 0.
template<class T>
struct Target<std::optional<T>> {
    using Value = T;
};

// `--xfp` has a value named XFP, and `--ur-type` one named UR_TYPE.
std::string value_name(std::string_view option)
{
    auto name = base::uppercase(option.substr(option.find_first_not_of('-')));
    std::ranges::replace(name, '-', '_');
    return name;
}

// Declares an argument whose value lands in `target`. A name without dashes stands for a positional argument.
template<class T, class Reader = Read<typename Target<T>::Value> (*)(std::string_view)>
CLI::Option* option(CLI::App& app, const std::string& name, T& target, const std::string& help,
                    Reader reader = read<typename Target<T>::Value>)
{
    // CLI11 calls this during the parse, long after `option` has returned. The name and the reader
    // are therefore copied, and `target` must live until the parse is over; `command` sees to that
    // for the records.
    const auto store = [name, &target, reader](const std::string& text) {
        auto value = reader(text);
        // ValidationError is one of the parser's own errors, so a bad value takes the same way out
        // as the mistakes that CLI11 finds itself.
        if (!value)
            throw CLI::ValidationError(name, value.error());
        target = *std::move(value);
    };
    auto* const declared = app.add_option_function<std::string>(name, store, help);
    // A positional argument gets an empty type name, so that the help shows its name alone.
    return declared->type_name(name.starts_with('-') ? value_name(name) : "");
}

// Chosen over the template for bool members. A flag given twice is an error, and so is one with a
// value, as in `--force=false`.
CLI::Option* option(CLI::App& app, const std::string& name, bool& target, const std::string& help)
{
    return app.add_flag(name, target, help)
        ->multi_option_policy(CLI::MultiOptionPolicy::Throw)
        ->disable_flag_override();
}

// Demands exactly one of the arguments.
void one_of(CLI::App& app, const std::vector<CLI::Option*>& options)
{
    std::string names;
    for (auto* const one : options) {
        names += (names.empty() ? "" : ", ") + one->get_name();
        for (auto* const other : options)
            if (one != other)
                one->excludes(other);
    }
    // `excludes` rules out two of them at once, and this callback catches the case of none. An app
    // holds one such callback, and setting another replaces it, so a command can use `one_of` once
    // and can't set its own beside it. The options are copied because the caller's list is gone by
    // then.
    app.parse_complete_callback([options, names] {
        if (std::ranges::none_of(options, [](const CLI::Option* given) { return given->count() > 0; }))
            throw CLI::RequiredError("one of " + names);
    });
}

void declare(CLI::App& app, ReqArgs& to)
{
    option(app, "PAYLOAD", to.payload,
           "Payload file: PSBT (binary, hex or base64), PCZT, EIP-1559 tx, or a prepared request body with --cbor")
        ->required();
    option(app, "--ur-type", to.ur_type, "UR type (e.g. psbt, sol-sign-request); required with --cbor");
    option(app, "--cbor", to.cbor, "The file is already the CBOR body of --ur-type");
    option(app, "--path", to.path, "Ethereum key path");
    option(app, "--chain-id", to.chain_id, "Ethereum chain id");
    option(app, "--xfp", to.xfp, "Master key fingerprint for the key path (8 hex digits)");
}

void declare(CLI::App& app, Link& to)
{
    auto* const tcp = option(app, "--tcp", to.tcp, "Development: connect to Keldo over TCP (host:port)");
    auto* const ble = option(app, "--ble", to.ble, "Connect through the native CoreBluetooth helper");
    // Rules out both links together, but a command line with neither passes the parser.
    tcp->excludes(ble);
    option(app, "--device", to.device, "Select a BLE peripheral UUID (the pinned identity is checked separately)")
        ->needs(ble);
    option(app, "--timeout", to.timeout,
           "BLE overall deadline; TCP connect and each reply timeout, in seconds [default: 600]");
}

void declare(CLI::App& app, Show& to)
{
    option(app, "--text", to.text, "Print UR parts as text instead of QR codes");
    option(app, "--no-color", to.no_color, "Plain characters without ANSI colors (needs a light background)");
    option(app, "--png-dir", to.png_dir, "Also write each frame as a PNG into this directory");
}

void declare(CLI::App& app, ReceiveSource& to)
{
    auto* const ble = option(app, "--ble", to.ble, "Request an approved export from a paired Keldo over Bluetooth");
    auto* const qr = option(app, "--qr", to.qr, "Scan animated account QR using the native camera helper");
    auto* const frames = option(app, "--frames", to.frames, "Read recorded QR frames (one UR per line) from this file");
    one_of(app, {ble, qr, frames});
    auto* const peer =
        option(app, "--peer", to.peer, "Pinned Keldo name or fingerprint prefix (required with --ble)", read_phone);
    // Each needs the other: `--ble` without `--peer` is refused, and so is `--peer` beside `--qr`
    // or `--frames`.
    peer->needs(ble);
    ble->needs(peer);
    option(app, "--device", to.device, "Select a specific BLE peripheral UUID")->needs(ble);
    option(app, "--timeout", to.timeout, "Overall receive deadline in seconds [default: 120]", read_receive_timeout);
}

void declare(CLI::App& app, SyntheticAccountArgs& to)
{
    one_of(app, {option(app, "--account-id", to.account_id,
                        "Selected address-only account ID from the companion's synced catalog"),
                 option(app, "--account-file", to.account_file,
                        "Public JSON receipt saved by receive --out (watch-only for Zcash)")});
}

// Empty, yet needed: `command` calls `declare` for the record of whichever command it sets up.
void declare(CLI::App&, SyntheticCmd::List&) {}

void declare(CLI::App& app, SyntheticCmd::Generate& to)
{
    option(app, "--scenario", to.scenario, "")->required();
    declare(app, to.account);
    option(app, "--out", to.out, "New output directory; existing paths are never overwritten")->required();
}

void declare(CLI::App& app, SyntheticCmd::Create& to)
{
    option(app, "--scenario", to.scenario, "")->required();
    declare(app, to.account);
}

void declare(CLI::App& app, SyntheticCmd::Verify& to)
{
    option(app, "--proposal", to.proposal, "")->required();
}

void declare(CLI::App& app, Hypercore& to)
{
    option(app, "--request", to.request, "JSON operation file; e.g. {\"op\":\"list\"}")->required();
}

void declare(CLI::App& app, Propose& to)
{
    declare(app, to.request);
    option(app, "--title", to.title, "Untrusted agent label, at most 128 UTF-8 bytes, without controls")->required();
    option(app, "--note", to.note, "Untrusted agent note, at most 2048 UTF-8 bytes, without controls");
}

void declare(CLI::App&, ProposalCmd::List&) {}

void declare(CLI::App& app, ProposalCmd::Show& to)
{
    option(app, "ID", to.id, "")->required();
}

void declare(CLI::App& app, ProposalCmd::Reject& to)
{
    option(app, "ID", to.id, "")->required();
}

void declare(CLI::App& app, ProposalCmd::Archive& to)
{
    auto* const id = option(app, "ID", to.id, "Archive this proposal, whatever its status");
    auto* const finished = option(app, "--finished", to.finished, "Archive every signed or rejected proposal");
    auto* const malformed =
        option(app, "--malformed", to.malformed, "Quarantine entries that list reports as unreadable");
    // The ID stands alone, but `--finished` and `--malformed` may be given together. That is why
    // `one_of`, which excludes every pair, doesn't fit here.
    id->excludes(finished)->excludes(malformed);
    // Holding `to` by reference works because the record is shared with the command's final
    // callback, which lives as long as the app.
    app.parse_complete_callback([&to] {
        if (!to.id && !to.finished && !to.malformed)
            throw CLI::RequiredError("ID, --finished or --malformed");
    });
}

void declare(CLI::App& app, ProposalCmd::Sign& to)
{
    option(app, "ID", to.id, "")->required();
    option(app, "--expected-sha256", to.expected_sha256, "SHA-256 of the exact snapshot the user chose to approve")
        ->required();
    option(app, "--session", to.session, "Pinned Keldo name or identity fingerprint", read_phone)->required();
    declare(app, to.link);
}

void declare(CLI::App& app, NativeHost& to)
{
    option(app, "ORIGIN", to.origin, "Chrome supplies the calling extension origin to the registered host");
}

void declare(CLI::App& app, Init& to)
{
    option(app, "--force", to.force, "Replace an existing identity (every pairing is lost)");
}

void declare(CLI::App&, Identity&) {}

void declare(CLI::App&, Peers&) {}

void declare(CLI::App& app, ForgetPeer& to)
{
    option(app, "PEER", to.peer, "Pinned Keldo name, fingerprint, or unique 8+ hex prefix", read_phone)->required();
}

void declare(CLI::App& app, Pair& to)
{
    declare(app, to.link);
    option(app, "--name", to.name, "Local label for this Keldo", read_phone);
    option(app, "--coordinator-name", to.coordinator_name,
           "Name shown on Keldo for this coordinator (at most 64 bytes) [default: keldo-cli]");
    declare(app, to.show);
}

void declare(CLI::App& app, Receive& to)
{
    declare(app, to.source);
    option(app, "--out", to.out, "Save validated JSON, refusing an existing path");
}

void declare(CLI::App& app, SyncAddresses& to)
{
    declare(app, to.source);
}

void declare(CLI::App& app, QrCmd::Send& to)
{
    declare(app, to.request);
    declare(app, to.show);
    option(app, "--fragment-len", to.fragment_len,
           "Bytes per fountain fragment (smaller means smaller QR codes) [default: 200]");
    // Has its own reader because rates such as 0.5 aren't whole numbers.
    option(app, "--fps", to.fps, "Frames per second (0.2 to 30) [default: 4]", parse_fps);
    option(app, "--cycles", to.cycles, "Stop after this many passes over the fragments (default: until Ctrl-C)");
}

void declare(CLI::App& app, QrCmd::Receive& to)
{
    option(app, "--out", to.out, "Write a returned PSBT or PCZT here (binary)");
}

void declare(CLI::App& app, Sign& to)
{
    option(app, "--session", to.session, "Pinned Keldo (name or fingerprint prefix)", read_phone)->required();
    declare(app, to.link);
    declare(app, to.request);
    option(app, "--out", to.out, "Write a returned PSBT or PCZT here (binary)");
}

constexpr std::string_view examples = R"(Begin with:
  keldo-cli init                                   make this computer known
  keldo-cli pair --ble --name PHONE                pair it with your phone
  keldo-cli sign PAYLOAD --session PHONE --ble     ask the phone for a signature
)";

// Climbs to the program and puts the names together on the way back, as in "keldo-cli proposals
// sign".
std::string full_name(const CLI::App& app)
{
    const auto* const parent = app.get_parent();
    return parent == nullptr ? app.get_name() : full_name(*parent) + ' ' + app.get_name();
}

// The help is written here, because each version of the parser's own formatter lays it out in another way.
std::string usage(const CLI::App& app)
{
    auto text = fmt::format("Usage: {} [OPTIONS]", full_name(app));
    // Positional arguments that may be left out stand in brackets. `proposals archive` gives
    // "Usage: keldo-cli proposals archive [OPTIONS] [ID]", and the help command, which takes
    // several names, ends in "[COMMAND...]".
    for (const auto* const option : app.get_options([](const CLI::Option* one) { return one->get_positional(); })) {
        const auto name = option->get_name() + (option->get_expected_max() > 1 ? "..." : "");
        text += option->get_required() ? ' ' + name : " [" + name + ']';
    }
    return text + (app.get_require_subcommand_min() > 0 ? " SUBCOMMAND\n" : "\n");
}

// An entry of the help: what can be typed, then what it does, which begins a new line where the first part is long.
std::string entry(const std::string& name, const std::string& about)
{
    // Descriptions begin at column 30, after two spaces and 28 for the name. A name of exactly 28
    // characters would touch its description, so it already counts as too long.
    const bool fits = about.empty() || name.size() < 28;
    return fmt::format("  {:<28}{}{}\n", name, fits ? "" : "\n" + std::string(30, ' '), about);
}

// Gives an empty text when there are no such options, so that the caller can append the result
// without asking.
std::string related(std::string label, const std::set<CLI::Option*>& options)
{
    for (const auto* const option : options)
        label += ' ' + option->get_name();
    return options.empty() ? "" : label;
}

std::string entry(const CLI::Option& option)
{
    // An option is listed with all its names, as in "-h,--help", a positional argument with its
    // one name.
    auto name = option.get_positional() ? option.get_name() : option.get_name(false, true);
    if (!option.get_type_name().empty())
        name += ' ' + option.get_type_name();
    if (option.get_expected_max() > 1)
        name += " ...";
    if (option.get_required())
        name += " REQUIRED";
    name += related(" Needs:", option.get_needs()) + related(" Excludes:", option.get_excludes());
    return entry(name, option.get_description());
}

std::string help(const CLI::App& app)
{
    std::string positionals, options, commands;
    for (const auto* const option : app.get_options())
        (option->get_positional() ? positionals : options) += entry(*option);
    // With a filter, even an empty one, get_subcommands returns the declared commands; without an
    // argument, it returns those that the command line used. The help needs the former.
    for (const auto* const command : app.get_subcommands({}))
        commands += entry(command->get_name(), command->get_description());

    auto text = app.get_description() + '\n' + usage(app);
    for (const auto& [title, entries] :
         {std::pair("Positionals", positionals), {"Options", options}, {"Subcommands", commands}})
        if (!entries.empty())
            text += fmt::format("\n{}:\n{}", title, entries);
    // The examples follow the help of the program itself, not that of its commands.
    return fmt::format("{}\n{}", text, app.get_parent() == nullptr ? examples : "");
}

std::string unrecognized(std::string_view command)
{
    return fmt::format("unrecognized subcommand '{}'", command);
}

// What is wrong with a command line, in other words than the parser's own where they say too little.
std::string describe(const CLI::ParseError& error, const CLI::App& app, const std::vector<std::string>& unknown)
{
    // Where a command is still expected, a leftover word is most likely a mistyped one: `keldo-cli
    // sgin` gives "unrecognized subcommand 'sgin'". A leftover that begins with a dash, or that
    // follows a complete command, is called an unexpected argument instead.
    if (!unknown.empty() && app.get_require_subcommand_min() > 0 && !unknown[0].starts_with('-'))
        return unrecognized(unknown[0]);
    if (!unknown.empty())
        return fmt::format("unexpected argument '{}'", unknown[0]);
    std::vector<std::string> missing;
    for (const auto* const option : app.get_options()) {
        // Applies to options that take one value at most; the names after `help` may be many.
        if (option->count() > 1 && option->get_items_expected_max() <= 1)
            return fmt::format("{} is given more than once", option->get_name());
        if (option->get_required() && option->count() == 0)
            missing.push_back(option->get_name());
    }
    // CLI11 names just the first argument that it misses. `keldo-cli sign` alone is answered with
    // "--session, PAYLOAD are required", so that the user can add both at once.
    if (missing.size() > 1 && dynamic_cast<const CLI::RequiredError*>(&error) != nullptr)
        return fmt::format("{} are required", fmt::join(missing, ", "));
    return error.what();
}

// The message may quote words from the command line, so it is neutralized before it can reach a
// terminal. The usage line and the hint come from the declared names and need no such step.
Usage mistake(const CLI::App& app, std::string_view what)
{
    return {2, fmt::format("error: {}\n\n{}\nFor more information, try '{} --help'.\n", text::neutralize_message(what),
                           usage(app), full_name(app))};
}

// The tree of commands. Parsing fills the record of the command that was given, and then `cli` with it.
class Grammar
{
public:
    Grammar(std::span<const char* const> arguments, Cli& cli) : arguments_(arguments), cli_(cli)
    {
        prepare(program_);
        // Demands exactly one command. The groups demand one of their own in the same way.
        program_.require_subcommand(1);
        program_.set_version_flag("-V,--version", std::string(version), "Print the version");

        // The help lists commands in the order in which they are added here.
        auto& synthetic = group("synthetic", "Offline synthetic transactions for test/QA with disposable accounts");
        command<SyntheticCmd::List>(synthetic, "list", "List scenarios and expected phone rendering (JSON)");
        command<SyntheticCmd::Generate>(synthetic, "generate",
                                        "Write request.cbor and expected.json for the existing propose command");
        command<SyntheticCmd::Create>(synthetic, "create",
                                      "Queue an ordinary pending proposal; no signing or transport starts");
        command<SyntheticCmd::Verify>(synthetic, "verify",
                                      "Verify returned signatures against the original signed proposal");

        command<Hypercore>(program_, "hypercore",
                           "Native HyperCore operation JSON (same schema as the local app bridge)");
        command<Propose>(program_, "propose",
                         "Queue an immutable transaction proposal for explicit user review (JSON)");

        auto& proposals = group("proposals", "Inspect or explicitly act on local transaction proposals (JSON)");
        command<ProposalCmd::List>(proposals, "list", "List metadata only; signed results are returned by show");
        command<ProposalCmd::Show>(proposals, "show", "Show a proposal, including a signed result when available");
        command<ProposalCmd::Reject>(proposals, "reject", "Dismiss a pending proposal locally");
        command<ProposalCmd::Archive>(proposals, "archive",
                                      "Move proposals out of the inbox into `proposals/.archive/` (or `.quarantine/` "
                                      "for unreadable entries). Nothing is deleted");
        command<ProposalCmd::Sign>(proposals, "sign",
                                   "Send approved snapshot bytes to the paired phone, which must approve");

        command<NativeHost>(program_, "native-host", "Chrome native messaging bridge (one job per process)");
        command<Init>(program_, "init", "Create this coordinator's static X-Wing identity");
        command<Identity>(program_, "identity", "Show this coordinator's identity fingerprint");
        command<Peers>(program_, "peers", "List pinned Keldo devices");
        command<ForgetPeer>(program_, "forget-peer", "Remove a pinned Keldo device from this coordinator");
        command<Pair>(program_, "pair",
                      "Pair with Keldo: show the pairing QR, run the handshake, check the six words, and pin Keldo's "
                      "identity");
        command<Receive>(program_, "receive", "Receive an approved account export as validated JSON");
        command<SyncAddresses>(program_, "sync-addresses",
                               "Sync an approved address batch into the shared companion/extension catalog");

        auto& qr = group("qr", "Air-gapped QR exchange");
        command<QrCmd::Send>(qr, "send", "Show a payload as an animated BC-UR QR code");
        command<QrCmd::Receive>(qr, "receive",
                                "Read pasted UR parts from stdin and print the signature or signed PSBT");

        command<Sign>(program_, "sign", "Sign a payload over a session with a pinned Keldo");

        // Added last, so that `help` ends each list of commands. The groups need their own because
        // `keldo-cli proposals help sign` starts its search at the group.
        for (auto* const app : {&program_, &synthetic, &proposals, &qr})
            add_help(*app);
    }

    std::expected<Cli, Usage> parse()
    {
        // The check for missing values runs whatever the parse gave, and its finding goes first.
        // In `sign FILE --session --ble`, the parser takes "--ble" for the phone's name; the
        // answer is that `--session` needs a value.
        auto cli = parse_words();
        if (const auto option = option_without_value())
            return std::unexpected(mistake(
                given(), fmt::format("{} needs a value ({}=VALUE if it begins with a dash)", *option, *option)));
        return cli;
    }

private:
    // The arguments in reverse order, as the parser wants them. It takes an empty value only as a word of its own, so
    // "--name=" becomes two words.
    std::vector<std::string> words() const
    {
        std::vector<std::string> words;
        for (std::string word : arguments_ | std::views::reverse) {
            // Holds when the first equals sign is also the last character, so "--name=a=" is left
            // alone. Because the order is reversed, the empty value goes in before its option: the
            // parser takes words from the back and meets "--name" first, then "".
            if (word.starts_with("--") && word.find('=') == word.size() - 1) {
                words.emplace_back();
                word.pop_back();
            }
            words.push_back(std::move(word));
        }
        return words;
    }

    // The parser takes whatever follows an option for its value, be it the next option.
    std::optional<std::string_view> option_without_value() const
    {
        for (std::size_t i = 0; i < arguments_.size(); ++i) {
            const std::string_view word = arguments_[i];
            // At the end of the line, "--" stands in for the next word, so that an option without
            // anything after it is reported in the same way.
            const std::string_view next = i + 1 < arguments_.size() ? arguments_[i + 1] : "--";
            // After "--", words are positional arguments even if they begin with dashes.
            if (word == "--")
                break;
            // A word such as "--out=-x" isn't the name of an option, so nothing is found for it
            // and the check passes. That is how a value with a leading dash can be given.
            const auto* const option = word.starts_with("--") ? given().get_option_no_throw(arguments_[i]) : nullptr;
            // Flags expect no values and are passed over. A single dash is accepted as a value.
            if (option != nullptr && option->get_items_expected_max() > 0 && next.starts_with('-') && next != "-")
                return word;
        }
        return std::nullopt;
    }

    std::expected<Cli, Usage> parse_words()
    {
        try {
            // Fills `cli_` through the callbacks before it returns, so the record can be moved out
            // on the next line. The handlers for version and help must stand before the one for
            // ParseError, which is their base class and would take them for mistakes.
            program_.parse(words());
            return std::move(cli_);
        } catch (const Usage& usage) {
            return std::unexpected(usage);
        } catch (const CLI::CallForVersion&) {
            return std::unexpected(Usage{0, fmt::format("keldo-cli {}\n", version)});
        } catch (const CLI::CallForHelp&) {
            return std::unexpected(Usage{0, help(given())});
        } catch (const CLI::ParseError& error) {
            // The parser keeps the commands it has recognized when it throws, so the answer can be
            // about the innermost of them.
            const auto& app = given();
            // `keldo-cli` or `keldo-cli proposals` without more isn't treated as a typing error:
            // the user gets the full help, though with status 2, since nothing was done.
            const bool nothing_given = arguments_.empty() || arguments_.back() == app.get_name();
            if (nothing_given && app.get_require_subcommand_min() > 0)
                return std::unexpected(Usage{2, help(app)});
            return std::unexpected(mistake(app, describe(error, app, program_.remaining(true))));
        }
    }

    // What every command has.
    void prepare(CLI::App& app)
    {
        app.set_help_flag("-h,--help", "Print help");
        // The program, its groups and its commands write to the same member, so `--home` may stand
        // before or after the command's name.
        option(app, "--home", cli_.home, "Config directory (default: $KELDO_CLI_HOME or the platform config dir)");
    }

    CLI::App& group(const std::string& name, const std::string& about)
    {
        // The parent app owns the new one, so the reference returned stays valid as long as the
        // Grammar.
        auto* const app = program_.add_subcommand(name, about);
        prepare(*app);
        app->require_subcommand(1);
        return *app;
    }

    template<class Command>
    void command(CLI::App& parent, const std::string& name, const std::string& about)
    {
        // The name is added even if the command isn't used, because the parser must recognize it
        // and the help of its parent lists it.
        auto* const app = parent.add_subcommand(name, about);
        // Declaring the options of every command would take longer than many commands run.
        if (std::ranges::find(arguments_, name) == arguments_.end())
            return;
        // The search above looks at all words, so `proposals list` sets up the `list` of
        // `synthetic` too, which costs a little time and changes nothing. It also means that `help
        // sign` finds the options of `sign` declared and can show them.
        const auto record = std::make_shared<Command>();
        declare(*app, *record);
        // Comes after `declare`, so that `--help` and `--home` stand at the end of the options,
        // which the help shows in the order of their declaration.
        prepare(*app);
        // Runs for the command that was given, once its options have been read. Sharing the record
        // with the callback keeps it alive after this function returns, while the options still
        // write into it.
        app->final_callback([this, record] { cli_.command = std::move(*record); });
    }

    void add_help(CLI::App& parent)
    {
        auto* const app = parent.add_subcommand("help", "Print this message or the help of the given subcommand(s)");
        const auto names = std::make_shared<std::vector<std::string>>();
        app->add_option("COMMAND", *names)->type_name("");
        // Both ways out are exceptions that `parse_words` catches: status 0 with the help that was
        // asked for, or 2 for a name that isn't there.
        app->parse_complete_callback([&parent, names] {
            const CLI::App* shown = &parent;
            for (const auto& name : *names) {
                // Goes one level down for each name: `help proposals sign` passes from the program
                // to `proposals` and then to `sign`. The filter searches the declared commands, as
                // none of these was itself given as a command.
                const auto found = shown->get_subcommands([&](const CLI::App* one) { return one->get_name() == name; });
                if (found.empty())
                    throw mistake(*shown, unrecognized(name));
                shown = found.front();
            }
            throw Usage{0, help(*shown)};
        });
    }

    // The innermost command that the command line names.
    const CLI::App& given() const
    {
        const CLI::App* app = &program_;
        // Follows the commands that the parser has recognized, so `proposals sign X` ends at
        // `sign`. With none recognized, the result is the program itself.
        for (auto inner = app->get_subcommands(); !inner.empty(); inner = app->get_subcommands())
            app = inner.front();
        return *app;
    }

    std::span<const char* const> arguments_;
    // Belongs to the caller, who must keep it until the parse is over.
    Cli& cli_;
    // The callbacks keep `this` and references to this app, so a Grammar must stay where it was
    // built and can't be copied or moved.
    CLI::App program_{"Keldo desktop coordinator", "keldo-cli"};
};

} // namespace

std::expected<Cli, Usage> parse(std::span<const char* const> arguments)
{
    // Declared before the Grammar, which refers to it and is gone at the end of the next
    // statement; the result holds the moved contents.
    Cli cli;
    return Grammar(arguments, cli).parse();
}

std::expected<double, std::string> parse_fps(std::string_view text)
{
    if (text.empty())
        return std::unexpected("cannot parse float from empty string");
    const auto number = text.substr(text.starts_with('+') ? 1 : 0);
    double rate = 0;
    const auto [end, error] = std::from_chars(number.data(), number.data() + number.size(), rate);
    // With the plus sign cut off, "+-5" would read as the number -5. It is refused as malformed
    // rather than as out of range.
    const bool doubly_signed = text.starts_with("+-");
    // A number too large for a double passes this test, since all its characters were read:
    // "1e999" gets the message about the range below, while "4x" and "fast" are called invalid
    // here.
    if (error == std::errc::invalid_argument || end != number.data() + number.size() || doubly_signed)
        return std::unexpected("invalid float literal");
    // Written so that NaN is refused too.
    if (error != std::errc() || !(rate >= 0.2 && rate <= 30))
        return std::unexpected(fmt::format("{} is not a frame rate from 0.2 to 30", text));
    return rate;
}

} // namespace keldo_cli
