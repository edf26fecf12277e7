/*
 * Turns the bytes of a partially created Zcash transaction into a Document and back. Reading takes
 * the mark and the version from the front and hands the rest to a packed reader whose format
 * carries that version. The read and write methods of the field types look at the version there to
 * choose between the two encodings, so it has to be known before the first bundle is read. A step
 * that fails returns its error at once through TRY, so no half-read document gets out.
 */
#include "keldo_cli/payload/pczt/document.h"

namespace keldo_cli::payload::pczt
{
namespace
{

constexpr std::string_view magic = "PCZT";
constexpr packed::Format encoding(int version)
{
    return {packed::Count::Uleb128, packed::Count::Uleb128, {}, version};
}

// The lowest seven bits come first, and a set top bit says that another byte follows. 0xac 0x02
// gives 44 + (2 << 7) = 300.
template<class Int>
packed::Result<Int> read_number(packed::Reader& reader)
{
    constexpr int bits = 8 * sizeof(Int);
    Int number = 0;
    for (int shift = 0; shift < bits; shift += 7) {
        const auto byte = TRY(reader.take(1)).front();
        const auto digits = static_cast<Int>(byte & 0x7f);
        number |= static_cast<Int>(digits << shift);
        // Shifting back shows whether bits fell off the top. In the fifth byte of a 32-bit number
        // the shift is 28, so digits above 15 are refused.
        if (static_cast<Int>(number >> shift) != digits)
            break; // it has more bits than fit
        if (byte < 0x80)
            return number;
    }
    // Also reached when the last byte that could fit still announces another one.
    return std::unexpected("a number is too large");
}

// Int has to be unsigned, since the loop shifts until less than seven bits are left. 300 becomes
// 0xac 0x02, and zero still takes one byte.
template<class Int>
void write_number(packed::Writer& writer, Int number)
{
    Bytes out;
    for (; number >= 0x80; number >>= 7)
        out.push_back(static_cast<std::uint8_t>(number | 0x80));
    out.push_back(static_cast<std::uint8_t>(number));
    writer.raw(out);
}

// A bundle that the second encoding leaves out when it is empty.
template<class Bundle>
packed::Result<Bundle> read_bundle(packed::Reader& reader, Bundle empty)
{
    if (reader.format().version == 1)
        return reader.read<Bundle>();
    return TRY(reader.read<std::optional<Bundle>>()).value_or(std::move(empty));
}

} // namespace

template<class Int>
packed::Result<Number<Int>> Number<Int>::read(packed::Reader& reader)
{
    if constexpr (std::is_same_v<Int, Signed128>) {
        // Even numbers stand for zero and up, odd ones for the negatives: 3 has the half 1 and
        // gives -1 - 1 = -2. Subtracting one last reaches the lowest value without overflow.
        const auto zigzag = TRY(read_number<base::U128>(reader));
        const auto half = static_cast<Signed128>(zigzag >> 1);
        return Number((zigzag & 1) == 0 ? half : -half - 1);
    } else {
        return Number(TRY(read_number<Int>(reader)));
    }
}

template<class Int>
void Number<Int>::write(packed::Writer& writer) const
{
    if constexpr (std::is_same_v<Int, Signed128>) {
        // Doubled as unsigned, so that the top bit may drop out. For -2 this is 2^128 - 4, whose
        // complement is 3, which read turns back into -2.
        const auto doubled = static_cast<base::U128>(value) << 1;
        write_number(writer, value < 0 ? ~doubled : doubled);
    } else {
        write_number(writer, value);
    }
}

// The methods are defined in this file, so other files can link only against the types
// instantiated here.
template struct Number<std::uint32_t>;
template struct Number<std::uint64_t>;
template struct Number<Signed128>;

packed::Result<NoteVersion> NoteVersion::read(packed::Reader& reader)
{
    if (reader.format().version == 1)
        return NoteVersion();
    return NoteVersion{TRY(reader.read<bool>())}; // there are two versions, written like a boolean
}

void NoteVersion::write(packed::Writer& writer) const
{
    if (writer.format().version != 1)
        writer.put(newer);
}

packed::Result<Ciphertext> Ciphertext::read(packed::Reader& reader)
{
    Ciphertext text;
    if (reader.format().version != 1)
        text.is_memo = TRY(reader.read<bool>());
    text.bytes = TRY(reader.read<Bytes>());
    return text;
}

void Ciphertext::write(packed::Writer& writer) const
{
    if (writer.format().version != 1)
        writer.put(is_memo);
    writer.put(bytes);
}

Bytes Document::write() const
{
    packed::Writer writer(encoding(1));
    writer.raw(base::bytes_of(magic)).raw(base::little_endian(std::uint32_t{1}));
    return writer.put(global).put(transparent).put(sapling).put(orchard).take();
}

packed::Result<Document> Document::read(base::ByteView bytes)
{
    base::Cursor front(bytes);
    const auto mark = front.take(magic.size());
    const auto version = front.take_little_endian<std::uint32_t>();
    // Input that is too short for the mark or the version fails here as well.
    if (!mark || base::text_of(*mark) != magic || !version || (*version != 1 && *version != 2))
        return std::unexpected("unknown encoding");

    packed::Reader reader(front.rest(), encoding(static_cast<int>(*version)));
    Document document;
    document.global = TRY(reader.read<Global>());
    document.transparent = TRY(read_bundle(reader, Transparent()));
    document.sapling = TRY(read_bundle(reader, Sapling()));
    document.orchard = TRY(read_bundle(reader, Orchard()));
    // An absent bundle keeps the defaults of Document, which differ from those of a plain Orchard.
    // They also stay in place for version 1.
    if (*version == 2)
        document.ironwood = TRY(read_bundle(reader, std::move(document.ironwood)));
    TRY(reader.end());
    return document;
}

} // namespace keldo_cli::payload::pczt
