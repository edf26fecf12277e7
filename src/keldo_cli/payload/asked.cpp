#include "keldo_cli/payload/asked.h"

#include "base/hash.h"
#include "keldo_decode/cosmos.h"
#include "keldo_decode/ethereum.h"
#include "keldo_keys/signature.h"
#include "quorvant_ethereum/transaction.h"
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

// The numbers to which phones may add the recovery id in the last byte of a legacy transaction's signature. They depend
// on the chain, which phones take from the transaction, if it names one, or from the request.
std::vector<std::uint8_t> legacy_recovery_bases(std::optional<std::uint64_t> own_chain, std::uint64_t requested_chain)
{
    const auto usual = keldo_keys::legacy_recovery_base(own_chain.value_or(requested_chain));
    if (own_chain && *own_chain <= keldo_keys::last_legacy_chain)
        return {usual};
    return {usual, 0, 27};
}

void read_typed_data(const urtypes::EthSignRequest& request, Asked& out)
{
    out.recovery_bases = {27};
    const auto typed = keldo_decode::ethereum::read_typed_data(request.sign_data);
    if (!typed) {
        out.refusal = typed.error().message();
        return;
    }
    out.messages.front().bytes = base::copy(typed->digest);
    out.chain_id = typed->chain_id;
    if (request.chain_id && typed->chain_id && typed->chain_id != request.chain_id)
        out.refusal = "typed data domain chainId does not match selected network";
}

// Phones sign the hash of a transaction of any type, also of types that this program can't show.
void read_transaction(const urtypes::EthSignRequest& request, Asked& out)
{
    const bool is_typed = request.data_type == EthDataType::TypedTransaction;
    const auto outline = quorvant_ethereum::outline_of(request.sign_data);
    const auto own_chain = outline ? outline->chain_id : std::nullopt;
    if (!outline || (outline->type != 0) != is_typed ||
        (own_chain && request.chain_id && own_chain != request.chain_id))
        out.refusal = "malformed payload: " + std::string(keldo_decode::ethereum::other_label);
    out.messages.front().bytes = base::copy(base::keccak256(request.sign_data));
    out.recovery_bases =
        is_typed ? std::vector<std::uint8_t>{0} : legacy_recovery_bases(own_chain, request.chain_id.value_or(1));
}

// Why the answer to a request can't come as codes; empty if it can. The request has to name its account, and to have a
// review.
std::string refusal_of_codes(const urtypes::EthSignRequest& request)
{
    namespace ethereum = keldo_decode::ethereum;
    const auto chain_id = request.chain_id.value_or(1);
    if (!request.address)
        return "Ethereum QR signing requires an original signer address";
    if (request.data_type == EthDataType::Reserved)
        return "personal message QR signing is unavailable";
    if (request.data_type == EthDataType::LegacyTransaction && chain_id > keldo_keys::last_legacy_chain)
        return "number too large to fit in target type"; // of the signature's last number

    const auto path = request.derivation_path.to_string();
    const keldo_decode::review::Request reviewed{.payload = request.sign_data,
                                                 .account = {.path = path},
                                                 .chain_id = chain_id,
                                                 .is_typed = request.data_type == EthDataType::TypedTransaction};
    if (const auto key = find_key(ethereum::accounts, reviewed); !key)
        return key.error().message();
    if (request.data_type == EthDataType::TypedData)
        return {};
    const auto digest = ethereum::transaction_digest(reviewed);
    return digest ? "" : digest.error().message();
}

// A Solana transaction of a newer version than this program reads begins with a byte that no text begins with, and is
// longer than the messages that web sites have signed as a login.
bool is_newer_solana_transaction(ByteView message)
{
    constexpr std::size_t least = 74;
    return message.size() >= least && message.front() > 0x80 && message.front() < 0xc0;
}

// A NEAR transaction begins with the length of its signer's name, or with its version in front of that.
bool is_newer_near_transaction(ByteView transaction)
{
    base::Cursor input(transaction);
    const auto version = input.take_little_endian<std::uint8_t>();
    const auto length = input.take_little_endian<std::uint32_t>();
    return version && *version > 1 && length && *length >= 2 && *length <= 64;
}

// The key that has to sign a NEAR transaction, or nothing if this program can't read that far. The key stands before
// the transaction's actions; in what somebody else is to send (a delegate action), it stands after them.
std::expected<std::optional<base::Bytes>, std::string> near_signer(ByteView message)
{
    namespace near = quorvant_near::primitives;
    constexpr std::uint32_t delegate_action = (std::uint32_t{1} << 30) + 366;
    near::Reader reader(message, near::borsh);
    if (message.size() > 4 && base::read_little_endian<std::uint32_t>(message) == delegate_action) {
        (void)reader.read<std::uint32_t>();
        auto action = reader.read<near::DelegateAction>();
        return action ? std::optional(std::move(action->public_key.bytes)) : std::nullopt;
    }
    if (is_newer_near_transaction(message))
        return std::nullopt;
    return TRY(reader.read<near::Header>()).public_key.bytes;
}

} // namespace

Asked asked(urtypes::EthSignRequest&& request)
{
    Asked out{.request_id = request.request_id};
    auto& message = out.messages.emplace_back();
    if (request.address && request.data_type != EthDataType::Reserved)
        message.signers.push_back(base::copy(*request.address));
    if (request.data_type == EthDataType::TypedData) {
        read_typed_data(request, out);
    } else if (request.data_type == EthDataType::Reserved) {
        // How phones hash a personal message isn't known here. Any digest will do, because any key is accepted.
        message.bytes = base::copy(base::Digest{});
        out.recovery_bases = {0, 27};
    } else {
        read_transaction(request, out);
    }
    out.unbound = refusal_of_codes(request);
    return out;
}

Asked asked(urtypes::SolSignRequest&& request)
{
    Asked out{.request_id = request.request_id};
    const auto transaction = trenvik::read_message(request.sign_data);
    const bool is_read = transaction && !trenvik::sanitize(*transaction);
    const bool is_transaction = is_read || is_newer_solana_transaction(request.sign_data);
    const bool is_message = request.sign_type == urtypes::SolSignType::Message;
    if (is_message && is_transaction)
        out.refusal = "the Solana message to sign is a transaction";
    else if (!is_message && !is_transaction)
        out.refusal = "the Solana transaction names no signer that can be read";
    auto& message = out.messages.emplace_back(std::move(request.sign_data));
    if (request.address && request.address->size() == 32) {
        message.signers.push_back(*std::move(request.address));
        return out;
    }
    out.unbound = "Solana QR signing requires an original signer public key";
    if (!is_message && is_read)
        for (const auto& signer : std::span(transaction->account_keys).first(transaction->header.required_signatures))
            message.signers.push_back(base::copy(signer));
    return out;
}

Asked asked(urtypes::CosmosSignRequest&& request)
{
    Asked out{.request_id = request.request_id};
    if (request.data_type == urtypes::CosmosDataType::Message &&
        keldo_decode::cosmos::is_transaction(request.sign_data))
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
    Asked out{.request_id = request.request_id};
    const auto add = [&](ByteView transaction) {
        auto& message = out.messages.emplace_back(base::copy(base::sha256(transaction)));
        auto signer = near_signer(transaction);
        if (!signer)
            out.refusal = "invalid NEAR transaction: " + signer.error();
        else if (*signer)
            message.signers.push_back(**std::move(signer));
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
