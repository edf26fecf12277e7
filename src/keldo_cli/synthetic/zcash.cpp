/*
 * Builds a partially constructed Zcash transaction (PCZT) with one transparent input and one
 * output, and checks the signature that comes back. `build` takes the seed's fingerprint from the
 * watch-only export and the key from the account; `transaction` ties the input to both. `verify`
 * reads request and answer again and expects one signature, under the key that the request's
 * derivation entry names. That entry is what links the two functions.
 */
#include "keldo_wire/urtypes/zcash.h"

#include "base/hash.h"
#include "keldo_cli/payload/pczt/document.h"
#include "keldo_cli/synthetic/scenario.h"

#include <algorithm>

namespace keldo_cli::synthetic::zcash
{
namespace
{

using namespace payload::pczt;
using keldo_wire::qr::UrType;

constexpr std::uint32_t hardened = std::uint32_t{1} << 31;
constexpr std::uint8_t sighash_all = 1;

// What differs between the networks. A transaction expires `lifetime` blocks after the target height.
struct Network {
    std::uint32_t target_height;
    std::uint32_t coin_type;
};
// Mainnet requests expire at 3'364'600 + 40 = 3'364'640. The coin type goes into the derivation
// path too, so each network has paths of its own.
constexpr Network mainnet = {3'364'600, 133}, testnet = {4'052'000, 1};
constexpr std::uint32_t lifetime = 40;

// The usual script for the hash of a public key: 3 + 20 + 2 = 25 bytes.
base::Bytes pay_to(const base::ByteArray<20>& key_hash)
{
    base::Bytes script{0x76, 0xa9, 20};
    base::append(script, key_hash);
    script.insert(script.end(), {0x88, 0xac});
    return script;
}

Outcome<Hash> seed_fingerprint(const AccountExport& account)
{
    if (!account.watch_only)
        return refuse("missing Zcash watch-only export");
    // The type is checked first: only then are the bytes known to be what `from_cbor` is to read.
    if (account.watch_only->ur_type != UrType::ZcashAccounts)
        return refuse("requires a zcash-accounts watch-only export");
    const auto accounts = TRY(keldo_wire::urtypes::ZcashAccounts::from_cbor(account.watch_only->cbor));
    // All 32 bytes go into the derivation path, so a fingerprint of another length is refused and
    // not padded.
    const auto fingerprint = base::exact<32>(accounts.seed_fingerprint);
    if (!fingerprint)
        return refuse("Zcash requires a full 32-byte ZIP-32 seed fingerprint");
    return *fingerprint;
}

Document transaction(const AccountExport& account, const PublicKey& key, const Hash& fingerprint)
{
    const auto& network = account.testnet ? testnet : mainnet;
    Document out;
    out.global.tx_version = 5;
    out.global.version_group_id = 0x26a7270a;
    out.global.consensus_branch_id = 0x5437f330;
    out.global.fallback_lock_time = 0;
    out.global.expiry_height = network.target_height + lifetime;
    out.global.coin_type = network.coin_type;

    auto& input = out.transparent.inputs.emplace_back();
    input.prevout_txid = filled<32>(0x53);
    input.value = 110'000;
    // The output being spent is locked to the account's own key, so it takes this key to sign for
    // it.
    input.script_pubkey = pay_to(base::hash160(key));
    // For account 0 and index 5 on mainnet, this is m/44'/133'/0'/0/5. The first three steps are
    // hardened, which sets the top bit: 44 becomes 0x8000002c.
    const Path path{fingerprint,
                    {44 + hardened, network.coin_type + hardened, account.account_index + hardened, 0U, account.index}};
    input.bip32_derivation.entries.emplace_back(key, path);

    auto& output = out.transparent.outputs.emplace_back();
    output.value = 100'000; // the difference is the fee
    output.script_pubkey = pay_to(filled<20>(0x42));
    out.sapling.bsk.emplace(); // zeros: nothing is shielded, and nothing will be
    return out;
}

Outcome<Document> read(const UrMessage& message)
{
    const auto document = Document::read(TRY(keldo_wire::urtypes::ZcashPczt::from_cbor(message.body)).pczt);
    if (!document)
        return refuse("invalid synthetic Zcash signature: " + document.error());
    return *document;
}

} // namespace

// One sample serves whatever scenario is asked for, and the PCZT goes out without the request id.
Outcome<UrMessage> build(std::string_view, const AccountExport& account, const RequestId&)
{
    const auto fingerprint = TRY(seed_fingerprint(account));
    const auto key = base::exact<33>(account.public_key);
    if (!key)
        return refuse("requires a Zcash transparent secp256k1 account");
    auto pczt = transaction(account, *key, fingerprint).write();
    return UrMessage{UrType::ZcashPczt, keldo_wire::urtypes::ZcashPczt{std::move(pczt)}.to_cbor()};
}

Outcome<void> verify(const UrMessage& request, const UrMessage& answer)
{
    const auto asked = TRY(read(request)), returned = TRY(read(answer));
    // The checks of the request settle which single key has to sign, and that a signature in the
    // answer must be new.
    if (asked.transparent.inputs.size() != 1)
        return refuse("synthetic Zcash request must contain exactly one transparent input");
    const auto& input = asked.transparent.inputs.front();
    if (!input.partial_signatures.entries.empty())
        return refuse("synthetic Zcash request already contains a signature");
    if (input.bip32_derivation.entries.size() != 1)
        return refuse("synthetic Zcash input requires one selected public key");
    const auto& signatures = returned.transparent.inputs.front().partial_signatures;
    if (signatures.entries.size() != 1)
        return refuse("expected exactly one new Zcash signature");
    const auto* const signature = signatures.find(input.bip32_derivation.entries.front().first);
    if (signature == nullptr)
        return refuse("missing selected account's Zcash signature");
    // A transparent signature ends with a byte for its hash type; SIGHASH_ALL commits to all
    // inputs and outputs.
    if (signature->back() != sighash_all)
        return refuse("synthetic Zcash signature must use SIGHASH_ALL");
    return {};
}

} // namespace keldo_cli::synthetic::zcash
