/*
 * Makes a signing request out of raw input, or takes a prepared one, and passes either to
 * `validate_request`, which looks up the type and reads the record. Raw input first goes through
 * `decode_input`, which undoes hex and base64, and is then told apart by its first bytes. Prepared
 * records and HyperCore JSON skip both steps, because the caller names their type. Options such as
 * the chain and the key path only go into EIP-1559 requests, the one kind whose record is filled
 * in field by field here.
 */
#include "keldo_cli/payload/request.h"

#include "base/base64.h"
#include "base/hex.h"
#include "base/text.h"
#include "keldo_hypercore/request.h"
#include "keldo_wire/hypercore.h"
#include "keldo_wire/urtypes/ethereum.h"
#include "keldo_wire/urtypes/psbt.h"
#include "keldo_wire/urtypes/zcash.h"
#include "quorvant_ethereum/transaction.h"

#include <algorithm>
#include <charconv>

#include <fmt/format.h>

namespace keldo_cli::payload
{
namespace
{

namespace urtypes = keldo_wire::urtypes;

constexpr std::string_view default_path = "m/44'/60'/0'/0/0";
// Indexes have to stay below this bit, because `path_component` reports hardening in a flag of its
// own: 2147483647 passes and 2147483648 is refused.
constexpr std::uint32_t hardened_bit = std::uint32_t{1} << 31;

bool is_psbt(base::ByteView bytes)
{
    return base::text_of(bytes).starts_with("psbt\xff");
}

bool is_pczt(base::ByteView bytes)
{
    return base::text_of(bytes).starts_with("PCZT");
}

// A single byte says little, so `eip1559_request` still parses the whole transaction. Empty bytes
// don't match.
bool is_eip1559(base::ByteView bytes)
{
    return base::text_of(bytes).starts_with('\x02');
}

std::unexpected<Error> refuse(std::string text)
{
    return std::unexpected<Error>(error::Payload{std::move(text)});
}

std::unexpected<Error> mismatch(UrType type, std::string_view kind)
{
    return refuse(fmt::format("--ur-type {} does not fit {}", type.as_str(), kind));
}

Result<UrMessage> hypercore_request(base::ByteView payload)
{
    const auto json = base::text_of(payload);
    if (!base::is_utf8(json))
        return refuse("the HyperCore request is not UTF-8 text");
    const auto request = keldo_hypercore::Request::from_json(json);
    if (!request)
        return refuse(request.error().message());
    return UrMessage{UrType::KeldoHypercoreRequest, TRY(keldo_wire::hypercore::request_to_cbor(*request))};
}

Result<UrMessage> eip1559_request(base::Bytes transaction, const RequestOptions& options, Entropy& entropy)
{
    if (!options.chain_id)
        return refuse("EIP-1559 transaction: --chain-id is required");
    urtypes::EthSignRequest request;
    request.sign_data = std::move(transaction);
    request.data_type = urtypes::EthDataType::TypedTransaction;
    request.chain_id = options.chain_id;
    request.derivation_path = TRY(
        parse_path(options.key_path ? std::string_view(*options.key_path) : default_path, options.source_fingerprint));
    // With --chain-id, the user says which chain the transaction is for.
    const auto outline = quorvant_ethereum::outline_of(request.sign_data);
    // Compared before the full parse, so that a wrong number gets a refusal that names both
    // chains. If the outline has no chain, this test is passed over and the parse below decides.
    if (outline && outline->chain_id && outline->chain_id != options.chain_id)
        return refuse(fmt::format("the transaction is for chain {}, not for --chain-id {}", *outline->chain_id,
                                  *options.chain_id));
    const auto read = quorvant_ethereum::EthereumTransactionWrapper::from_bytes(request.sign_data);
    if (!read)
        return refuse("this is no EIP-1559 transaction that can be signed: malformed payload: " +
                      read.error().message());
    request.origin = "keldo-cli";
    // `emplace` creates the identifier and the entropy source fills it in place. If that fails, no
    // request is made.
    TRY(entropy.fill(request.request_id.emplace()));
    return UrMessage{UrType::EthSignRequest, request.to_cbor()};
}

Result<UrMessage> recognised_request(base::Bytes payload, const RequestOptions& options, Entropy& entropy)
{
    if (is_psbt(payload)) {
        // Two types carry a PSBT, so `--ur-type` may choose between them. The other payloads have
        // one type each, and there the option can only confirm it.
        const auto type = options.ur_type.value_or(UrType::CryptoPsbt);
        if (type != UrType::CryptoPsbt && type != UrType::Psbt)
            return mismatch(type, "a PSBT");
        return UrMessage{type, urtypes::psbt_to_cbor(payload)};
    }
    if (is_pczt(payload)) {
        const auto type = options.ur_type.value_or(UrType::ZcashPczt);
        if (type != UrType::ZcashPczt)
            return mismatch(type, "a PCZT");
        return UrMessage{type, urtypes::ZcashPczt{std::move(payload)}.to_cbor()};
    }
    if (is_eip1559(payload)) {
        const auto type = options.ur_type.value_or(UrType::EthSignRequest);
        if (type != UrType::EthSignRequest)
            return mismatch(type, "an EIP-1559 transaction");
        return eip1559_request(std::move(payload), options, entropy);
    }
    return refuse("unrecognized payload (not a PSBT, PCZT or EIP-1559 transaction); pass a prepared request body with "
                  "--ur-type <type> --cbor");
}

std::optional<urtypes::PathComponent> path_component(std::string_view piece)
{
    urtypes::PathComponent component;
    // Both spellings mean the same: 44' and 44h give index 44 with the flag set. Only one mark is
    // removed, so 44'' fails below.
    component.hardened = piece.ends_with('\'') || piece.ends_with('h');
    if (component.hardened)
        piece.remove_suffix(1);
    // `std::from_chars` takes no plus sign, so one is dropped here.
    if (piece.starts_with('+'))
        piece.remove_prefix(1);
    const auto* const end = piece.data() + piece.size();
    const auto [stop, failure] = std::from_chars(piece.data(), end, component.index);
    // An empty piece or a number too large for the index sets `failure`. Trailing characters, as
    // in 44x, leave `stop` short of `end`.
    if (failure != std::errc() || stop != end || component.index >= hardened_bit)
        return std::nullopt;
    return component;
}

} // namespace

Result<Request> validate_request(UrMessage message)
{
    const auto* const type = signing_type(message.type);
    if (type == nullptr)
        return refuse(fmt::format("{} is not a signing request type", message.type.as_str()));
    // The record has to be read before the next line moves the message away. What is read here is
    // kept beside it, which is why `release` can give the message up later.
    auto asked = TRY(type->read(message.body));
    return Request(std::move(message), *type, std::move(asked));
}

Result<Request> build_request(base::Bytes payload, const RequestOptions& options, Entropy& entropy)
{
    if (options.prepared && !options.ur_type)
        return refuse("--cbor needs --ur-type");
    // A prepared record is taken byte for byte; `decode_input` might otherwise take a record that
    // happens to look like hex for text.
    if (options.prepared)
        return validate_request({*options.ur_type, std::move(payload)});
    // HyperCore JSON is never recognised by its content, so it has to be asked for with
    // `--ur-type`.
    if (options.ur_type == UrType::KeldoHypercoreRequest)
        return validate_request(TRY(hypercore_request(payload)));
    return validate_request(TRY(recognised_request(decode_input(std::move(payload)), options, entropy)));
}

base::Bytes decode_input(base::Bytes payload)
{
    const auto text = base::text_of(payload);
    // A PSBT in binary form leaves here, because its fifth byte, 0xff, can't occur in UTF-8.
    if (!base::is_utf8(text))
        return payload;
    const auto digits = base::without_whitespace(text);
    if (digits.empty())
        return payload;
    // Hex can be tried first without hiding base64: a PSBT in base64 begins with cHNi and a PCZT
    // with UENa, and neither is hex.
    if (auto bytes = base::unhex(std::string_view(digits).substr(digits.starts_with("0x") ? 2 : 0)))
        return *std::move(bytes);
    // Many ordinary texts are also valid base64, so the decoded bytes only count if they begin
    // like a document that is known here.
    if (auto bytes = base::unbase64(digits); bytes && (is_psbt(*bytes) || is_pczt(*bytes)))
        return *std::move(bytes);
    return payload;
}

Result<KeyPath> parse_path(std::string_view path, std::optional<std::uint32_t> source_fingerprint)
{
    const auto bad = [&] { return refuse(fmt::format("bad key path {}", path)); };
    if (!path.starts_with("m/"))
        return bad();
    KeyPath parsed;
    parsed.source_fingerprint = source_fingerprint;
    // `start` may equal the size, so that a trailing slash yields an empty piece and is refused,
    // as is a bare m/. For m/44'/60', which has 9 characters, the pieces are 2 to 5 and 6 to 9;
    // then `start` is 10 and the loop ends.
    for (std::size_t start = 2; start <= path.size();) {
        const auto end = std::min(path.find('/', start), path.size());
        const auto component = path_component(path.substr(start, end - start));
        if (!component)
            return bad();
        parsed.components.push_back(*component);
        start = end + 1;
    }
    return parsed;
}

} // namespace keldo_cli::payload
