/*
 * Turns a message into "ur:" texts and puts such texts together again. A short body travels whole
 * in one text; a longer one goes out as numbered parts cut by the fountain encoder, each repeating
 * the layout of the whole. The decoder takes a text as whole or as a part by whether a second
 * slash follows the type. Parts gather in `collecting_` until the fountain decoder is complete,
 * then `message_` is set. From then on further texts are answered with success and not read, until
 * `into_message` empties the decoder.
 */
#include "keldo_wire/qr.h"

#include "base/text.h"
#include "keldo_wire/bytewords.h"
#include "keldo_wire/cbor.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <limits>
#include <utility>

#include <fmt/format.h>

namespace keldo_wire::qr
{
namespace
{

// In the order of UrType's members.
constexpr std::array<std::string_view, 32> type_names = {
    "bytes",
    "crypto-psbt",
    "psbt",
    "crypto-account",
    "crypto-hdkey",
    "keldo-hypercore-request",
    "keldo-hypercore-signature",
    "eth-sign-request",
    "eth-signature",
    "sol-sign-request",
    "sol-signature",
    "cosmos-sign-request",
    "cosmos-signature",
    "sui-sign-request",
    "sui-signature",
    "near-sign-request",
    "near-signature",
    "tron-sign-request",
    "tron-signature",
    "zcash-pczt",
    "zcash-accounts",
    "zcash-unified-full-viewing-key",
    "keldo-pair",
    "keldo-pq-signature",
    "keldo-log-export",
    "keldo-pq-public-key",
    "keldo-account-export",
    "keldo-account-request",
    "keldo-near-nep413-request",
    "keldo-near-nep413-signature",
    "keldo-address-sync",
    "keldo-address-sync-request",
};
// The array's size is fixed, so a forgotten name would leave the last entry empty and fail here.
// Two names swapped in the middle would still pass.
static_assert(type_names[UrType::KeldoAddressSyncRequest] == "keldo-address-sync-request");

constexpr std::size_t max_text = 4296; // the letters and digits that the largest QR code holds
// Holds for both directions. It also keeps every accepted length well within the 32 bits of a
// layout's fields.
constexpr std::size_t max_message = 524288;
constexpr std::size_t max_fragment_length_asked = 2000;
constexpr std::string_view scheme = "ur:";

Result<void> check_size(std::size_t message)
{
    if (message == 0)
        return refuse(Kind::Ur, "empty message");
    if (message > max_message)
        return refuse(Kind::TooLarge, "UR message");
    return {};
}

// Cuts at the first separator only, so "bytes/1-3/abc" gives "bytes" and "1-3/abc". Both halves
// are views into the given text, which has to outlive them.
std::optional<std::pair<std::string_view, std::string_view>> split(std::string_view text, char separator)
{
    const auto at = text.find(separator);
    if (at == std::string_view::npos)
        return std::nullopt;
    return std::pair{text.substr(0, at), text.substr(at + 1)};
}

// What stands in the text of a part before its body, and once more in the body.
struct Indices {
    std::uint32_t sequence;
    std::uint32_t count;

