/*
 * Turns what a web page wants signed into a request for the phone, and checks the signature that
 * comes back. Prepared::make imports the account, finds the row of kinds for its chain and the
 * asked kind, and lets that row's builder wrap the payload in the chain's message. A ReviewStore
 * then decodes the same payload, and what it says will be signed is kept in the Prepared.
 * Prepared::verify later checks the answer against that and the account's key. The builders also
 * change the Draft that they are given, so they have to run before the review.
 */
#include "keldo_cli/native_host/signing.h"

#include "base/base64.h"
#include "base/hex.h"
#include "base/json_record.h"
#include "base/text.h"
#include "keldo_cli/account_sync.h"
#include "keldo_cli/identifier.h"
#include "keldo_cli/payload/response.h"
#include "keldo_decode/addresses.h"
#include "keldo_decode/cosmos.h"
#include "keldo_decode/review/store.h"
#include "keldo_keys/signature.h"
#include "keldo_wire/entropy.h"
#include "keldo_wire/urtypes/cosmos.h"
#include "keldo_wire/urtypes/ethereum.h"
#include "keldo_wire/urtypes/near.h"
#include "keldo_wire/urtypes/solana.h"
#include "keldo_wire/urtypes/sui.h"

#include <algorithm>
#include <iterator>

namespace keldo_cli::native_host::signing
{
namespace
{

namespace json = base::json;
namespace urtypes = keldo_wire::urtypes;
using base::ByteView;
using keldo_decode::review::ReviewStore;
using keldo_keys::Scheme;
using keldo_wire::qr::UrType;

// Counts hex characters, so an account export or a payload can have up to 262,144 bytes.
constexpr std::size_t max_hex = 524'288;

constexpr json::Field prepare_fields[] = {
    json::field<&Prepare::account_export_hex>("accountExportHex"),
    json::field<&Prepare::kind>("kind"),
    json::field<&Prepare::payload_hex>("payloadHex"),
    json::field<&Prepare::origin>("origin"),
    json::field<&Prepare::chain_id>("chainId"),
    json::field<&Prepare::address>("address"),
    json::field<&Prepare::near_account_id>("nearAccountId"),
};

// A message for a NEAR account, as sites ask wallets to sign it.
struct Nep413Payload {
    std::string message;
    // Base64 text here; near_message decodes it and wants 32 bytes.
    std::string nonce;
    std::string recipient;
    std::optional<std::string> callback_url;

    static const json::Record record;
};

constexpr json::Field nep413_fields[] = {
    json::field<&Nep413Payload::message>("message"),
    json::field<&Nep413Payload::nonce>("nonce"),
    json::field<&Nep413Payload::recipient>("recipient"),
    json::field<&Nep413Payload::callback_url>("callbackUrl"),
};
const json::Record Nep413Payload::record{"Nep413Payload", nep413_fields};

// Turns a condition into a refusal that TRY can pass on. The condition is evaluated before the
// call, so an optional has to be checked in one statement and dereferenced in a later one.
Outcome<void> check(bool condition, std::string_view refusal)
{
    if (!condition)
        return refuse(refusal);
    return {};
}

// An origin as browsers write it: plain characters, a scheme, a host, and a port where it isn't the usual one. The
// phone shows it.
Outcome<void> check_origin(std::string_view origin)
{
    constexpr std::size_t max_origin = 2048;
    const auto host = origin.starts_with("https://")  ? origin.substr(8)
                      : origin.starts_with("http://") ? origin.substr(7)
                                                      : std::string_view();
    TRY(check(host.data() != nullptr, "expected HTTP(S) site origin"));
    const bool is_plain = std::ranges::all_of(host, [](char c) {
        // Leaves printable ASCII without the space. The listed characters would begin a path, a
        // query or a fragment, or end a user name, none of which belongs to an origin. Bytes above
        // 0x7f fail one of the two comparisons, whether char is signed or not.
        return c > ' ' && c < '\x7f' && std::string_view("/?#@\\").find(c) == std::string_view::npos;
    });
    return check(!host.empty() && origin.size() <= max_origin && is_plain, "invalid origin");
}

// A request that is being built from what the extension asked for.
struct Draft {
    // This reference, the next one and the payload's view point to locals and parameters of
    // Prepared::make, so a Draft must not outlive that call.
    const Prepare& asked;
    const AccountExport& account;
    ByteView payload;
    std::string address;
    urtypes::KeyPath path;
    urtypes::RequestId id;
    // Stays 0 unless an Ethereum builder sets it. Prepared takes it over, and Verify subtracts it
    // from the signature's last byte.
    std::uint8_t recovery_base = 0;

