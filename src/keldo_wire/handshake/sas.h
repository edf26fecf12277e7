#pragma once

#include "base/hash.h"
#include "keldo_wire/entropy.h"
#include "keldo_wire/error.h"

#include <array>
#include <cstddef>
#include <optional>
#include <string_view>

namespace keldo_wire::handshake
{

// What both ends of a new pairing derive from their exchange: the phone shows it as six words, and a person compares.
class Sas
{
public:
    using Words = std::array<std::string_view, 6>;

    explicit Sas(const base::Digest& digest) : digest_(digest) {}
    static Sas derive(const base::Digest& transcript, base::ByteView initiator_nonce, base::ByteView responder_nonce);

    Words words() const;

private:
    base::Digest digest_;
};

// Asks for two of the six words, chosen at random. The words themselves never leave it.
class SasCheck
{
public:
    static Result<SasCheck> make(const Sas& sas, entropy::Entropy& entropy);

    // From 0 to 5, the first below the second.
    std::size_t first_position() const { return first_; }
    std::size_t second_position() const { return second_; }

    // Whether a text consists of two words of the list, whichever they are.
    static bool is_well_formed(std::string_view typed);

    // No answer at all means that the phone shows no words.
    Result<void> answer(std::optional<std::string_view> typed) const;

    bool was_made_for(const Sas& sas) const;

private:
    SasCheck(const Sas& sas, std::size_t first, std::size_t second);

    std::size_t first_, second_;
    std::string_view first_word_, second_word_;
};

} // namespace keldo_wire::handshake
