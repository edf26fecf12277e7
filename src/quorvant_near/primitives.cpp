/*
 * Reads and writes the parts of a NEAR transaction that a plain list of members can't describe:
 * account names that must be valid, keys and signatures whose length follows from their type, and
 * a header and transaction whose layout depends on the version. The first error ends the reading.
 * The header comes first, and its is_v1 then tells Transaction whether a nonce mode follows the
 * actions; writing goes by the same flag.
 */
#include "quorvant_near/primitives.h"

#include "base/hash.h"
#include "base/text.h"
#include "keldo_keys/signature.h"
#include "quorvant_intents/curve.h"

#include <algorithm>

#include <fmt/format.h>

namespace quorvant_near::primitives
{
namespace
{

// A row is found by the number of the type, and read_typed picks one of the two sizes through a
// pointer to member.
struct KeyType {
    std::string_view name;
    std::size_t key_size;
    std::size_t signature_size;
};

// In the order of `PublicKey::Type`.
constexpr KeyType key_types[] = {{"ed25519", 32, 64},
                                 {"secp256k1", 64, 65},
                                 {"ml-dsa-65", keldo_keys::ml_dsa_65_key_size, keldo_keys::ml_dsa_65_signature_size}};

// A key or a signature: both are bytes behind the number of a type that says how many.
template<class T>
Result<T> read_typed(Reader& reader, std::size_t KeyType::* size)
{
    const auto type = TRY(reader.read<std::uint8_t>());
    // This must come before the table is indexed and the number is cast. The table has three rows,
    // so 3 and above are refused.
    if (type >= std::size(key_types))
        return std::unexpected(fmt::format("unknown key type '{}'", type));
    return T{static_cast<PublicKey::Type>(type), base::copy(TRY(reader.take(key_types[type].*size)))};
}

// No length is written, as the type implies it. The caller must pass exactly as many bytes as the
// type calls for, or a reader will lose its place.
void write_typed(Writer& writer, PublicKey::Type type, base::ByteView bytes)
{
    writer.put(static_cast<std::uint8_t>(type)).raw(bytes);
}

} // namespace

Result<AccountId> AccountId::read(Reader& reader)
{
    const auto text = TRY(reader.read<std::string>());
    auto id = quorvant_intents::AccountId::parse(text);
    if (!id)
        return std::unexpected(fmt::format("invalid value: \"{}\", {}", base::neutralize(text, 64), id.error()));
    return AccountId{*std::move(id)};
}

void AccountId::write(Writer& writer) const
{
    writer.put(text);
}

Result<PublicKey> PublicKey::read(Reader& reader)
{
    return read_typed<PublicKey>(reader, &KeyType::key_size);
}

void PublicKey::write(Writer& writer) const
{
    write_typed(writer, type, bytes);
}

std::string PublicKey::text() const
{
    if (type != Type::MlDsa65)
        return quorvant_intents::key_text(key_types[static_cast<std::size_t>(type)].name, bytes);
    return quorvant_intents::key_text("ml-dsa-65-hash",
                                      base::sha3_256({base::bytes_of("near:ml-dsa-65-pubkey-hash:v1"), bytes}));
}

Result<Signature> Signature::read(Reader& reader)
{
    // The number is little-endian, so its highest byte is the last. 2^253 is 32 * 256^31, which is
    // why that byte must be below 32. An Ed25519 signature that was read has 64 bytes, so there is
    // a last one.
    auto signature = TRY(read_typed<Signature>(reader, &KeyType::signature_size));
    // Its second half is a number below 2^253.
    if (signature.type == PublicKey::Type::Ed25519 && signature.bytes.back() >= 32)
        return std::unexpected("signature error");
    return signature;
}

void Signature::write(Writer& writer) const
{
    write_typed(writer, type, bytes);
}

Result<NonDelegateAction> NonDelegateAction::read(Reader& reader)
{
    // The position of SignedDelegateAction in Action, counted from 0; it must follow if
    // alternatives are put in front. The byte is only looked at, not taken, so that reading the
    // Action still finds its tag.
    constexpr std::uint8_t delegate = 8;
    if (!reader.rest().empty() && reader.rest().front() == delegate)
        return std::unexpected("DelegateAction mustn't contain a nested one");
    return NonDelegateAction{TRY(reader.read<Action>())};
}

// Version 0 begins with the length of the signer's name, whose second byte is 0; version 1 puts its number in front.
Result<Header> Header::read(Reader& reader)
{
    const auto start = reader.rest();
    // Neither version fits in fewer than two bytes. Reading a 16-bit number is bound to fail here
    // and supplies the reader's own error.
    if (start.size() < 2)
        return std::unexpected(reader.read<std::uint16_t>().error());
    Header header;
    // The length takes four little-endian bytes: "alice.near" begins with 0a 00 in version 0 and
    // with 01 0a in version 1. Names have at most 64 characters, so the length's second byte is 0.
    header.is_v1 = start[1] != 0;
    if (header.is_v1 && TRY(reader.read<std::uint8_t>()) != 1)
        return std::unexpected(fmt::format("invalid transaction version tag: {}", start[0]));
    header.signer_id = TRY(reader.read<AccountId>());
    header.public_key = TRY(reader.read<PublicKey>());
    header.nonce = header.is_v1 ? TRY(reader.read<TransactionNonce>()) : TRY(reader.read<PlainNonce>());
    header.receiver_id = TRY(reader.read<AccountId>());
    header.block_hash = TRY(reader.read<base::ByteArray<32>>());
    return header;
}

void Header::write(Writer& writer) const
{
    if (is_v1)
        writer.put(std::uint8_t{1});
    writer.put(signer_id).put(public_key);
    // Version 0 has no variant tag in front of the nonce. A version 0 header must hold a
    // PlainNonce, or std::get throws.
    if (is_v1)
        writer.put(nonce);
    else
        writer.put(std::get<PlainNonce>(nonce));
    writer.put(receiver_id).put(block_hash);
}

Result<Transaction> Transaction::read(Reader& reader)
{
    Transaction transaction;
    transaction.header = TRY(reader.read<Header>());
    transaction.actions = TRY(reader.read<ActionList<Action>>());
    if (transaction.header.is_v1)
        transaction.nonce_mode = TRY(reader.read<NonceMode>());
    return transaction;
}

void Transaction::write(Writer& writer) const
{
    writer.put(header).put(actions);
    if (header.is_v1)
        writer.put(nonce_mode);
}

bool has_ml_dsa_key(const Transaction& transaction)
{
    // Works for the header and for each alternative of Action: those without a public_key member
    // of their own compile to false.
    const auto is_ml_dsa = [](const auto& part) {
        if constexpr (requires { part.public_key.type; })
            return part.public_key.type == PublicKey::Type::MlDsa65;
        return false;
    };
    return is_ml_dsa(transaction.header) || std::ranges::any_of(transaction.actions, [&](const Action& action) {
               return std::visit(is_ml_dsa, action);
           });
}

} // namespace quorvant_near::primitives
