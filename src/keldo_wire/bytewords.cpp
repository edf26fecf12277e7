/*
 * Turns bytes into pairs of lowercase letters and back, with a CRC-32 at the end to catch
 * mistakes. Encoding reads the first and last letter of a byte's word straight from the word list;
 * decoding uses a reverse table that is computed from the same list at compile time. Both
 * directions therefore follow from that list, and a change to a word changes the format.
 */
#include "keldo_wire/bytewords.h"

#include "base/hash.h"

#include <array>

namespace keldo_wire::bytewords
{
namespace
{

// The word of each byte from 0 to 255, five characters apart.
constexpr std::string_view words = "able acid also apex aqua arch atom aunt away axis back bald barn belt beta bias "
                                   "blue body brag brew bulb buzz calm cash cats chef city claw code cola cook cost "
                                   "crux curl cusp cyan dark data days deli dice diet door down draw drop drum dull "
                                   "duty each easy echo edge epic even exam exit eyes fact fair fern figs film fish "
                                   "fizz flap flew flux foxy free frog fuel fund gala game gear gems gift girl glow "
                                   "good gray grim guru gush gyro half hang hard hawk heat help high hill holy hope "
                                   "horn huts iced idea idle inch inky into iris iron item jade jazz join jolt jowl "
                                   "judo jugs jump junk jury keep keno kept keys kick kiln king kite kiwi knob lamb "
                                   "lava lazy leaf legs liar limp lion list logo loud love luau luck lung main many "
                                   "math maze memo menu meow mild mint miss monk nail navy need news next noon note "
                                   "numb obey oboe omit onyx open oval owls paid part peck play plus poem pool pose "
                                   "puff puma purr quad quiz race ramp real redo rich road rock roof ruby ruin runs "
                                   "rust safe saga scar sets silk skew slot soap solo song stub surf swan taco task "
                                   "taxi tent tied time tiny toil tomb toys trip tuna twin ugly undo unit urge user "
                                   "vast very veto vial vibe view visa void vows wall wand warm wasp wave waxy webs "
                                   "what when whiz wolf work yank yawn yell yoga yurt zaps zero zest zinc zone zoom ";
// Each word is four letters and a space, the last one included. A letter too few or too many would
// shift all words after it, and the lookups below rely on the fixed stride.
static_assert(words.size() == 256 * 5);

constexpr char first_letter(std::size_t byte)
{
    return words[5 * byte];
}

// Byte 1 is "acid", which starts at 5 and ends at 8, so it is written "ad".
constexpr char last_letter(std::size_t byte)
{
    return words[5 * byte + 3];
}

// Numbers the pairs from 0 for "aa" to 675 for "zz"; "ad" is 3. Both characters must be lowercase
// letters, or the index leaves the table.
constexpr std::size_t pair_index(char first, char last)
{
    return static_cast<std::size_t>(first - 'a') * 26 + static_cast<std::size_t>(last - 'a');
}

// The byte of each pair of letters, or -1.
constexpr auto byte_of_pair = [] {
    // Signed 16-bit elements hold both 0 to 255 and the -1 of an unused pair. No two words may
    // share both their first and last letter, as the later byte would replace the earlier one.
    std::array<std::int16_t, 26 * 26> bytes{};
    bytes.fill(-1);
    for (std::size_t byte = 0; byte < 256; ++byte)
        bytes[pair_index(first_letter(byte), last_letter(byte))] = static_cast<std::int16_t>(byte);
    return bytes;
}();

constexpr bool is_letter(char c)
{
    return c >= 'a' && c <= 'z';
}

} // namespace

std::string encode(base::ByteView bytes)
{
    std::string letters;
    letters.reserve(encoded_size(bytes.size()));
    const auto put = [&](base::ByteView part) {
        for (const auto byte : part) {
            letters += first_letter(byte);
            letters += last_letter(byte);
        }
    };
    put(bytes);
    // The checksum covers the raw bytes and goes through the same lettering, most significant byte
    // first. One byte of content thus makes ten letters.
    put(base::big_endian(base::crc32(bytes)));
    return letters;
}

std::optional<base::Bytes> decode(std::string_view letters)
{
    // At least eight letters must be there, the four checksum bytes, so taking 4 from the size
    // below can't wrap. Exactly eight can stand for empty content, which is a valid result.
    if (letters.size() % 2 != 0 || letters.size() < encoded_size(0))
        return std::nullopt;
    base::Bytes bytes;
    bytes.reserve(letters.size() / 2);
    for (std::size_t i = 0; i < letters.size(); i += 2) {
        // Must come before the table lookup, whose index is only in range for lowercase letters.
        if (!is_letter(letters[i]) || !is_letter(letters[i + 1]))
            return std::nullopt;
        const auto byte = byte_of_pair[pair_index(letters[i], letters[i + 1])];
        if (byte < 0)
            return std::nullopt;
        bytes.push_back(static_cast<std::uint8_t>(byte));
    }
    const auto content = base::ByteView(bytes).first(bytes.size() - 4);
    if (base::crc32(content) != base::read_big_endian<std::uint32_t>(base::ByteView(bytes).last(4)))
        return std::nullopt;
    // Drops the checksum, so that the caller gets the content alone.
    bytes.resize(content.size());
    return bytes;
}

} // namespace keldo_wire::bytewords
