#include "keldo_cli/payload/request.h"

#include "base/base64.h"
#include "base/hex.h"
#include "base/text.h"
#include "keldo_cli/payload/signing_type.h"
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
constexpr std::uint32_t hardened_bit = std::uint32_t{1} << 31;

bool is_psbt(base::ByteView bytes)
{
    return base::text_of(bytes).starts_with("psbt\xff");
}

bool is_pczt(base::ByteView bytes)
{
    return base::text_of(bytes).starts_with("PCZT");
}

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

Result<UrMessage> prepared_request(base::Bytes payload, const RequestOptions& options)
{
    if (!options.ur_type)
        return refuse("--cbor needs --ur-type");
    TRY(validate_request(*options.ur_type, payload));
    return UrMessage{*options.ur_type, std::move(payload)};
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

// Whoever names a chain means the transaction to be for that one.
Result<void> check_transaction(base::ByteView bytes, std::uint64_t chain_id)
{
    const auto read = quorvant_ethereum::EthereumTransactionWrapper::from_string(base::prefixed_hex(bytes));
    if (!read)
        return refuse(fmt::format("this is no EIP-1559 transaction that can be signed: {}", read.error().message()));
    if (read->transaction.chain_id != chain_id)
        return refuse(fmt::format("the transaction is for chain {}, not for --chain-id {}",
                                  read->transaction.chain_id.value_or(0), chain_id));
    return {};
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
    TRY(check_transaction(request.sign_data, *options.chain_id));
    request.origin = "keldo-cli";
    TRY(entropy.fill(request.request_id.emplace()));
    return UrMessage{UrType::EthSignRequest, request.to_cbor()};
}

Result<UrMessage> recognised_request(base::Bytes payload, const RequestOptions& options, Entropy& entropy)
{
    if (is_psbt(payload)) {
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
    component.hardened = piece.ends_with('\'') || piece.ends_with('h');
    if (component.hardened)
        piece.remove_suffix(1);
    if (piece.starts_with('+'))
        piece.remove_prefix(1);
    const auto* const end = piece.data() + piece.size();
    const auto [stop, failure] = std::from_chars(piece.data(), end, component.index);
    if (failure != std::errc() || stop != end || component.index >= hardened_bit)
        return std::nullopt;
    return component;
}

} // namespace

Result<UrMessage> build_request(base::Bytes payload, const RequestOptions& options, Entropy& entropy)
{
    if (options.prepared)
        return prepared_request(std::move(payload), options);
    if (options.ur_type == UrType::KeldoHypercoreRequest)
        return hypercore_request(payload);
    auto request = TRY(recognised_request(decode_input(std::move(payload)), options, entropy));
    TRY(validate_request(request.type, request.body));
    return request;
}

base::Bytes decode_input(base::Bytes payload)
{
    const auto text = base::text_of(payload);
    if (!base::is_utf8(text))
        return payload;
    const auto digits = base::without_whitespace(text);
    if (digits.empty())
        return payload;
    if (auto bytes = base::unhex(std::string_view(digits).substr(digits.starts_with("0x") ? 2 : 0)))
        return *std::move(bytes);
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

Result<void> validate_request(UrType type, base::ByteView body)
{
    const auto* const row = signing_type(type);
    if (row == nullptr)
        return refuse(fmt::format("{} is not a signing request type", type.as_str()));
    TRY(row->read(body));
    return {};
}

} // namespace keldo_cli::payload
