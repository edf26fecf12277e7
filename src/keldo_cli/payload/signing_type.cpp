/*
 * Ties each type of signing request to the answers that fit it, the reader of its record and the
 * rule for its signer, all in one constant table. `signing_type` finds a row by request and
 * `answer_type` a reader by answer. Readers of requests yield an `Asked`: for PSBT, PCZT and
 * HyperCore it holds a closure that judges the whole answer later, while the other types leave the
 * signer to the row's rule. Both lookups return pointers into the table, which stay valid for the
 * whole run.
 */
#include "keldo_cli/payload/signing_type.h"

#include "keldo_cli/payload/pczt/binding.h"
#include "keldo_cli/payload/psbt/binding.h"
#include "keldo_decode/cosmos.h"
#include "keldo_decode/sui.h"
#include "keldo_wire/hypercore.h"
#include "keldo_wire/urtypes/post_quantum.h"
#include "keldo_wire/urtypes/psbt.h"
#include "keldo_wire/urtypes/zcash.h"

#include <algorithm>
#include <iterator>

namespace keldo_cli::payload
{
namespace
{

namespace urtypes = keldo_wire::urtypes;
using base::ByteView;
using keldo_keys::Scheme;

// The record's type selects the overload of `asked` that says what has to be signed and by whom.
template<class Record>
keldo_wire::Result<Asked> read(ByteView body)
{
    return asked(TRY(Record::from_cbor(body)));
}

// For requests whose answer is the whole document: it is compared with the one that was sent.
template<class Answered, class Text>
Asked compared(std::expected<CheckDocument, Text>&& sent)
{
    // A document that can't be compared doesn't fail the reading. Its refusal is kept in the
    // `Asked`, and `check_request` reports it before the request is sent.
    if (!sent)
        return {.refusal = std::string(sent.error())};
    // The closure owns what it compares with, so it still works after the request's message has
    // been released. `std::get` relies on the row pairing this request with an answer of kind
    // `Answered`, which `match_response` has tested by then.
    auto check = [check = *std::move(sent)](Response& answer, Arrival arrival) -> Result<void> {
        auto& document = std::get<Answered>(answer);
        const auto checked = check(document.bytes, arrival);
        if (!checked)
            return std::unexpected(error::Protocol{checked.error()});
        document.is_verified = *checked;
        return {};
    };
    return {.check_document = std::move(check)};
}

// The type is a template parameter because the table holds readers that take nothing but the body.
// A broken record fails here at once, while a document that `read_request` rejects turns into a
// refusal.
template<UrType::Member Type>
keldo_wire::Result<Asked> read_psbt(ByteView body)
{
    return compared<Psbt>(psbt::read_request(TRY(urtypes::psbt_from_ur(Type, body))));
}

keldo_wire::Result<Asked> read_pczt(ByteView body)
{
    return compared<Pczt>(pczt::read_request(TRY(urtypes::ZcashPczt::from_cbor(body)).pczt));
}

keldo_wire::Result<Asked> read_hypercore(ByteView body)
{
    auto request = TRY(keldo_wire::hypercore::request_from_cbor(body));
    // The request moves into the closure and verifies the answer itself. How the answer arrived
    // makes no difference here.
    auto check = [request = std::move(request)](const Response& answer, Arrival) -> Result<void> {
        if (const auto verified = request.verify_response(std::get<HyperCore>(answer)); !verified)
            return std::unexpected(error::Protocol{verified.error().message()});
        return {};
    };
    return Asked{.check_document = std::move(check)};
}

// Whether a key is behind an address.

bool has_ethereum_address(ByteView key, ByteView address)
{
    // An address can't be turned back into a key, so the key's address is computed and compared.
    // This takes the key in its 65-byte form.
    return base::equal(base::secp256k1::ethereum_address(base::to_array<65>(key)), address);
}

bool has_cosmos_address(ByteView key, ByteView address)
{
    namespace cosmos = keldo_decode::cosmos;
    const auto text = base::text_of(address);
    // The last 1 separates the prefix from the rest, since a prefix may contain that digit itself.
    // For an address that begins with osmo1 the prefix is osmo, and the key's address is written
    // with the same one, so no list of chains is needed.
    const auto prefix = text.substr(0, text.rfind('1'));
    // The length tells the kinds of key apart: 33 bytes are a secp256k1 key, and anything else is
    // treated as ML-DSA-65.
    const auto classical = base::exact<33>(key);
    return text == (classical ? cosmos::secp256k1_address(prefix, *classical) : cosmos::ml_dsa65_address(prefix, key));
}

bool has_sui_address(ByteView key, ByteView address)
{
    namespace sui = keldo_decode::sui;
    // A key of 32 bytes is Ed25519 and any other length is tried as P256. If that yields no
    // address, the key is behind none.
    const auto ed25519 = base::exact<32>(key);
    const auto own = ed25519 ? sui::address(*ed25519) : sui::address_p256(key);
    return own && base::equal(*own, address);
}

// Readers of the answers' records.

template<class Record>
keldo_wire::Result<Response> signatures(ByteView body)
{
    auto record = TRY(Record::from_cbor(body));
    Signatures answer;
    answer.request_id = record.request_id;
    // Records hold either a list or a single signature. Both end up as a list, whose length
    // `check_signatures` compares with the number of messages.
    if constexpr (requires { record.signatures; })
        answer.signatures = std::move(record.signatures);
    else
        answer.signatures.push_back(base::copy(record.signature));
    // The order of the tests matters: the second one holds for every record with a `public_key`,
    // so a key that is plain bytes has to be caught first. Records without the member leave the
    // answer's key empty, which `check_signature` treats as a key that wasn't stated.
    if constexpr (requires { ByteView(record.public_key); })
        answer.public_key = base::copy(record.public_key);
    else if constexpr (requires { record.public_key; })
        answer.public_key = std::move(record.public_key);
    return answer;
}

// Only unwraps the document. Whether it fits the one that was sent is decided later, by the
// closure from `compared`.
template<UrType::Member Type>
keldo_wire::Result<Response> returned_psbt(ByteView body)
{
    return Psbt{{TRY(urtypes::psbt_from_ur(Type, body))}};
}

keldo_wire::Result<Response> returned_pczt(ByteView body)
{
    return Pczt{{TRY(urtypes::ZcashPczt::from_cbor(body)).pczt}};
}

keldo_wire::Result<Response> hypercore(ByteView body)
{
    return TRY(keldo_wire::hypercore::response_from_cbor(body));
}

// Shared by the rows of Cosmos and NEAR. `answer_type` may therefore stop at whichever comes
// first, as both have the same reader.
constexpr AnswerType post_quantum = {UrType::KeldoPqSignature, signatures<urtypes::PqSignature>};

// Each request type has one row. If a row's reader sets no `check_document`, its answers have to
// be read as `Signatures`, because `check` takes them for that. A signer rule without
// `has_address` means that the request names signers by key, as for Solana and NEAR.
constexpr SigningType rows[] = {
    {.request = UrType::CryptoPsbt,
     .answer = {UrType::CryptoPsbt, returned_psbt<UrType::CryptoPsbt>},
     .by_qr = true,
     .read = read_psbt<UrType::CryptoPsbt>},
    {.request = UrType::Psbt,
     .answer = {UrType::Psbt, returned_psbt<UrType::Psbt>},
     .by_qr = true,
     .read = read_psbt<UrType::Psbt>},
    {.request = UrType::ZcashPczt, .answer = {UrType::ZcashPczt, returned_pczt}, .by_qr = true, .read = read_pczt},
    {.request = UrType::KeldoHypercoreRequest,
     .answer = {UrType::KeldoHypercoreSignature, hypercore},
     .by_qr = true,
     .read = read_hypercore,
     .other_answer = "expected HyperCore signature"},
    {.request = UrType::EthSignRequest,
     .answer = {UrType::EthSignature, signatures<urtypes::EthSignature>},
     .by_qr = true,
     .read = read<urtypes::EthSignRequest>,
     .signer = SignerRule{.chain = "Ethereum", .recovers = true, .has_address = has_ethereum_address}},
    {.request = UrType::SolSignRequest,
     .answer = {UrType::SolSignature, signatures<urtypes::SolSignature>},
     .by_qr = true,
     .read = read<urtypes::SolSignRequest>,
     .signer = SignerRule{.chain = "Solana", .scheme = Scheme::Ed25519}},
    {.request = UrType::CosmosSignRequest,
     .answer = {UrType::CosmosSignature, signatures<urtypes::CosmosSignature>},
     .post_quantum = post_quantum,
     .by_qr = true,
     .read = read<urtypes::CosmosSignRequest>,
     .signer = SignerRule{.chain = "Cosmos", .scheme = Scheme::Secp256k1, .has_address = has_cosmos_address}},
    {.request = UrType::SuiSignRequest,
     .answer = {UrType::SuiSignature, signatures<urtypes::SuiSignature>},
     .by_qr = true,
     .read = read<urtypes::SuiSignRequest>,
     .signer =
         SignerRule{
             .chain = "Sui", .scheme = Scheme::Ed25519, .other_scheme = Scheme::P256, .has_address = has_sui_address}},
    {.request = UrType::NearSignRequest,
     .answer = {UrType::NearSignature, signatures<urtypes::NearSignature>},
     .post_quantum = post_quantum,
     .read = read<urtypes::NearSignRequest>,
     .signer = SignerRule{.chain = "NEAR", .scheme = Scheme::Ed25519}},
    {.request = UrType::KeldoNearNep413Request,
     .answer = {UrType::KeldoNearNep413Signature, signatures<urtypes::NearNep413Signature>},
     .read = read<urtypes::NearNep413Request>,
     .signer = SignerRule{.chain = "NEAR", .scheme = Scheme::Ed25519}},
    {.request = UrType::TronSignRequest,
     .answer = {UrType::TronSignature, signatures<urtypes::TronSignature>},
     .read = read<urtypes::TronSignRequest>},
};

} // namespace

const SigningType* signing_type(UrType request)
{
    const auto* const row = std::ranges::find(rows, request, &SigningType::request);
    // A null pointer means that the type asks for no signature; `validate_request` turns that into
    // a refusal.
    return row == std::end(rows) ? nullptr : row;
}

std::vector<std::string_view> request_types()
{
    std::vector<std::string_view> names;
    for (const auto& row : rows)
        names.push_back(row.request.as_str());
    return names;
}

const AnswerType* answer_type(UrType answer)
{
    // The rows have to be taken by reference, because addresses inside them are returned. With a
    // copy, the pointer would dangle after the loop.
    for (const auto& row : rows) {
        if (row.answer.type == answer)
            return &row.answer;
        if (row.post_quantum && row.post_quantum->type == answer)
            return &*row.post_quantum;
    }
    return nullptr;
}

} // namespace keldo_cli::payload
