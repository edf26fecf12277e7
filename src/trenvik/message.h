#pragma once

#include "base/bytes.h"
#include "trenvik/address.h"

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

// Solana's transactions on the wire: a message, and the signatures in front of it.
namespace trenvik
{

template<class T>
using Result = std::expected<T, std::string>;

struct MessageHeader {
    std::uint8_t required_signatures = 0;
    std::uint8_t readonly_signed = 0;
    std::uint8_t readonly_unsigned = 0;
    static constexpr auto members = std::tuple(&MessageHeader::required_signatures, &MessageHeader::readonly_signed,
                                               &MessageHeader::readonly_unsigned);
    bool operator==(const MessageHeader&) const = default;
};

// Names its program and its accounts by their places in the message.
struct CompiledInstruction {
    std::uint8_t program_index = 0;
    base::Bytes accounts;
    base::Bytes data;
    static constexpr auto members =
        std::tuple(&CompiledInstruction::program_index, &CompiledInstruction::accounts, &CompiledInstruction::data);
    bool operator==(const CompiledInstruction&) const = default;
};

// Accounts that stand in a table on the chain.
struct AddressTableLookup {
    Address table{};
    base::Bytes writable_indexes;
    base::Bytes readonly_indexes;
    static constexpr auto members = std::tuple(&AddressTableLookup::table, &AddressTableLookup::writable_indexes,
                                               &AddressTableLookup::readonly_indexes);
    bool operator==(const AddressTableLookup&) const = default;
};

enum class Version : std::uint8_t { Legacy, V0 };

struct Message {
    Version version = Version::Legacy;
    MessageHeader header;
    std::vector<Address> account_keys;
    Address recent_blockhash{};
    std::vector<CompiledInstruction> instructions;
    std::vector<AddressTableLookup> address_table_lookups; // none in a legacy message
    bool operator==(const Message&) const = default;
};

struct Transaction {
    std::vector<base::ByteArray<64>> signatures;
    Message message;
    bool operator==(const Transaction&) const = default;
};

// Whether bytes behind the last field are a fault.
enum class Trailing : std::uint8_t { Refused, Ignored };

// The first byte of a message decides its version; a version that isn't known is refused.
Result<Transaction> read_transaction(base::ByteView bytes, Trailing trailing = Trailing::Refused);
Result<Message> read_message(base::ByteView bytes, Trailing trailing = Trailing::Refused);

// Takes the signatures in front of a message off the input.
Result<std::vector<base::ByteArray<64>>> read_signatures(base::Cursor& input);

// A message that was read writes the same bytes again, unless its counts were longer than need be.
base::Bytes write(const Message& message);
base::Bytes write(const Transaction& transaction);

// Whether the header counts one of the message's own accounts among those to write to.
bool is_writable(const Message& message, std::size_t index);

// Why the chain would refuse a message for its counts and indexes, as in "index out of bounds".
std::optional<std::string_view> sanitize(const Message& message);

} // namespace trenvik