    // The function that reviews the request, and what it is given.
    keldo_decode::Result<std::uint64_t> (ReviewStore::*decode)(const keldo_decode::review::Request&, std::uint64_t);
    // Prepared::make fills in the payload and the account; a builder adds what its chain's review
    // needs besides, such as the chain ID or the NEAR account.
    keldo_decode::review::Request review = {};
};

template<class Record>
UrMessage message(UrType type, const Record& record)
{
    return {type, record.to_cbor()};
}

// Drops the two characters of "0x" and decodes the rest. The result of unhex is dereferenced
// without a test, so this is for chains whose addresses are written as 0x and hex. The text is the
// one that address() derived from the account, not the page's.
base::Bytes address_bytes(const Draft& draft)
{
    return *base::unhex(std::string_view(draft.address).substr(2));
}

// Shared by transactions and typed data. The chain ID stays optional here: ethereum_transaction
// has already insisted on one, while typed data may come without it.
UrMessage ethereum_request(const Draft& draft, urtypes::EthDataType type)
{
    return message(UrType::EthSignRequest, urtypes::EthSignRequest{.request_id = draft.id,
                                                                   .sign_data = base::copy(draft.payload),
                                                                   .data_type = type,
                                                                   .chain_id = draft.asked.chain_id,
                                                                   .derivation_path = draft.path,
                                                                   .address = base::to_array<20>(address_bytes(draft)),
                                                                   .origin = draft.asked.origin});
}

Outcome<UrMessage> ethereum_transaction(Draft& draft)
{
    using keldo_keys::last_legacy_chain;
    TRY(check(draft.asked.chain_id.has_value(), "Ethereum transaction requires chainId"));
    const auto chain_id = *draft.asked.chain_id;
    draft.review.chain_id = chain_id;
    // A typed EIP-1559 transaction begins with the byte 2, whereas a legacy one is an RLP list and
    // begins with 0xc0 or more. Prepared::make has refused an empty payload, so there is a first
    // byte.
    draft.review.is_typed = draft.payload.front() == 2;
    if (draft.review.is_typed)
        return ethereum_request(draft, urtypes::EthDataType::TypedTransaction);
    // A legacy v is 35 + 2 × chain ID + recovery ID and has to fit into one byte. Chain 109 gives
    // 253 or 254, chain 110 gives 255 or 256, and chain 111 starts at 257. The first check is for
    // chains where neither value fits, the second for the one where just recovery ID 0 would.
    TRY(check(chain_id <= last_legacy_chain + 1, "legacy EIP-155 v exceeds one byte; use EIP-1559"));
    TRY(check(chain_id <= last_legacy_chain, "legacy EIP-155 v exceeds one byte"));
    // For chain 1 the base is 37 by EIP-155, so the signature ends in 37 or 38. The typed
    // transactions above keep the base 0 and end in 0 or 1.
    draft.recovery_base = keldo_keys::legacy_recovery_base(chain_id);
    return ethereum_request(draft, urtypes::EthDataType::LegacyTransaction);
}

Outcome<UrMessage> typed_data(Draft& draft)
{
    // Signatures over typed data end in 27 or 28, whatever the chain.
    draft.recovery_base = 27;
    return ethereum_request(draft, urtypes::EthDataType::TypedData);
}

Outcome<UrMessage> solana_transaction(Draft& draft)
{
    // A Solana address is the public key itself, so the key's bytes serve as the address.
    return message(UrType::SolSignRequest, urtypes::SolSignRequest{.request_id = draft.id,
                                                                   .sign_data = base::copy(draft.payload),
                                                                   .derivation_path = draft.path,
                                                                   .address = draft.account.public_key,
                                                                   .origin = draft.asked.origin});
}

Outcome<UrMessage> sui_transaction(Draft& draft)
{
    // The row in kinds names the review for the other key scheme. This replacement is why
    // Prepared::make reads the function from the draft, after the builder ran, and not from the
    // row.
    if (draft.account.key_scheme == "secp256r1")
        draft.decode = &ReviewStore::decode_sui_p256;
    base::Bytes intent(3); // three zeros: a transaction, in the first version, for Sui itself
    // The intent goes to the phone alone; draft.review still holds the payload without these three
    // bytes.
    base::append(intent, draft.payload);
    return message(UrType::SuiSignRequest,
                   urtypes::SuiSignRequest{.request_id = draft.id,
                                           .sign_data = std::move(intent),
                                           .derivation_paths = {draft.path},
                                           .addresses = std::vector<base::Bytes>{address_bytes(draft)},
                                           .origin = draft.asked.origin});
}

// The signer stands at the beginning, behind a version if there is one.
Outcome<void> check_near_signer(ByteView transaction, std::string_view account)
{
    constexpr std::size_t max_name = 64;
    base::Cursor rest(transaction);
    // The next line reads the second byte. Prepared::make refuses an empty payload, so one byte is
    // the only length left to exclude.
    TRY(check(transaction.size() != 1, "invalid NEAR transaction version"));
    // Without a version, the transaction starts with the name's length as four little-endian
    // bytes. "alice.near" gives 0a 00 00 00, and the second byte is 0 for names of up to 255
    // bytes. With a version it starts 01 0a 00 00 00, so a second byte other than 0 means that a
    // version byte stands in front.
    if (transaction[1] != 0)
        TRY(check(rest.take(1)->front() == 1, "invalid NEAR transaction version"));
    const auto size = rest.take_little_endian<std::uint32_t>();
    TRY(check(size.has_value(), "truncated NEAR signer"));
    // The length comes from the page, so it is bounded before that many bytes are taken. A name
    // that is too long or cut off ends in the same refusal as a wrong one.
    const auto signer = *size <= max_name ? rest.take(*size) : std::nullopt;
    return check(signer && base::text_of(*signer) == account, "NEAR signer account mismatch");
}

Outcome<UrMessage> near_transaction(Draft& draft)
{
    TRY(check(draft.asked.near_account_id.has_value(), "NEAR named account ID required"));
    // The named account is what the phone is told, so it has to be the one that the transaction
    // itself names as its signer.
    TRY(check_near_signer(draft.payload, *draft.asked.near_account_id));
    return message(UrType::NearSignRequest, urtypes::NearSignRequest{.request_id = draft.id,
                                                                     .sign_data = base::copy(draft.payload),
                                                                     .derivation_path = draft.path,
                                                                     .account = draft.asked.near_account_id,
                                                                     .origin = draft.asked.origin});
}

Outcome<UrMessage> near_message(Draft& draft)
{
    // The JSON of the message doesn't name the account, so the page has to give it separately. It
    // goes both to the review and into the request.
    TRY(check(draft.asked.near_account_id.has_value(), "NEAR account ID (the message's signer_id) required"));
    auto payload = json::from_text<Nep413Payload>(base::text_of(draft.payload));
    if (!payload)
        return std::unexpected(
            Failure(payload.error()).in("NEP-413 payload must be JSON {message, nonce, recipient, callbackUrl?}"));
    const auto nonce = base::unbase64(payload->nonce);
    // Two checks, because the size can be read only once the decoding is known to have worked. The
    // second one also makes the conversion to an array of 32 below fit.
    TRY(check(nonce.has_value(), "NEP-413 nonce must be base64"));
    TRY(check(nonce->size() == 32, "NEP-413 nonce must be 32 bytes"));
    draft.review.near_account_id = *draft.asked.near_account_id;
    return message(UrType::KeldoNearNep413Request,
                   urtypes::NearNep413Request{.request_id = draft.id,
                                              .message = std::move(payload->message),
                                              .nonce = base::to_array<32>(*nonce),
                                              .recipient = std::move(payload->recipient),
                                              .callback_url = std::move(payload->callback_url),
                                              .derivation_path = draft.path,
                                              .account = *draft.asked.near_account_id,
                                              .origin = draft.asked.origin});
}

// The data type is a template argument so that direct and amino each have a plain function for the
// table, with the same signature as the other builders.
template<urtypes::CosmosDataType Type>
Outcome<UrMessage> cosmos_document(Draft& draft)
{
    return message(UrType::CosmosSignRequest, urtypes::CosmosSignRequest{.request_id = draft.id,
                                                                         .sign_data = base::copy(draft.payload),
                                                                         .data_type = Type,
                                                                         .derivation_paths = {draft.path},
                                                                         .addresses = std::vector{draft.address},
                                                                         .origin = draft.asked.origin});
}

struct Kind {
    std::string_view chain, name;
    decltype(Draft::decode) decode;
    Outcome<UrMessage> (*build)(Draft& draft);
    std::string_view capability = {}; // its name for extensions; none where the chain's first kind stands for both
};

// Prepared::make looks for chain and name together, address() for the chain alone, and
// capabilities() lists the last column in this order. A new kind therefore needs a row here, and
// Verify has to accept what its review returns.
constexpr Kind kinds[] = {
    {"ethereum", "transaction", &ReviewStore::decode_ethereum_request, ethereum_transaction, "ethereum"},
    {"ethereum", "typedData", &ReviewStore::decode_eip712, typed_data},
    {"cosmos", "direct", &ReviewStore::decode_cosmos_direct, cosmos_document<urtypes::CosmosDataType::Direct>,
     "cosmos"},
    {"cosmos", "amino", &ReviewStore::decode_cosmos_amino, cosmos_document<urtypes::CosmosDataType::Amino>},
    {"solana", "transaction", &ReviewStore::decode_solana_message, solana_transaction, "solana"},
    {"near", "transaction", &ReviewStore::decode_near, near_transaction, "near"},
    {"near", "nep413", &ReviewStore::decode_near_nep413, near_message, "near-nep413"},
    {"sui", "transaction", &ReviewStore::decode_sui, sui_transaction, "sui"},
};

// The account's address on the chain whose prefix the page names.
Outcome<std::string> asked_address(const Prepare& asked, const AccountExport& account)
{
    std::optional<std::string_view> prefix;
    // The last '1' separates a Bech32 prefix from the data, which can't contain that character
    // itself. An asked "osmo1..." gives "osmo", and the account's own address is then derived with
    // it. An address without a '1' gives no prefix, so the export's is used and the comparison
    // below decides.
    if (account.chain == "cosmos" && asked.address && asked.address->contains('1'))
        prefix = std::string_view(*asked.address).substr(0, asked.address->rfind('1'));
    auto own = TRY(address(account, prefix));
    const bool any_case = account.chain == "ethereum";
    // The account's Ethereum address comes in lowercase from address(), so the page's is lowered
    // too: capitals there are just a checksum. On other chains the case has to match. A page that
    // names no address gets the account's own.
    TRY(check(!asked.address || (any_case ? base::lowercase(*asked.address) : *asked.address) == own,
              "requested address does not match account"));
    return own;
}

// A NEAR transaction names its signer's key. The review doesn't compare that with the account's key, so it is done
// here.
struct CheckKey {
    const AccountExport& account;

