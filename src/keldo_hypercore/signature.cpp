/*
 * Turns the hex texts of identifiers and signatures into bytes, refusing other spellings, and
 * recovers the address behind a signature. scalar_bytes reads r and s for both normalized and
 * recover_address, so the two accept the same texts. Whether the numbers make a usable signature
 * is checked in recover_address alone; normalized takes even a zero.
 */
#include "keldo_hypercore/signature.h"

#include "base/hex.h"
#include "base/json_record.h"

#include <algorithm>

namespace keldo_hypercore
{
namespace
{

namespace json = base::json;
namespace secp256k1 = base::secp256k1;

constexpr json::Field signature_fields[] = {
    json::field<&Signature::r>("r"),
    json::field<&Signature::s>("s"),
    json::field<&Signature::v>("v"),
};

Result<std::string> normal_scalar(std::string_view text)
{
    const auto digits = base::hex(TRY(scalar_bytes(text)));
    // There are 64 digits here, so "0x00ff" ends as "0xff". For zero the search finds nothing, and
    // the minimum keeps the last digit, which gives "0x0".
    return "0x" + digits.substr(std::min(digits.find_first_not_of('0'), digits.size() - 1));
}

} // namespace

constinit const json::Record Signature::record{"Signature", signature_fields};

Result<void> request_id(std::string_view text)
{
    if (text.size() != 32 || !base::is_lowercase_hex(text))
        return bad("request_id must be 32 lowercase hex characters");
    return {};
}

template<std::size_t N>
Result<base::ByteArray<N>> unhex(std::string_view text)
{
    if (!text.starts_with("0x"))
        return bad("hex needs 0x prefix");
    const auto digits = text.substr(2);
    // Both checks must come before the result of base::unhex is dereferenced. For N = 20 the whole
    // text has 42 characters.
    if (digits.size() != 2 * N || !base::is_lowercase_hex(digits))
        return bad("noncanonical hex");
    return base::to_array<N>(*base::unhex(digits));
}

// The template's body is in this source file, so other files can link only to the sizes listed
// here.
template Result<base::ByteArray<16>> unhex<16>(std::string_view text);
template Result<base::ByteArray<20>> unhex<20>(std::string_view text);
template Result<base::ByteArray<32>> unhex<32>(std::string_view text);

Result<base::ByteArray<32>> scalar_bytes(std::string_view text)
{
    if (!text.starts_with("0x"))
        return bad("signature scalar needs 0x");
    const auto digits = text.substr(2);
    if (digits.empty() || digits.size() > 64 || !base::is_lowercase_hex(digits))
        return bad("invalid signature scalar hex");
    // Padding to 64 digits also makes an odd count readable: "0x1ff" becomes 30 zero bytes, then
    // 01 and ff.
    return base::to_array<32>(*base::unhex(std::string(64 - digits.size(), '0').append(digits)));
}

Result<Signature> Signature::normalized() const
{
    auto normal_r = TRY(normal_scalar(r));
    auto normal_s = TRY(normal_scalar(s));
    return Signature{std::move(normal_r), std::move(normal_s), v};
}

std::string eth_address(const secp256k1::UncompressedKey& key)
{
    return base::prefixed_hex(secp256k1::ethereum_address(key));
}

// A different digest usually yields a different address, not an error, so the caller must compare
// the result with the address it expects.
Result<std::string> recover_address(const base::Digest& digest, const Signature& signature)
{
    secp256k1::RecoverableSignature recoverable;
    const auto r = TRY(scalar_bytes(signature.r));
    const auto s = TRY(scalar_bytes(signature.s));
    std::ranges::copy(r, recoverable.signature.begin());
    std::ranges::copy(s, recoverable.signature.begin() + 32);
    if (!secp256k1::has_valid_scalars(recoverable.signature))
        return bad("invalid signature scalars");
    if (!secp256k1::is_low_s(recoverable.signature))
        return bad("high-s signature");
    if (signature.v != 27 && signature.v != 28)
        return bad("signature v must be 27 or 28");
    // The check above leaves only 27 and 28, so the recovery id is 0 or 1.
    recoverable.recovery_id = signature.v - 27;
    const auto key = secp256k1::recover(recoverable, digest);
    if (!key)
        return bad("signature recovery failed");
    return eth_address(*key);
}

} // namespace keldo_hypercore
