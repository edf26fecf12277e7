#pragma once

#include "keldo_wire/error.h"

#include <cstdint>
#include <string_view>

// Uniform Resources: the texts that carry records between the desktop and the phone, as QR codes among others.
namespace keldo_wire::qr
{

// The kinds of record that travel. Use the members as with an enumeration: `UrType::EthSignature`.
class UrType
{
public:
    enum Member : std::uint8_t {
        Bytes,
        CryptoPsbt,
        Psbt,
        CryptoAccount,
        CryptoHdKey,
        KeldoHypercoreRequest,
        KeldoHypercoreSignature,
        EthSignRequest,
        EthSignature,
        SolSignRequest,
        SolSignature,
        CosmosSignRequest,
        CosmosSignature,
        SuiSignRequest,
        SuiSignature,
        NearSignRequest,
        NearSignature,
        TronSignRequest,
        TronSignature,
        ZcashPczt,
        ZcashAccounts,
        ZcashUnifiedFullViewingKey,
        KeldoPair,
        KeldoPqSignature,
        KeldoLogExport,
        KeldoPqPublicKey,
        KeldoAccountExport,
        KeldoAccountRequest,
        KeldoNearNep413Request,
        KeldoNearNep413Signature,
        KeldoAddressSync,
        KeldoAddressSyncRequest,
    };

    constexpr UrType(Member member) : member_(member) {}
    constexpr operator Member() const { return member_; }

    std::string_view as_str() const;
    static Result<UrType> from_str(std::string_view name);

private:
    Member member_;
};

} // namespace keldo_wire::qr
