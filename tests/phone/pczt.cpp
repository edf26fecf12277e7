/*
 * Signs the transparent inputs of a PCZT with keys of the phone's seed. The document is read, its
 * digests are worked out, each input is compared with the keys that its paths lead to, and the
 * document is written again with the new signatures. Any failure on the way returns no document at
 * all.
 */
#include "tests/phone/pczt.h"

#include "keldo_cli/payload/pczt/digests.h"
#include "keldo_cli/payload/pczt/document.h"
#include "tests/phone/wallet.h"

#include <algorithm>

namespace phone
{
namespace
{

using keldo_cli::payload::pczt::Digests;
using keldo_cli::payload::pczt::Document;
using keldo_cli::payload::pczt::Path;
using keldo_cli::payload::pczt::PublicKey;

// A path alone proves nothing: another seed has a different key at the same path. Only the derived
// public key shows whether the entry is this phone's.
bool is_own(const wallet::Key& key, const PublicKey& named)
{
    return key.public_key == named;
}

// The highest bit of an index marks a hardened step: 0x80000054 becomes step 84, hardened, and
// 0x00000001 becomes step 1, not hardened.
Outcome<wallet::Key> key_at(const Path& named)
{
    constexpr std::uint32_t hardened = std::uint32_t{1} << 31;
    wallet::KeyPath path;
    for (const std::uint32_t index : named.indices)
        path.components.push_back({index & ~hardened, (index & hardened) != 0});
    return wallet::secp256k1_key(path);
}

} // namespace

Outcome<SignedPczt> sign_pczt(base::ByteView pczt)
{
    auto document = Document::read(pczt);
    if (!document)
        return trouble("this phone can't read the PCZT: " + document.error());
    const Digests digests(*document);
    if (!digests.is_complete())
        return trouble("this phone can't complete the transaction of a PCZT");
    std::size_t signatures = 0;
    for (std::size_t i = 0; i < document->transparent.inputs.size(); ++i) {
        auto& input = document->transparent.inputs[i];
        for (const auto& [named, path] : input.bip32_derivation.entries) {
            const auto key = TRY(key_at(path));
            // Skips keys of other seeds and keys that have signed already. Signing the same
            // document twice therefore adds nothing the second time and ends in the error below.
            if (!is_own(key, named) || input.partial_signatures.find(named) != nullptr)
                continue;
            input.partial_signatures.entries.emplace_back(
                named, wallet::sign_ecdsa(key, digests.signed_by(i), input.sighash_type));
            ++signatures;
        }
        // New signatures were appended in the order of the paths, so the entries are put back into
        // their own order before writing.
        std::ranges::sort(input.partial_signatures.entries);
    }
    if (signatures == 0)
        return trouble("no transparent input of this PCZT waits for a signature by this phone");
    return SignedPczt{document->write(), signatures};
}

} // namespace phone
