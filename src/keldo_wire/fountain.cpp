/*
 * Splits a message into equal fragments, makes numbered parts from them by XOR, and recovers the
 * message by solving for the fragments. The mixer joins the two sides: from the fragment count,
 * the checksum and a part's number it works out the same set of fragments for the encoder and the
 * decoder, so a part need not list them. The decoder is fed through add until it is complete, then
 * emptied once by take_message.
 */
#include "keldo_wire/fountain.h"

#include "base/hash.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <numeric>

namespace keldo_wire::fountain
{
namespace
{

// Xoshiro256**, seeded with a digest.
class Random
{
public:
    explicit Random(const base::Digest& seed)
    {
        for (std::size_t i = 0; i < state_.size(); ++i)
            state_[i] = base::read_big_endian<std::uint64_t>(base::ByteView(seed).subspan(8 * i));
    }

    // From 0 to 1.
    double fraction() { return static_cast<double>(next()) / 0x1p64; }

    // A number below `count`. The largest numbers of the generator round to a fraction of 1, hence the bound.
    std::uint32_t below(std::uint32_t count)
    {
        return std::min(static_cast<std::uint32_t>(fraction() * count), count - 1);
    }

private:
    std::uint64_t next()
    {
        auto& [a, b, c, d] = state_;
        const auto result = std::rotl(b * 5, 7) * 9;
        const auto shifted = b << 17;
        c ^= a;
        d ^= b;
        b ^= c;
        a ^= d;
        c ^= shifted;
        d = std::rotl(d, 45);
        return result;
    }

