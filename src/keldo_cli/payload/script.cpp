#include "keldo_cli/payload/script.h"

#include "base/hash.h"

#include <algorithm>

namespace keldo_cli::payload::script
{

bool has_push(ByteView script, ByteView bytes)
{
    base::Bytes pushed{static_cast<std::uint8_t>(bytes.size())};
    base::append(pushed, bytes);
    return !std::ranges::search(script, pushed).empty();
}

bool has_form(ByteView script, std::initializer_list<std::uint8_t> front, std::size_t size)
{
    return script.size() == size && std::ranges::equal(front, script.first(front.size()));
}

std::optional<ByteView> behind_hash(ByteView output, std::optional<ByteView> redeem_script)
{
    if (!has_form(output, {0xa9, 20}, 23))
        return output;
    if (!redeem_script || !base::equal(base::hash160(*redeem_script), output.subspan(2, 20)))
        return std::nullopt;
    return redeem_script;
}

bool can_spend(ByteView key, std::optional<ByteView> script)
{
    return script && script->size() <= max_size && (has_push(*script, key) || has_push(*script, base::hash160(key)));
}

std::vector<ByteView> pushes(ByteView script)
{
    constexpr std::uint8_t longest = 0x4b, with_one_byte = 0x4c, with_two_bytes = 0x4d;
    std::vector<ByteView> found;
    base::Cursor rest(script);
    while (const auto code = rest.take(1)) {
        std::optional<std::uint64_t> size = code->front();
        if (code->front() == with_one_byte)
            size = rest.take_little_endian<std::uint8_t>();
        else if (code->front() == with_two_bytes)
            size = rest.take_little_endian<std::uint16_t>();
        else if (code->front() > longest)
            continue;
        const auto bytes = size ? rest.take(*size) : std::nullopt;
        if (!bytes)
            break;
        found.push_back(*bytes);
    }
    return found;
}

} // namespace keldo_cli::payload::script
