/*
 * Turns the stored bytes of a vault's message into a Message. Small readers share one cursor, and
 * each starts where the one before it stopped, so the order of the calls is the layout of the
 * bytes. The first failure ends the reading through TRY, and no partial message comes out.
 */
#include "trenvik/vault_message.h"

#include "base/result.h"

namespace trenvik
{
namespace
{

Result<base::Bytes> take(base::Cursor& input, std::size_t size)
{
    const auto bytes = input.take(size);
    if (!bytes)
        return std::unexpected("truncated");
    return base::copy(*bytes);
}

Result<std::uint8_t> take_byte(base::Cursor& input)
{
    return TRY(take(input, 1))[0];
}

Result<base::Bytes> take_counted(base::Cursor& input)
{
    return take(input, TRY(take_byte(input)));
}

Result<Address> take_address(base::Cursor& input)
{
    return base::to_array<32>(TRY(take(input, 32)));
}

Result<CompiledInstruction> take_instruction(base::Cursor& input)
{
    CompiledInstruction instruction;
    instruction.program_index = TRY(take_byte(input));
    instruction.accounts = TRY(take_counted(input));
    // Unlike the lists, the data has a length of two bytes, low byte first: 05 01 stands for 261.
    const auto size = TRY(take(input, 2));
    instruction.data = TRY(take(input, base::read_little_endian<std::uint16_t>(size)));
    return instruction;
}

Result<AddressTableLookup> take_lookup(base::Cursor& input)
{
    AddressTableLookup lookup;
    lookup.table = TRY(take_address(input));
    lookup.writable_indexes = TRY(take_counted(input));
    lookup.readonly_indexes = TRY(take_counted(input));
    return lookup;
}

template<class T>
Result<std::vector<T>> take_list(base::Cursor& input, Result<T> (*take_item)(base::Cursor&))
{
    std::vector<T> items;
    for (auto left = TRY(take_byte(input)); left > 0; --left)
        items.push_back(TRY(take_item(input)));
    return items;
}

// The vault's message counts the writable accounts, Solana's header the read-only ones.
Result<MessageHeader> to_header(base::ByteView counts, std::size_t keys)
{
    const auto [signers, writable_signers, writable_others] = base::to_array<3>(counts);
    // The signers are held against the keys before the subtraction, which is unsigned and would
    // otherwise wrap around.
    if (writable_signers > signers || signers > keys || writable_others > keys - signers)
        return std::unexpected("bad header");
    // Counts of 2, 1 and 3 with 7 keys give 2 signers, 1 of them read-only, and 7 - 2 - 3 = 2
    // other read-only keys. The casts lose nothing, as one byte counts the keys.
    return MessageHeader{signers, static_cast<std::uint8_t>(signers - writable_signers),
                         static_cast<std::uint8_t>(keys - signers - writable_others)};
}

} // namespace

Result<Message> read_vault_message(base::ByteView bytes)
{
    base::Cursor input(bytes);
    Message message;
    message.version = Version::V0;
    const auto counts = TRY(take(input, 3));
    message.account_keys = TRY(take_list(input, take_address));
    // The counts stand before the keys but can be judged only once the number of keys is known.
    message.header = TRY(to_header(counts, message.account_keys.size()));
    message.instructions = TRY(take_list(input, take_instruction));
    message.address_table_lookups = TRY(take_list(input, take_lookup));
    if (!input.done())
        return std::unexpected("trailing bytes in vault message");
    return message;
}

} // namespace trenvik
