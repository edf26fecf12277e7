/*
 * Matches a phone's answer with its request and decides whether it is accepted. `check_response`
 * and `check_qr_response` both go through `check`: `match_response` tests type and identifier,
 * then the answer goes to the document check that the request brought along or, without one, to
 * `check_signatures`, which works by the type's signer rule. `Arrival` is handed down all the way,
 * because answers that come as codes are held to stricter rules. `receive_parts` and
 * `parse_response` need no request, and `describe` turns an answer into text.
 */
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

// Refusals of an answer are `error::Protocol`. Input that can't be read, and requests that
// `check_request` turns down, are `error::Payload` instead.
std::unexpected<Error> refuse(std::string text)
{
    return std::unexpected<Error>(error::Protocol{std::move(text)});
}

// What `signers` holds depends on the rule: addresses if it has `has_address`, otherwise the keys
// themselves. If the request names no signer, any key may sign.
bool may_sign(const SignerRule& rule, const Message& message, base::ByteView key)
{
    return message.signers.empty() || std::ranges::any_of(message.signers, [&](base::ByteView signer) {
               return rule.has_address == nullptr ? base::equal(key, signer) : rule.has_address(key, signer);
           });
}

std::unexpected<Error> other_signer(const SignerRule& rule, Arrival arrival)
{
    return refuse(fmt::format("{}{} signer mismatch", rule.chain, arrival == Arrival::Codes ? " QR" : ""));
}

// The key that made the signature follows from it, but depends on the number to which the recovery id was added. So all
// numbers that phones may use are tried.
Result<void> check_recovered(const SignerRule& rule, const Message& message, const Asked& asked,
                             base::ByteView signature, Arrival arrival)
{
    std::string_view refusal;
    bool has_key = false;
    for (const auto base : asked.recovery_bases) {
        const auto recovered = keldo_keys::recover(base::to_array<32>(message.bytes), signature, base);
        if (recovered && may_sign(rule, message, recovered->key))
            return {};
        // Remembers that some number led to a key. The refusal is then a signer mismatch, which
        // tells more than the error of another number that led to none.
        has_key = has_key || recovered;
        refusal = recovered ? refusal : recovered.error();
    }
    if (has_key)
        return other_signer(rule, arrival);
    return refuse(std::string(refusal));
}

Result<void> verify(const SignerRule& rule, base::ByteView key, const Message& message, base::ByteView signature)
{
    if (key.size() == keldo_keys::ml_dsa_65_key_size && signature.size() >= keldo_keys::ml_dsa_65_signature_size)
        return {};
    // The key's length picks the scheme. Under Sui's rule, a key of 32 bytes is checked as Ed25519
    // and one of 33 bytes as P256.
    const auto verified =
        keldo_keys::verify(key.size() == 32 ? rule.scheme : rule.other_scheme, key, message.bytes, signature);
    if (!verified)
        return refuse(std::string(verified.error()));
    return {};
}

Result<void> check_signature(const SignerRule& rule, const Message& message, const Asked& asked,
                             const Signatures& answer, base::ByteView signature, Arrival arrival)
{
    // Has to come first: under such a rule the key is worked out from the signature, so a key that
    // the answer states is not consulted.
    if (rule.recovers)
        return check_recovered(rule, message, asked, signature, arrival);
    // The stated key has to belong to a named signer before it is used. Verifying alone would only
    // show that the answer fits its own key.
    if (answer.public_key && !may_sign(rule, message, *answer.public_key))
        return other_signer(rule, arrival);
    if (answer.public_key)
        return verify(rule, *answer.public_key, message, signature);
    // Without the key, a signature can't be verified against an address. In a session it is accepted all the same,
    // because the session vouches for the phone.
    if (rule.has_address != nullptr && arrival == Arrival::Codes)
        return refuse(fmt::format("missing {} public key", rule.chain));
    if (rule.has_address != nullptr)
        return {};
    // Here the signers are keys. One that verifies is enough, and if none does, the refusal for
    // the last one is returned.
    Result<void> verified;
    for (const auto& signer : message.signers)
        if (verified = verify(rule, signer, message, signature); verified)
            break;
    return verified;
}

Result<void> check_signatures(const Request& request, const Signatures& answer, Arrival arrival)
{
    const auto& messages = request.asked().messages;
    // Signatures and messages are paired by position, so the loop below relies on equal counts to
    // stay within both lists.
    if (answer.signatures.size() != messages.size())
        return refuse(fmt::format("response carries {} signatures where the request needs {}", answer.signatures.size(),
                                  messages.size()));
    const auto& rule = request.type().signer;
    // Types without a signer rule, such as Tron's, end with the comparison of the counts.
    for (std::size_t i = 0; rule && i < messages.size(); ++i)
        TRY(check_signature(*rule, messages[i], request.asked(), answer, answer.signatures[i], arrival));
    return {};
}

Result<Answer> check(const Request& request, UrMessage response, Arrival arrival)
{
    auto answer = TRY(match_response(request, std::move(response)));
    const auto& asked = request.asked();
    // Has to stand before the choice below. A PSBT request that couldn't be read for comparison
    // has a refusal and no `check_document`; its answer would reach `std::get<Signatures>`, which
    // throws for a document.
    if (!asked.refusal.empty())
        return refuse(asked.refusal);
    // The check gets the content itself and not a copy, because for documents it also sets
    // `is_verified`, which `describe` reads.
    if (asked.check_document)
        TRY(asked.check_document(answer.content, arrival));
    else
        TRY(check_signatures(request, std::get<Signatures>(answer.content), arrival));
    return answer;
}

