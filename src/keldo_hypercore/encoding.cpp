/*
 * Turns actions into the bytes and digests that get signed. An action is packed as MessagePack and
 * hashed with the request's nonce, vault and expiry, and that hash or the action's own fields go
 * into an EIP-712 record whose digest is signed. Members sign the action bound to their account
 * and leader; the leader then signs the envelope that carries their signatures. The functions keep
 * no state and don't check the request as a whole, so callers must have done that first.
 */
#include "keldo_hypercore/encoding.h"

#include "base/hex.h"
#include "keldo_hypercore/action.h"
#include "keldo_hypercore/request.h"

#include <algorithm>
#include <vector>

#include <fmt/format.h>

namespace keldo_hypercore::encoding
{
namespace
{

using base::Bytes;

// MessagePack writes a number or a length in 1, 2, 4 or 8 bytes, with a code for the size in front. The codes of the
// four sizes follow one another. The size is the smallest that holds `range`.
void put_sized(Bytes& out, std::uint8_t first_code, std::uint64_t range, std::uint64_t value)
{
    // For 300 the step is 1, so with first code 0xcc the output is 0xcd 0x01 0x2c: the next code,
    // then the last two of the eight big-endian bytes.
    const int step = range <= 0xff ? 0 : range <= 0xffff ? 1 : range <= 0xffffffff ? 2 : 3;
    out.push_back(static_cast<std::uint8_t>(first_code + step));
    base::append(out, base::ByteView(base::big_endian(value)).last(1U << step));
}

// Numbers below 128 are their own single byte. 200 becomes 0xcc 0xc8.
void pack_unsigned(std::uint64_t number, Bytes& out)
{
    if (number < 128)
        out.push_back(static_cast<std::uint8_t>(number));
    else
        put_sized(out, 0xcc, number, number);
}

// Expects a number below zero. Down to -32 the low byte of the two's complement is the whole
// encoding, so -1 is 0xff and -32 is 0xe0.
void pack_negative(std::int64_t number, Bytes& out)
{
    const auto bits = static_cast<std::uint64_t>(number);
    if (number >= -32)
        out.push_back(static_cast<std::uint8_t>(bits));
    else
        put_sized(out, 0xd0, 2 * ~bits + 1, bits); // the sign takes one bit
}

// The length counts bytes. Up to 31 it sits in the code itself; a text of 40 bytes starts with
// 0xd9 0x28.
void pack_text(std::string_view text, Bytes& out)
{
    if (text.size() < 32)
        out.push_back(static_cast<std::uint8_t>(0xa0 + text.size()));
    else
        put_sized(out, 0xd9, text.size(), text.size());
    base::append(out, base::bytes_of(text));
}

// Requests hold no list or map whose count would need more than two bytes.
void pack_count(std::uint8_t short_code, std::uint8_t long_code, std::size_t count, Bytes& out)
{
    if (count < 16) {
        out.push_back(static_cast<std::uint8_t>(short_code + count));
        return;
    }
    out.push_back(long_code);
    base::append(out, base::big_endian(static_cast<std::uint16_t>(count)));
}

// Takes at most 32 bytes, as more would be copied to before the start of the word. An address of
// 20 bytes gets 12 zero bytes in front.
base::Digest left_padded(base::ByteView bytes)
{
    base::Digest word{};
    std::ranges::copy(bytes, word.end() - static_cast<std::ptrdiff_t>(bytes.size()));
    return word;
}

// The 32 bytes that stand for a value in its record's hash.
Result<base::Digest> word(const TypedField& field)
{
    // The JSON type must fit the declared type, with no conversion between them: a number written
    // as a text is refused for a uint field, as is a number stored as signed.
    const auto& [name, type, value] = field;
    if (type == "bool" && value.is_boolean())
        return left_padded(base::ByteArray<1>{value.get<bool>()});
    if (type.starts_with("uint") && value.is_number_unsigned())
        return left_padded(base::big_endian(value.get<std::uint64_t>()));
    const auto* const text = value.get_ptr<const std::string*>();
    // A string of any length is replaced by its hash, which keeps the word at 32 bytes.
    if (type == "string" && text != nullptr)
        return base::keccak256(base::bytes_of(*text));
    if (type == "address" && text != nullptr)
        return left_padded(TRY(unhex<20>(*text)));
    if (type == "bytes32" && text != nullptr)
        return unhex<32>(*text);
    return bad(fmt::format("{} is no {}", name, type));
}

// Builds the type text and the words in one pass, so both have the fields in the same order. The
// fields of an agent record give "Agent(string source,bytes32 connectionId)". The hash of that
// text comes before the words, so renaming or reordering a field changes the result.
Result<base::Digest> struct_hash(std::string_view name, std::span<const TypedField> fields)
{
    std::string type;
    Bytes words;
    for (const auto& field : fields) {
        type += fmt::format("{}{} {}", type.empty() ? "" : ",", field.type, field.name);
        base::append(words, TRY(word(field)));
    }
    type = fmt::format("{}({})", name, type);
    return base::keccak256({base::keccak256(base::bytes_of(type)), words});
}

std::string_view chain_name(Network network)
{
    return network == Network::Mainnet ? "Mainnet" : "Testnet";
}

// Without a leader this is a null node, which packs as 0xc0 but is refused as an address field by
// word().
Node leader(const Request& request)
{
    return request.leader ? Node(*request.leader) : Node();
}

} // namespace

// Calls itself for nested lists and maps. On failure `out` keeps what was written so far, so it
// must not be used then.
Result<void> pack(const Node& node, Bytes& out)
{
    switch (node.type()) {
    case Node::value_t::null:
        out.push_back(0xc0);
        break;
    case Node::value_t::boolean:
        out.push_back(node.get<bool>() ? 0xc3 : 0xc2);
        break;
    case Node::value_t::number_unsigned:
        pack_unsigned(node.get<std::uint64_t>(), out);
        break;
    case Node::value_t::number_integer:
        // A number of zero or more is packed as unsigned even if stored as signed, so that equal
        // numbers give equal bytes.
        if (const auto number = node.get<std::int64_t>(); number < 0)
            pack_negative(number, out);
        else
            pack_unsigned(static_cast<std::uint64_t>(number), out);
        break;
    case Node::value_t::string:
        pack_text(node.get_ref<const std::string&>(), out);
        break;
    case Node::value_t::array:
        pack_count(0x90, 0xdc, node.size(), out);
        for (const auto& item : node)
            TRY(pack(item, out));
        break;
    case Node::value_t::object:
        pack_count(0x80, 0xde, node.size(), out);
        // Keys are written in the order in which the tree holds them. Sorting them here would
        // change the hash.
        for (const auto& [key, value] : node.get_ref<const Node::object_t&>()) {
            pack_text(key, out);
            TRY(pack(value, out));
        }
        break;
    default:
        return bad("noninteger msgpack");
    }
    return {};
}

Result<base::Digest> action_hash(const Node& node, const Request& request)
{
    Bytes hashed;
    TRY(pack(node, hashed));
    base::append(hashed, base::big_endian(request.nonce));
    // The byte tells whether a vault follows, so that a hash with a vault can't be read as one
    // without.
    hashed.push_back(request.vault_address ? 1 : 0);
    if (request.vault_address)
        base::append(hashed, TRY(unhex<20>(*request.vault_address)));
    // Without an expiry nothing at all is appended, not even the zero byte.
    if (request.expires_after) {
        hashed.push_back(0);
        base::append(hashed, base::big_endian(*request.expires_after));
    }
    return base::keccak256(hashed);
}

// The digest covers the two bytes 0x19 0x01, the hash of the domain and the hash of the record, in
// this order. The domain keeps a signature for one kind of record from being valid for the other.
Result<base::Digest> typed(std::string_view primary_type, std::span<const TypedField> fields, Domain domain)
{
    const bool agent = domain == Domain::Agent;
    // The chain IDs need their U suffix: a plain int would be stored as signed, and word() takes
    // only unsigned numbers.
    const TypedField domain_fields[] = {
        {"name", "string", agent ? "Exchange" : "HyperliquidSignTransaction"},
        {"version", "string", "1"},
        {"chainId", "uint256", agent ? 1337U : 421614U},
        {"verifyingContract", "address", base::prefixed_hex(base::ByteArray<20>{})},
    };
    const auto separator = TRY(struct_hash("EIP712Domain", domain_fields));
    const auto message = TRY(struct_hash(primary_type, fields));
    return base::keccak256({base::ByteArray<2>{0x19, 0x01}, separator, message});
}

// An L1 action is signed through its hash, in a small agent record. A user-signed action is signed
// field by field, so its fields are part of the record itself.
Result<base::Digest> member_digest(const Request& request, const action::Canonical& canonical)
{
    if (!canonical.user_signed) {
        if (!request.multisig)
            return bad("L1 actions require multisig");
        // The account and the leader are hashed along with the action, so an approval given for
        // one leader doesn't count under another.
        const auto approved = Node::array({request.multisig->address, leader(request), canonical.action});
        const auto connection = TRY(action_hash(approved, request));
        const TypedField fields[] = {
            {"source", "string", request.network == Network::Mainnet ? "a" : "b"},
            {"connectionId", "bytes32", base::prefixed_hex(connection)},
        };
        return typed("Agent", fields, Domain::Agent);
    }

    std::vector<TypedField> fields{{"hyperliquidChain", "string", chain_name(request.network)}};
    // A conversion is signed by the account itself, before there is a multisig or a leader to
    // name.
    if (request.role != Role::Conversion) {
        if (!request.multisig)
            return bad("missing config");
        fields.push_back({"payloadMultiSigUser", "address", request.multisig->address});
        fields.push_back({"outerSigner", "address", leader(request)});
    }
    // The declared order of the fields decides the type text and thus the digest. The canonical
    // action must hold each of these names.
    for (const auto& [name, type] : canonical.user_signed->fields)
        fields.push_back({name, type, canonical.action.at(name)});
    return typed(canonical.user_signed->primary_type, fields, Domain::UserSigned);
}

// Puts the signatures in the request's order and in normalized form. As the leader signs over
// them, the same order must be used for the digest and for the submission.
Result<Node> envelope(const Request& request, const action::Canonical& canonical)
{
    if (!request.multisig)
        return bad("missing config");
    auto signatures = Node::array();
    for (const auto& signature : request.signatures) {
        const auto [r, s, v] = TRY(signature.normalized());
        signatures.push_back({{"r", r}, {"s", s}, {"v", v}});
    }
    // 0x66eee is 421614, the chain ID of the domain for user-signed records in typed().
    return Node{
        {"type", "multiSig"},
        {"signatureChainId", "0x66eee"},
        {"signatures", std::move(signatures)},
        {"payload",
         {
             {"multiSigUser", request.multisig->address},
             {"outerSigner", leader(request)},
             {"action", canonical.action},
         }},
    };
}

// Hashes the same envelope that is submitted, but without its "type" key. The leader therefore
// signs the members' signatures too, and the nonce is covered twice: in the action hash and as a
// field.
Result<base::Digest> leader_digest(const Request& request, const action::Canonical& canonical)
{
    auto hashed = TRY(envelope(request, canonical));
    hashed.erase("type");
    const auto action = TRY(action_hash(hashed, request));
    const TypedField fields[] = {
        {"hyperliquidChain", "string", chain_name(request.network)},
        {"multiSigActionHash", "bytes32", base::prefixed_hex(action)},
        {"nonce", "uint64", request.nonce},
    };
    return typed("HyperliquidTransaction:SendMultiSig", fields, Domain::UserSigned);
}

} // namespace keldo_hypercore::encoding
