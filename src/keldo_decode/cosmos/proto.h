#pragma once

#include "base/bytes.h"

#include <cstdint>
#include <expected>
#include <span>
#include <string_view>
#include <vector>

// Records in the form of protocol buffers. One reader and one writer walk the tables of their fields.
namespace keldo_decode::cosmos::proto
{

enum class Type : std::uint8_t { Text, Bytes, Uint64, Uint32, Int64, Int32, Bool, Record };

// How a field's content is shown. Amino JSON has the same fields under their names, so this serves both forms.
enum class Show : std::uint8_t {
    Hidden, // has no row; something else says what it holds
    Plain,
    IfSet, // the same, left out when there is nothing to say
    Front, // together with the next field: "transfer / channel-0"
    VoteOption,
    Coins,
    Shares,      // a portion of what a validator holds
    BankEntries, // whom a payment of several parties comes from, or goes to
    Height,      // of another chain
    Time,
    ContractCall, // what only the contract understands
    Messages,
    Extensions,
};

struct Table;

struct Field {
    std::uint32_t number; // 0 for those that only amino JSON has
    Type type;
    std::string_view name;
    std::string_view label = {};
    Show show = Show::Plain;
    const Table* within = nullptr; // of a record
    bool is_list = false;
};

struct Table {
    std::span<const Field> fields;
    bool is_choice = false; // only the last of its fields that is given counts
};

// One field as it was read: a number, or bytes. For a number, `bytes` is empty, but still points to its place.
struct Value {
    std::uint32_t number;
    std::uint64_t integer = 0;
    base::ByteView bytes = {};
};

// The reason isn't told: whatever it is, these bytes are no such record.
struct Unreadable {
};
template<class T>
using Result = std::expected<T, Unreadable>;

// The fields of one record, without those within. Unknown ones are left out.
class Record
{
public:
    static Result<Record> read(base::ByteView bytes, const Table& table, int levels);

    std::uint64_t integer(std::uint32_t number) const;
    base::ByteView bytes(std::uint32_t number) const;
    std::string_view text(std::uint32_t number) const { return base::text_of(bytes(number)); }
    bool has(std::uint32_t number) const { return find(number) != nullptr; }
    std::vector<base::ByteView> list(std::uint32_t number) const;

private:
    friend class Writer;
    const Value* find(std::uint32_t number) const;

    std::vector<Value> values_;
};

// Writes a record anew, in the one form that the signers of a transaction agree on: known fields alone, in the order of
// their numbers, each as short as it can be.
Result<base::Bytes> canonical(base::ByteView bytes, const Table& table);

// Reads a record that is known to be readable, because it is canonical.
Record read(base::ByteView bytes, const Table& table);

} // namespace keldo_decode::cosmos::proto
