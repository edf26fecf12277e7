#include "keldo_cli/coordinator/receive.h"

#include <fmt/format.h>

namespace keldo_cli::coordinator
{
namespace
{

using keldo_wire::account_export::ExportRequest;
using keldo_wire::account_sync::AddressSync;
using keldo_wire::account_sync::AddressSyncRequest;
using keldo_wire::account_sync::AddressSyncRequestV2;
using keldo_wire::qr::UrType;

struct Question {
    UrType request;
    UrType answer;
};

constexpr Question account = {UrType::KeldoAccountRequest, UrType::KeldoAccountExport};
constexpr Question addresses = {UrType::KeldoAddressSyncRequest, UrType::KeldoAddressSync};

template<class Answer>
Result<Answer> ask(const Question& question, base::Bytes request, const StaticKey& key, const Pinned& phone,
                   Transport& link, Entropy& entropy)
{
    const auto response = TRY(exchange(key, phone, {question.request, std::move(request)}, link, entropy));
    if (response.type != question.answer)
        return std::unexpected(error::Protocol{fmt::format("expected {} response", question.answer.as_str())});
    return TRY(Answer::from_cbor(response.body));
}

} // namespace

Result<AccountExport> receive_account(const StaticKey& key, const Pinned& phone, Transport& link, Entropy& entropy)
{
    return ask<AccountExport>(account, ExportRequest::to_cbor(), key, phone, link, entropy);
}

Result<SharedAddressSync> receive_addresses(const StaticKey& key, const Pinned& phone, Transport& link,
                                            Entropy& entropy)
{
    return TRY(ask<AddressSync>(addresses, AddressSyncRequest::to_cbor(), key, phone, link, entropy));
}

Result<SharedAddressSync> receive_addresses_with_metadata(const StaticKey& key, const Pinned& phone, Transport& link,
                                                          Entropy& entropy)
{
    return ask<SharedAddressSync>(addresses, AddressSyncRequestV2::to_cbor(), key, phone, link, entropy);
}

} // namespace keldo_cli::coordinator
