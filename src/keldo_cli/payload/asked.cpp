#include "keldo_cli/payload/asked.h"

#include "base/hash.h"
#include "keldo_decode/review/store.h"
#include "keldo_keys/signature.h"
#include "quorvant_intents/message.h"

#include <algorithm>
#include <iterator>
#include <variant>

namespace keldo_cli::payload
{
namespace
{

namespace urtypes = keldo_wire::urtypes;
using base::ByteView;

// What the phone signs for an Ethereum request, as the review reads it.
keldo_decode::Result<base::Digest> eth_digest(const urtypes::EthSignRequest& request)
{
    const auto path = request.derivation_path.to_string();
    const keldo_decode::review::Request asked{.payload = request.sign_data,
                                              .account = {path},
                                              .chain_id = request.chain_id.value_or(1),
                                              .is_typed = request.data_type == urtypes::EthDataType::TypedTransaction};
    keldo_decode::review::ReviewStore store(60);
    const auto id = TRY(request.data_type == urtypes::EthDataType::TypedData ? store.decode_eip712(asked, 0)
                                                                             : store.decode_ethereum_request(asked, 0));
    return store.take(id, 0).value().digest();
}

// The key that a NEAR transaction says it is signed with; nothing for bytes that are no transaction.
std::optional<base::Bytes> near_signer(ByteView transaction)
{
    constexpr std::size_t key_sizes[] = {32, 64, keldo_keys::ml_dsa_65_key_size};
    base::Cursor rest(transaction);
    // The first byte of a version, where the signer's length would have its second one.
    if (transaction.size() > 1 && transaction[1] != 0 && rest.take(1)->front() != 1)
        return std::nullopt;
    const auto length = rest.take_little_endian<std::uint32_t>();
    if (!length || *length > 64 || !rest.take(*length))
        return std::nullopt;
    const auto kind = rest.take(1);
    const auto key = kind && kind->front() < std::size(key_sizes) ? rest.take(key_sizes[kind->front()]) : std::nullopt;
    return key ? std::optional(base::copy(*key)) : std::nullopt;
}

} // namespace

Asked asked(urtypes::EthSignRequest&& request)
{
    using urtypes::EthDataType;
    constexpr std::uint64_t last_legacy_chain = 109;
    const auto chain_id = request.chain_id.value_or(1);
    const bool is_legacy = request.data_type == EthDataType::LegacyTransaction;
    Asked out{.request_id = request.request_id};
    if (request.data_type == EthDataType::TypedTransaction)
        out.recovery_bases = {0};
    if (request.data_type == EthDataType::TypedData)
        out.recovery_bases = {27};
    if (is_legacy)
        out.recovery_bases.insert(out.recovery_bases.begin(), static_cast<std::uint8_t>(2 * chain_id + 35));
    if (is_legacy && chain_id <= last_legacy_chain)
        out.recovery_bases.resize(1);

    auto& message = out.messages.emplace_back(base::copy(base::keccak256(request.sign_data)));
    if (!request.address)
        out.unbound = "Ethereum QR signing requires an original signer address";
    else if (request.data_type == EthDataType::Reserved)
        out.unbound = "personal message QR signing is unavailable";
    if (!out.unbound.empty())
        return out;

    message.signers.push_back(base::copy(*request.address));
    const auto digest = eth_digest(request);
    if (digest) {
        message.bytes = base::copy(*digest);
    } else {
        out.unbound = digest.error().message();
        // Of a transaction that the review doesn't know, the signed form is known all the same.
        out.unreadable = request.data_type == EthDataType::TypedData;
    }
    // The signature's last number doesn't fit its byte: a phone may have cut it, or begun to count elsewhere.
    if (is_legacy && chain_id > last_legacy_chain)
        out.unbound = "number too large to fit in target type";
    return out;
}

Asked asked(urtypes::SolSignRequest&& request)
{
    Asked out{.request_id = request.request_id};
    auto& message = out.messages.emplace_back(std::move(request.sign_data));
    if (request.address && request.address->size() == 32)
        message.signers.push_back(*std::move(request.address));
    else
        out.unbound = "Solana QR signing requires an original signer public key";
    return out;
}

Asked asked(urtypes::CosmosSignRequest&& request)
{
    Asked out{.request_id = request.request_id};
    auto& message = out.messages.emplace_back(std::move(request.sign_data));
    for (const auto& address : request.addresses.value_or(std::vector<std::string>()))
        message.signers.push_back(base::copy(base::bytes_of(address)));
    if (request.derivation_paths.size() != 1 || message.signers.size() != 1 ||
        !request.addresses->front().contains('1'))
        out.unbound = "Cosmos QR signing requires one original signer address";
    return out;
}

Asked asked(urtypes::SuiSignRequest&& request)
{
    constexpr base::ByteArray<3> transaction_intent{};
    Asked out{.request_id = request.request_id};
    auto& message = out.messages.emplace_back(base::blake2b(32, {}, request.sign_data));
    if (request.addresses)
        message.signers = *std::move(request.addresses);
    if (request.derivation_paths.size() != 1 || message.signers.size() != 1 || message.signers.front().size() != 32)
        out.unbound = "Sui QR signing requires one original signer address";
    else if (!base::text_of(request.sign_data).starts_with(base::text_of(transaction_intent)))
        out.unbound = "unsupported Sui intent";
    std::erase_if(message.signers, [](const base::Bytes& signer) { return signer.size() != 32; });
    return out;
}

Asked asked(urtypes::TronSignRequest&& request)
{
    Asked out{.request_id = request.request_id};
    auto& message = out.messages.emplace_back(base::copy(base::sha256(request.sign_data)));
    const auto size = request.address ? request.address->size() : 0;
    if ((size == 20 || size == 21) && request.data_type == 1) // what the others sign is the phone's own matter
        message.signers.push_back(*std::move(request.address));
    return out;
}

Asked asked(urtypes::NearSignRequest&& request)
{
    Asked out{.request_id = request.request_id};
    const auto add = [&](ByteView transaction) {
        auto& message = out.messages.emplace_back(base::copy(base::sha256(transaction)));
        if (auto signer = near_signer(transaction))
            message.signers.push_back(*std::move(signer));
    };
    if (const auto* const single = std::get_if<urtypes::NearSignData::Single>(&request.sign_data))
        add(*single);
    else
        std::ranges::for_each(std::get<urtypes::NearSignData::List>(request.sign_data), add);
    return out;
}

Asked asked(urtypes::NearNep413Request&& request)
{
    const quorvant_intents::Nep413Payload message{.message = std::move(request.message),
                                                  .nonce = {request.nonce},
                                                  .recipient = std::move(request.recipient),
                                                  .callback_url = std::move(request.callback_url)};
    Asked out{.request_id = request.request_id};
    out.messages.emplace_back(base::copy(base::sha256(message.signed_bytes())));
    return out;
}

} // namespace keldo_cli::payload
