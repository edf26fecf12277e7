#pragma once

#include "base/bytes.h"

#include <bitset>
#include <cstdint>
#include <optional>
#include <vector>

// A fountain code: it makes any number of parts from a message. The first parts are the fragments of the message
// themselves; every other part is the sum of some fragments. Nearly any set of as many parts as there are fragments
// gives the message back.
namespace keldo_wire::fountain
{

constexpr std::uint32_t max_fragments = 1024;

// What all parts of one message have in common.
struct Layout {
    std::uint32_t fragment_count = 0; // 1 to max_fragments
    std::uint32_t fragment_length = 0;
    std::uint32_t message_length = 0;
    std::uint32_t checksum = 0; // CRC-32 of the message

    bool operator==(const Layout&) const = default;
};

// Tells which fragments are added together in each part.
class Mixer
{
public:
    using Mix = std::bitset<max_fragments>;

    Mixer(std::uint32_t fragment_count, std::uint32_t checksum);

    // Parts are counted from 1.
    Mix operator()(std::uint32_t sequence) const;

private:
    std::uint32_t count_;
    std::uint32_t checksum_;
    std::vector<double> probability_;
    std::vector<std::uint32_t> alias_;
};

class Encoder
{
public:
    // The message isn't empty and needs at most max_fragments fragments of the length given.
    Encoder(base::ByteView message, std::uint32_t max_fragment_length);

    const Layout& layout() const { return layout_; }
    base::Bytes part(std::uint32_t sequence) const;

private:
    Layout layout_;
    base::Bytes fragments_;
    Mixer mixer_;
};

// Treats the parts as linear equations over the fragments and solves them as they arrive, so that the message is there
// as soon as the parts determine it.
class Decoder
{
public:
    // The caller has checked that the numbers fit each other.
    explicit Decoder(const Layout& layout);

    const Layout& layout() const { return layout_; }

    // Takes a part's content, which has the length of a fragment.
    void add(std::uint32_t sequence, base::ByteView content);

    // The number of fragments that are known.
    std::uint32_t known() const { return known_; }
    bool complete() const { return known_ == layout_.fragment_count; }

    // The message of a complete decoder, which is of no use afterwards; nothing when the checksum disagrees.
    std::optional<base::Bytes> take_message();

private:
    using Mix = Mixer::Mix;

    std::span<std::uint8_t> sum(std::uint32_t equation);

    Layout layout_;
    Mixer mixer_;
    // Equation i is the one that determines fragment i; it is empty until a part provides it. No other equation
    // contains fragment i. So once an equation contains nothing but its own fragment, its sum is that fragment.
    std::vector<Mix> equations_;
    base::Bytes sums_;
    std::uint32_t known_ = 0;
};

} // namespace keldo_wire::fountain
