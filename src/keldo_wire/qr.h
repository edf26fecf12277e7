#pragma once

#include "base/bytes.h"
#include "keldo_wire/error.h"
#include "keldo_wire/fountain.h"

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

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

struct UrMessage {
    UrType type;
    base::Bytes body; // the record's CBOR
    bool operator==(const UrMessage&) const = default;
};

// The text of a message that one QR code can hold.
Result<std::string> encode_single(UrType type, base::ByteView body);

// The fragment length for a message when the user chose none: the usual one, or a greater one if the message needs it.
std::size_t fragment_length_for(std::size_t message_length, std::size_t usual);

// Writes a message of any allowed size as texts that are shown one after the other, for as long as it takes.
class UrEncoder
{
public:
    static Result<UrEncoder> make(UrType type, base::ByteView body, std::size_t max_fragment_length);

    std::uint32_t fragment_count() const { return fountain_.layout().fragment_count; }

    // The first parts, one for each fragment, suffice for a reader that misses none. A message of one fragment gives
    // the same text every time.
    Result<std::string> next_part();

private:
    UrEncoder(UrType type, fountain::Encoder&& fountain) : type_(type), fountain_(std::move(fountain)) {}

    UrType type_;
    fountain::Encoder fountain_;
    std::uint32_t next_sequence_ = 1;
    std::string single_;
};

// The texts of a message, one for each fragment: enough for a reader who misses none. The fragments of a long message
// are longer than usual.
Result<std::vector<std::string>> encode_parts(UrType type, base::ByteView body, std::size_t usual_fragment = 250);

// Either a whole message is there, or `received` of its `expected` fragments are known.
struct UrProgress {
    bool complete = false;
    std::uint32_t received = 0;
    std::uint32_t expected = 0;

    bool operator==(const UrProgress&) const = default;
};

// Puts a message together from the texts that a camera or a person brings, in any order and letter case. It can go on
// after most refusals, so texts that belong to something else do no harm.
class UrDecoder
{
public:
    Result<UrProgress> receive(std::string_view part);

    // Hands over the message, if it is complete, and leaves an empty decoder.
    std::optional<UrMessage> into_message();

private:
    struct Collecting {
        UrType type;
        fountain::Decoder fragments;
        std::set<std::uint32_t> accepted;
    };

    Result<UrProgress> receive_single(UrType type, std::string_view body);
    Result<UrProgress> receive_fragment(UrType type, std::string_view indices, std::string_view body);
    Result<UrProgress> collect(std::uint32_t sequence, base::ByteView fragment);
    std::unexpected<Error> fail(Kind kind, std::string_view detail);

    std::optional<Collecting> collecting_;
    std::optional<UrMessage> message_;
    bool failed_ = false;
};

} // namespace keldo_wire::qr