    Outcome<void> operator()(const keldo_decode::review::NearTransaction& transaction) const
    {
        const ByteView key = transaction.public_key;
        // NEAR puts a byte for the curve before the key, and 0 means Ed25519. The emptiness test
        // has to come first, because key[0] needs a byte.
        return check(!key.empty() && key[0] == 0 && base::equal(key.subspan(1), account.public_key),
                     "NEAR transaction public key does not match account");
    }
    Outcome<void> operator()(const keldo_decode::review::Nep413& message) const
    {
        return check(base::equal(message.public_key, account.public_key), "NEP-413 public key does not match account");
    }
    // Takes the remaining kinds of review without a comparison. A new kind that carries a key
    // lands here silently unless it gets an overload of its own.
    Outcome<void> operator()(const auto&) const { return {}; }
};

// A random one, of version 4.
Outcome<urtypes::RequestId> random_uuid()
{
    urtypes::RequestId id;
    // A failure of the system's random source is passed on, so no request goes out with an ID that
    // wasn't filled.
    TRY(keldo_wire::entropy::OsEntropy().fill(id));
    // The upper half of byte 6 holds the version: 0xab becomes 0x4b. In byte 8 the two top bits
    // hold the variant: 0xff becomes 0xbf. The other 122 bits stay random.
    id[6] = static_cast<std::uint8_t>((id[6] & 0x0f) | 0x40);
    id[8] = static_cast<std::uint8_t>((id[8] & 0x3f) | 0x80);
    return id;
}

// One signature by the account over what the review said would be signed.
struct Verify {
    // Used through std::visit with one overload for each kind of review. There is no general one
    // as in CheckKey, so a kind that is added to the variant doesn't compile until it is handled
    // here.
    const Prepared& prepared;
    ByteView signature;
    json::Value& result;

