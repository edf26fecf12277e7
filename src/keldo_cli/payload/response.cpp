#include "keldo_cli/payload/response.h"

#include "base/base64.h"
#include "base/hex.h"
#include "base/text.h"
#include "keldo_cli/payload/signing_type.h"

#include <algorithm>

#include <fmt/format.h>

namespace keldo_cli::payload
{
namespace
{

std::unexpected<Error> refuse(std::string text)
{
    return std::unexpected<Error>(error::Protocol{std::move(text)});
}

// What a message says of the road on which an answer came.
enum class Road : std::uint8_t { Session, Qr };

// The key that made a signature, or that is said to have made it.
Result<base::Bytes> signing_key(const SignerRule& rule, const Message& message, const Asked& asked,
                                const Signatures& answer, base::ByteView signature)
{
    if (rule.recovers) {
        std::string_view refusal;
        for (const auto base : asked.recovery_bases) {
            const auto recovered = keldo_keys::recover(base::to_array<32>(message.bytes), signature, base);
            if (recovered)
                return base::copy(recovered->key);
            refusal = recovered.error();
        }
        return refuse(std::string(refusal));
    }
    if (answer.public_key)
        return *answer.public_key;
    if (rule.has_address != nullptr)
        return refuse(fmt::format("missing {} public key", rule.chain));
    return message.signers.empty() ? base::Bytes() : message.signers.front();
}

Result<void> check_signature(const SignerRule& rule, const Message& message, const Asked& asked,
                             const Signatures& answer, base::ByteView signature, Road road)
{
    if (rule.recovers && message.signers.empty())
        return {}; // every signature yields some key
    const auto key = TRY(signing_key(rule, message, asked, answer, signature));
    const auto is_signer = [&](base::ByteView signer) {
        return rule.has_address == nullptr ? base::equal(key, signer) : rule.has_address(key, signer);
    };
    if (!message.signers.empty() && std::ranges::none_of(message.signers, is_signer))
        return refuse(fmt::format("{}{} signer mismatch", rule.chain, road == Road::Qr ? " QR" : ""));
    if (rule.recovers || key.empty() || key.size() == keldo_keys::ml_dsa_65_key_size)
        return {};
    const auto scheme = key.size() == 32 ? rule.scheme : rule.other_scheme;
    const auto verified = keldo_keys::verify(scheme, key, message.bytes, signature);
    if (!verified)
        return refuse(std::string(verified.error()));
    return {};
}

Result<void> check_signatures(const SigningType& type, const Asked& asked, const Signatures& answer, Road road)
{
    if (asked.unreadable)
        return refuse(asked.unbound);
    if (asked.request_id && answer.request_id != asked.request_id)
        return refuse("response request id does not match");
    if (answer.signatures.size() != asked.messages.size())
        return refuse(fmt::format("response carries {} signatures where the request needs {}", answer.signatures.size(),
                                  asked.messages.size()));
    for (std::size_t i = 0; i < asked.messages.size(); ++i)
        TRY(check_signature(type.signer, asked.messages[i], asked, answer, answer.signatures[i], road));
    return {};
}

Result<void> check(const UrMessage& request, const UrMessage& response, Road road)
{
    const auto* const type = signing_type(request.type);
    const bool fits = type != nullptr && (response.type == type->answer.type ||
                                          (type->post_quantum && response.type == type->post_quantum->type));
    if (!fits && type != nullptr && !type->other_answer.empty())
        return refuse(std::string(type->other_answer));
    if (!fits)
        return refuse(fmt::format("{} does not answer {}", response.type.as_str(), request.type.as_str()));

    const auto answer = TRY(parse_response(response));
    if (type->compare != nullptr)
        return type->compare(request.body, answer);
    return check_signatures(*type, TRY(type->read(request.body)), std::get<Signatures>(answer), road);
}

// Describes each kind of answer that came under a type.
struct Describe {
    UrType type;

    Description operator()(Psbt&& psbt) const
    {
        auto text = base::base64(psbt.bytes, fmt::format("{}: {} bytes\nbase64: ", type.as_str(), psbt.bytes.size()));
        return {std::move(text), std::move(psbt.bytes)};
    }
    Description operator()(Pczt&& pczt) const
    {
        return {fmt::format("{}: {} bytes", type.as_str(), pczt.bytes.size()), std::move(pczt.bytes)};
    }
    Description operator()(Signatures&& answer) const
    {
        std::string text(type.as_str());
        if (answer.request_id)
            text += "\nrequest-id: " + base::hex(*answer.request_id);
        for (std::size_t i = 0; i < answer.signatures.size(); ++i)
            text += fmt::format("\nsignature[{}]: {}", i, base::hex(answer.signatures[i]));
        if (answer.public_key)
            text += "\npublic-key: " + base::hex(*answer.public_key);
        return {std::move(text), std::nullopt};
    }
    Description operator()(HyperCore&& answer) const
    {
        auto json = answer.to_json();
        auto raw = base::copy(base::bytes_of(json));
        return {std::move(json), std::move(raw)};
    }
};

} // namespace

Result<void> check_response(const UrMessage& request, const UrMessage& response)
{
    return check(request, response, Road::Session);
}

Result<void> check_request(const UrMessage& request)
{
    TRY(validate_request(request.type, request.body));
    const auto asked = TRY(signing_type(request.type)->read(request.body));
    if (asked.unreadable)
        return std::unexpected(error::Payload{asked.unbound});
    return {};
}

Result<void> check_qr_request(const UrMessage& request)
{
    TRY(validate_request(request.type, request.body));
    const auto& type = *signing_type(request.type);
    if (!type.by_qr)
        return refuse("request has no supported bound QR response");
    const auto asked = TRY(type.read(request.body));
    if (type.compare == nullptr && !asked.request_id)
        return refuse("QR request requires a request ID");
    if (!asked.unbound.empty())
        return refuse(asked.unbound);
    return {};
}

Result<void> check_qr_response(const UrMessage& request, const UrMessage& response)
{
    TRY(check_qr_request(request));
    if (response.type == UrType::KeldoPqSignature && signing_type(request.type)->post_quantum)
        return refuse("unexpected QR response type");
    return check(request, response, Road::Qr);
}

Result<Response> parse_response(const UrMessage& response)
{
    const auto* const type = answer_type(response.type);
    if (type == nullptr)
        return std::unexpected(
            error::Payload{fmt::format("{} is not a response the coordinator accepts", response.type.as_str())});
    return TRY(type->read(response.body));
}

Result<Description> describe(const UrMessage& response)
{
    return std::visit(Describe{response.type}, TRY(parse_response(response)));
}

Result<UrMessage> receive_parts(std::string_view lines)
{
    keldo_wire::qr::UrDecoder decoder;
    for (std::size_t number = 1; !lines.empty(); ++number) {
        const auto line = lines.substr(0, lines.find('\n'));
        lines.remove_prefix(std::min(line.size() + 1, lines.size()));
        const auto part = base::trim(line);
        if (part.empty() || part.starts_with('#'))
            continue;
        const auto progress = decoder.receive(part);
        if (!progress)
            return std::unexpected(error::Payload{fmt::format("line {}: {}", number, progress.error().message())});
        if (progress->complete)
            break;
    }
    auto message = decoder.into_message();
    if (!message)
        return std::unexpected(error::Payload{"input ended before the message was complete"});
    TRY(parse_response(*message));
    return *std::move(message);
}

} // namespace keldo_cli::payload
