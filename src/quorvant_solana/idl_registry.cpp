/*
 * Decides which description of a program's instructions is used and what the program is called. At
 * the start of a request, the caller's documents pass through accept(), which runs check() and
 * then settles a name; rejected ones are logged and skipped, so a bad mapping doesn't fail the
 * request. The surviving ones live in the registry, whose lookups consult the table of known
 * programs first and the caller's documents after that. A caller can thus neither replace a
 * description that is already there nor borrow a known program's name.
 */
#include "quorvant_solana/idl_registry.h"

#include "base/base58.h"
#include "base/log.h"
#include "base/result.h"
#include "base/text.h"
#include "quorvant_solana/arg_rendering.h"

#include <algorithm>

#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace quorvant_solana
{
namespace
{

using base::json::Value;
using trenvik::IdlSource;

// Inclusive: a document of exactly 1,048,576 bytes still passes check().
constexpr std::size_t max_idl_bytes = 1'048'576;
constexpr std::size_t max_name_bytes = 256;

// The names that these programs had here before they got a layout. Callers may not use these names, and refusals still
// call the programs by them.
constexpr std::pair<Address, std::string_view> older_names[] = {
    {trenvik::address("dRiftyHA39MWEi3m9aunc5MzRF1JYuBsbn6VPcn33UH"), "Drift Protocol V2"},
    {trenvik::address("JUP6LkbZbjS1jKKwapdHNy74zcZ3tLUZoi5QNyVTaV4"), "Jupiter Aggregator V6"},
    {trenvik::address("LBUZKhRxPF3XUpBCjp4YzTKgLccjZhTSDM9YuVaPwxo"), "Meteora"},
    {trenvik::address("whirLbMiicVdio4qvUfM5KAg6Ct8VwpYzGff3uctyCc"), "Orca Whirlpool"},
};

bool is_reserved_canonical_name(std::string_view name)
{
    return std::ranges::find(programs(), name, &Program::name) != programs().end() ||
           std::ranges::find(older_names, name, &std::pair<Address, std::string_view>::second) != std::end(older_names);
}

// Whether the program's row names a document that is missing in data/idl. A caller may send that one.
bool lacks_document(const Program& program)
{
    return !program.idl.empty() && trenvik::builtin_document(program.idl) == nullptr;
}

// An older name takes precedence over the preset wording and over the name in the table, so these
// refusals read the same whatever the program's row now says.
std::string refuse_override(const Program& program)
{
    const auto* older = std::ranges::find(older_names, program.id, &std::pair<Address, std::string_view>::first);
    if (older == std::end(older_names) && !program.is_builtin && program.show != nullptr)
        return "override refused (preset-registered program)";
    return fmt::format("override refused for trusted built-in '{}'",
                       older != std::end(older_names) ? older->second : program.name);
}

std::string unknown_name(const Address& program)
{
    return "Program " + base::base58(program).substr(0, 8);
}

// Names from outside stand beside the program's own words, so they hold plain characters alone.
std::string safe_name(std::string_view name)
{
    // The cut counts bytes and may split a multi-byte character, so it comes before charset_safe,
    // which then also sees the remains.
    return charset_safe(name.substr(0, max_name_bytes));
}

std::optional<std::string> name_in(const Value& object)
{
    const auto name = object.is_object() ? object.find("name") : object.end();
    if (name == object.end() || !name->is_string())
        return std::nullopt;
    return safe_name(name->get_ref<const std::string&>());
}

} // namespace

// For a caller's document, the record points into the CallerIdl that this registry shares
// ownership of, so the result must not outlive the registry and its copies.
std::optional<ProgramIdl> IdlRegistry::find(const Address& program) const
{
    const auto* known = find_program(program);
    const auto* document = known != nullptr ? trenvik::builtin_document(known->idl) : nullptr;
    if (document != nullptr) {
        const auto source = known->show != nullptr ? IdlSource::Preset : IdlSource::BuiltIn;
        return ProgramIdl{std::string(known->name), {}, {document, source}, true};
    }
    // Also reached by a known program whose own document is missing, the one case in which check()
    // lets a caller's document through for it.
    const auto caller = callers_.find(program);
    if (caller == callers_.end())
        return std::nullopt;
    const auto& idl = *caller->second;
    return ProgramIdl{idl.name, idl.idl_name, {&idl.document, IdlSource::Custom}, idl.is_verified};
}

std::string IdlRegistry::get_program_name(const Address& program) const
{
    if (const auto* known = find_program(program))
        return std::string(known->name);
    const auto caller = callers_.find(program);
    return caller == callers_.end() ? unknown_name(program) : caller->second->name;
}

RegisteredSource IdlRegistry::registered_source(const Address& program) const
{
    // A known program keeps the source of its row even if a caller's document stands in for its
    // missing one.
    if (const auto* known = find_program(program))
        return known->is_builtin        ? RegisteredSource::Builtin
               : known->show != nullptr ? RegisteredSource::Preset
                                        : RegisteredSource::EmbeddedIdl;
    return callers_.contains(program) ? RegisteredSource::CallerIdl : RegisteredSource::Unregistered;
}

const quorvant::SignerAllowlist& authorized_idl_signers()
{
    // The initializer runs once, even if threads race for it, and later calls return the same set.
    static const auto signers = [] {
        quorvant::SignerAllowlist allowlist;
        for (const auto& key :
             quorvant::signer_keys_of_environment(quorvant::SignatureAlgorithm::Ed25519, "QUORVANT_SOL_IDL_SIGNERS"))
            allowlist.insert(key);
        return allowlist;
    }();
    return signers;
}

std::expected<void, std::string> validate_idl_signature(const quorvant::SignatureMetadata& signature,
                                                        const Address& program, std::string_view document,
                                                        const quorvant::SignerAllowlist& signers)
{
    const auto algorithm = signature.find("algorithm");
    if (!algorithm)
        return std::unexpected("Missing algorithm");
    if (*algorithm != "ed25519")
        return std::unexpected(fmt::format("Unsupported algorithm: {}. Only ed25519 is supported.", *algorithm));
    // Built from the text as it was sent, not from parsed JSON, so a signer has to sign the same
    // bytes.
    const auto prehash = quorvant::solana_metadata_prehash(program, base::bytes_of(document));
    const auto key = TRY(quorvant::verify_signer(quorvant::SignatureAlgorithm::Ed25519, signature, prehash));
    // A valid signature alone proves just that the key's holder signed. With an empty allowlist,
    // all signatures are refused.
    if (!signers.contains(key))
        return std::unexpected("signer not in allowlist");
    return {};
}

namespace
{

// Runs the cheap tests first, so that an oversized document is neither hashed nor parsed. A
// missing signature is accepted and leaves the document unverified, but a bad one rejects the
// document instead of downgrading it.
std::expected<void, std::string> check(const Address& program, const quorvant::Idl& idl,
                                       const quorvant::SignerAllowlist& signers)
{
    if (const auto* known = find_program(program); known != nullptr && !lacks_document(*known))
        return std::unexpected(refuse_override(*known));
    if (idl.value.size() > max_idl_bytes)
        return std::unexpected(fmt::format("exceeds size limit ({} bytes > {})", idl.value.size(), max_idl_bytes));
    if (idl.signature) {
        const auto valid = validate_idl_signature(*idl.signature, program, idl.value, signers);
        if (!valid)
            return std::unexpected("signature validation failed: IDL signature validation failed: " + valid.error());
    }
    return {};
}

std::expected<std::shared_ptr<const CallerIdl>, std::string> accept(const Address& program, const quorvant::Idl& idl,
                                                                    const quorvant::SignerAllowlist& signers)
{
    TRY(check(program, idl, signers));
    const auto json = base::json::parse(idl.value, base::json::Numbers::Any, base::json::Repeats::Replace);
    // Text that isn't a JSON object isn't refused here; it counts as an empty object, and naming
    // falls through to the caller's program_name or the address.
    const auto document = json && json->is_object() ? *json : Value::object();
    auto caller = std::make_shared<CallerIdl>(idl.value);
    // Presence is enough, because check() has already rejected signatures that don't hold.
    caller->is_verified = idl.signature.has_value();
    // Returns before the reserved-name test below, which the program's own name would fail.
    if (const auto* known = find_program(program)) {
        caller->name = known->name;
        return caller;
    }
    if (const auto metadata = document.find("metadata"); metadata != document.end())
        caller->idl_name = name_in(*metadata);
    // The first name found wins: the caller's program_name, the document's metadata.name, its
    // top-level name, then the start of the address. A document {"name": "vault"} sent without
    // program_name is called "vault", but its idl_name stays empty.
    caller->name = idl.program_name   ? safe_name(*idl.program_name)
                   : caller->idl_name ? *caller->idl_name
                                      : name_in(document).value_or(unknown_name(program));
    // Tests the name after safe_name has changed it, as this is the form that gets shown. A
    // signature gives no exemption.
    if (is_reserved_canonical_name(caller->name))
        return std::unexpected(
            fmt::format("program_name '{}' is reserved for a different canonical program", caller->name));
    return caller;
}

void skip(std::string_view reason)
{
    base::log::write(base::log::Level::Warn, fmt::format("Skipping IDL mapping {}", reason));
}

} // namespace

IdlRegistry create_idl_registry_from_options(const quorvant::QuorvantOptions& options,
                                             const quorvant::SignerAllowlist& signers)
{
    CallerIdls callers;
    const auto* solana = options.metadata ? std::get_if<quorvant::SolanaMetadata>(&*options.metadata) : nullptr;
    if (solana == nullptr)
        return IdlRegistry();
    for (const auto& [id, idl] : solana->idl_mappings) {
        const auto program = trenvik::parse_address(id);
        if (!program) {
            // This id failed to parse and may hold arbitrary characters, hence neutralize; the id
            // logged further down has parsed as an address.
            skip(fmt::format("with invalid program_id '{}'", base::neutralize(id)));
            continue;
        }
        if (auto caller = accept(*program, idl, signers))
            callers.emplace(*program, *std::move(caller));
        else
            skip(fmt::format("for '{}': {}", id, caller.error()));
    }
    return IdlRegistry(std::move(callers));
}

} // namespace quorvant_solana
