/*
 * Parses a PSBT into key-value maps and one transaction, whichever of the two versions it has.
 * Document::read takes the global map first, because it holds either the unsigned transaction,
 * which tells how many input and output maps follow, or the two counts, after which the
 * transaction is put together from the maps. Map::read sorts its entries so that Map::find can use
 * a binary search. A failed step ends the reading with a message that TRY passes up.
 * Document::spent works later and on demand, from the map of one input.
 */
#include "keldo_cli/payload/psbt/document.h"

#include "base/result.h"
#include "keldo_cli/payload/compact_size.h"
#include "keldo_cli/payload/lock_time.h"

#include <algorithm>

namespace keldo_cli::payload::psbt
{
namespace
{

constexpr std::string_view magic = "psbt\xff";

// The message is kept as a view, so it has to outlive the result, as the literals given here do.
std::unexpected<std::string_view> bad(std::string_view why)
{
    return std::unexpected(why);
}

// Turns an empty result of a cursor into an error, so that TRY can pass it on.
template<class T>
Checked<T> there(std::optional<T> value)
{
    if (!value)
        return bad("invalid PSBT: it ends early, or a length is wrong");
    return *std::move(value);
}

Checked<Output> read_output(base::Cursor& input)
{
    Output output;
    output.amount = TRY(there(input.take_little_endian<std::uint64_t>()));
    output.script = TRY(there(compact_size::take_sized(input)));
    return output;
}

// Lists grow as their items arrive, because a count is only a claim.
Checked<std::vector<Output>> read_outputs(base::Cursor& input)
{
    std::vector<Output> outputs;
    for (auto left = TRY(there(compact_size::take(input))); left > 0; --left)
        outputs.push_back(TRY(read_output(input)));
    return outputs;
}

// Takes the form without witnesses: version, inputs, outputs and lock time, with nothing behind
// them.
Checked<Transaction> read_transaction(ByteView bytes)
{
    base::Cursor input(bytes);
    Transaction transaction;
    transaction.version = TRY(there(input.take_little_endian<std::uint32_t>()));
    for (auto left = TRY(there(compact_size::take(input))); left > 0; --left) {
        auto& spending = transaction.inputs.emplace_back();
        spending.id = TRY(there(input.take(32)));
        spending.index = TRY(there(input.take_little_endian<std::uint32_t>()));
        // Signatures belong in the maps, so the script of each input has to be there but empty.
        if (!TRY(there(compact_size::take_sized(input))).empty())
            return bad("invalid PSBT: its transaction is signed already");
        spending.sequence = TRY(there(input.take_little_endian<std::uint32_t>()));
    }
    transaction.outputs = TRY(read_outputs(input));
    transaction.lock_time = TRY(there(input.take_little_endian<std::uint32_t>()));
    if (!input.done())
        return bad("invalid PSBT: bytes follow its transaction");
    return transaction;
}

// One output of a whole transaction, whose inputs are signed and may have witnesses.
std::optional<Output> output_of(ByteView bytes, std::uint32_t index)
{
    base::Cursor input(bytes);
    if (!input.take(4))
        return std::nullopt;
    // A transaction with witnesses has the marker 0 and the flag 1 where the count of inputs would
    // be. The length 2 is given because the literal starts with a zero byte, at which the view
    // would otherwise end, and an empty prefix matches everything.
    if (base::text_of(input.rest()).starts_with(std::string_view("\0\1", 2)))
        input.take(2);
    // The 36 bytes are the id (32) and the index (4) of a spent output; the 4 behind the script
    // are the sequence.
    for (auto left = compact_size::take(input).value_or(0); left > 0; --left)
        if (!input.take(36) || !compact_size::take_sized(input) || !input.take(4))
            return std::nullopt;
    const auto count = compact_size::take(input);
    if (!count || index >= *count)
        return std::nullopt;
    // Outputs vary in length, so the earlier ones have to be read to get past them: for index 2,
    // two are dropped here and the third is returned.
    for (; index > 0; --index)
        if (!read_output(input))
            return std::nullopt;
    const auto output = read_output(input);
    return output ? std::optional(*output) : std::nullopt;
}

// The count reserves no memory; one that is too high ends in an error once the bytes run out.
Checked<std::vector<Map>> read_maps(base::Cursor& input, std::uint64_t count)
{
    std::vector<Map> maps;
    for (; count > 0; --count)
        maps.push_back(TRY(Map::read(input)));
    return maps;
}

// A whole number that fills its field.
template<class Int>
Checked<std::optional<Int>> number(const Map& map, std::uint8_t type)
{
    // An absent field is no error here but an empty optional, to which callers apply required() or
    // a default.
    const auto value = map.find(type);
    if (!value)
        return std::nullopt;
    if (value->size() != sizeof(Int))
        return bad("invalid PSBT: a number has the wrong length");
    return base::read_little_endian<Int>(*value);
}

template<class T>
Checked<T> required(std::optional<T> value)
{
    if (!value)
        return bad("invalid PSBT: a required field is missing");
    return *value;
}

// The value has to be one compact size with nothing behind it.
Checked<std::uint64_t> count(const Map& global, std::uint8_t type)
{
    base::Cursor value(TRY(required(global.find(type))));
    const auto count = TRY(there(compact_size::take(value)));
    if (!value.done())
        return bad("invalid PSBT: a number has the wrong length");
    return count;
}

// Version 2 spreads the transaction over the maps.
Checked<Transaction> gather_transaction(const Document& document)
{
    Transaction transaction;
    transaction.version = TRY(required(TRY(number<std::uint32_t>(document.global, global::transaction_version))));
    std::vector<RequiredLock> locks;
    for (const auto& map : document.inputs) {
        const auto id = TRY(required(map.find(input::previous_id)));
        const auto index = TRY(required(map.find(input::output_index)));
        // Both lengths are checked before the index is read as a number.
        if (id.size() != 32 || index.size() != 4)
            return bad("invalid PSBT: a number has the wrong length");
        auto& spending = transaction.inputs.emplace_back();
        spending.id = id;
        spending.index = base::read_little_endian<std::uint32_t>(index);
        spending.sequence = TRY(number<std::uint32_t>(map, input::sequence)).value_or(0xffffffff);
        auto& lock = locks.emplace_back();
        lock.time = TRY(number<std::uint32_t>(map, input::required_time));
        lock.height = TRY(number<std::uint32_t>(map, input::required_height));
    }
    for (const auto& map : document.outputs) {
        auto& output = transaction.outputs.emplace_back();
        output.amount = TRY(required(TRY(number<std::uint64_t>(map, output::amount))));
        output.script = TRY(required(map.find(output::script)));
    }
    const auto fallback = TRY(number<std::uint32_t>(document.global, global::fallback_lock_time));
    // The lock time depends on what all inputs ask for, so it can only be found after the loop
    // above.
    const auto lock = lock_time(locks, fallback);
    if (!lock)
        return bad("invalid PSBT: its inputs ask for a time and for a height");
    transaction.lock_time = *lock;
    return transaction;
}

} // namespace

// Compares ids and scripts by their bytes, not by where the views point. The order of inputs and
// outputs matters, and lists of different lengths differ.
bool same(const Transaction& a, const Transaction& b)
{
    const auto same_input = [](const Input& one, const Input& other) {
        return base::equal(one.id, other.id) && one.index == other.index && one.sequence == other.sequence;
    };
    const auto same_output = [](const Output& one, const Output& other) {
        return one.amount == other.amount && base::equal(one.script, other.script);
    };
    return a.version == b.version && a.lock_time == b.lock_time && std::ranges::equal(a.inputs, b.inputs, same_input) &&
           std::ranges::equal(a.outputs, b.outputs, same_output);
}

Checked<Map> Map::read(base::Cursor& input)
{
    Map map;
    for (;;) {
        const auto key = TRY(there(compact_size::take_sized(input)));
        // An empty key ends the map, so no entry has one, and the first byte of an entry's key can
        // be read without a check.
        if (key.empty())
            break;
        map.entries_.emplace_back(key, TRY(there(compact_size::take_sized(input))));
    }
    const auto before = [](const Entry& a, const Entry& b) {
        return std::ranges::lexicographical_compare(a.first, b.first);
    };
    // Map::find relies on this order, which also puts equal keys side by side for the check below.
    std::ranges::sort(map.entries_, before);
    const auto same = [](const Entry& a, const Entry& b) { return base::equal(a.first, b.first); };
    if (std::ranges::adjacent_find(map.entries_, same) != map.entries_.end())
        return bad("invalid PSBT: a field is there twice");
    return map;
}

// Matches the whole key, so a search by type alone finds only a field whose key is that single
// byte, not one with more data behind the type.
std::optional<ByteView> Map::find(ByteView key) const
{
    const auto before = [](ByteView a, ByteView b) { return std::ranges::lexicographical_compare(a, b); };
    const auto found = std::ranges::lower_bound(entries_, key, before, &Entry::first);
    // The search gives the first key that isn't smaller, which may be a different one.
    if (found == entries_.end() || !base::equal(found->first, key))
        return std::nullopt;
    return found->second;
}

Checked<Document> Document::read(ByteView bytes)
{
    if (!base::text_of(bytes).starts_with(magic))
        return bad("invalid PSBT: missing magic");
    base::Cursor input(bytes.subspan(magic.size()));
    Document document;
    document.global = TRY(Map::read(input));
    const auto version = TRY(number<std::uint32_t>(document.global, global::version)).value_or(0);
    const auto unsigned_transaction = document.global.find(global::unsigned_transaction);
    // Version 0 has to carry the unsigned transaction and version 2 must not; a version that is
    // left out counts as 0.
    if ((version != 0 && version != 2) || unsigned_transaction.has_value() != (version == 0))
        return bad("invalid PSBT: unknown version");
    if (version == 0) {
        document.transaction = TRY(read_transaction(*unsigned_transaction));
        // A transaction with 2 inputs and 1 output has to be followed by 2 maps and then 1 more.
        document.inputs = TRY(read_maps(input, document.transaction.inputs.size()));
        document.outputs = TRY(read_maps(input, document.transaction.outputs.size()));
    } else {
        document.inputs = TRY(read_maps(input, TRY(count(document.global, global::input_count))));
        document.outputs = TRY(read_maps(input, TRY(count(document.global, global::output_count))));
        // This reads the maps of inputs and outputs, so both lists have to be filled before.
        document.transaction = TRY(gather_transaction(document));
    }
    if (!input.done())
        return bad("invalid PSBT: bytes follow its end");
    return document;
}

// The index has to be below the number of inputs. An output given by itself goes first; if it
// can't be read exactly to its end, the result is empty, without a look at the whole previous
// transaction.
std::optional<Output> Document::spent(std::size_t i) const
{
    if (const auto output = inputs[i].find(input::previous_output)) {
        base::Cursor rest(*output);
        const auto read = read_output(rest);
        return read && rest.done() ? std::optional(*read) : std::nullopt;
    }
    const auto previous = inputs[i].find(input::previous_transaction);
    return previous ? output_of(*previous, transaction.inputs[i].index) : std::nullopt;
}

} // namespace keldo_cli::payload::psbt
