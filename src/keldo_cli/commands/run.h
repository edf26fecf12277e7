#pragma once

#include "keldo_cli/cli.h"
#include "keldo_cli/failure.h"
#include "keldo_cli/files.h"
#include "keldo_cli/home.h"
#include "keldo_cli/payload/request.h"

// What each command does: one function for each type of command, in the file named above it.
namespace keldo_cli::commands
{

// identity.cpp
Outcome<void> run(const Init&, const Home&);
Outcome<void> run(const Identity&, const Home&);
Outcome<void> run(const Peers&, const Home&);
Outcome<void> run(const ForgetPeer&, const Home&);

// pairing.cpp
Outcome<void> run(const Pair&, const Home&);

// signing.cpp
Outcome<void> run(const Sign&, const Home&);
Outcome<void> run(const QrCmd::Send&, const Home&);
Outcome<void> run(const QrCmd::Receive&, const Home&);

// The request that the arguments describe, made of the payload file, or of bytes that stand for it.
Outcome<payload::Request> build_request(const ReqArgs& request);
Outcome<payload::Request> build_request(const ReqArgs& request, base::Bytes content);

// Shows an answer that was approved, and saves it when there is a path. Whatever fails, none of it is lost.
Outcome<void> print_response(payload::Answer response, const std::optional<Path>& out);

// receiving.cpp
Outcome<void> run(const Receive&, const Home&);
Outcome<void> run(const SyncAddresses&, const Home&);

// inbox.cpp
Outcome<void> run(const Propose&, const Home&);
Outcome<void> run(const ProposalCmd::List&, const Home&);
Outcome<void> run(const ProposalCmd::Show&, const Home&);
Outcome<void> run(const ProposalCmd::Reject&, const Home&);
Outcome<void> run(const ProposalCmd::Archive&, const Home&);
Outcome<void> run(const ProposalCmd::Sign&, const Home&);

// services.cpp
Outcome<void> run(const NativeHost&, const Home&);
Outcome<void> run(const Hypercore&, const Home&);

// synthetic.cpp
Outcome<void> run(const SyntheticCmd::List&, const Home&);
Outcome<void> run(const SyntheticCmd::Generate&, const Home&);
Outcome<void> run(const SyntheticCmd::Create&, const Home&);
Outcome<void> run(const SyntheticCmd::Verify&, const Home&);

// The file that --out names. Call `check_out` before anybody is asked to approve what will be saved there: it finds
// what would keep the file from being written.
Outcome<void> check_out(const Path& path, files::Existing existing);
Outcome<void> save_out(const Path& path, base::ByteView content, files::Existing existing);

// All of a file that the user named. One that isn't regular, or larger, is refused in the words given.
Outcome<base::Bytes> read_bounded(const Path& path, std::size_t limit, std::string_view refusal);

// A line of JSON, which is what the commands for other programs print.
std::string json_line(std::string_view json);
Outcome<void> print_json(std::string_view json);

// Reports what was done and can't be undone, on the error output if the standard one fails.
Outcome<void> report_done(std::string_view text);

// The failure to return when the phone's answer was printed, but couldn't be stored.
std::unexpected<Failure> unrecorded(Failure reason);

} // namespace keldo_cli::commands
