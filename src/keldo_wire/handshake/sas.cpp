/*
 * Turns the transcript hash and both nonces into a digest, reads six words of the BIP-39 list from
 * it, and checks two of them against what a person types. The words are views into the list
 * itself, so a SasCheck can outlive the Sas it was made from.
 */
#include "keldo_wire/handshake/sas.h"

#include "base/text.h"
#include "data/bip39_english.h"

#include <algorithm>
#include <string>

namespace keldo_wire::handshake
{
namespace
{

std::string_view word(std::size_t index)
{
    auto rest = data::bip39_english;
    for (; index > 0; --index)
        rest.remove_prefix(rest.find('\n') + 1);
    return rest.substr(0, rest.find('\n'));
}

bool is_listed(std::string_view word)
{
    // The newlines on both sides let only whole lines match, not parts of words. The list has to
    // end in a newline for its last word to be found.
    return ("\n" + std::string(data::bip39_english)).find("\n" + base::lowercase(word) + "\n") != std::string::npos;
}

} // namespace

Sas Sas::derive(const base::Digest& transcript, base::ByteView initiator_nonce, base::ByteView responder_nonce)
{
    return Sas(base::sha256({base::bytes_of("keldo/wire/v1/sas"), transcript, initiator_nonce, responder_nonce}));
}

Sas::Words Sas::words() const
{
    Words words;
    for (std::size_t i = 0; i < words.size(); ++i) {
        const auto bit = 11 * i;
        // Word i is the 11 bits from bit 11 * i on, highest first. Word 1 starts at bit 11, which
        // is bit 3 of byte 1, so bytes 1 to 3 are shifted right by 13 - 3 = 10. Word 5 ends within
        // byte 8.
        const auto three_bytes = digest_[bit / 8] << 16 | digest_[bit / 8 + 1] << 8 | digest_[bit / 8 + 2];
        words[i] = word(static_cast<std::size_t>(three_bytes >> (13 - bit % 8)) & 2047);
    }
    return words;
}

SasCheck::SasCheck(const Sas& sas, std::size_t first, std::size_t second) : first_(first), second_(second)
{
    const auto words = sas.words();
    first_word_ = words[first];
    second_word_ = words[second];
}

Result<SasCheck> SasCheck::make(const Sas& sas, entropy::Entropy& entropy)
{
    constexpr std::size_t pairs[15][2] = {{0, 1}, {0, 2}, {0, 3}, {0, 4}, {0, 5}, {1, 2}, {1, 3}, {1, 4},
                                          {1, 5}, {2, 3}, {2, 4}, {2, 5}, {3, 4}, {3, 5}, {4, 5}};
    for (int draws = 0; draws < 64; ++draws) {
        base::ByteArray<1> byte;
        TRY(entropy.fill(byte));
        // 240 is 16 * 15, which gives each pair 16 byte values. Taking all 256 would give pair 0
        // one more than the others.
        if (byte[0] >= 240)
            continue; // so that every pair is equally likely
        const auto& [first, second] = pairs[byte[0] % 15];
        return SasCheck(sas, first, second);
    }
    return refuse(Kind::Rng);
}

bool SasCheck::is_well_formed(std::string_view typed)
{
    const auto words = base::split_whitespace(typed);
    return words.size() == 2 && std::ranges::all_of(words, is_listed);
}

Result<void> SasCheck::answer(std::optional<std::string_view> typed) const
{
    if (!typed)
        return refuse(Kind::SasNotShown);
    const auto words = base::split_whitespace(*typed);
    // Case and spacing don't matter, but the order does: the word at the lower position comes
    // first.
    if (words.size() != 2 || base::lowercase(words[0]) != first_word_ || base::lowercase(words[1]) != second_word_)
        return refuse(Kind::SasMismatch);
    return {};
}

bool SasCheck::was_made_for(const Sas& sas) const
{
    const auto words = sas.words();
    return words[first_] == first_word_ && words[second_] == second_word_;
}

} // namespace keldo_wire::handshake
