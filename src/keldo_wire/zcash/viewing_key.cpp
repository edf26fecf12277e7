#include "keldo_wire/zcash/viewing_key.h"

#include "base/bech32.h"
#include "keldo_wire/zcash/f4jumble.h"
#include "keldo_wire/zcash/shielded_keys.h"

namespace keldo_wire::zcash
{
namespace
{

enum Typecode : std::uint64_t { P2pkh = 0, P2sh = 1, Sapling = 2, Orchard = 3 };

// A reader that doesn't know an item with one of these codes must refuse the key instead of skipping the item.
constexpr std::uint64_t first_binding_typecode = 0xe0;
constexpr std::uint64_t last_binding_typecode = 0xfc;

constexpr std::uint64_t max_compact_size = 0x0200'0000;
constexpr std::size_t padding_size = 16;

struct Item {
    std::uint64_t typecode;
    base::ByteView content;
};

// A number in the shortest of its forms: one byte, or a marker with two, four or eight bytes behind it.
std::optional<std::uint64_t> take_compact_size(base::Cursor& input)
{
    const auto first = input.take_little_endian<std::uint8_t>();
    if (!first || *first < 253)
        return first;
    const auto wide = [](auto number, std::uint64_t least) -> std::optional<std::uint64_t> {
        return number && *number >= least && *number <= max_compact_size ? std::optional<std::uint64_t>(*number)
                                                                         : std::nullopt;
    };
    if (*first == 253)
        return wide(input.take_little_endian<std::uint16_t>(), 253);
    if (*first == 254)
        return wide(input.take_little_endian<std::uint32_t>(), 0x1'0000);
    return std::nullopt; // what needs eight bytes is above the limit
}

std::optional<Item> take_item(base::Cursor& input)
{
    const auto typecode = take_compact_size(input);
    const auto size = typecode ? take_compact_size(input) : std::nullopt;
    const auto content = size ? input.take(*size) : std::nullopt;
    return content ? std::optional(Item{*typecode, *content}) : std::nullopt;
}

std::optional<base::bip32::ExtendedKey> transparent_key(base::ByteView content)
{
    if (content.size() != 32 + 33)
        return std::nullopt;
    const auto key = base::secp256k1::compress(content.subspan(32));
    return key ? std::optional(base::bip32::ExtendedKey{*key, base::to_array<32>(content)}) : std::nullopt;
}

// Takes an item into the key; false when the item makes the whole key invalid.
bool add(ViewingKey& key, const Item& item)
{
    switch (item.typecode) {
    case P2pkh:
        key.transparent = transparent_key(item.content);
        return key.transparent.has_value();
    case Sapling:
        return key.sapling = is_sapling_viewing_key(item.content);
    case Orchard:
        return key.orchard = is_orchard_viewing_key(item.content);
    default:
        return item.typecode < first_binding_typecode || item.typecode > last_binding_typecode;
    }
}

// The bytes that the text carries, without the padding that repeats its prefix.
std::optional<base::Bytes> unwrap(std::string_view text, std::string_view prefix)
{
    const auto read = base::unbech32(text);
    if (!read || read->checksum != base::Bech32Checksum::Bech32m || read->prefix != prefix)
        return std::nullopt;
    const auto jumbled = base::from_five_bits(read->words);
    auto bytes = jumbled ? unjumble(*jumbled) : std::nullopt;
    base::Bytes padding = base::copy(base::bytes_of(prefix));
    padding.resize(padding_size);
    if (!bytes || !base::equal(base::ByteView(*bytes).last(padding_size), padding))
        return std::nullopt;
    bytes->resize(bytes->size() - padding_size);
    return bytes;
}

} // namespace

std::optional<ViewingKey> ViewingKey::parse(std::string_view text, Network network)
{
    const auto bytes = unwrap(text, network == Network::Main ? "uview" : "uviewtest");
    if (!bytes)
        return std::nullopt;

    ViewingKey key;
    std::optional<std::uint64_t> last;
    for (base::Cursor input(*bytes); !input.done();) {
        const auto item = take_item(input);
        const bool in_order = item && (!last || item->typecode > *last);
        const bool two_transparent = item && item->typecode == P2sh && last == P2pkh;
        if (!in_order || two_transparent || !add(key, *item))
            return std::nullopt;
        last = item->typecode;
    }
    // A key that sees only transparent addresses is invalid.
    return last && *last > P2sh ? std::optional(key) : std::nullopt;
}

} // namespace keldo_wire::zcash
