/*
 * Checks which program documents a registry accepts from a caller, what it then reports about a
 * program, and how instruction arguments become one line of text. registry() wraps one document
 * and one program id into options and allows the key of Signer(1) alone, while Signer produces the
 * matching or foreign signatures. A refusal isn't returned but logged, so the first test routes
 * the log into a shared string and compares that, then removes the sink.
 */
#include "base/base58.h"
#include "base/log.h"
#include "data/idl.h"
#include "quorvant_solana/arg_rendering.h"
#include "quorvant_solana/idl_registry.h"
#include "quorvant_solana/preset.h"
#include "tests/support.h"

#include <algorithm>
#include <set>

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <nlohmann/json.hpp>
#include <sodium.h>

using namespace quorvant_solana;
using trenvik::address;

namespace
{

constexpr auto program = address("SysvarRent111111111111111111111111111111111"); // any that no row names
// The two names differ, so a result of "inner" shows that the name under metadata wins over the
// outer one.
constexpr std::string_view document = R"({"name":"outer","metadata":{"name":"inner"},"instructions":[]})";

// A key that signs documents.
struct Signer {
    base::ByteArray<crypto_sign_PUBLICKEYBYTES> key;
    base::ByteArray<crypto_sign_SECRETKEYBYTES> secret;

    explicit Signer(std::uint8_t seed_byte)
    {
        // The key pair follows from the seed alone, so each Signer(1) is the same signer, and
        // Signer(2) is another one.
        base::ByteArray<crypto_sign_SEEDBYTES> seed;
        seed.fill(seed_byte);
        crypto_sign_seed_keypair(key.data(), secret.data(), seed.data());
    }