    std::array<std::uint64_t, 4> state_;
};

std::uint32_t take_last(std::vector<std::uint32_t>& numbers)
{
    const auto last = numbers.back();
    numbers.pop_back();
    return last;
}

// Adds bit by bit without carrying (XOR), so that adding the same bytes again subtracts them. The two have one length.
void add_to(std::span<std::uint8_t> sum, base::ByteView addend)
{
    std::size_t i = 0;
    for (; i + 8 <= sum.size(); i += 8) {
        std::uint64_t a, b;
        std::memcpy(&a, &sum[i], 8);
        std::memcpy(&b, &addend[i], 8);
        a ^= b;
        std::memcpy(&sum[i], &a, 8);
    }
    for (; i < sum.size(); ++i)
        sum[i] ^= addend[i];
}

std::uint32_t divide_up(std::uint32_t a, std::uint32_t b)
{
    return a / b + (a % b != 0);
}

// The message must not be empty, or the second division is by zero. The length is divided again by
// the count to even out the fragments: 9 bytes with a limit of 8 make 2 fragments of 5, not one of
// 8 and one of 1.
Layout layout_of(base::ByteView message, std::uint32_t max_fragment_length)
{
    const auto length = static_cast<std::uint32_t>(message.size());
    const auto count = divide_up(length, max_fragment_length);
    return {count, divide_up(length, count), length, base::crc32(message)};
}

} // namespace

// Prepares to draw the number of fragments in a part, where n is drawn with weight 1/n, by Vose's alias method. Both
// sides must draw alike, so the order in which its two lists are filled and emptied can't be changed.
Mixer::Mixer(std::uint32_t fragment_count, std::uint32_t checksum)
    : count_(fragment_count), checksum_(checksum), probability_(fragment_count, 1.0), alias_(fragment_count)
{
    std::vector<double> weights(count_);
    for (std::uint32_t i = 0; i < count_; ++i)
        weights[i] = 1.0 / (i + 1);
    // Scales the weights to a mean of 1. For 2 fragments, 1 and 0.5 become 4/3 and 2/3: entry 1
    // keeps 2/3 and gives the rest to entry 0, so one fragment is drawn with chance 2/3 and two
    // with 1/3.
    const double total = std::accumulate(weights.begin(), weights.end(), 0.0);
    for (auto& weight : weights)
        weight = weight * count_ / total;

    std::vector<std::uint32_t> small, large;
    for (std::uint32_t i = count_; i-- > 0;)
        (weights[i] < 1 ? small : large).push_back(i);
    while (!small.empty() && !large.empty()) {
        const auto poor = take_last(small);
        const auto rich = take_last(large);
        probability_[poor] = weights[poor];
        alias_[poor] = rich;
        weights[rich] += weights[poor] - 1;
        (weights[rich] < 1 ? small : large).push_back(rich);
    }
}

Mixer::Mix Mixer::operator()(std::uint32_t sequence) const
{
    Mix mix;
    // Part 1 is fragment 0. A sequence of 0 would wrap round and make `set` throw.
    if (sequence <= count_)
        return mix.set(sequence - 1);

    Random random(base::sha256({base::big_endian(sequence), base::big_endian(checksum_)}));
    const auto drawn = random.below(count_);
    const auto size = (random.fraction() < probability_[drawn] ? drawn : alias_[drawn]) + 1;

    // Draws without repeats. Erasing keeps the order of the rest, on which later draws depend, so
    // a swap with the last entry would give other mixes.
    std::vector<std::uint16_t> left(count_);
    std::iota(left.begin(), left.end(), std::uint16_t{0});
    for (std::uint32_t i = 0; i < size; ++i) {
        const auto chosen = left.begin() + random.below(static_cast<std::uint32_t>(left.size()));
        mix.set(*chosen);
        left.erase(chosen);
    }
    return mix;
}

Encoder::Encoder(base::ByteView message, std::uint32_t max_fragment_length)
    : layout_(layout_of(message, max_fragment_length)), mixer_(layout_.fragment_count, layout_.checksum)
{
    const auto padded = std::size_t{layout_.fragment_count} * layout_.fragment_length;
    fragments_.reserve(padded);
    base::append(fragments_, message);
    fragments_.resize(padded);
}

base::Bytes Encoder::part(std::uint32_t sequence) const
{
    const auto mix = mixer_(sequence);
    const std::size_t length = layout_.fragment_length;
    base::Bytes content(length);
    for (std::uint32_t i = 0; i < layout_.fragment_count; ++i) {
        if (mix[i])
            add_to(content, base::ByteView(fragments_).subspan(i * length, length));
    }
    return content;
}

Decoder::Decoder(const Layout& layout)
    : layout_(layout),
      mixer_(layout.fragment_count, layout.checksum),
      equations_(layout.fragment_count),
      sums_(std::size_t{layout.fragment_count} * layout.fragment_length)
{
}

std::span<std::uint8_t> Decoder::sum(std::uint32_t equation)
{
    const std::size_t length = layout_.fragment_length;
    return std::span(sums_).subspan(equation * length, length);
}

void Decoder::add(std::uint32_t sequence, base::ByteView content)
{
    auto mix = mixer_(sequence);
    auto rest = base::copy(content);
    // Removes the fragments that already have an equation. One pass is enough, since equation i
    // contains no other fragment that has one.
    for (std::uint32_t i = 0; i < layout_.fragment_count; ++i) {
        if (mix[i] && equations_[i].any()) {
            mix ^= equations_[i];
            add_to(rest, sum(i));
        }
    }
    if (mix.none())
        return; // it says nothing new

    std::uint32_t determined = 0;
    while (!mix[determined])
        ++determined;
    // Removes the new fragment from the older equations, which keeps the rule that only its own
    // equation contains it. An equation down to one fragment is never touched again, so known_
    // counts it once. With parts {0, 1} and then {0}, the second becomes {1}, equation 0 shrinks
    // to {0}, and known_ goes from 0 to 2.
    for (std::uint32_t i = 0; i < layout_.fragment_count; ++i) {
        if (!equations_[i][determined])
            continue;
        equations_[i] ^= mix;
        add_to(sum(i), rest);
        known_ += equations_[i].count() == 1;
    }
    equations_[determined] = mix;
    std::ranges::copy(rest, sum(determined).begin());
    known_ += mix.count() == 1;
}

std::optional<base::Bytes> Decoder::take_message()
{
    // Cuts off the zero padding, which the checksum doesn't cover.
    sums_.resize(layout_.message_length);
    if (base::crc32(sums_) != layout_.checksum)
        return std::nullopt;
    return std::move(sums_);
}

} // namespace keldo_wire::fountain
