/*
 * Shows who signs a Cosmos document and checks that the given account is one of them. show_signer
 * turns a single signer info into rows for its key, its sign mode and its sequence. check_signer
 * walks through the signer infos and accepts the document if the account's own key turns up in
 * exactly one of them with direct mode. For that, signs looks for the account as a sole key or as
 * a member of a multisig key, and is_direct or is_direct_member then reads the mode. Both paths
 * read the same field tables.
 */
#include "keldo_decode/cosmos/signers.h"

#include "base/hash.h"
#include "base/hex.h"
#include "keldo_decode/cosmos/catalogue.h"

#include <algorithm>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace keldo_decode::cosmos
{
namespace
{

using namespace review;
using base::ByteView;

constexpr Field bit_array_fields[] = {{1, Type::Uint32, "extra_bits_stored"}, {2, Type::Bytes, "elems"}};
constexpr Table bit_array{bit_array_fields};

constexpr Field single_fields[] = {{1, Type::Int32, "mode"}};
constexpr Table single{single_fields};

// Declared ahead because the two tables refer to each other: a multisig mode holds a list of mode
// infos, and each of those may be a multisig mode again.
extern const Table mode_info;
constexpr Field multi_fields[] = {
    {1, Type::Record, "bitarray", "", Show::Hidden, &bit_array},
    {2, Type::Record, "mode_infos", "", Show::Hidden, &mode_info, true},
};
constexpr Table multi{multi_fields};

constexpr Field mode_info_fields[] = {
    {1, Type::Record, "single", "", Show::Hidden, &single},
    {2, Type::Record, "multi", "", Show::Hidden, &multi},
};
constexpr Table mode_info{mode_info_fields, true};

constexpr Field signer_info_fields[] = {
    {1, Type::Record, "public_key", "", Show::Hidden, &any},
    {2, Type::Record, "mode_info", "", Show::Hidden, &mode_info},
    {3, Type::Uint64, "sequence", "Sequence"},
};

constexpr Field key_fields[] = {{1, Type::Bytes, "key"}};
constexpr Table key_bytes{key_fields};

constexpr Field multisig_fields[] = {
    {1, Type::Uint32, "threshold"},
    {2, Type::Record, "public_keys", "", Show::Hidden, &any, true},
};
constexpr Table multisig_key{multisig_fields};

constexpr std::string_view secp256k1_url = "/cosmos.crypto.secp256k1.PubKey";
constexpr std::string_view ml_dsa65_url = "/cosmos.crypto.mldsa65.PubKey";
constexpr std::string_view multisig_url = "/cosmos.crypto.multisig.LegacyAminoPubKey";
constexpr std::uint64_t direct_mode = 1;

// A number that has no name here still gets a text: 127 gives "legacy amino JSON", while 5 gives
// "mode 5".
std::string mode_name(std::int64_t mode)
{
    constexpr std::pair<std::int64_t, std::string_view> names[] = {
        {1, "direct"}, {2, "textual"}, {3, "direct aux"}, {127, "legacy amino JSON"}, {191, "EIP-191"},
    };
    const auto* name = std::ranges::find(names, mode, &std::pair<std::int64_t, std::string_view>::first);
    return name == std::end(names) ? fmt::format("mode {}", mode) : std::string(name->second);
}

void show_single_key(const Record& key, std::string_view label, Rows& rows)
{
    const auto url = key.text(1);
    const bool is_secp256k1 = url == secp256k1_url;
    // Any other type of key goes into an unknown row with its URL and raw bytes. That covers a
    // multisig key inside a multisig key too, since show_key calls this function for members and
    // not itself.
    if (!is_secp256k1 && url != ml_dsa65_url)
        return rows.unknown(label, fmt::format("{} {}", url, base::prefixed_hex(key.bytes(2))));
    const auto record = exact(key.bytes(2), key_bytes, "key");
    if (!record)
        return rows.unknown(label, fmt::format("malformed {} key {}", is_secp256k1 ? "secp256k1" : "ml-dsa-65",
                                               base::prefixed_hex(key.bytes(2))));
    const auto bytes = record->bytes(1);
    // A secp256k1 key is written out whole. An ML-DSA-65 key is far too long for a row, so its
    // size and SHA-256 hash stand for it.
    rows.push(label, is_secp256k1 ? "secp256k1 " + base::hex(bytes)
                                  : fmt::format("ml-dsa-65 ({} bytes, sha256 {})", bytes.size(),
                                                base::hex(base::sha256(bytes))));
}

void show_key(const Record& key, std::string_view label, Rows& rows)
{
    if (key.text(1) != multisig_url)
        return show_single_key(key, label, rows);
    const auto record = exact(key.bytes(2), multisig_key, "multisig key");
    if (!record)
        return rows.unknown(label, "malformed multisig key " + base::prefixed_hex(key.bytes(2)));
    const auto members = record->list(2);
    // A threshold of 2 with three keys reads "multisig 2 of 3", followed by a row each for Member
    // 1, Member 2 and Member 3.
    rows.push(label, fmt::format("multisig {} of {}", record->integer(1), members.size()));
    for (std::size_t i = 0; i < members.size(); ++i)
        show_single_key(proto::read(members[i], any), join(label, fmt::format("Member {}", i + 1)), rows);
}

std::string mode_of(ByteView mode)
{
    return mode_name(static_cast<std::int64_t>(proto::read(mode, single).integer(1)));
}

// Which members of a multisig key sign, as a row of bits, and how each of them does.
void show_members(ByteView members, std::string_view label, Rows& rows)
{
    const auto record = proto::read(members, multi);
    const auto bits = proto::read(record.bytes(1), bit_array);
    std::vector<std::string> modes;
    for (const auto item : record.list(2)) {
        const auto mode = proto::read(item, mode_info);
        // A member that has no single mode, such as one with a nested multisig mode, turns the
        // whole entry into one unknown row of raw bytes. The modes gathered so far are dropped, so
        // no partial list is shown.
        if (!mode.has(1))
            return rows.unknown(label, "multisig " + base::prefixed_hex(members));
        modes.push_back(mode_of(mode.bytes(1)));
    }
    // With the bits 0xa0, of which 3 count, and two direct modes, the row reads "multisig, by the
    // members 0xa0 (3 in the last byte): direct, direct".
    const auto bits_text = fmt::format("{} ({} in the last byte)", base::prefixed_hex(bits.bytes(2)), bits.integer(1));
    rows.push(label, fmt::format("multisig, by the members {}: {}", bits_text, fmt::join(modes, ", ")));
}

bool is_key(const Record& key, const AccountRef& account)
{
    // The account's vault decides which type of key it must have: ML-DSA-65 with a vault,
    // secp256k1 without. The type is compared before the bytes, so equal bytes under another type
    // are no match.
    if (key.text(1) != (account.vault == nullptr ? secp256k1_url : ml_dsa65_url))
        return false;
    // A key that can't be read counts as somebody else's here and isn't an error.
    const auto record = exact(key.bytes(2), key_bytes, "key");
    return record && base::equal(record->bytes(1), account.public_key);
}

bool is_direct(ByteView mode)
{
    const auto info = proto::read(mode, mode_info);
    // A mode info that holds a multisig mode gives false, so a sole key has to come with a single
    // mode.
    return info.has(1) && proto::read(info.bytes(1), single).integer(1) == direct_mode;
}

// A multisig key has a mode only for each member that signs, and a row of bits says which members these are.
bool is_direct_member(ByteView mode, std::size_t member)
{
    const auto record = proto::read(proto::read(mode, mode_info).bytes(2), multi);
    const auto bits = proto::read(record.bytes(1), bit_array).bytes(2);
    // Bits count from the high end of each byte: member 0 is 0x80 of the first byte and member 9
    // is 0x40 of the second. A member beyond the last byte doesn't sign.
    const auto is_signer = [&](std::size_t i) { return i / 8 < bits.size() && (bits[i / 8] & (0x80 >> i % 8)) != 0; };
    // This is false and not an empty optional, so check_signer refuses the document when the
    // account belongs to the key but its bit isn't set.
    if (!is_signer(member))
        return false;
    // The modes are packed without gaps, so a member's mode stands behind those of the earlier
    // members that sign. With the bits 0xa0, member 2 has only member 0 signing before it and
    // takes the mode at place 1.
    std::size_t place = 0;
    for (std::size_t i = 0; i < member; ++i)
        place += is_signer(i) ? 1 : 0;
    const auto modes = record.list(2);
    // There may be fewer modes than set bits, so the place is checked before it is used.
    return place < modes.size() && is_direct(modes[place]);
}

// Whether the account signs here in direct mode; nothing when it doesn't sign here at all.
Result<std::optional<bool>> signs(const Record& signer, const AccountRef& account)
{
    // Without a key there is nothing to compare. check_signer deals with a lone signer of this
    // kind before it gets here.
    if (!signer.has(1))
        return std::nullopt;
    const auto key = proto::read(signer.bytes(1), any);
    if (is_key(key, account))
        return is_direct(signer.bytes(2));
    if (key.text(1) != multisig_url)
        return std::nullopt;
    std::optional<std::size_t> member;
    const auto members = TRY(exact(key.bytes(2), multisig_key, "multisig key")).list(2);
    for (std::size_t i = 0; i < members.size(); ++i) {
        if (!is_key(proto::read(members[i], any), account))
            continue;
        // With the key listed twice, it would be open which bit and which mode are the account's.
        if (member)
            return unsupported("this account is a multisig member more than once");
        member = i;
    }
    return member ? std::optional(is_direct_member(signer.bytes(2), *member)) : std::nullopt;
}

} // namespace

// The header declares this table extern, which gives it external linkage in spite of constexpr. It
// therefore stands outside the unnamed namespace, though its fields can stay inside.
constexpr Table signer_info{signer_info_fields};

void show_signer(const Record& signer, std::string_view prefix, Rows& rows)
{
    const auto key_label = join(prefix, "Public key");
    if (signer.has(1))
        show_key(proto::read(signer.bytes(1), any), key_label, rows);
    else
        rows.push(key_label, "not included (already on chain)");

    const auto mode_label = join(prefix, "Sign mode");
    const auto mode = proto::read(signer.bytes(2), mode_info);
    if (mode.has(1))
        rows.push(mode_label, mode_of(mode.bytes(1)));
    else if (mode.has(2))
        show_members(mode.bytes(2), mode_label, rows);
    else
        rows.unknown(mode_label, "missing");
    rows.push(join(prefix, "Sequence"), fmt::to_string(signer.integer(3)));
}

Result<void> check_signer(std::span<const ByteView> signers, const AccountRef& account)
{
    bool is_found = false;
    for (const auto item : signers) {
        const auto signer = proto::read(item, signer_info);
        // A lone signer whose key is on the chain already is taken to be the account.
        const auto direct = signers.size() == 1 && !signer.has(1) ? std::optional(is_direct(signer.bytes(2)))
                                                                  : TRY(signs(signer, account));
        // This signer info belongs to another party, whose mode doesn't matter here.
        if (!direct)
            continue;
        if (!*direct)
            return unsupported("this account's signer info is not SIGN_MODE_DIRECT");
        if (is_found)
            return unsupported("this account is in more than one signer info");
        is_found = true;
    }
    // An empty list of signers ends here as well.
    if (!is_found)
        return refuse(DecodeError::Kind::NothingToSign);
    return {};
}

} // namespace keldo_decode::cosmos