    Outcome<void> verify(Scheme scheme, ByteView message) const
    {
        const auto verified = keldo_keys::verify(scheme, prepared.account.public_key, message, signature);
        if (!verified)
            return refuse(verified.error());
        return {};
    }

    Outcome<void> operator()(const keldo_decode::review::EthereumHash& signs) const
    {
        TRY(check(signature.size() == 65, "Ethereum signature must be 65 bytes"));
        // Computed as int, so a last byte below the base becomes negative and is refused instead
        // of wrapping around. With the base 27, 28 gives 1, while 1 gives -26.
        const int recovery_id = signature.back() - prepared.recovery_base;
        TRY(check(recovery_id == 0 || recovery_id == 1,
                  "Ethereum recovery value does not match transaction semantics"));
        const auto recovered = keldo_keys::recover(signs.hash, signature, prepared.recovery_base);
        if (!recovered)
            return refuse(recovered.error());
        // Recovery yields a key for nearly any signature, so it proves nothing until the key is
        // compared. It is compressed first, because that is the form in which the account's key is
        // compared.
        const auto key = base::secp256k1::compress(recovered->key);
        TRY(check(key && base::equal(*key, prepared.account.public_key), "Ethereum recovered signer mismatch"));
        // Replaces the 65 bytes that Prepared::verify put there. The extension gets the first 64,
        // and the recovery ID as 0 or 1 in a field of its own, without the base.
        result["signatureHex"] = base::hex(signature.first(64));
        result["recoveryId"] = recovered->recovery_id;
        return {};
    }
    Outcome<void> operator()(const keldo_decode::review::SolanaMessage& signs) const
    {
        // Ed25519 takes the whole message here, while the Sui and NEAR overloads pass a digest
        // that the review computed.
        return verify(Scheme::Ed25519, signs.message);
    }
    Outcome<void> operator()(const keldo_decode::review::Sui& signs) const
    {
        // The same choice as in sui_transaction, where the key scheme picks the review.
        const bool is_p256 = prepared.account.key_scheme == "secp256r1";
        return verify(is_p256 ? Scheme::P256 : Scheme::Ed25519, signs.intent_digest);
    }
    Outcome<void> operator()(const keldo_decode::review::NearTransaction& signs) const
    {
        return verify(Scheme::Ed25519, signs.hash);
    }
    Outcome<void> operator()(const keldo_decode::review::Nep413& signs) const
    {
        TRY(check(signature.size() == 64, "NEP-413 signature must be 64 bytes"));
        return verify(Scheme::Ed25519, signs.hash);
    }
    Outcome<void> operator()(const keldo_decode::review::Cosmos& signs) const
    {
        // Exactly 64 bytes, so a signature with a recovery byte at its end is refused.
        TRY(check(signature.size() == 64, "Cosmos signature must be 64 bytes"));
        return verify(Scheme::Secp256k1, signs.sign_bytes);
    }
};

} // namespace

const json::Record Prepare::record{"Prepare", prepare_fields};

std::vector<std::string_view> capabilities()
{
    std::vector<std::string_view> names;
    for (const auto& kind : kinds)
        if (!kind.capability.empty())
            names.push_back(kind.capability);
    return names;
}

Outcome<Prepared> Prepared::make(const Prepare& asked, std::uint64_t now)
{
    // Fails unless the export's address belongs to its key, so everything below can rely on the
    // account.
    const auto account = TRY(import(asked.account_export_hex));
    const auto payload = TRY(bytes(asked.payload_hex));
    TRY(check(!payload.empty(), "empty signing payload"));
    TRY(check_origin(asked.origin));
    // A field for another chain is refused rather than ignored, since the page would otherwise
    // believe that it had an effect.
    TRY(check(!asked.near_account_id || account.chain == "near", "NEAR metadata on another chain"));
    TRY(check(!asked.chain_id || account.chain == "ethereum", "Ethereum chain ID on another chain"));
    auto own_address = TRY(asked_address(asked, account));
    auto path = TRY(payload::parse_path(account.path, {}));
    const auto id = TRY(random_uuid());

    const auto* const kind = std::ranges::find_if(
        kinds, [&](const Kind& row) { return row.chain == account.chain && row.name == asked.kind; });
    TRY(check(kind != std::end(kinds), "unsupported signing kind for chain"));
    Draft draft{.asked = asked,
                .account = account,
                .payload = payload,
                .address = std::move(own_address),
                .path = std::move(path),
                .id = id,
                .decode = kind->decode,
                .review = {.payload = payload, .account = {.path = account.path, .public_key = account.public_key}}};
    // Must stand before the review: the builder may replace draft.decode and sets draft.review and
    // draft.recovery_base, which are read below.
    auto request = TRY(payload::validate_request(TRY(kind->build(draft))));

    ReviewStore reviews(lifetime);
    // The store lives for this call alone. Decoding returns the number under which the review is
    // kept, and take fetches it with the same time, so it can't have expired in between.
    auto review = reviews.take(TRY((reviews.*draft.decode)(draft.review, now)), now);
    TRY(check(review.has_value(), "the review is gone"));
    // Concerns typed data, where the page may leave out chainId: a request that names a chain is
    // refused if the page selected none.
    TRY(check(!request.asked().chain_id || asked.chain_id,
              "typed data domain chainId does not match selected network"));
    TRY(check(request.asked().refusal.empty(), request.asked().refusal));
    // Before anything is shown, so that a transaction for another key never reaches the phone.
    TRY(std::visit(CheckKey{account}, review->sign));
    return Prepared{TRY(identifier::random_id()), std::move(request),  account,
                    std::move(review->sign),      draft.recovery_base, now + lifetime};
}

Outcome<json::Value> Prepared::verify(UrMessage response) const
{
    TRY(check(response.type != UrType::KeldoPqSignature, "unexpected PQ response"));
    // Ties the answer to this request before its content is looked at.
    const auto matching = TRY(payload::match_response(request, std::move(response)));
    const auto* const answer = std::get_if<payload::Signatures>(&matching.content);
    TRY(check(answer != nullptr, "expected signature"));
    TRY(check(answer->signatures.size() == 1, "expected exactly one signature"));
    // The phone may leave out its key. Nothing is lost then, because the signature is checked
    // against the account's key in any case.
    TRY(check(!answer->public_key || *answer->public_key == account.public_key, "response public key mismatch"));
    // Filled before the visit, because the Ethereum overload overwrites signatureHex and adds
    // recoveryId. If the check fails, TRY returns and the result is dropped.
    json::Value result = {{"signatureHex", base::hex(answer->signatures.front())},
                          {"publicKeyHex", base::hex(account.public_key)}};
    TRY(std::visit(Verify{*this, answer->signatures.front(), result}, signs));
    return result;
}

Outcome<base::Bytes> bytes(std::string_view hex)
{
    // Checked before decoding, so that oversized input costs no second buffer.
    TRY(check(hex.size() <= max_hex, "hex input exceeds limit"));
    auto content = base::unhex(hex);
    if (!content)
        return refuse("expected even-length hexadecimal bytes");
    return *std::move(content);
}

Outcome<AccountExport> import(std::string_view hex)
{
    auto account = TRY(AccountExport::from_cbor(TRY(bytes(hex))));
    TRY(validate_account(account));
    return account;
}

Outcome<void> validate_account(const AccountExport& account)
{
    TRY(account.validate());
    if (account.key_scheme == "ed25519") {
        // One of the errors is reworded to name the curve; the others pass through as they are.
        if (const auto valid = keldo_keys::check_key(Scheme::Ed25519, account.public_key); !valid)
            return refuse(valid.error() == "weak signer key" ? "weak Ed25519 key" : valid.error());
    } else {
        TRY(check(account.key_scheme == "secp256k1" || account.key_scheme == "secp256r1",
                  "only classical keys are supported"));
    }
    // Without a prefix, a Cosmos address is derived with the export's own one, so this compares
    // like with like.
    const auto own = TRY(address(account));
    const bool any_case = account.chain == "ethereum";
    return check((any_case ? base::lowercase(account.value) : account.value) == own,
                 "export address does not match public key");
}

Outcome<std::string> address(const AccountExport& account, std::optional<std::string_view> prefix)
{
    if (account.chain == "cosmos") {
        const auto end = account.value.rfind('1');
        // A given prefix makes the export's separator unnecessary. The argument of value_or below
        // is evaluated even then, and without a separator it is merely the whole text, which goes
        // unused.
        TRY(check(prefix || end != std::string::npos, "missing Cosmos address prefix"));
        const auto chosen = prefix.value_or(std::string_view(account.value).substr(0, end));
        const bool is_plain =
            std::ranges::all_of(chosen, [](char c) { return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z'); });
        // 83 characters are the most that Bech32 allows for a prefix. The emptiness needs its own
        // test, because all_of holds for an empty text.
        TRY(check(!chosen.empty() && chosen.size() <= 83 && is_plain, "invalid Cosmos address prefix"));
        const auto key = TRY(keldo_decode::addresses::secp(account.public_key));
        return keldo_decode::cosmos::secp256k1_address(chosen, key);
    }
    TRY(check(!prefix, "address prefix only applies to Cosmos"));
    // The chain has to have a row in kinds, so an account that nothing here could sign for is
    // refused already at import.
    TRY(check(std::ranges::find(kinds, account.chain, &Kind::chain) != std::end(kinds), "unsupported chain"));
    auto own = TRY(account_sync::receiving_address(account));
    // Lowercase by rule: asked_address and validate_account lower the other side and then compare
    // exactly.
    return account.chain == "ethereum" ? base::lowercase(own) : own;
}

} // namespace keldo_cli::native_host::signing
