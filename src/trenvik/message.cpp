/*
 * Reads messages and transactions from bytes, writes them back and checks their counts and
 * indexes. The parse functions share one cursor and must run in the order of the fields, since
 * each starts where the last one stopped; the first failure is passed up as text. Reading tests
 * only that the bytes have the right form. Whether indexes point at accounts that exist is left to
 * sanitize, which has to pass before they are used to look anything up.
 */
#include "trenvik/message.h"

#include "base/packed.h"
#include "base/result.h"

#include <algorithm>

#include <fmt/format.h>

namespace trenvik
{
namespace
{

std::unexpected<std::string> cut_short(std::string_view what)
{
    return std::unexpected(
        fmt::format("Unsigned transaction provided is incorrectly formatted, error while parsing {}", what));
}

std::unexpected<std::string> bad_length(std::string_view reason)
{
    return std::unexpected(fmt::format("error parsing unsigned transaction: {}", reason));
}

// Seven bits a byte, the lowest first, in at most three bytes.
Result<std::size_t> parse_length(base::Cursor& input)
{
    std::size_t length = 0;
    // The top bit of a byte says that another follows. 0x80 0x01 gives 0 | 1 << 7 = 128, and 0xFF
    // 0xFF 0x03 gives 127 + 16256 + 49152 = 65535, the largest length there is.
    for (int place = 0;; ++place) {
        const auto byte = input.take_little_endian<std::uint8_t>();
        if (!byte)
            return bad_length("unable to parse compact array header, not enough bytes");
        // Keeps the length within 16 bits and also ends the loop, because a third byte of at most
        // 3 has no top bit that asks for a fourth.
        if (place == 2 && *byte > 3)
            return bad_length("third byte in compact u16 has more than it's 2 least significant bits set");
        // A last byte of 0 adds nothing, so 0x85 0x00 would be a second spelling of 5. A single 0
        // is the proper form of an empty list.
        if (place > 0 && *byte == 0)
            return bad_length("compact u16 is not minimally encoded");
        length |= std::size_t{*byte & 0x7Fu} << (7 * place);
        if (*byte < 0x80)
            return length;
    }
}

// The count of a list, checked against the bytes that are left before anything is made for it.
Result<std::size_t> parse_count(base::Cursor& input, std::string_view name, std::size_t item_size = 1)
{
    const auto count = TRY(parse_length(input));
    // An item takes at least one byte, so a larger count can't be true. With 50 bytes left, 60
    // keys fail here, while 3 keys pass and fail below, where they need 96. The product stays
    // small, as a count is at most 65535.
    if (input.left() < count)
        return bad_length(fmt::format("indicated compact-encoded array length {} exceeds transaction byte length {} "
                                      "for {}",
                                      count, input.left(), name));
    if (input.left() < count * item_size)
        return cut_short(name);
    return count;
}

template<std::size_t N>
Result<std::vector<base::ByteArray<N>>> parse_arrays(base::Cursor& input, std::string_view name)
{
    std::vector<base::ByteArray<N>> items(TRY(parse_count(input, name, N)));
    // parse_count has made sure of N bytes for each item, so take_array has a value to give here.
    for (auto& item : items)
        item = *input.take_array<N>();
    return items;
}

Result<base::Bytes> parse_compact_array_of_bytes(base::Cursor& input, std::string_view name)
{
    // Tested apart from parse_length so that a missing list is reported by its name.
    if (input.done())
        return cut_short(fmt::format("{} Array Header", name));
    const auto bytes = input.take(TRY(parse_length(input)));
    if (!bytes)
        return cut_short(fmt::format("{} Array", name));
    return base::copy(*bytes);
}

Result<MessageHeader> parse_header(base::Cursor& input)
{
    const auto bytes = input.take(3);
    if (!bytes)
        return cut_short("Message Header");
    return MessageHeader{(*bytes)[0], (*bytes)[1], (*bytes)[2]};
}

Result<std::vector<CompiledInstruction>> parse_instructions(base::Cursor& input)
{
    // The count is tested against one byte an instruction, though each takes at least three. That
    // bounds the allocation by the size of the input; a real shortage shows up in the loop.
    std::vector<CompiledInstruction> instructions(TRY(parse_count(input, "Instructions")));
    for (auto& instruction : instructions) {
        const auto program = input.take_little_endian<std::uint8_t>();
        if (!program)
            return cut_short("Instruction Program Index");
        instruction.program_index = *program;
        instruction.accounts = TRY(parse_compact_array_of_bytes(input, "Instruction Account Indexes"));
        instruction.data = TRY(parse_compact_array_of_bytes(input, "Instruction Data"));
    }
    return instructions;
}

Result<std::vector<AddressTableLookup>> parse_lookups(base::Cursor& input)
{
    std::vector<AddressTableLookup> lookups(TRY(parse_count(input, "Address Table Lookups")));
    for (auto& lookup : lookups) {
        const auto table = input.take_array<32>();
        if (!table)
            return cut_short("Address Table Lookup Program Account Key");
        lookup.table = *table;
        lookup.writable_indexes = TRY(parse_compact_array_of_bytes(input, "Address Table Lookup Writable Indexes"));
        lookup.readonly_indexes = TRY(parse_compact_array_of_bytes(input, "Address Table Lookup Read-Only Indexes"));
    }
    return lookups;
}

Result<Message> parse_message(base::Cursor& input, Trailing trailing)
{
    Message message;
    // A legacy message starts with its number of signatures, which is below 0x80, so the byte must
    // stay in the input for parse_header. A set top bit marks a version in the lower seven bits,
    // and that byte is taken off: 0x80 is version 0, 0x81 is refused as version 1.
    if (!input.done() && input.rest().front() >= 0x80) {
        const auto version = *input.take_little_endian<std::uint8_t>() & 0x7F;
        if (version != 0)
            return std::unexpected(fmt::format("unsupported Solana message version {}", version));
        message.version = Version::V0;
    }
    message.header = TRY(parse_header(input));
    message.account_keys = TRY(parse_arrays<32>(input, "Accounts"));
    const auto blockhash = input.take_array<32>();
    if (!blockhash)
        return cut_short("Block Hash");
    message.recent_blockhash = *blockhash;
    message.instructions = TRY(parse_instructions(input));
    if (message.version == Version::V0)
        message.address_table_lookups = TRY(parse_lookups(input));
    if (trailing == Trailing::Refused && !input.done())
        return std::unexpected(fmt::format("{} Transaction formatted incorrectly contains extraneous bytes at the end",
                                           message.version == Version::V0 ? "Solana V0" : "Legacy"));
    return message;
}

void put(base::packed::Writer& out, const Message& message)
{
    const bool is_v0 = message.version == Version::V0;
    // Must mirror parse_message field by field. Lookups that stand in a legacy message are left
    // out, because its form has no place for them.
    if (is_v0)
        out.put(std::uint8_t{0x80});
    out.put(message.header).put(message.account_keys).put(message.recent_blockhash).put(message.instructions);
    if (is_v0)
        out.put(message.address_table_lookups);
}

} // namespace

Result<std::vector<base::ByteArray<64>>> read_signatures(base::Cursor& input)
{
    return parse_arrays<64>(input, "Signatures");
}

Result<Message> read_message(base::ByteView bytes, Trailing trailing)
{
    base::Cursor input(bytes);
    return parse_message(input, trailing);
}

Result<Transaction> read_transaction(base::ByteView bytes, Trailing trailing)
{
    base::Cursor input(bytes);
    Transaction transaction;
    // Has to come first: it moves the cursor to the first byte of the message.
    transaction.signatures = TRY(read_signatures(input));
    transaction.message = TRY(parse_message(input, trailing));
    return transaction;
}

base::Bytes write(const Message& message)
{
    base::packed::Writer out(base::packed::solana);
    put(out, message);
    return out.take();
}

base::Bytes write(const Transaction& transaction)
{
    base::packed::Writer out(base::packed::solana);
    out.put(transaction.signatures);
    put(out, transaction.message);
    return out.take();
}

bool is_writable(const Message& message, std::size_t index)
{
    const auto& header = message.header;
    // The keys stand in four groups: signers to write to, read-only signers, others to write to,
    // read-only others. With 5 keys, 2 signatures and one read-only key of each sort, 0, 2 and 3
    // are writable, 1 and 4 are not. The counts are added to the index, since subtracting them
    // could wrap below zero in a message that sanitize would refuse.
    return index < header.required_signatures ? index + header.readonly_signed < header.required_signatures
                                              : index + header.readonly_unsigned < message.account_keys.size();
}

std::optional<std::string_view> sanitize(const Message& message)
{
    constexpr std::string_view out_of_bounds = "index out of bounds";
    constexpr std::string_view invalid = "invalid value";
    const auto& header = message.header;
    const bool is_v0 = message.version == Version::V0;
    const auto keys = message.account_keys.size();

    if (keys < std::size_t{header.required_signatures} + header.readonly_unsigned)
        return out_of_bounds;
    // Leaves at least one writable signer, which is the first key. Together with the test above it
    // also means that there is at least one key.
    if (header.readonly_signed >= header.required_signatures) // nobody could pay the fee
        return is_v0 ? invalid : out_of_bounds;
    auto accounts = keys;
    for (const auto& lookup : message.address_table_lookups) {
        const auto loaded = lookup.writable_indexes.size() + lookup.readonly_indexes.size();
        // A table from which nothing is loaded is refused, even if other tables load accounts.
        if (loaded == 0)
            return invalid;
        accounts += loaded;
    }
    // Instructions name accounts by one byte, so no index could reach a 257th.
    if (is_v0 && accounts > 256)
        return out_of_bounds;
    for (const auto& instruction : message.instructions) {
        // Index 0 is the account that pays the fee and can't be a program. A program must be one
        // of the message's own keys, whereas the accounts of an instruction may also come from the
        // tables.
        if (instruction.program_index == 0 || instruction.program_index >= keys ||
            std::ranges::any_of(instruction.accounts, [&](std::uint8_t index) { return index >= accounts; }))
            return out_of_bounds;
    }
    return std::nullopt;
}

} // namespace trenvik
