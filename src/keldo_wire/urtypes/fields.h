#pragma once

#include "base/bytes.h"
#include "keldo_wire/cbor.h"

#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

// How every record is read and written: a map with small whole-number keys, and for each field a reader, which is a
// function from a CBOR value to a Result. A reader may move the content out of the value, because each value is read
// only once.
namespace keldo_wire::urtypes
{

using RequestId = base::ByteArray<16>;

// The keys that a record allows, each below 64.
class Keys
{
public:
    constexpr Keys(std::initializer_list<unsigned> allowed)
    {
        for (const auto key : allowed)
            bits_ |= std::uint64_t{1} << key;
    }
    constexpr bool contains(std::uint64_t key) const { return key < 64 && ((bits_ >> key) & 1) != 0; }

    static constexpr Keys range(unsigned first, unsigned last)
    {
        Keys keys{};
        for (unsigned key = first; key <= last; ++key)
            keys.bits_ |= std::uint64_t{1} << key;
        return keys;
    }

private:
    std::uint64_t bits_ = 0;
};

constexpr Keys keys(unsigned first, unsigned last)
{
    return Keys::range(first, last);
}

template<class Reader>
using Read = typename std::invoke_result_t<Reader, cbor::Value&&>::value_type;

// The texts with which a record refuses a value that doesn't have its form.
struct MapRefusals {
    std::string_view kind = "expected map";
    std::string_view key = "unexpected map key";
    std::string_view missing = "missing required key";
};

// The fields of one record. The first field that is refused decides how the record is refused, so the order of the
// calls matters.
class Fields
{
public:
    static Result<Fields> read(base::ByteView body, Keys allowed);
    static Result<Fields> of(cbor::Value&& value, Keys allowed, const MapRefusals& refusals = {});

    template<class Reader>
    Result<std::optional<Read<Reader>>> optional(std::uint64_t key, Reader&& reader)
    {
        cbor::Value* const value = find(key);
        if (value == nullptr)
            return std::nullopt;
        return TRY(reader(std::move(*value)));
    }

    template<class Reader>
    Result<Read<Reader>> required(std::uint64_t key, Reader&& reader)
    {
        cbor::Value* const value = find(key);
        if (value == nullptr)
            return refuse(Kind::Cbor, missing_);
        return reader(std::move(*value));
    }

private:
    Fields(cbor::Map&& entries, std::string_view missing) : entries_(std::move(entries)), missing_(missing) {}
    cbor::Value* find(std::uint64_t key);

    cbor::Map entries_;
    std::string_view missing_;
};

// Readers of single fields.
Result<std::uint64_t> unsigned_integer(cbor::Value&& value);
Result<base::Bytes> bytes(cbor::Value&& value);
Result<std::string> text(cbor::Value&& value);
Result<cbor::Array> array(cbor::Value&& value);
Result<RequestId> request_id(cbor::Value&& value);

// A byte string of N bytes; any other length is refused in the words given.
template<std::size_t N>
auto exactly(std::string_view refusal)
{
    return [refusal](cbor::Value&& value) -> Result<base::ByteArray<N>> {
        const auto content = base::exact<N>(TRY(bytes(std::move(value))));
        if (!content)
            return refuse(Kind::Cbor, refusal);
        return *content;
    };
}

// A text of at most so many bytes.
inline auto bounded_text(std::size_t max_bytes, std::string_view refusal)
{
    return [max_bytes, refusal](cbor::Value&& value) -> Result<std::string> {
        auto content = TRY(text(std::move(value)));
        if (content.size() > max_bytes)
            return refuse(Kind::Cbor, refusal);
        return content;
    };
}

// An unsigned integer of at most `max`; a larger one is refused in the words given.
template<std::unsigned_integral Int>
auto at_most(Int max, std::string_view refusal)
{
    return [max, refusal](cbor::Value&& value) -> Result<Int> {
        const auto number = TRY(unsigned_integer(std::move(value)));
        if (number > max)
            return refuse(Kind::Cbor, refusal);
        return static_cast<Int>(number);
    };
}

// A kind that is numbered from 1 to `last`; any other number is refused in the words given.
template<class Number>
auto from_one_to(Number last, std::string_view refusal)
{
    return [last, refusal](cbor::Value&& value) -> Result<Number> {
        const auto number = TRY(unsigned_integer(std::move(value)));
        if (number < 1 || number > static_cast<std::uint64_t>(last))
            return refuse(Kind::Cbor, refusal);
        return static_cast<Number>(number);
    };
}

// An array whose items are read one after the other.
template<class Reader>
auto list_of(Reader reader)
{
    return [reader](cbor::Value&& value) -> Result<std::vector<Read<Reader>>> {
        std::vector<Read<Reader>> items;
        for (auto& item : TRY(array(std::move(value))))
            items.push_back(TRY(reader(std::move(item))));
        return items;
    };
}

// What a tag of this number holds; anything else is refused in the words given.
template<class Reader>
auto tagged(std::uint64_t number, std::string_view refusal, Reader reader)
{
    return [number, refusal, reader](cbor::Value&& value) -> Result<Read<Reader>> {
        auto* const tag = value.as<cbor::Tag>();
        if (tag == nullptr || tag->number() != number)
            return refuse(Kind::Cbor, refusal);
        return reader(std::move(tag->inner()));
    };
}

// Builds a record's map in the order of the calls; an absent optional field leaves no entry.
class Writer
{
public:
    template<class Content>
    Writer& put(std::uint64_t key, Content&& content)
    {
        if constexpr (requires { content.has_value(); })
            return content ? put(key, *content) : *this;
        else
            entries_.push_back({cbor::Unsigned{key}, value_of(std::forward<Content>(content))});
        return *this;
    }

    cbor::Value value() { return std::move(entries_); }
    base::Bytes encode() { return cbor::encode(value()); }

private:
    template<class Content>
    static cbor::Value value_of(Content&& content)
    {
        using Plain = std::remove_cvref_t<Content>;
        if constexpr (std::unsigned_integral<Plain> && !std::is_same_v<Plain, bool>)
            return cbor::Unsigned{content};
        else if constexpr (std::is_constructible_v<cbor::Value, Content>)
            return std::forward<Content>(content);
        else if constexpr (std::is_convertible_v<Content, std::string_view>)
            return cbor::Text(content);
        else if constexpr (requires { content.begin()->begin(); })
            return list(content);
        else
            return base::copy(content);
    }

    // A list of texts or of byte strings.
    template<class Items>
    static cbor::Value list(const Items& items)
    {
        cbor::Array values;
        for (const auto& item : items)
            values.push_back(value_of(item));
        return values;
    }

    cbor::Map entries_;
};

cbor::Value uuid_value(const RequestId& id);
std::optional<cbor::Value> uuid_value(const std::optional<RequestId>& id);

} // namespace keldo_wire::urtypes
