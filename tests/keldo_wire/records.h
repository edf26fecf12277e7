/*
 * Maps the name of each record to a function that decodes a body and encodes it again, so that
 * callers can treat very different types alike. The result has three outcomes: an error when the
 * body is refused, bytes when the record can be written, and an empty optional when it was read
 * but has no writer. One template serves the ordinary records, while PSBTs and envelopes have
 * adapters of their own because their readers have another shape.
 */
#pragma once

#include "keldo_wire/account_export.h"
#include "keldo_wire/account_sync.h"
#include "keldo_wire/envelope.h"
#include "keldo_wire/urtypes/account.h"
#include "keldo_wire/urtypes/cosmos.h"
#include "keldo_wire/urtypes/ethereum.h"
#include "keldo_wire/urtypes/near.h"
#include "keldo_wire/urtypes/post_quantum.h"
#include "keldo_wire/urtypes/psbt.h"
#include "keldo_wire/urtypes/solana.h"
#include "keldo_wire/urtypes/sui.h"
#include "keldo_wire/urtypes/tron.h"
#include "keldo_wire/urtypes/zcash.h"

#include <optional>
#include <string_view>

// Every record that the phone may send or the user may bring, for the tests and the fuzzer to feed.
namespace test
{

// Reads a record and writes it back; records that are only read give nothing back.
using Rewrite = keldo_wire::Result<std::optional<base::Bytes>> (*)(base::ByteView body);

// Whether a record can be written is found out at compile time from the presence of to_cbor(). A
// type that gains this method is checked for writing back without a change here.
template<class Record>
keldo_wire::Result<std::optional<base::Bytes>> rewrite(base::ByteView body)
{
    const auto record = TRY(Record::from_cbor(body));
    if constexpr (requires { record.to_cbor(); })
        return record.to_cbor();
    else
        return std::nullopt;
}

// The type is a template parameter because the table holds plain function pointers, which cannot
// carry it as data. It matters only for reading, where it decides which tag is accepted. The
// writer gets the PSBT alone, so its output does not tell which tag was read.
template<keldo_wire::qr::UrType::Member Type>
keldo_wire::Result<std::optional<base::Bytes>> rewrite_psbt(base::ByteView body)
{
    return keldo_wire::urtypes::psbt_to_cbor(TRY(keldo_wire::urtypes::psbt_from_ur(Type, body)));
}

// Of the things an envelope may hold, only a payload is encoded again; a refusal counts as
// read-only. The pointer looks into the local reply, which therefore has to live until encode()
// returns.
inline keldo_wire::Result<std::optional<base::Bytes>> rewrite_envelope(base::ByteView input)
{
    const auto reply = TRY(keldo_wire::envelope::decode_any(input));
    const auto* const payload = std::get_if<keldo_wire::envelope::Payload>(&reply);
    return payload == nullptr ? std::nullopt : std::optional(payload->encode());
}

struct Record {
    std::string_view name;
    Rewrite rewrite;
};

// Names must be unique, since a search returns the first match, and must contain no dot, since the
// test data finds its reader by the part of the file name before the first one. The record tests
// also demand at least as many valid bodies as there are entries.
inline constexpr Record records[] = {
    {"envelope", rewrite_envelope},
    {"crypto-psbt", rewrite_psbt<keldo_wire::qr::UrType::CryptoPsbt>},
    {"psbt", rewrite_psbt<keldo_wire::qr::UrType::Psbt>},
    {"zcash-pczt", rewrite<keldo_wire::urtypes::ZcashPczt>},
    {"zcash-accounts", rewrite<keldo_wire::urtypes::ZcashAccounts>},
    {"eth-sign-request", rewrite<keldo_wire::urtypes::EthSignRequest>},
    {"eth-signature", rewrite<keldo_wire::urtypes::EthSignature>},
    {"sol-sign-request", rewrite<keldo_wire::urtypes::SolSignRequest>},
    {"sol-signature", rewrite<keldo_wire::urtypes::SolSignature>},
    {"near-sign-request", rewrite<keldo_wire::urtypes::NearSignRequest>},
    {"near-signature", rewrite<keldo_wire::urtypes::NearSignature>},
    {"keldo-near-nep413-request", rewrite<keldo_wire::urtypes::NearNep413Request>},
    {"keldo-near-nep413-signature", rewrite<keldo_wire::urtypes::NearNep413Signature>},
    {"sui-sign-request", rewrite<keldo_wire::urtypes::SuiSignRequest>},
    {"sui-signature", rewrite<keldo_wire::urtypes::SuiSignature>},
    {"cosmos-sign-request", rewrite<keldo_wire::urtypes::CosmosSignRequest>},
    {"cosmos-signature", rewrite<keldo_wire::urtypes::CosmosSignature>},
    {"tron-sign-request", rewrite<keldo_wire::urtypes::TronSignRequest>},
    {"tron-signature", rewrite<keldo_wire::urtypes::TronSignature>},
    {"keldo-pq-signature", rewrite<keldo_wire::urtypes::PqSignature>},
    {"keldo-pq-public-key", rewrite<keldo_wire::urtypes::PqPublicKey>},
    {"crypto-hdkey", rewrite<keldo_wire::urtypes::HdKey>},
    {"crypto-account", rewrite<keldo_wire::urtypes::CryptoAccount>},
    {"keldo-account-export", rewrite<keldo_wire::account_export::AccountExport>},
    {"keldo-address-sync", rewrite<keldo_wire::account_sync::SharedAddressSync>},
};

} // namespace test
