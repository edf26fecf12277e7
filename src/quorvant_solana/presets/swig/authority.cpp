/*
 * Turns the bytes of a wallet authority, and of the proof sent with an instruction, into labelled
 * rows. Authorities are looked up in a table by type and length, and the entry found says which
 * bytes to cut out and how to print them. A proof starts with a slot and a counter; what follows
 * is read either as an inline signature or as an account index with optional passkey data. An
 * authority that fits no entry adds no rows, which swig_wallet.cpp takes as the sign to mark it
 * undecoded.
 */
#include "quorvant_solana/presets/swig/authority.h"

#include "base/base58.h"
#include "base/hash.h"
#include "base/hex.h"
#include "quorvant/field_builders.h"
#include "quorvant_solana/presets/swig/webauthn.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <optional>
#include <string_view>

#include <fmt/format.h>

namespace quorvant_solana::presets::swig
{
namespace
{

using namespace quorvant::field_builders;

enum class Form : std::uint8_t { None, Key, Hex, EthereumAddress, Slots };

// A slice of the authority's bytes and how to print it. Entries with fewer than four members leave
// the others at Form::None, which append_authority skips.
struct Member {
    std::string_view label;
    Form form = Form::None;
    std::size_t offset = 0;
    std::size_t size = 0;
};

// The size is part of the match, so one type can have several layouts: type 3 stands below with
// 33, 64 and 65 bytes.
struct Authority {
    std::uint16_t type;
    std::size_t size;
    std::array<Member, 4> members;
};

constexpr std::string_view uncompressed = "Secp256k1 Public Key (uncompressed hex)";
constexpr std::string_view ethereum = "Derived EVM Address";
constexpr std::string_view session_length = "Max Session Length (slots)";

// A member's offset plus size must stay within its entry's size, since append_authority cuts
// without another check. Type 6 has a gap: the key ends at 33, the session key runs from 40 to 71,
// and the slots fill 72 to 79.
constexpr Authority authorities[] = {
    {1, 32, {{{"Authority Public Key", Form::Key, 0, 32}}}},
    {2,
     72,
     {{{"Root Authority Public Key", Form::Key, 0, 32},
       {"Initial Session Key", Form::Key, 32, 32},
       {session_length, Form::Slots, 64, 8}}}},
    {3, 33, {{{"Secp256k1 Public Key (compressed hex)", Form::Hex, 0, 33}}}},
    {3, 64, {{{uncompressed, Form::Hex, 0, 64}, {ethereum, Form::EthereumAddress, 0, 64}}}},
    {3, 65, {{{uncompressed, Form::Hex, 1, 64}, {ethereum, Form::EthereumAddress, 1, 64}}}},
    {4,
     104,
     {{{uncompressed, Form::Hex, 0, 64},
       {ethereum, Form::EthereumAddress, 0, 64},
       {"Session Key (hex)", Form::Hex, 64, 32},
       {session_length, Form::Slots, 96, 8}}}},
    {5, 33, {{{"Secp256r1 Public Key (compressed hex)", Form::Hex, 0, 33}}}},
    {6,
     80,
     {{{"Secp256r1 Public Key (compressed hex)", Form::Hex, 0, 33},
       {"Session Key (hex)", Form::Hex, 40, 32},
       {session_length, Form::Slots, 72, 8}}}},
};

std::string text_of(base::ByteView bytes, Form form)
{
    switch (form) {
    case Form::Key:
        return base::base58(bytes);
    case Form::Hex:
        return base::hex(bytes);
    case Form::EthereumAddress:
        // The address is the last 20 bytes of the hash of the 64 key bytes. A leading 4 must not
        // be hashed with them, so the 65-byte layout starts at offset 1.
        return base::prefixed_hex(base::ByteView(base::keccak256(bytes)).last(20));
    case Form::Slots:
        return std::to_string(base::read_little_endian<std::uint64_t>(bytes));
    case Form::None:
        break;
    }
    return {};
}

// The slot takes bytes 0 to 7 and the counter bytes 8 to 11, so the proof itself starts at 12.
constexpr std::size_t signature_start = 12;
constexpr std::size_t signature_size = 65;

// A Secp256k1 key's signature stands in the payload itself. A Secp256r1 key's stands in another instruction. Then the
// payload holds an account's index, which four reserved bytes and a passkey's data may follow.
bool holds_signature(base::ByteView payload)
{
    // Passkey data can also reach 77 bytes, so length alone can't tell the two apart. These are
    // bytes 13 to 18 of a passkey's payload: four reserved zeros, then the kind 1 in
    // little-endian.
    constexpr std::uint8_t passkey[] = {0, 0, 0, 0, 1, 0};
    return payload.size() >= signature_start + signature_size &&
           !base::equal(payload.subspan(13, std::size(passkey)), passkey);
}

Rows show_signature(base::ByteView payload)
{
    const auto prefix = payload.subspan(signature_start + signature_size);
    Rows rows{
        create_text_field("Authority Signature (hex)", base::hex(payload.subspan(signature_start, signature_size)))};
    if (!prefix.empty())
        rows.push_back(create_text_field("Signed Message Prefix (hex)", base::hex(prefix)));
    return rows;
}

// Nothing when the passkey's data can't be read.
std::optional<Rows> show_passkey(base::ByteView payload)
{
    // Byte 12 is there because append_authentication stops at payloads of 12 bytes or fewer.
    Rows rows{create_text_field("Authority Instruction Account Index", std::to_string(payload[12]))};
    if (payload.size() < 17)
        return rows;
    const auto reserved = payload.subspan(13, 4);
    if (std::ranges::any_of(reserved, [](std::uint8_t byte) { return byte != 0; }))
        rows.push_back(create_text_field("Authority Reserved (hex)", base::hex(reserved)));
    if (payload.size() < 19)
        return rows;
    const auto kind = base::read_little_endian<std::uint16_t>(payload.subspan(17));
    rows.push_back(
        create_text_field("Authority Authentication Kind", kind == 1 ? "WebAuthn" : fmt::format("Unknown ({})", kind)));
    if (kind != 1)
        return rows;
    // The two bytes of the kind are passed along, since the decoder counts its offsets from them.
    const auto details = decode_webauthn_payload(payload.subspan(17));
    if (!details)
        return std::nullopt;
    std::ranges::copy(*details, std::back_inserter(rows));
    return rows;
}

} // namespace

void append_authority(Rows& rows, std::uint16_t type, base::ByteView authority)
{
    const auto* known = std::ranges::find_if(
        authorities, [&](const Authority& row) { return row.type == type && row.size == authority.size(); });
    // A 65-byte key must start with 4, the mark of an uncompressed point. With another first byte
    // no rows are added.
    if (known == std::end(authorities) || (authority.size() == 65 && authority[0] != 4))
        return;
    for (const auto& member : known->members) {
        if (member.form != Form::None)
            rows.push_back(
                create_text_field(member.label, text_of(authority.subspan(member.offset, member.size), member.form)));
    }
}

void append_authentication(Rows& rows, base::ByteView payload)
{
    if (payload.empty())
        return;
    rows.push_back(create_text_field("Authority Payload (hex)", base::hex(payload)));
    if (payload.size() <= signature_start)
        return;
    // Decoded before the slot and the counter are added, so that unreadable passkey data leaves
    // just the hex row and not half a proof.
    const auto details = holds_signature(payload) ? show_signature(payload) : show_passkey(payload);
    if (!details)
        return;
    rows.push_back(
        create_text_field("Authority Slot", std::to_string(base::read_little_endian<std::uint64_t>(payload))));
    rows.push_back(create_text_field("Authority Counter",
                                     std::to_string(base::read_little_endian<std::uint32_t>(payload.subspan(8)))));
    std::ranges::copy(*details, std::back_inserter(rows));
}

} // namespace quorvant_solana::presets::swig
