/*
 * Answers questions about a script from its bytes alone: its form, the keys it names, the number
 * of signatures it needs and the data it pushes. Nothing is executed, so the results rest on known
 * layouts and byte patterns. Views that are returned point into the scripts that were passed in,
 * which have to outlive them.
 */
#include "keldo_cli/payload/script.h"

#include "base/hash.h"

#include <algorithm>

namespace keldo_cli::payload::script
{
namespace
{

// Whether a script pushes these bytes, of which there may be at most 75.
bool has_push(ByteView script, ByteView bytes)
{
    // A push of up to 75 bytes is its length followed by the bytes, so a key of 33 bytes is looked
    // for as 0x21 and the key.
    base::Bytes pushed{static_cast<std::uint8_t>(bytes.size())};
    base::append(pushed, bytes);
    return !std::ranges::search(script, pushed).empty();
}

} // namespace

bool has_form(ByteView script, std::initializer_list<std::uint8_t> front, std::size_t size)
{
    // The size is compared first, because `first` may not reach beyond the script. Bytes behind
    // `front` are not compared.
    return script.size() == size && std::ranges::equal(front, script.first(front.size()));
}

std::optional<ByteView> behind_hash(ByteView output, std::optional<ByteView> redeem_script)
{
    // A script hash output has 23 bytes: 0xa9, the length 20, the hash and one closing byte. The
    // hash therefore starts at offset 2.
    if (!has_form(output, {0xa9, 20}, 23))
        return output;
    if (!redeem_script || !base::equal(base::hash160(*redeem_script), output.subspan(2, 20)))
        return std::nullopt;
    return redeem_script;
}

bool names(ByteView script, ByteView key)
{
    return has_push(script, key) || has_push(script, base::hash160(key));
}

bool can_spend(ByteView key, std::optional<ByteView> script)
{
    return script && script->size() <= max_size && names(*script, key);
}

// The number stands before the keys, but after them in Taproot's scripts. These push and check one key after the other,
// so they begin with a key.
std::optional<std::size_t> multisig_threshold(ByteView script)
{
    constexpr std::uint8_t check_multisig = 0xae, equal = 0x9c, key_size = 32, before_one = 0x50, sixteen = 0x60;
    // Both layouts need a first byte and two last ones; this also keeps `front` and `size() - 2`
    // valid.
    if (script.size() < 3)
        return std::nullopt;
    const bool is_taproot = script.front() == key_size && script.back() == equal;
    const auto number = is_taproot ? script[script.size() - 2] : script.front();
    // The numbers 1 to 16 are the codes 0x51 to 0x60. A script that begins with 0x52 and ends with
    // 0xae needs 0x52 - 0x50 = 2 signatures.
    if ((!is_taproot && script.back() != check_multisig) || number <= before_one || number > sixteen)
        return std::nullopt;
    return number - before_one;
}

std::vector<ByteView> pushes(ByteView script)
{
    constexpr std::uint8_t longest = 0x4b, with_one_byte = 0x4c, with_two_bytes = 0x4d;
    std::vector<ByteView> found;
    base::Cursor rest(script);
    while (const auto code = rest.take(1)) {
        // Codes up to 0x4b are the size itself. After 0x4d the size takes two bytes, low one
        // first: 08 02 means 520.
        std::optional<std::uint64_t> size = code->front();
        if (code->front() == with_one_byte)
            size = rest.take_little_endian<std::uint8_t>();
        else if (code->front() == with_two_bytes)
            size = rest.take_little_endian<std::uint16_t>();
        else if (code->front() > longest)
            continue;
        const auto bytes = size ? rest.take(*size) : std::nullopt;
        // A push that runs past the end stops the reading, and what was found before it is still
        // returned.
        if (!bytes)
            break;
        found.push_back(*bytes);
    }
    return found;
}

} // namespace keldo_cli::payload::script
