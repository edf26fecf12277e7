/*
 * Decodes the passkey part of a proof: authenticator data, the order of the client data's fields,
 * and the origin packed with a Huffman code. The lengths are checked against the payload first,
 * then the tree's size, and then the tree is walked bit by bit to restore the origin. The first
 * problem ends the decoding with a reason, which show_passkey in authority.cpp drops along with
 * the decoded rows.
 */
#include "quorvant_solana/presets/swig/webauthn.h"

#include "base/base64.h"
#include "base/result.h"
#include "base/text.h"
#include "quorvant/field_builders.h"
#include "quorvant_solana/arg_rendering.h"

namespace quorvant_solana::presets::swig
{
namespace
{

using namespace quorvant::field_builders;

template<class T>
using Result = std::expected<T, std::string>;

constexpr std::size_t node_size = 3; // 0 and the character of a leaf, or 1 and the places of two children

// A text in which frequent bytes are short. Its tree comes with it, the root last.
Result<std::string> decode_huffman(base::ByteView tree, base::ByteView encoded, std::size_t length)
{
    // The tree must hold at least one node, or this wraps around. The caller rejects an empty tree
    // and a size that isn't a multiple of 3.
    const auto root = tree.size() / node_size - 1;
    const auto is_leaf = [&](std::size_t node) { return tree[node * node_size] == 0; };
    std::string text;
    auto node = root;
    // Stops at the full length, so padding bits in the last byte are ignored. With leaf a as node
    // 0, leaf b as node 1 and a root over both, the byte 0x40 and length 2 give "ab".
    for (std::size_t bit = 0; bit < 8 * encoded.size() && text.size() < length; ++bit) {
        // True only when the root itself is a leaf, since the walk returns to the root after every
        // leaf.
        if (is_leaf(node))
            return std::unexpected("Unexpected leaf node in Huffman tree traversal");
        const bool is_set = (encoded[bit / 8] >> (7 - bit % 8) & 1) != 0;
        node = tree[node * node_size + 1 + is_set];
        // Must come before the leaf test below, which would otherwise read past the end of the
        // tree.
        if (node > root)
            return std::unexpected("Huffman traversal exceeded node count");
        if (is_leaf(node)) {
            text += static_cast<char>(tree[node * node_size + 1]);
            node = root;
        }
    }
    if (text.size() != length)
        return std::unexpected("Decoded origin length mismatch");
    if (!base::is_utf8(text))
        return std::unexpected("WebAuthn origin contained invalid UTF-8");
    return text;
}

std::string format_web_authn_field_order(base::ByteView codes)
{
    constexpr std::string_view names[] = {"", "type", "challenge", "origin", "crossOrigin"};
    std::string text;
    for (const auto code : codes) {
        // 0 and codes above 4 have no name and are left out, so 2, 1, 0, 3 gives "challenge, type,
        // origin".
        if (code != 0 && code < std::size(names))
            text.append(text.empty() ? "" : ", ").append(names[code]);
    }
    return text.empty() ? "None" : text;
}

} // namespace

Result<Rows> decode_webauthn_payload(base::ByteView payload)
{
    const auto word = [&](std::size_t offset) {
        return std::size_t{base::read_little_endian<std::uint16_t>(payload.subspan(offset))};
    };
    if (payload.size() < 6)
        return std::unexpected("WebAuthn payload too short");
    // The kind and this size take 4 bytes, then comes the authenticator data. Behind it stand 4
    // bytes of field order and the 16-bit lengths of the origin, the tree and the encoded text,
    // which makes 14 fixed bytes. With 37 bytes of authenticator data the tree starts at 51.
    const auto authenticator_size = word(2);
    const auto tree_start = authenticator_size + 14;
    if (payload.size() < tree_start)
        return std::unexpected("WebAuthn payload truncated");
    const auto tree_size = word(authenticator_size + 10);
    const auto encoded_size = word(authenticator_size + 12);
    // The sizes are 16-bit values held in std::size_t, so the sum can't overflow.
    if (payload.size() < tree_start + tree_size + encoded_size)
        return std::unexpected("WebAuthn payload missing huffman data");
    if (tree_size == 0 || tree_size % node_size != 0)
        return std::unexpected("Invalid WebAuthn Huffman tree");
    const auto origin =
        TRY(decode_huffman(payload.subspan(tree_start, tree_size),
                           payload.subspan(tree_start + tree_size, encoded_size), word(authenticator_size + 8)));
    return Rows{
        create_text_field("WebAuthn Authenticator Data (base64)", base::base64(payload.subspan(4, authenticator_size))),
        create_text_field("WebAuthn Field Order",
                          format_web_authn_field_order(payload.subspan(authenticator_size + 4, 4))),
        create_text_field("WebAuthn Origin", charset_safe(origin)),
        create_text_field("WebAuthn Huffman Tree Length", std::to_string(tree_size)),
        create_text_field("WebAuthn Huffman Encoded Length", std::to_string(encoded_size))};
}

} // namespace quorvant_solana::presets::swig
