/*
 * Checks which token metadata is believed and why the rest is turned down. signed_entry loads an
 * entry with its signature from the vectors, and judge runs one entry through
 * try_extract_from_chain_metadata and gives back either its provenance or the reason for its
 * rejection. The outcome depends on the entry, on the allowlist of signers, kept per scheme, and
 * on strict mode, which refuses what would otherwise merely be labelled. The last test looks up
 * tokens by asset id.
 */
#include "quorvant_intents/token_signature.h"
#include "tests/quorvant_intents/vectors.h"

#include <cstdlib>

#include <gtest/gtest.h>

using namespace quorvant_intents;
using namespace quorvant_intents::token_signature;
using quorvant::NearTokenMetadata;

namespace
{

constexpr auto mainnet = SettlementNetwork::Mainnet;
const std::string gold = R"({"symbol":"GOLD","decimals":3})";

// Metadata that is signed for one token of one origin.
struct SignedEntry {
    std::string asset;
    NearTokenMetadata metadata;
    std::string key;
};

SignedEntry signed_entry(int origin)
{
    const auto vectors = test::json_data("vectors.json");
    const auto& entry = vectors.at("token_metadata").at(std::to_string(origin));
    const auto text = [&](const char* key) { return entry.at(key).get<std::string>(); };
    const quorvant::SignatureMetadata signature{text("signature"),
                                                {{"algorithm", text("algorithm")}, {"public_key", text("public_key")}}};
    return {text("asset"), {text("value"), signature, origin}, text("public_key")};
}

// What becomes of one entry: its provenance, or why it isn't used.
std::string judge(const std::string& asset, const NearTokenMetadata& entry,
                  const quorvant::SignerAllowlist& signers = {}, bool is_strict = false)
{
    const quorvant::NearMetadata metadata{{}, {{asset, entry}}};
    const auto [registry, rejected] = try_extract_from_chain_metadata(metadata, mainnet, signers, is_strict);
    if (!registry)
        return rejected.at(0).asset + ": " + rejected.at(0).reason;
    // Indexed by the numeric value of the provenance, so the order must follow the enum's.
    constexpr const char* names[] = {"curated", "signed", "unrecognized signer", "unsigned"};
    return names[static_cast<int>(registry->at(asset).provenance)];
}

TEST(TokenMetadata, IsVouchedForByTheKeysOfItsOrigin)
{
    for (const int origin : {1, 2, 3}) {
        const auto entry = signed_entry(origin);
        // Origins 1 to 3 are taken for the scheme values 0 to 2, so origin 3 becomes the value 2.
        const auto scheme = static_cast<Scheme>(origin - 1);
        quorvant::SignerAllowlist own;
        quorvant::SignerAllowlist others;
        // The same key goes into both lists, under its own scheme in one and under the two others
        // in the other. What decides is the pair of scheme and key, not the key alone.
        for (const auto each : {Scheme::Near, Scheme::Ethereum, Scheme::Solana})
            insert_token_metadata_signer(each == scheme ? own : others, each, entry.key);
        EXPECT_EQ(judge(entry.asset, entry.metadata, own), "signed");
        EXPECT_EQ(judge(entry.asset, entry.metadata, others), "unrecognized signer");
        EXPECT_EQ(judge(entry.asset, entry.metadata, others, true),
                  "nep141:gold.near: signer is not an authorized curator for this origin chain");

        auto changed = entry.metadata;
        changed.value = R"({"symbol":"GOLD","decimals":2})";
        EXPECT_EQ(judge(entry.asset, changed, own), "nep141:gold.near: token metadata signature validation failed: "
                                                    "Signature verification failed: not made by this key");
        // The signature was made for another asset, so it must not carry over to this one.
        EXPECT_NE(judge("nep141:silver.near", entry.metadata, own), "signed");
    }
    // Reading an ed25519 entry as one of origin 2 fails at the algorithm, before the list of
    // signers, empty here, comes into play.
    auto wrong_origin = signed_entry(1).metadata;
    wrong_origin.origin_chain = 2;
    EXPECT_EQ(judge("nep141:gold.near", wrong_origin),
              "nep141:gold.near: token metadata signature validation failed: Unsupported algorithm: ed25519. Only "
              "secp256k1 is supported for this origin chain.");
}

TEST(TokenMetadata, IsVouchedForByTheKeysOfTheEnvironment)
{
    const auto entry = signed_entry(3);
    ::setenv("QUORVANT_SOL_TOKEN_SIGNERS", ("no key, " + entry.key + " ,").c_str(), 1);
    // The variable has to be set before this call reads it. Of its three parts, one is no key, one
    // has spaces around it and the last is empty, so one signer remains.
    const auto& signers = authorized_token_metadata_signers();
    EXPECT_EQ(signers.size(), 1U);
    EXPECT_EQ(judge(entry.asset, entry.metadata, signers), "signed");
    const auto same_key = signed_entry(1);
    EXPECT_EQ(judge(same_key.asset, same_key.metadata, signers), "unrecognized signer");
}

TEST(TokenMetadata, IsRefusedForAReason)
{
    const auto unsigned_entry = [](std::string value) { return NearTokenMetadata{std::move(value), {}, {}}; };
    EXPECT_EQ(judge("nep141:gold.near", unsigned_entry(gold)), "unsigned");
    EXPECT_EQ(judge("nep141:gold.near", unsigned_entry(gold), {}, true),
              "nep141:gold.near: this deployment requires signed entries");
    EXPECT_EQ(judge("nep245:intents.near:nep141:eth.omft.near", unsigned_entry(gold)),
              "nep245:intents.near:nep141:eth.omft.near: unsigned entry would override a curated seed (proposed "
              "decimals 3, curated 18)");

    const std::pair<std::string, std::string> refusals[] = {
        {R"({"symbol":"A","decimals":39})", "decimals 39 out of range"},
        {R"({"symbol":"","decimals":1})", "symbol length 0 out of range"},
        {R"({"symbol":")" + std::string(33, 'A') + R"(","decimals":1})", "symbol length 33 out of range"},
        {R"({"symbol":"A\\","decimals":1})", "symbol contains characters outside printable ASCII"},
        {std::string(1025, ' '), "exceeds size limit (1025 bytes > 1024)"},
    };
    for (const auto& [value, reason] : refusals)
        EXPECT_EQ(judge("nep141:x.near", unsigned_entry(value)), "nep141:x.near: " + reason);
    EXPECT_EQ(judge(std::string(129, 'a'), unsigned_entry(gold)),
              std::string(32, 'a') + "...: asset id exceeds size limit (129 bytes > 128)");

    // One entry above the limit of 256 refuses the set as a whole, with a single rejection for all
    // assets. After one is erased, all 256 are taken.
    quorvant::NearMetadata many;
    for (int i = 0; i < 257; ++i)
        many.token_metadata["nep141:" + std::to_string(i)] = unsigned_entry(gold);
    const auto refused = try_extract_from_chain_metadata(many, mainnet, {}, false);
    EXPECT_FALSE(refused.registry);
    EXPECT_EQ(refused.rejected,
              (std::vector<RejectedTokenMetadata>{{"all assets", "257 entries exceeds the limit of 256"}}));
    many.token_metadata.erase(many.token_metadata.begin());
    EXPECT_EQ(try_extract_from_chain_metadata(many, mainnet, {}, false).registry->size(), 256U);
}

TEST(Tokens, AreKnownAlsoWithinTheVerifiersOwn)
{
    const auto symbol = [](const std::string& id) {
        const auto meta = tokens::resolve(id, test::no_tokens());
        return meta ? meta->symbol : "";
    };
    EXPECT_EQ(symbol("nep141:wrap.near"), "wNEAR");
    EXPECT_EQ(symbol("NEP141:wrap.near"), "");
    // The inner id is looked up when the outer contract is intents.near; the same id within
    // other.near stays unknown.
    EXPECT_EQ(symbol("nep245:intents.near:nep141:sol.omft.near"), "SOL");
    EXPECT_EQ(symbol("nep245:other.near:nep141:sol.omft.near"), "");
}

} // namespace