    bool operator==(const Indices&) const = default;
};

// `from_chars` takes no sign or space, reports an empty text as an error, and does the same for
// overflow, as with 4294967296. Comparing `stop` with the end refuses trailing characters. The
// length limit stops endless leading zeros.
Result<std::uint32_t> parse_index(std::string_view digits)
{
    std::uint32_t number = 0;
    const auto end = digits.data() + digits.size();
    const auto [stop, error] = std::from_chars(digits.data(), end, number);
    if (digits.size() > 10 || error != std::errc{} || stop != end || number == 0)
        return refuse(Kind::Ur, "indices");
    return number;
}

// The sequence may be greater than the count, because the fountain encoder goes on making parts
// after the first round.
Result<Indices> parse_indices(std::string_view text)
{
    const auto sides = split(text, '-');
    if (!sides)
        return refuse(Kind::Ur, "indices");
    const Indices indices{TRY(parse_index(sides->first)), TRY(parse_index(sides->second))};
    if (indices.count > fountain::max_fragments)
        return refuse(Kind::TooLarge, "UR fragment count");
    return indices;
}

// The sequence differs from part to part, while the layout must be the same in all parts of one
// message.
struct PartHeader {
    std::uint32_t sequence;
    fountain::Layout layout;
};

struct Part {
    PartHeader header;
    base::Bytes fragment;
};

// Zero passes here, since it is a possible checksum. `parse_header` refuses it for the other
// numbers.
Result<std::uint32_t> header_number(const cbor::Value& value)
{
    const auto* const number = value.as<cbor::Unsigned>();
    if (number == nullptr || number->value > std::numeric_limits<std::uint32_t>::max())
        return refuse(Kind::Ur, "part header");
    return static_cast<std::uint32_t>(number->value);
}

Result<Part> parse_header(base::ByteView body)
{
    auto item = TRY(cbor::decode(body));
    auto* const fields = item.as<cbor::Array>();
    if (fields == nullptr || fields->size() != 5)
        return refuse(Kind::Ur, "part header");
    PartHeader header{};
    header.sequence = TRY(header_number((*fields)[0]));
    auto& layout = header.layout;
    layout.fragment_count = TRY(header_number((*fields)[1]));
    layout.message_length = TRY(header_number((*fields)[2]));
    layout.checksum = TRY(header_number((*fields)[3]));
    auto* const fragment = (*fields)[4].as<cbor::Bytes>();
    if (fragment == nullptr)
        return refuse(Kind::Ur, "part header");
    layout.fragment_length = static_cast<std::uint32_t>(fragment->size());

    if (layout.fragment_count > fountain::max_fragments)
        return refuse(Kind::TooLarge, "UR fragment count");
    if (layout.message_length > max_message)
        return refuse(Kind::TooLarge, "UR message");
    // Must come before the subtraction below, which would wrap for a count of zero.
    if (header.sequence == 0 || layout.fragment_count == 0 || layout.message_length == 0 || fragment->empty())
        return refuse(Kind::Ur, "part header");
    // All fragments but the last are full, and the last holds at least one byte. With 3 fragments
    // of 100 bytes, the message must have 201 to 300 bytes. The product is taken in 64 bits, so
    // two large header numbers can't wrap into a plausible one.
    const auto before_last = std::uint64_t{layout.fragment_length} * (layout.fragment_count - 1);
    if (before_last >= layout.message_length || layout.message_length > before_last + layout.fragment_length)
        return refuse(Kind::Ur, "fragment count inconsistent with lengths");
    return Part{header, std::move(*fragment)};
}

// The order of the fields is the one that `parse_header` reads.
base::Bytes encode_part(std::uint32_t sequence, const fountain::Layout& layout, base::Bytes fragment)
{
    return cbor::encode(cbor::Array{
        cbor::Unsigned{sequence},
        cbor::Unsigned{layout.fragment_count},
        cbor::Unsigned{layout.message_length},
        cbor::Unsigned{layout.checksum},
        std::move(fragment),
    });
}

} // namespace

std::string_view UrType::as_str() const
{
    return type_names[member_];
}

Result<UrType> UrType::from_str(std::string_view name)
{
    // The name isn't in the table and would be refused anyway; its own branch gives the user the
    // reason.
    if (name == "sui-sign-hash-request")
        return refuse(Kind::Ur, "sui-sign-hash-request refused: signing a bare hash is blind signing");
    const auto found = std::ranges::find(type_names, name);
    if (found == type_names.end())
        return refuse(Kind::Ur, "unknown type");
    // The position in the table is the member's value, which is why the table must follow the
    // order of the members.
    return static_cast<Member>(found - type_names.begin());
}

Result<std::string> encode_single(UrType type, base::ByteView body)
{
    TRY(check_size(body.size()));
    const auto front = fmt::format("{}{}/", scheme, type.as_str());
    // The limit is for the whole text. "ur:bytes/" takes 9 characters, so 4287 are left for the
    // encoded body.
    if (front.size() + bytewords::encoded_size(body.size()) > max_text)
        return refuse(Kind::TooLarge, "single-part UR; use UrEncoder");
    return front + bytewords::encode(body);
}

// Divides rounding up, to find the least length that keeps within the greatest fragment count.
// With a usual length of 250, a message of 250 * max_fragments bytes keeps 250, and one byte more
// gives 251.
std::size_t fragment_length_for(std::size_t message_length, std::size_t usual)
{
    return std::max(usual, (message_length + fountain::max_fragments - 1) / fountain::max_fragments);
}

Result<UrEncoder> UrEncoder::make(UrType type, base::ByteView body, std::size_t max_fragment_length)
{
    TRY(check_size(body.size()));
    if (max_fragment_length == 0 || max_fragment_length > max_fragment_length_asked)
        return refuse(Kind::Ur, "fragment length out of range");
    if (body.size() > max_fragment_length * fountain::max_fragments)
        return refuse(Kind::TooLarge, "UR fragment count");
    UrEncoder encoder(type, fountain::Encoder(body, static_cast<std::uint32_t>(max_fragment_length)));
    // The text is made once, here, so `next_part` only repeats it and a failure shows before
    // anything is displayed.
    if (encoder.fragment_count() == 1)
        encoder.single_ = TRY(encode_single(type, body));
    return encoder;
}

Result<std::string> UrEncoder::next_part()
{
    if (!single_.empty())
        return single_;
    // The number wraps to zero after 4294967295. Zero is never a valid sequence, so it serves as
    // the mark that none is left.
    if (next_sequence_ == 0)
        return refuse(Kind::Ur, "encode"); // every sequence number has been used
    const auto sequence = next_sequence_++;
    const auto part = encode_part(sequence, fountain_.layout(), fountain_.part(sequence));
    return fmt::format("{}{}/{}-{}/{}", scheme, type_.as_str(), sequence, fragment_count(), bytewords::encode(part));
}

// Takes sequences 1 up to the fragment count, or the one text of a message that fits a single
// fragment.
Result<std::vector<std::string>> encode_parts(UrType type, base::ByteView body, std::size_t usual_fragment)
{
    auto encoder = TRY(UrEncoder::make(type, body, fragment_length_for(body.size(), usual_fragment)));
    std::vector<std::string> parts;
    while (parts.size() < encoder.fragment_count())
        parts.push_back(TRY(encoder.next_part()));
    return parts;
}

Result<UrProgress> UrDecoder::receive(std::string_view part)
{
    if (message_)
        return UrProgress{.complete = true};
    if (failed_)
        return refuse(Kind::Ur, "decoder failed; reset");
    if (part.size() > max_text)
        return refuse(Kind::TooLarge, "UR part");
    // The cast matters where `char` is signed: a byte above 0x7f would be negative there and never
    // reach 0x80.
    if (std::ranges::any_of(part, [](char c) { return static_cast<unsigned char>(c) >= 0x80; }))
        return refuse(Kind::Ur, "non-ASCII");
    // `typed` and `indexed` are views into this string, so it has to live until the end of the
    // call.
    const auto text = base::lowercase(part);
    if (!text.starts_with(scheme))
        return refuse(Kind::Ur, "scheme");
    const auto typed = split(std::string_view(text).substr(scheme.size()), '/');
    if (!typed)
        return refuse(Kind::Ur, "missing type");
    const auto type = TRY(UrType::from_str(typed->first));
    // Checked before the two forms part ways, so it holds for whole texts and for fragments. The
    // encoding functions don't refuse this type.
    if (type == UrType::ZcashUnifiedFullViewingKey)
        return refuse(Kind::Ur, "zcash-unified-full-viewing-key is export-only");
    const auto indexed = split(typed->second, '/');
    return indexed ? receive_fragment(type, indexed->first, indexed->second) : receive_single(type, typed->second);
}

Result<UrProgress> UrDecoder::receive_single(UrType type, std::string_view body)
{
    auto message = bytewords::decode(body);
    if (!message)
        return refuse(Kind::Ur, "bytewords");
    TRY(check_size(message->size()));
    // The fragments gathered so far are kept, and the scan can go on.
    if (collecting_)
        return refuse(Kind::Ur, "single-part UR during a multi-part scan");
    message_ = {type, *std::move(message)};
    return UrProgress{.complete = true};
}

Result<UrProgress> UrDecoder::receive_fragment(UrType type, std::string_view indices, std::string_view body)
{
    const auto announced = TRY(parse_indices(indices));
    const auto content = bytewords::decode(body);
    if (!content)
        return refuse(Kind::Ur, "bytewords");
    const auto [header, fragment] = TRY(parse_header(*content));
    // The indices in the text stand outside the encoded body, so they are believed only if the
    // body says the same.
    if (announced != Indices{header.sequence, header.layout.fragment_count})
        return refuse(Kind::Ur, "URI indices disagree with part header");

    // The first valid part settles the type and layout that all later ones must match. A mismatch
    // is refused without losing what has been gathered.
    if (!collecting_)
        collecting_ = {type, fountain::Decoder(header.layout), {}};
    if (collecting_->type != type || collecting_->fragments.layout() != header.layout)
        return refuse(Kind::Ur, "part from a different message");
    return collect(header.sequence, fragment);
}

// Needs `collecting_` to be set. The three names below refer into it, so `type` must be used
// before the reset.
Result<UrProgress> UrDecoder::collect(std::uint32_t sequence, base::ByteView fragment)
{
    auto& [type, fragments, accepted] = *collecting_;
    const auto expected = fragments.layout().fragment_count;
    // A camera sees the same part many times. A repeated sequence changes nothing, doesn't count
    // towards the limit and simply reports the progress again.
    if (!accepted.contains(sequence)) {
        // Bounds the memory and work for parts that never complete a message. For 3 fragments, 76
        // different parts are accepted and the next one ends the scan.
        if (accepted.size() >= 4 * expected + 64)
            return fail(Kind::TooLarge, "UR parts");
        fragments.add(sequence, fragment);
        accepted.insert(sequence);
    }
    if (!fragments.complete())
        return UrProgress{.received = fragments.known(), .expected = expected};

    auto message = fragments.take_message();
    // Every fragment is known by now, so no further part could mend the message, and the decoder
    // gives up.
    if (!message)
        return fail(Kind::Ur, "reassembled message invalid");
    message_ = {type, *std::move(message)};
    collecting_.reset();
    return UrProgress{.complete = true};
}

// For errors that end the scan, unlike a plain `refuse`, which leaves the state as it was. The
// fragments are released, and each later text is refused until `into_message` puts a new decoder
// in place.
std::unexpected<Error> UrDecoder::fail(Kind kind, std::string_view detail)
{
    failed_ = true;
    collecting_.reset();
    return refuse(kind, detail);
}

// Replaces the whole decoder, so it also clears a failure. Called in the middle of a scan, it
// returns nothing and drops the gathered fragments.
std::optional<UrMessage> UrDecoder::into_message()
{
    return std::exchange(*this, {}).message_;
}

} // namespace keldo_wire::qr
