#pragma once

#include <cstddef>
#include <cstdint>
#include <expected>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>

// What the command line says, as plain records: one type for each command, with the groups of arguments that several
// commands share.
namespace keldo_cli
{

using Path = std::filesystem::path;

// The request to build.
struct ReqArgs {
    Path payload;
    std::optional<std::string> ur_type;
    bool cbor = false;
    std::optional<std::string> path;
    std::optional<std::uint64_t> chain_id;
    std::optional<std::string> xfp;
};

// The link to the phone.
struct Link {
    std::optional<std::string> tcp;
    bool ble = false;
    std::optional<std::string> device;
    std::uint64_t timeout = 600; // seconds
};

// How QR codes are shown.
struct Show {
    bool text = false;
    bool no_color = false;
    std::optional<Path> png_dir;
};

// Where accounts and addresses come from: exactly one of the first three. Only Bluetooth needs, and allows, a peer.
struct ReceiveSource {
    bool ble = false;
    bool qr = false;
    std::optional<Path> frames;
    std::optional<std::string> peer;
    std::optional<std::string> device;
    std::uint64_t timeout = 120; // seconds, 1 to 3600
};

// The account of a synthetic scenario: exactly one of the two.
struct SyntheticAccountArgs {
    std::optional<std::string> account_id;
    std::optional<Path> account_file;
};

struct SyntheticCmd {
    struct List {
    };
    struct Generate {
        std::string scenario;
        SyntheticAccountArgs account;
        Path out;
    };
    struct Create {
        std::string scenario;
        SyntheticAccountArgs account;
    };
    struct Verify {
        std::string proposal;
    };
};

struct Hypercore {
    Path request;
};

struct Propose {
    ReqArgs request;
    std::string title;
    std::optional<std::string> note;
};

struct ProposalCmd {
    struct List {
    };
    struct Show {
        std::string id;
    };
    struct Reject {
        std::string id;
    };
    // Either one identifier, or one or both of the flags.
    struct Archive {
        std::optional<std::string> id;
        bool finished = false;
        bool malformed = false;
    };
    struct Sign {
        std::string id;
        std::string expected_sha256;
        std::string session;
        Link link;
    };
};

struct NativeHost {
    std::optional<std::string> origin;
};

struct Init {
    bool force = false;
};
struct Identity {
};
struct Peers {
};
struct ForgetPeer {
    std::string peer;
};
struct Pair {
    Link link;
    std::optional<std::string> name;
    std::string coordinator_name = "keldo-cli";
    Show show;
};

struct Receive {
    ReceiveSource source;
    std::optional<Path> out;
};
struct SyncAddresses {
    ReceiveSource source;
};

struct QrCmd {
    struct Send {
        ReqArgs request;
        Show show;
        std::optional<std::size_t> fragment_len; // bytes; without it 200, or more for a long message
        double fps = 4;
        std::optional<std::size_t> cycles;
    };
    struct Receive {
        std::optional<Path> out;
    };
};

struct Sign {
    std::string session;
    Link link;
    ReqArgs request;
    std::optional<Path> out;
};

using Cmd = std::variant<SyntheticCmd::List, SyntheticCmd::Generate, SyntheticCmd::Create, SyntheticCmd::Verify,
                         Hypercore, Propose, ProposalCmd::List, ProposalCmd::Show, ProposalCmd::Reject,
                         ProposalCmd::Archive, ProposalCmd::Sign, NativeHost, Init, Identity, Peers, ForgetPeer, Pair,
                         Receive, SyncAddresses, QrCmd::Send, QrCmd::Receive, Sign>;

struct Cli {
    std::optional<Path> home;
    Cmd command;
};

// Why there is no command to run: help or a version was asked for, or the command line is malformed.
struct Usage {
    int status = 0; // of the process: 0 for what was asked for, 2 for a mistake
    std::string text;
};

// Reads the arguments that follow the program's name.
std::expected<Cli, Usage> parse(std::span<const char* const> arguments);

// Reads frames per second, or says why the text means none from 0.2 to 30.
std::expected<double, std::string> parse_fps(std::string_view text);

} // namespace keldo_cli
