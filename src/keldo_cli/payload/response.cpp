#include "keldo_cli/payload/response.h"

#include "base/base64.h"
#include "base/hex.h"
#include "base/text.h"
#include "keldo_wire/hypercore.h"
#include "keldo_wire/urtypes/cosmos.h"
#include "keldo_wire/urtypes/ethereum.h"
#include "keldo_wire/urtypes/near.h"
#include "keldo_wire/urtypes/post_quantum.h"
#include "keldo_wire/urtypes/psbt.h"
#include "keldo_wire/urtypes/solana.h"
#include "keldo_wire/urtypes/sui.h"
#include "keldo_wire/urtypes/tron.h"
#include "keldo_wire/urtypes/zcash.h"

#include <algorithm>
#include <iterator>

#include <fmt/format.h>

namespace keldo_cli::payload
{
namespace
{

namespace urtypes = keldo_wire::urtypes;

struct Answer {
    UrType request;
    UrType response;
    bool operator==(const Answer&) const = default;
};

// Which answers fit which requests.
constexpr Answer answers[] = {
    {UrType::CryptoPsbt, UrType::CryptoPsbt},
    {UrType::Psbt, UrType::Psbt},
    {UrType::ZcashPczt, UrType::ZcashPczt},
    {UrType::EthSignRequest, UrType::EthSignature},
    {UrType::SolSignRequest, UrType::SolSignature},
    {UrType::CosmosSignRequest, UrType::CosmosSignature},
    {UrType::CosmosSignRequest, UrType::KeldoPqSignature},
    {UrType::SuiSignRequest, UrType::SuiSignature},
    {UrType::NearSignRequest, UrType::NearSignature},
    {UrType::NearSignRequest, UrType::KeldoPqSignature},
    {UrType::TronSignRequest, UrType::TronSignature},
    {UrType::KeldoNearNep413Request, UrType::KeldoNearNep413Signature},
};

std::unexpected<Error> refuse(std::string text)
{
    return std::unexpected<Error>(error::Protocol{std::move(text)});
}

Result<void> check_hypercore(const UrMessage& request, const UrMessage& response)
{
    if (response.type != UrType::KeldoHypercoreSignature)
        return refuse("expected HyperCore signature");
    const auto asked = TRY(keldo_wire::hypercore::request_from_cbor(request.body));
    const auto verified = asked.verify_response(TRY(keldo_wire::hypercore::response_from_cbor(response.body)));
    if (!verified)
        return refuse(verified.error().message());
    return {};
}

// Readers of the answers' records.
using Reader = keldo_wire::Result<Response> (*)(base::ByteView body);

template<class Record>
keldo_wire::Result<Response> signatures(base::ByteView body)
{
    auto record = TRY(Record::from_cbor(body));
    Signatures answer;
    answer.request_id = record.request_id;
    if constexpr (requires { record.signatures; })
        answer.signatures = std::move(record.signatures);
    else
        answer.signatures.push_back(base::copy(record.signature));
    if constexpr (requires { base::ByteView(record.public_key); })
        answer.public_key = base::copy(record.public_key);
    else if constexpr (requires { record.public_key; })
        answer.public_key = std::move(record.public_key);
    return answer;
}

template<UrType::Member Type>
keldo_wire::Result<Response> psbt(base::ByteView body)
{
    return Psbt{TRY(urtypes::psbt_from_ur(Type, body))};
}

keldo_wire::Result<Response> pczt(base::ByteView body)
{
    return Pczt{TRY(urtypes::ZcashPczt::from_cbor(body)).pczt};
}

keldo_wire::Result<Response> hypercore(base::ByteView body)
{
    return TRY(keldo_wire::hypercore::response_from_cbor(body));
}

struct Readable {
    UrType type;
    Reader read;
};

constexpr Readable readable[] = {
    {UrType::CryptoPsbt, psbt<UrType::CryptoPsbt>},
    {UrType::Psbt, psbt<UrType::Psbt>},
    {UrType::ZcashPczt, pczt},
    {UrType::KeldoHypercoreSignature, hypercore},
    {UrType::EthSignature, signatures<urtypes::EthSignature>},
    {UrType::SolSignature, signatures<urtypes::SolSignature>},
    {UrType::CosmosSignature, signatures<urtypes::CosmosSignature>},
    {UrType::SuiSignature, signatures<urtypes::SuiSignature>},
    {UrType::NearSignature, signatures<urtypes::NearSignature>},
    {UrType::TronSignature, signatures<urtypes::TronSignature>},
    {UrType::KeldoPqSignature, signatures<urtypes::PqSignature>},
    {UrType::KeldoNearNep413Signature, signatures<urtypes::NearNep413Signature>},
};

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
    if (request.type == UrType::KeldoHypercoreRequest)
        return check_hypercore(request, response);
    if (std::ranges::find(answers, Answer{request.type, response.type}) == std::end(answers))
        return refuse(fmt::format("{} does not answer {}", response.type.as_str(), request.type.as_str()));

    const auto answer = TRY(parse_response(response));
    const auto* const signed_apart = std::get_if<Signatures>(&answer);
    if (signed_apart == nullptr)
        return {};
    const auto expected = TRY(expected_answer(request.type, request.body));
    if (expected.request_id && signed_apart->request_id != expected.request_id)
        return refuse("response request id does not match");
    if (signed_apart->signatures.size() != expected.signatures)
        return refuse(fmt::format("response carries {} signatures where the request needs {}",
                                  signed_apart->signatures.size(), expected.signatures));
    return {};
}

Result<Response> parse_response(const UrMessage& response)
{
    const auto* const row = std::ranges::find(readable, response.type, &Readable::type);
    if (row == std::end(readable))
        return std::unexpected(
            error::Payload{fmt::format("{} is not a response the coordinator accepts", response.type.as_str())});
    return TRY(row->read(response.body));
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