// Describes each kind of answer that came under a type.
struct Describe {
    // The content alone doesn't tell: a `Psbt` can have come under either of two types.
    UrType type;

    Description operator()(Psbt&& psbt) const
    {
        // Braces are evaluated from left to right, so the text is made from the bytes before they
        // are moved away.
        return {base::base64(psbt.bytes, head(psbt) + "\nbase64: "), std::move(psbt.bytes)};
    }
    Description operator()(Pczt&& pczt) const { return {head(pczt), std::move(pczt.bytes)}; }
    // Stands before the document, because proposals keep only the beginning of a long description.
    std::string head(const SignedDocument& document) const
    {
        return fmt::format("{}: {} bytes{}", type.as_str(), document.bytes.size(),
                           document.is_verified ? ""
                                                : "\nnot all of its new signatures could be verified: the request "
                                                  "leaves out what they cover");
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
        // The bytes are a view of `json`, so they are copied before the text is moved.
        auto raw = base::copy(base::bytes_of(json));
        return {std::move(json), std::move(raw)};
    }
};

} // namespace

Result<void> check_request(const Request& request)
{
    if (const auto& refusal = request.asked().refusal; !refusal.empty())
        return std::unexpected(error::Payload{refusal});
    return {};
}

Result<Answer> match_response(const Request& request, UrMessage response)
{
    const auto& type = request.type();
    // Some types have a second fitting answer, a post-quantum signature, beside their usual one.
    const bool fits =
        response.type == type.answer.type || (type.post_quantum && response.type == type.post_quantum->type);
    if (!fits && !type.other_answer.empty())
        return refuse(std::string(type.other_answer));
    if (!fits)
        return refuse(fmt::format("{} does not answer {}", response.type.as_str(), type.request.as_str()));
    auto answer = TRY(parse_response(std::move(response)));
    const auto* const signatures = std::get_if<Signatures>(&answer.content);
    const auto& request_id = request.asked().request_id;
    // An answer without an identifier differs from one that was asked for, so it is refused too.
    // Documents carry none; they are tied to the request by their content.
    if (signatures != nullptr && request_id && signatures->request_id != request_id)
        return refuse("response request id does not match");
    return answer;
}

// In a session, an answer without a public key can pass even if the request names its signer by
// address; `check_signature` makes that difference.
Result<Answer> check_response(const Request& request, UrMessage response)
{
    return check(request, std::move(response), Arrival::Session);
}

Result<void> check_qr_request(const Request& request)
{
    const auto& asked = request.asked();
    if (!request.type().by_qr)
        return refuse("request has no supported bound QR response");
    // Detached signatures don't contain what was signed, so the identifier has to tie them to the
    // request. Types without a signer rule are not held to this.
    if (request.type().signer && !asked.request_id)
        return refuse("QR request requires a request ID");
    if (!asked.unbound.empty())
        return refuse(asked.unbound);
    if (!asked.refusal.empty())
        return refuse(asked.refusal);
    return {};
}

Result<Answer> check_qr_response(const Request& request, UrMessage response)
{
    // Repeated here, so that the conditions hold even if the caller didn't test the request before
    // showing it.
    TRY(check_qr_request(request));
    // `match_response` would let this type through where the request's type has a post-quantum
    // answer, so codes need a test of their own. For other types it refuses the answer itself.
    if (response.type == UrType::KeldoPqSignature && request.type().post_quantum)
        return refuse("unexpected QR response type");
    return check(request, std::move(response), Arrival::Codes);
}

Result<Answer> parse_response(UrMessage response)
{
    const auto* const type = answer_type(response.type);
    if (type == nullptr)
        return std::unexpected(
            error::Payload{fmt::format("{} is not a response the coordinator accepts", response.type.as_str())});
    // Read before the message is moved into the answer, which keeps both the record and its
    // content.
    auto content = TRY(type->read(response.body));
    return Answer{std::move(response), std::move(content)};
}

Description describe(Answer answer)
{
    return std::visit(Describe{answer.message.type}, std::move(answer.content));
}

Outcome<Answer> receive_parts(const std::function<Outcome<std::string>()>& next_line)
{
    keldo_wire::qr::UrDecoder decoder;
    // `number` also counts blank lines and comments, so that a refusal names the line as it stands
    // in the input.
    for (std::size_t number = 1;; ++number) {
        const auto line = TRY(next_line());
        // Tested before trimming: only a text with nothing in it ends the input. A blank line
        // therefore has to arrive with its line break, or it would end the input too.
        if (line.empty())
            break;
        const auto part = base::trim(line);
        if (part.empty() || part.starts_with('#'))
            continue;
        const auto progress = decoder.receive(part);
        if (!progress)
            return std::unexpected<Error>(
                error::Payload{fmt::format("line {}: {}", number, progress.error().message())});
        if (progress->complete)
            break;
    }
    // Reached with a complete message or at the end of the input; in the second case there may be
    // no message to take.
    auto message = decoder.into_message();
    if (!message)
        return std::unexpected<Error>(error::Payload{"input ended before the message was complete"});
    return TRY(parse_response(*std::move(message)));
}

} // namespace keldo_cli::payload
