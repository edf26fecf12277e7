/*
 * Reads and writes the signature records and judges from their form whether an account could have
 * made them. The work has two stages: the read methods refuse what doesn't parse, and
 * signature_matches_legacy_decode then looks at committees, keys and passkey data in a record that
 * has already been read. A multisig comes in two layouts. MultiSig::read tries the current one and
 * falls back to the legacy one, and is_legacy keeps the outcome so that write produces the same
 * layout again.
 */
#include "quorvant_sui/signature.h"

#include "base/base64.h"
#include "base/json.h"
#include "base/secp256k1.h"
#include "base/u256.h"
#include "keldo_keys/p256_derive.h"

#include <algorithm>
#include <bit>
#include <optional>
#include <utility>

#include <nlohmann/json.hpp>
#include <sodium/crypto_core_ed25519.h>

namespace quorvant_sui
{
namespace
{

namespace packed = base::packed;
using base::json::Value;

// Bounds the committee and the signer bits alike: with 10 members only bits 0 to 9 may be set, so
// signers stays below 1024.
constexpr std::size_t largest_committee = 10;
// Counted in bytes of the decoded JSON string, not of the base64 text around it.
constexpr std::size_t longest_issuer = 255;

// The order of the P-256 group.
constexpr base::ByteArray<32> p256_order{0xff, 0xff, 0xff, 0xff, 0x00, 0x00, 0x00, 0x00, 0xff, 0xff, 0xff,
                                         0xff, 0xff, 0xff, 0xff, 0xff, 0xbc, 0xe6, 0xfa, 0xad, 0xa7, 0x17,
                                         0x9e, 0x84, 0xf3, 0xb9, 0xca, 0xc2, 0xfc, 0x63, 0x25, 0x51};

// Unpadded, and in no other alphabet.
std::optional<base::Bytes> read_base64url(const std::string& text)
{
    return text.find_first_of("+/=") == text.npos ? base::unbase64url(text) : std::nullopt;
}

std::optional<Value> parse_object(std::string_view text)
{
    auto value = base::json::parse(text, base::json::Numbers::Any);
    // A bare number or a list is valid JSON too, but callers look up keys in the result.
    if (!value || !value->is_object())
        return std::nullopt;
    return *std::move(value);
}

std::optional<std::string> member(const Value& object, const char* key)
{
    // A missing key and a value that is no string look alike to the caller. Comparing the empty
    // result with a text by != gives true, so one comparison covers both.
    const auto found = object.find(key);
    if (found == object.end() || !found->is_string())
        return std::nullopt;
    return found->get<std::string>();
}

// A piece cut out of a longer base64 text, whose groups it may begin and end within: `offset` characters of its first
// group are missing.
std::optional<std::string> decode_piece(const std::string& piece, std::size_t offset)
{
    // A last group of one character holds 6 bits, less than a byte. With offset 1 and 4
    // characters, (1 + 4) % 4 = 1 is refused.
    const auto end = (offset + piece.size()) % 4;
    if (piece.size() < 2 || end == 1)
        return std::nullopt;
    // An "A" stands for each missing character. The bytes that these reach into are dropped again.
    const auto bytes = read_base64url(std::string(offset, 'A') + piece);
    if (!bytes)
        return std::nullopt;
    // One missing character covers 6 bits and touches one byte, two cover 12 bits and touch two,
    // so the number of bytes to drop equals the offset. The min keeps subspan within its bounds.
    return std::string(base::text_of(base::ByteView(*bytes).subspan(std::min(offset, bytes->size()))));
}

bool names_issuer(const std::string& piece, std::size_t offset)
{
    auto claim = decode_piece(piece, offset);
    // The comma or the brace behind the claim ends it.
    if (!claim || claim->empty() || (claim->back() != ',' && claim->back() != '}'))
        return false;
    // Turns the fragment into a whole object: "iss":"x", becomes {"iss":"x"}.
    claim->back() = '}';
    const auto object = parse_object("{" + *claim);
    const auto issuer = object ? member(*object, "iss") : std::nullopt;
    // The size of 1 refuses a piece that carries another claim beside the issuer.
    return issuer && object->size() == 1 && issuer->size() <= longest_issuer;
}

// A set of small numbers as the library of the first multisigs wrote it: one container of 16-bit values.
base::Bytes write_bitmap(std::uint16_t bits)
{
    const auto values = static_cast<std::uint16_t>(std::popcount(bits));
    packed::Writer writer(packed::bcs);
    // An empty set consists of these two numbers alone, 8 bytes.
    writer.put(std::uint32_t{12346}).put(std::uint32_t{values > 0});
    // The count is stored less one, and 16 is the byte where the values begin: 4 + 4 + 2 + 2 + 4.
    // Bits 0b101 give a stored count of 1 and the values 0 and 2, 20 bytes in all.
    if (values > 0)
        writer.put(std::uint16_t{0}).put(static_cast<std::uint16_t>(values - 1)).put(std::uint32_t{16});
    for (std::uint16_t place = 0; place < 16; ++place) {
        if ((bits >> place & 1) != 0)
            writer.put(place);
    }
    return writer.take();
}

// Doesn't parse the header. It collects the values and requires that write_bitmap gives back the
// very same bytes, so a different header, unsorted or repeated values, a place above 9 or an odd
// last byte all fail in that one comparison.
packed::Result<std::uint16_t> read_bitmap(base::ByteView bytes)
{
    std::uint16_t bits = 0;
    for (auto values = bytes.subspan(std::min<std::size_t>(16, bytes.size())); values.size() >= 2;
         values = values.subspan(2)) {
        // The bound also protects the shift, which is undefined for a place as large as a 16-bit
        // value can be.
        if (const auto place = base::read_little_endian<std::uint16_t>(values); place < largest_committee)
            bits = static_cast<std::uint16_t>(bits | 1U << place);
    }
    if (!base::equal(write_bitmap(bits), bytes))
        return std::unexpected("a set of signers is in no known form");
    return bits;
}

// The text covers the whole packed key including its kind, not just the raw key bytes.
struct LegacyMember {
    std::string key; // base64
    std::uint8_t weight = 0;
    static constexpr auto members = std::tuple(&LegacyMember::key, &LegacyMember::weight);
};

packed::Result<MultiSig> read_current(packed::Reader& reader)
{
    MultiSig multisig;
    multisig.signatures = TRY(reader.read<std::vector<MultiSig::Signature>>());
    multisig.signers = TRY(reader.read<std::uint16_t>());
    multisig.committee = TRY(reader.read<std::vector<MultiSig::Member>>());
    multisig.threshold = TRY(reader.read<std::uint16_t>());
    // Left-over bytes make this layout fail, which lets MultiSig::read go on to the legacy one.
    TRY(reader.end());
    return multisig;
}

packed::Result<MultiSig> read_legacy(packed::Reader& reader)
{
    MultiSig multisig;
    // Selects the layout in write and the curve check in is_plausible.
    multisig.is_legacy = true;
    multisig.signatures = TRY(reader.read<std::vector<MultiSig::Signature>>());
    multisig.signers = TRY(read_bitmap(TRY(reader.read<base::Bytes>())));
    for (const auto& [key, weight] : TRY(reader.read<std::vector<LegacyMember>>())) {
        const auto bytes = base::unbase64_strict(key);
        if (!bytes)
            return std::unexpected("a key is not in base64");
        multisig.committee.push_back({TRY(packed::read<MultiSig::Key>(*bytes, packed::bcs)), weight});
    }
    multisig.threshold = TRY(reader.read<std::uint16_t>());
    TRY(reader.end());
    return multisig;
}

bool is_valid_committee(const MultiSig& multisig)
{
    const auto& committee = multisig.committee;
    if (multisig.threshold == 0 || committee.empty() || committee.size() > largest_committee)
        return false;
    unsigned weights = 0;
    for (auto member = committee.begin(); member != committee.end(); ++member) {
        // Searches only the members before this one; find returns its end, this member, when none
        // has the same key. For keys A, B, A the third search stops at the first. Equal bytes
        // under two kinds of key count as different, because variants compare their index first.
        if (member->weight == 0 ||
            std::ranges::find(committee.begin(), member, member->key, &MultiSig::Member::key) != member)
            return false;
        weights += member->weight;
    }
    // Refuses a threshold that the whole committee together couldn't reach. Ten weights sum to
    // 2550 at most.
    return weights >= multisig.threshold;
}

bool lies_on_curve(const MultiSig::Member& member)
{
    // Goes by index because three alternatives of Key have the same type. The login and passkey
    // kinds end in the default, so a legacy committee can't contain them.
    switch (member.key.index()) {
    case 0:
        return crypto_core_ed25519_is_valid_point(std::get<0>(member.key).data()) == 1;
    case 1:
        return base::secp256k1::parse_public_key(std::get<1>(member.key)).has_value();
    case 2:
        return keldo_keys::p256_derive::parse_p256_public_key(std::get<2>(member.key)).has_value();
    default:
        return false;
    }
}

bool is_plausible(const MultiSig& multisig)
{
    return is_valid_committee(multisig) && !multisig.signatures.empty() &&
           multisig.signatures.size() <= multisig.committee.size() && multisig.signers < 1U << largest_committee &&
           (!multisig.is_legacy || std::ranges::all_of(multisig.committee, lies_on_curve));
}

// Accepts 1 up to the order less one. Comparing byte by byte equals comparing the numbers only
// because both are big-endian and 32 bytes long.
bool is_p256_scalar(base::ByteView number)
{
    return std::ranges::any_of(number, [](auto byte) { return byte != 0; }) &&
           std::ranges::lexicographical_compare(number, p256_order);
}

bool is_plausible(const PasskeySignature& passkey)
{
    const auto client_data = parse_object(passkey.client_data);
    // Chosen by index: the secp256k1 and P-256 signatures are the same type.
    const auto* signature = std::get_if<2>(&passkey.signature.content);
    if (!client_data || signature == nullptr || member(*client_data, "type") != "webauthn.get" ||
        !member(*client_data, "origin"))
        return false;
    // The fallback "=" is refused by read_base64url, so a missing challenge fails like a malformed
    // one.
    const auto challenge = read_base64url(member(*client_data, "challenge").value_or("="));
    const auto cross_origin = client_data->find("crossOrigin");
    const base::ByteView scalars = signature->signature;
    return challenge && challenge->size() == 32 &&
           (cross_origin == client_data->end() || cross_origin->is_null() || cross_origin->is_boolean()) &&
           keldo_keys::p256_derive::parse_p256_public_key(signature->key) && is_p256_scalar(scalars.first(32)) &&
           is_p256_scalar(scalars.last(32));
}

} // namespace

packed::Result<ZkLoginSignature::Number> ZkLoginSignature::Number::read(packed::Reader& reader)
{
    Number number{TRY(reader.read<std::string>())};
    const auto value = base::u256_from_decimal(number.digits);
    // Writing the value back refuses other spellings: "007" would come back as "7".
    if (!value || base::decimal(*value) != number.digits)
        return std::unexpected("a number of a proof is malformed");
    return number;
}

packed::Result<ZkLoginSignature::Claim> ZkLoginSignature::Claim::read(packed::Reader& reader)
{
    Claim claim;
    claim.text = TRY(reader.read<std::string>());
    claim.offset = TRY(reader.read<std::uint8_t>());
    // A byte begins in the first, second or third character of a base64 group, never in the
    // fourth, so an offset of 3 can't occur.
    if (claim.offset > 2 || !names_issuer(claim.text, claim.offset))
        return std::unexpected("a claim names no issuer");
    return claim;
}

packed::Result<ZkLoginSignature::Header> ZkLoginSignature::Header::read(packed::Reader& reader)
{
    Header header{TRY(reader.read<std::string>())};
    const auto bytes = read_base64url(header.text);
    const auto object = bytes ? parse_object(base::text_of(*bytes)) : std::nullopt;
    if (!object || member(*object, "alg") != "RS256" || !member(*object, "kid"))
        return std::unexpected("a token has no header");
    return header;
}

packed::Result<MultiSig::ZkLoginKey> MultiSig::ZkLoginKey::read(packed::Reader& reader)
{
    ZkLoginKey key{TRY(reader.read<base::Bytes>())};
    // One length byte, the issuer and a seed of 32 bytes: an issuer of 20 bytes makes 53. The
    // empty check must come before bytes[0].
    if (key.bytes.empty() || key.bytes.size() != std::size_t{key.bytes[0]} + 33)
        return std::unexpected("a key has no issuer and seed");
    return key;
}

packed::Result<MultiSig> MultiSig::read(packed::Reader& reader)
{
    // The attempt runs on a copy, so a failure leaves the reader at the start for the legacy
    // layout. After a success the copy's position is taken over. If both fail, the caller gets the
    // legacy error.
    auto attempt = reader;
    if (auto multisig = read_current(attempt)) {
        reader = attempt;
        return multisig;
    }
    return read_legacy(reader);
}

void MultiSig::write(packed::Writer& writer) const
{
    writer.put(signatures);
    if (!is_legacy) {
        writer.put(signers).put(committee).put(threshold);
        return;
    }
    std::vector<LegacyMember> members;
    // Mirrors read_legacy: each key is packed first and then put into base64.
    for (const auto& member : committee)
        members.push_back({base::base64(packed::write(member.key, packed::bcs)), member.weight});
    writer.put(write_bitmap(signers)).put(members).put(threshold);
}

bool signature_matches_legacy_decode(const UserSignature& signature)
{
    if (const auto* multisig = std::get_if<MultiSig>(&signature.content))
        return is_plausible(*multisig);
    const auto* passkey = std::get_if<PasskeySignature>(&signature.content);
    // Other kinds pass, as their read methods have already checked what is checked of them.
    return passkey == nullptr || is_plausible(*passkey);
}

} // namespace quorvant_sui
