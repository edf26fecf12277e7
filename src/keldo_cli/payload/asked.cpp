#include "keldo_cli/payload/asked.h"

#include "base/hash.h"
#include "keldo_decode/cosmos.h"
#include "keldo_decode/ethereum.h"
#include "keldo_keys/signature.h"
#include "quorvant_intents/message.h"
#include "quorvant_near/primitives.h"
#include "trenvik/message.h"

#include <algorithm>
#include <variant>

namespace keldo_cli::payload
{
namespace
{

namespace urtypes = keldo_wire::urtypes;
using base::ByteView;
using urtypes::EthDataType;

// Where phones may begin to count in the last byte of a signature.
std::vector<std::uint8_t> recovery_bases(EthDataType type, std::uint64_t chain_id)
{
    switch (type) {
    case EthDataType::LegacyTransaction:
        if (chain_id <= keldo_keys::last_legacy_chain)
            return {keldo_keys::legacy_recovery_base(chain_id)};
        return {keldo_keys::legacy_recovery_base(chain_id), 0, 27};
    case EthDataType::TypedData:
        return {27};
    case EthDataType::TypedTransaction:
        return {0};
    default:
        return {0, 27};
    }
}

// The hash that the phone signs for an Ethereum request.
keldo_decode::Result<base::Digest> eth_digest(const urtypes::EthSignRequest& request, std::uint64_t chain_id,
                                              Asked& out)
{
    switch (request.data_type) {
    case EthDataType::Reserved: // what the phone makes of it is its own matter, and any digest yields some key
        return base::Digest{};
    case EthDataType::TypedData: {
        const auto typed = TRY(keldo_decode::ethereum::read_typed_data(request.sign_data));
        out.chain_id = typed.chain_id;
        return typed.digest;
    }
    default:
        return keldo_decode::ethereum::transaction_digest(
            {.payload = request.sign_data,
             .chain_id = chain_id,
             .is_typed = request.data_type == EthDataType::TypedTransaction});
    }
}

} // namespace

Asked asked(urtypes::EthSignRequest&& request)
{
    const auto chain_id = request.chain_id.value_or(1);
    Asked out{.request_id = request.request_id, .recovery_bases = recovery_bases(request.data_type, chain_id)};
    auto& message = out.messages.emplace_back();
    if (const auto digest = eth_digest(request, chain_id, out))
        message.bytes = base::copy(*digest);
    else
        out.refusal = digest.error().message();
    if (request.chain_id && out.chain_id && out.chain_id != request.chain_id)
        out.refusal = "typed data domain chainId does not match selected network";
    if (request.address && request.data_type != EthDataType::Reserved)
        message.signers.push_back(base::copy(*request.address));

    if (!request.address)
        out.unbound = "Ethereum QR signing requires an original signer address";
    else if (request.data_type == EthDataType::Reserved)
        out.unbound = "personal message QR signing is unavailable";
    else if (request.data_type == EthDataType::LegacyTransaction && chain_id > keldo_keys::last_legacy_chain)
        out.unbound = "number too large to fit in target type"; // of the signature's last number
    return out;
}

Asked asked(urtypes::SolSignRequest&& request)
{
    Asked out{.request_id = request.request_id};
    const auto transaction = trenvik::read_message(request.sign_data);
    const bool is_transaction = transaction && !trenvik::sanitize(*transaction);
    auto& message = out.messages.emplace_back(std::move(request.sign_data));
    const bool is_message = request.sign_type == urtypes::SolSignType::Message;
    if (is_message && is_transaction)
        out.refusal = "the Solana message to sign is a transaction";
    else if (!is_message && !is_transaction)
        out.refusal = "the Solana transaction names no signer that can be read";
    if (request.address && request.address->size() == 32) {
        message.signers.push_back(*std::move(request.address));
        return out;
    }
    out.unbound = "Solana QR signing requires an original signer public key";
    if (!is_message && is_transaction)
        for (const auto& signer : std::span(transaction->account_keys).first(transaction->header.required_signatures))
            message.signers.push_back(base::copy(signer));
    return out;
}

Asked asked(urtypes::CosmosSignRequest&& request)
{
    Asked out{.request_id = request.request_id};
    const bool is_document = request.data_type <= urtypes::CosmosDataType::Direct;
    if (!is_document && keldo_decode::cosmos::is_transaction(request.sign_data))
        out.refusal = "the Cosmos message to sign is a transaction";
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
    return {.request_id = request.request_id, .messages = {Message{std::move(request.sign_data)}}};
}

Asked asked(urtypes::NearSignRequest&& request)
{
    namespace near = quorvant_near::primitives;
    Asked out{.request_id = request.request_id};
    const auto add = [&](ByteView transaction) {
        auto& message = out.messages.emplace_back(base::copy(base::sha256(transaction)));
        near::Reader reader(transaction, near::borsh);
        auto header = reader.read<near::Header>();
        if (header)
            message.signers.push_back(std::move(header->public_key.bytes));
        else
            out.refusal = "invalid NEAR transaction: " + header.error();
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
