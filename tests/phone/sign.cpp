/*
 * Turns a request, given as a UR type and a CBOR body, into the phone's reply and a short text of
 * what was done. answer() serves an account request itself and looks up the other types in a table
 * of handlers. A typical signing handler decodes the body, derives the key at the request's path,
 * compares the address if one is named, signs, and encodes a reply that carries the request's id.
 * PSBT and PCZT requests instead come back as the whole document with signatures added. TRY
 * returns at the first failure, so a refused address is never followed by a signature.
 */
#include "tests/phone/sign.h"

#include "base/hex.h"
#include "keldo_hypercore/request.h"
#include "keldo_wire/account_sync.h"
#include "keldo_wire/hypercore.h"
#include "keldo_wire/urtypes/cosmos.h"
#include "keldo_wire/urtypes/ethereum.h"
#include "keldo_wire/urtypes/near.h"
#include "keldo_wire/urtypes/psbt.h"
#include "keldo_wire/urtypes/solana.h"
#include "keldo_wire/urtypes/sui.h"
#include "keldo_wire/urtypes/tron.h"
#include "keldo_wire/urtypes/zcash.h"
#include "quorvant_ethereum/transaction.h"
#include "tests/phone/pczt.h"
#include "tests/phone/psbt.h"
#include "tests/phone/typed_data.h"
#include "tests/phone/wallet.h"
#include "tests/secp256k1.h"

#include <fmt/format.h>