    quorvant::SignatureMetadata sign(std::string_view text) const
    {
        // The prehash takes the program id besides the text, so what sign() returns suits only
        // cases that stay on the constant program.
        const auto prehash = quorvant::solana_metadata_prehash(program, base::bytes_of(text));
        base::ByteArray<crypto_sign_BYTES> signature;
        crypto_sign_detached(signature.data(), nullptr, prehash.data(), prehash.size(), secret.data());
        return {"0x" + base::hex(signature), {{"algorithm", "ed25519"}, {"public_key", base::hex(key)}}};
    }
};

// The registry of a request that brings one document along.
IdlRegistry registry(quorvant::Idl idl, const Address& id = program)
{
    quorvant::SignerAllowlist signers;
    signers.insert(Signer(1).key);
    quorvant::SolanaMetadata metadata;
    metadata.idl_mappings.emplace(base::base58(id), std::move(idl));
    return create_idl_registry_from_options({.metadata = std::move(metadata)}, signers);
}

std::string logged; // the last event

TEST(IdlRegistry, TakesDocumentsOfUnknownProgramsAlone)
{
    // The sink keeps just the last event. Each case therefore clears logged first, or it would see
    // the refusal of the case before.
    base::log::set_sink([](base::log::Level, std::string_view event) { logged = event; });
    const std::string text(document);
    const struct {
        std::string_view name;
        quorvant::Idl idl;
        Address id;
        std::string_view shown; // as the program's name
        bool is_verified = false;
        // The part of the log line behind the program's id. Empty means that nothing may be
        // logged, which holds even for the text that isn't JSON.
        std::string_view refusal = {};
    } cases[] = {
        {"unsigned", {text, {}, {}}, program, "inner"},
        {"with a name", {text, {}, "Mine\n\"x\""}, program, "Mine??x?"},
        {"signed", {text, Signer(1).sign(text), {}}, program, "inner", true},
        {"signed by a stranger",
         {text, Signer(2).sign(text), {}},
         program,
         "",
         false,
         "signature validation failed: IDL signature validation failed: signer not in allowlist"},
        {"changed after signing",
         {text + " ", Signer(1).sign(text), {}},
         program,
         "",
         false,
         "signature validation failed: IDL signature validation failed: Signature verification failed"},
        {"without JSON", {"?", {}, {}}, program, "Program SysvarRe"},
        {"under a known name",
         {text, {}, "SPL Token Program"},
         program,
         "",
         false,
         "program_name 'SPL Token Program' is reserved for a different canonical program"},
        {"under another known name",
         {text, {}, "Drift Protocol V2"},
         program,
         "",
         false,
         "program_name 'Drift Protocol V2' is reserved for a different canonical program"},
        {"too large",
         {std::string(1'048'577, ' '), {}, {}},
         program,
         "",
         false,
         "exceeds size limit (1048577 bytes > 1048576)"},
        {"of a program with a layout",
         {text, {}, {}},
         address("KLend2g3cP87fffoy8q1mQqGKjrxjC8boSyAYavgmjD"),
         "Kamino Borrow",
         false,
         "override refused (preset-registered program)"},
        {"of one with two names",
         {text, {}, {}},
         address("dRiftyHA39MWEi3m9aunc5MzRF1JYuBsbn6VPcn33UH"),
         "Drift",
         false,
         "override refused for trusted built-in 'Drift Protocol V2'"},
        {"of the chain",
         {text, {}, {}},
         address("TokenkegQfeZyiNwAJbNbGKPFXCWuBvf9Ss623VQ5DA"),
         "",
         false,
         "override refused for trusted built-in 'SPL Token Program'"},
    };
    for (const auto& c : cases) {
        logged.clear();
        const auto found = registry(c.idl, c.id).find(c.id);
        EXPECT_TRUE(c.refusal.empty() ? logged.empty()
                                      : logged.starts_with(fmt::format("Skipping IDL mapping for '{}': {}",
                                                                       base::base58(c.id), c.refusal)))
            << c.name << ": " << logged;
        EXPECT_EQ(found ? found->name : "", c.shown) << c.name;
        // After a refusal find() can still give a built-in document, as for Kamino Borrow. Its
        // flag says nothing about the caller's signature, so it counts only for a caller's record.
        const bool is_callers = found && found->record.source == trenvik::IdlSource::Custom;
        EXPECT_EQ(is_callers && found->is_verified, c.is_verified) << c.name;
    }
    EXPECT_EQ(registry({text, {}, {}}).registered_source(program), RegisteredSource::CallerIdl);

    // The digit 0 is not in the base58 alphabet, so this key can't be a program id. The mapping is
    // skipped and the call still returns.
    quorvant::SolanaMetadata metadata;
    metadata.idl_mappings.emplace("0", quorvant::Idl{text, {}, {}});
    create_idl_registry_from_options({.metadata = std::move(metadata)});
    EXPECT_EQ(logged, "Skipping IDL mapping with invalid program_id '0'");
    base::log::set_sink(nullptr);
}

// Some programs are known by their names alone, because nobody has published their documents.
TEST(IdlRegistry, TakesDocumentsThatAreMissingHere)
{
    for (const auto& known : programs()) {
        // What remains are known programs whose document is named but not built in. They take the
        // caller's document, yet keep their own name over both "Another name" and "inner".
        if (known.idl.empty() || trenvik::builtin_document(known.idl) != nullptr)
            continue;
        const auto idls = registry({std::string(document), {}, "Another name"}, known.id);
        const auto found = idls.find(known.id);
        ASSERT_TRUE(found) << known.name;
        EXPECT_EQ(found->name, known.name);
        // The instruction only points to the id and the registry, so both must live until show()
        // has run.
        Instruction instruction{};
        instruction.program.address = &known.id;
        instruction.idls = &idls;
        EXPECT_EQ(show(instruction).title, fmt::format("{} (IDL)", known.name));
    }
}

// A program and its document find each other by a name alone. If they don't, people sign what they can't read.
TEST(IdlRegistry, FindsEachDocument)
{
    // The set starts with names that a program may use without an entry in data::idl, and the
    // first loop adds the rest. A misspelled name in a program then fails in the last loop.
    std::set<std::string_view> names{"exponent_core", "futarchy",          "jupiter_smart_wallet",
                                     "limit_order_2", "nft_candy_machine", "ntbundle",
                                     "onreapp",       "swap_orchestrator"}; // in no package
    for (const auto& file : data::idl) {
        names.insert(file.name);
        const auto known = std::ranges::find(programs(), file.name, &Program::idl);
        ASSERT_NE(known, programs().end()) << "no program has the document " << file.name;
        const auto id = base::base58(known->id);
        // A document that states no address gets id as the default and passes. One that states a
        // different address fails.
        EXPECT_EQ(nlohmann::json::parse(file.text).value("address", id), id) << file.name;
    }
    for (const auto& known : programs())
        EXPECT_TRUE(known.idl.empty() || names.contains(known.idl)) << known.name << ": " << known.idl;
}

TEST(IdlRegistry, KnowsItsOwnPrograms)
{
    const IdlRegistry empty;
    // One program for each of four sources, with no caller's document in play. The first has a
    // name but no document, and the last is named after the first eight characters of its address.
    const std::tuple<Address, std::string_view, RegisteredSource, bool> cases[] = {
        {address("11111111111111111111111111111111"), "System Program", RegisteredSource::Builtin, false},
        {address("dRiftyHA39MWEi3m9aunc5MzRF1JYuBsbn6VPcn33UH"), "Drift", RegisteredSource::Preset, true},
        {address("opnb2LAfJYbRMAHHvqjCwQxanZn7ReEHp1k81EohpZb"), "Openbook", RegisteredSource::EmbeddedIdl, true},
        {program, "Program SysvarRe", RegisteredSource::Unregistered, false},
    };
    for (const auto& [id, name, source, has_document] : cases) {
        EXPECT_EQ(empty.get_program_name(id), name);
        EXPECT_EQ(empty.registered_source(id), source) << name;
        EXPECT_EQ(empty.find(id).has_value(), has_document) << name;
    }
}

TEST(IdlRegistry, SaysWhyASignatureDoesNotHold)
{
    quorvant::SignerAllowlist signers;
    signers.insert(Signer(1).key);
    const auto check = [&](quorvant::SignatureMetadata signature) {
        const auto valid = validate_idl_signature(signature, program, document, signers);
        return valid ? "" : valid.error();
    };
    auto signature = Signer(1).sign(document);
    EXPECT_EQ(check(signature), "");
    EXPECT_EQ(check(Signer(2).sign(document)), "signer not in allowlist");
    EXPECT_EQ(check({signature.value, {}}), "Missing algorithm");
    EXPECT_EQ(check({signature.value, {{"algorithm", "ED25519"}}}),
              "Unsupported algorithm: ED25519. Only ed25519 is supported.");
    EXPECT_EQ(check({signature.value, {{"algorithm", "ed25519"}}}), "Missing public_key");
    // The text is 0x and 128 digits for 64 bytes. Without the last two digits 63 bytes are left,
    // while key and algorithm stay valid.
    signature.value.resize(signature.value.size() - 2);
    EXPECT_THAT(check(signature), testing::HasSubstr("expected 64 bytes, got 63"));
}

TEST(ArgRendering, WritesArgumentsOnOneLine)
{
    // An array of numbers that each fit in a byte becomes hex, so 1, 2 and 255 give 0x0102ff. With
    // 256 or -1, or when empty, it stays a list. Object keys keep their order, and a quote, é and
    // U+202E give one question mark each.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"[1,2,255]", "0x0102ff"},
        {"[1,256]", "[1,256]"},
        {"[]", "[]"},
        {"[-1]", "[-1]"},
        {R"({"b\n":"\"é\u202e","a":null})", "{b?:???,a:null}"},
    };
    for (const auto& [json, text] : cases)
        EXPECT_EQ(format_arg_value(base::json::parse(json).value()), text) << json;
    // The tilde, 0x7E, is the last character kept. The four bytes before it give two marks,
    // because continuation bytes add none of their own.
    EXPECT_EQ(charset_safe("a\xc3\xa9\xff\x80~\x7f"), "a??~?");
    // Here the result stays JSON: the newline remains an escape, and U+202E, which turns the
    // reading direction, becomes U+FFFD.
    EXPECT_EQ(format_arg_json(base::json::parse(R"({"a":"x\u202e\n"})").value()), "{\"a\":\"x\uFFFD\\n\"}");
}

} // namespace
