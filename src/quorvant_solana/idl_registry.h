#pragma once

#include "quorvant/chain_metadata.h"
#include "quorvant/errors.h"
#include "quorvant/metadata_signing.h"
#include "quorvant/varuvaro.h"
#include "quorvant_solana/programs.h"
#include "trenvik/idl_document.h"

#include <cstdint>
#include <expected>
#include <map>
#include <memory>
#include <optional>
#include <string>

namespace quorvant_solana
{

// How a program is known, in the numbers that the intermediate output writes.
enum class RegisteredSource : std::uint8_t { Builtin, Preset, EmbeddedIdl, CallerIdl, Unregistered };

// What describes a program's instructions.
struct ProgramIdl {
    std::string name;                    // the program's
    std::optional<std::string> idl_name; // the name in the document, if a caller sent it
    trenvik::IdlRecord record;
    bool is_verified; // by this program or a known key; else its names are whatever the sender likes
};

// A document that came with a request.
struct CallerIdl {
    explicit CallerIdl(std::string document_text) : text(std::move(document_text)) {}

    std::string text;
    trenvik::IdlDocument document{text};
    std::string name;
    std::optional<std::string> idl_name;
    bool is_verified = false;
};
using CallerIdls = std::map<Address, std::shared_ptr<const CallerIdl>>;

// The documents of programs: those that this program brings along, and those of one request. They never describe the
// same program.
class IdlRegistry
{
public:
    explicit IdlRegistry(CallerIdls callers = {}) : callers_(std::move(callers)) {}

    std::optional<ProgramIdl> find(const Address& program) const;
    std::string get_program_name(const Address& program) const;
    RegisteredSource registered_source(const Address& program) const;

private:
    CallerIdls callers_;
};

// The keys whose signatures make a caller's document trusted: those of the environment, as it was on the first call.
const quorvant::SignerAllowlist& authorized_idl_signers();

// Takes the caller's documents that may be used. A document for a known program (unless its own is missing in
// data/idl), one under a known program's name and one with a bad signature are skipped with a warning.
IdlRegistry create_idl_registry_from_options(const quorvant::QuorvantOptions& options,
                                             const quorvant::SignerAllowlist& signers = authorized_idl_signers());

// Checks that a known key's signature binds a document to a program. The refusal is the reason.
std::expected<void, std::string> validate_idl_signature(const quorvant::SignatureMetadata& signature,
                                                        const Address& program, std::string_view document,
                                                        const quorvant::SignerAllowlist& signers);

} // namespace quorvant_solana