namespace phone
{

using namespace keldo_wire;
using qr::UrType;
using urtypes::Writer;

namespace
{

// A phone signs for its own accounts only.
Outcome<void> check_address(base::ByteView own, base::ByteView asked, const urtypes::KeyPath& path)
{
    // The callers choose the form of the bytes: raw for most chains, but the characters of the
    // address for Cosmos, whose message then shows the hex of that text.
    if (!base::equal(own, asked))
        return trouble(
            fmt::format("the account at {} is {}, not {}", path.to_string(), base::hex(own), base::hex(asked)));
    return {};
}

std::string signed_with(const urtypes::KeyPath& path)
{
    return "signed with " + path.to_string();
}

// Lays out 65 bytes: the signature in the first 64 and the recovery byte last. copy() returns the
// position just behind the signature, which is where that byte goes. With a base of 27, recovery
// ids 0 and 1 become 27 and 28. The sum is cut to one byte, so a caller with a larger base has to
// check the range first, as ethereum_digest() does.
base::ByteArray<65> recoverable(const wallet::Key& key, const base::Digest& digest, std::uint64_t recovery_base)
{
    const auto [signature, recovery_id] = test::secp256k1::sign(key.secret, digest);
    base::ByteArray<65> out;
    *std::ranges::copy(signature, out.begin()).out =
        static_cast<std::uint8_t>(recovery_base + static_cast<std::uint64_t>(recovery_id));
    return out;
}

// What an Ethereum request has signed, and the number to which the recovery id is added.
struct Signable {
    base::Digest digest;
    std::uint64_t recovery_base;
};

// Picks the digest and the recovery base together, because both depend on the kind of data: a
// typed transaction carries the bare recovery id, typed data adds 27, and a legacy transaction may
// mix in its chain id.
Outcome<Signable> ethereum_digest(const urtypes::EthSignRequest& request)
{
    using urtypes::EthDataType;
    switch (request.data_type) {
    case EthDataType::TypedTransaction:
        return Signable{base::keccak256(request.sign_data), 0};
    case EthDataType::TypedData:
        return Signable{TRY(typed_data_digest(base::text_of(request.sign_data))), 27};
    case EthDataType::LegacyTransaction: {
        const auto outline = quorvant_ethereum::outline_of(request.sign_data);
        // A legacy transaction without a chain id, or one that can't be outlined, gets the plain
        // 27 or 28.
        if (!outline || !outline->chain_id)
            return Signable{base::keccak256(request.sign_data), 27};
        const auto chain_id = *outline->chain_id;
        // Chain 109 gives a base of 253, so recovery id 1 ends at 254. Chain 110 would start at
        // 255, and recovery id 1 would no longer fit in the byte.
        if (chain_id > 109)
            return trouble(fmt::format("a legacy signature for chain {} doesn't fit its one byte", chain_id));
        // EIP-155 puts the chain into the recovery byte, so that a signature for one chain doesn't
        // hold on another. Chain 1 gives 37 or 38.
        return Signable{base::keccak256(request.sign_data), 2 * chain_id + 35};
    }
    default:
        return trouble("this phone signs transactions and typed data alone");
    }
}

Outcome<Answer> ethereum(base::ByteView body)
{
    const auto request = TRY(urtypes::EthSignRequest::from_cbor(body));
    const auto& path = request.derivation_path;
    const auto key = TRY(wallet::secp256k1_key(path));
    // The address is optional. Without it the path alone decides which account signs.
    if (request.address)
        TRY(check_address(wallet::ethereum_address(key), *request.address, path));
    const auto [digest, recovery_base] = TRY(ethereum_digest(request));
    // Key 1 repeats the request's id, by which the reply can be matched to its request, and key 2
    // holds the signature.
    auto signature = Writer()
                         .put(1, urtypes::uuid_value(request.request_id))
                         .put(2, recoverable(key, digest, recovery_base))
                         .encode();
    return Answer{{UrType::EthSignature, std::move(signature)}, signed_with(path)};
}

Outcome<Answer> solana(base::ByteView body)
{
    const auto request = TRY(urtypes::SolSignRequest::from_cbor(body));
    const auto& path = request.derivation_path;
    const auto key = TRY(wallet::ed25519_key(path));
    // A Solana address is the Ed25519 public key itself, so nothing is hashed before the
    // comparison.
    if (request.address)
        TRY(check_address(key.ed25519(), *request.address, path));
    // The data is signed as it stands, since Ed25519 does its own hashing.
    auto signature = Writer()
                         .put(1, urtypes::uuid_value(request.request_id))
                         .put(2, wallet::sign_ed25519(key, request.sign_data))
                         .encode();
    return Answer{{UrType::SolSignature, std::move(signature)}, signed_with(path)};
}

Outcome<Answer> near(base::ByteView body)
{
    const auto request = TRY(urtypes::NearSignRequest::from_cbor(body));
    const auto key = TRY(wallet::ed25519_key(request.derivation_path));
    // The request holds either one transaction or a list. Both are brought into a vector, so a
    // single transaction is answered with an array of one signature.
    const auto* const single = std::get_if<base::Bytes>(&request.sign_data);
    const auto transactions =
        single ? std::vector<base::Bytes>{*single} : std::get<std::vector<base::Bytes>>(request.sign_data);
    cbor::Array signatures;
    // NEAR signs the SHA-256 of a serialized transaction. The signatures keep the order of the
    // transactions, which is how the receiver can pair them.
    for (const auto& transaction : transactions)
        signatures.emplace_back(base::copy(wallet::sign_ed25519(key, base::sha256(transaction))));
    auto answer = Writer().put(1, urtypes::uuid_value(request.request_id)).put(2, std::move(signatures)).encode();
    return Answer{{UrType::NearSignature, std::move(answer)}, signed_with(request.derivation_path)};
}

// Borsh writes a string as its length in four little-endian bytes and then its characters: "abc"
// becomes 03 00 00 00 61 62 63.
void put_borsh(base::Bytes& out, std::string_view text)
{
    base::append(out, base::little_endian(static_cast<std::uint32_t>(text.size())));
    base::append(out, base::bytes_of(text));
}

Outcome<Answer> nep413(base::ByteView body)
{
    const auto request = TRY(urtypes::NearNep413Request::from_cbor(body));
    const auto key = TRY(wallet::ed25519_key(request.derivation_path));
    // NEP-413 starts the message with the tag 2^31 + 413, in bytes 9d 01 00 80, so that a signed
    // message can't pass for a transaction. The fields behind it must keep this order, or the hash
    // changes.
    auto message = base::copy(base::little_endian((std::uint32_t{1} << 31) + 413));
    put_borsh(message, request.message);
    // The nonce goes in without a length, as Borsh does with arrays of a fixed size.
    base::append(message, request.nonce);
    put_borsh(message, request.recipient);
    // An optional value in Borsh is one byte, 0 or 1, with the value behind it only after a 1. The
    // byte is therefore written even when there is no URL.
    message.push_back(request.callback_url.has_value());
    if (request.callback_url)
        put_borsh(message, *request.callback_url);
    auto signature = Writer()
                         .put(1, urtypes::uuid_value(request.request_id))
                         .put(2, wallet::sign_ed25519(key, base::sha256(message)))
                         .put(3, key.ed25519())
                         .encode();
    return Answer{{UrType::KeldoNearNep413Signature, std::move(signature)}, signed_with(request.derivation_path)};
}

Outcome<Answer> sui(base::ByteView body)
{
    const auto request = TRY(urtypes::SuiSignRequest::from_cbor(body));
    // Only the first path signs, and only the first address is compared with it.
    const auto& path = request.derivation_paths.front();
    // Accounts on the P-256 curve have a purpose of their own.
    const bool p256 = !path.components.empty() && path.components.front() == urtypes::PathComponent{74, true};
    const auto key = TRY(p256 ? wallet::p256_key(path) : wallet::ed25519_key(path));
    // The scheme number, 2 for P-256 and 0 for Ed25519, is hashed into the address, so the wrong
    // one would give another account.
    if (request.addresses && !request.addresses->empty())
        TRY(check_address(wallet::sui_address(key, p256 ? 2 : 0), request.addresses->front(), path));
    const auto digest = base::to_array<32>(base::blake2b(32, {}, request.sign_data));
    // The two schemes treat the BLAKE2b digest differently: Ed25519 signs it as a message, while
    // ECDSA on P-256 signs its SHA-256. The public key in key 3 has 33 bytes for P-256 and 32 for
    // Ed25519.
    auto signature =
        Writer()
            .put(1, urtypes::uuid_value(request.request_id))
            .put(2, p256 ? wallet::sign_p256(key, base::sha256(digest)) : wallet::sign_ed25519(key, digest))
            .put(3, p256 ? base::ByteView(key.public_key) : key.ed25519())
            .encode();
    return Answer{{UrType::SuiSignature, std::move(signature)}, signed_with(path)};
}

Outcome<Answer> cosmos(base::ByteView body)
{
    const auto request = TRY(urtypes::CosmosSignRequest::from_cbor(body));
    const auto& path = request.derivation_paths.front();
    const auto key = TRY(wallet::secp256k1_key(path));
    if (request.addresses && !request.addresses->empty()) {
        const auto& asked = request.addresses->front();
        // One key has a different address on each Cosmos chain, so the prefix is taken from the
        // address asked for. It ends at the last '1', because a Bech32 prefix may contain that
        // character but the data part can't: "cosmos1..." gives "cosmos".
        const auto own = wallet::cosmos_address(key, asked.substr(0, asked.rfind('1')));
        TRY(check_address(base::bytes_of(own), base::bytes_of(asked), path));
    }
    // The signature has 64 bytes and no recovery id, and the public key goes along in key 3.
    auto signature = Writer()
                         .put(1, urtypes::uuid_value(request.request_id))
                         .put(2, test::secp256k1::sign(key.secret, base::sha256(request.sign_data)).signature)
                         .put(3, key.public_key)
                         .encode();
    return Answer{{UrType::CosmosSignature, std::move(signature)}, signed_with(path)};
}

Outcome<Answer> tron(base::ByteView body)
{
    const auto request = TRY(urtypes::TronSignRequest::from_cbor(body));
    if (request.data_type != 1)
        return trouble("this phone signs Tron transactions alone (data type 1)");
    const auto& path = request.derivation_path;
    const auto key = TRY(wallet::secp256k1_key(path));
    // The hash is SHA-256, even though the key is on the same curve as Ethereum's, and the
    // recovery byte is 27 or 28.
    auto signature = Writer()
                         .put(1, urtypes::uuid_value(request.request_id))
                         .put(2, recoverable(key, base::sha256(request.sign_data), 27))
                         .encode();
    return Answer{{UrType::TronSignature, std::move(signature)}, signed_with(path)};
}

// The type is a template parameter because a handler receives only the body. It selects how the
// body is read and also labels the reply, so a PSBT goes back under the type it came with.
template<UrType::Member type>
Outcome<Answer> bitcoin(base::ByteView body)
{
    const auto [psbt, signatures] = TRY(sign_psbt(TRY(urtypes::psbt_from_ur(type, body))));
    return Answer{{type, urtypes::psbt_to_cbor(psbt)}, fmt::format("added {} signature(s)", signatures)};
}

// Signs only the transparent inputs, because no library here has the curves of the shielded ones.
Outcome<Answer> zcash(base::ByteView body)
{
    const auto [pczt, signatures] = TRY(sign_pczt(TRY(urtypes::ZcashPczt::from_cbor(body)).pczt));
    return Answer{{UrType::ZcashPczt, urtypes::ZcashPczt{pczt}.to_cbor()},
                  fmt::format("added {} signature(s)", signatures)};
}

// Converts the other library's result into an Outcome, so that TRY can pass its failure on. Only
// the text of the error is kept.
template<class T>
Outcome<T> computed(keldo_hypercore::Result<T> result)
{
    if (!result)
        return trouble(result.error().message());
    return *std::move(result);
}

Outcome<Answer> hypercore(base::ByteView body)
{
    const auto request = TRY(keldo_wire::hypercore::request_from_cbor(body));
    const auto digest = TRY(computed(request.signing_digest()));
    const auto commitment = TRY(computed(request.commitment()));
    const auto path = wallet::path(request.path);
    const auto key = TRY(wallet::secp256k1_key(path));
    const auto own = "0x" + base::hex(wallet::ethereum_address(key));
    // The signer is compared as text, "0x" included, unlike the raw bytes in ethereum().
    if (own != request.signer)
        return trouble(fmt::format("the account at {} is {}, not {}", request.path, own, request.signer));
    const auto signature = recoverable(key, digest, 27);
    // Cuts the 65 bytes into the parts the response wants: bytes 0 to 31, bytes 32 to 63, and the
    // recovery byte at index 64, which is 27 or 28.
    const auto half = [&](std::size_t from) { return "0x" + base::hex(base::ByteView(signature).subspan(from, 32)); };
    const keldo_hypercore::SignedResponse response{
        1, request.request_id, base::prefixed_hex(commitment), own, {half(0), half(32), signature[64]}};
    return Answer{{UrType::KeldoHypercoreSignature, Writer().put(1, 1U).put(2, response.to_json()).encode()},
                  signed_with(path)};
}

Outcome<Answer> address_sync(base::ByteView body)
{
    auto fields = TRY(urtypes::Fields::read(body, urtypes::keys(1, 1)));
    const auto version = TRY(fields.required(1, urtypes::unsigned_integer));
    auto exports = addresses();
    // The count is taken here because both branches below need it after the list may have been
    // moved away.
    auto done = fmt::format("told {} addresses", exports.size());
    if (version == 2) {
        account_sync::AddressSyncV2 sync{std::move(exports), {}};
        // Reads the entries from sync, since exports has been moved from, and adds one item of
        // metadata for each entry in the same order.
        for (const auto& entry : sync.entries)
            sync.metadata.push_back({"My " + entry.chain, {}, {}});
        return Answer{{UrType::KeldoAddressSync, sync.to_cbor()}, std::move(done)};
    }
    // Any version other than 2 is answered in the layout of version 1, which has no metadata.
    cbor::Array entries;
    for (const auto& entry : exports)
        entries.emplace_back(entry.to_cbor());
    return Answer{{UrType::KeldoAddressSync, Writer().put(1, 1U).put(2, std::move(entries)).encode()}, std::move(done)};
}

using Handler = Outcome<Answer> (*)(base::ByteView body);
// A new request type needs a handler and a row here. The account request has no row, because its
// answer depends on the choice and a Handler takes only the body.
constexpr std::pair<UrType::Member, Handler> handlers[] = {
    {UrType::CryptoPsbt, bitcoin<UrType::CryptoPsbt>},
    {UrType::Psbt, bitcoin<UrType::Psbt>},
    {UrType::KeldoHypercoreRequest, hypercore},
    {UrType::EthSignRequest, ethereum},
    {UrType::SolSignRequest, solana},
    {UrType::CosmosSignRequest, cosmos},
    {UrType::SuiSignRequest, sui},
    {UrType::NearSignRequest, near},
    {UrType::TronSignRequest, tron},
    {UrType::ZcashPczt, zcash},
    {UrType::KeldoNearNep413Request, nep413},
    {UrType::KeldoAddressSyncRequest, address_sync},
};

} // namespace

Outcome<Answer> answer(UrType type, base::ByteView body, const Choice& choice)
{
    if (type == UrType::KeldoAccountRequest) {
        const auto chosen = TRY(account(choice));
        return Answer{{UrType::KeldoAccountExport, chosen.to_cbor()}, fmt::format("told {}", chosen.value)};
    }
    // A type stands in the table at most once, so the first match is the only one.
    for (const auto& [known, handler] : handlers)
        if (known == type)
            return handler(body);
    return trouble(fmt::format("this phone has no answer to a {}", type.as_str()));
}

} // namespace phone
