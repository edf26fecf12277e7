#pragma once

#include "base/box.h"
#include "base/bytes.h"
#include "base/result.h"

#include <concepts>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

// Records whose members stand behind one another without names, as the chains write them. A record lists its members,
// and one reader and one writer walk the list; a variant stands behind the number of its kind:
//
//     struct Stake {
//         base::U128 amount = 0;
//         PublicKey validator;
//         static constexpr auto members = std::tuple(&Stake::amount, &Stake::validator);
//     };
//     using Action = std::variant<CreateAccount, Stake>;
//
// Members are integers, booleans, texts, bytes, arrays, and records, variants, optionals, lists, pairs and boxes of
// these. A type with rules of its own has the functions `static Result<T> read(Reader&)` and `void write(Writer&)
// const` in place of the list.
namespace base::packed
{

template<class T>
using Result = std::expected<T, std::string>;

// How a format writes lengths and the numbers of kinds.
enum class Count : std::uint8_t {
    Byte,
    Word32,
    Word64,
    Uleb128, // seven bits a byte, 32 bits at most
    Short16, // the same with 16 bits
};

// What a reader says to the common faults of an input. A pair of braces stands for the number that is at fault.
struct Words {
    std::string_view end_of_input = {}; // if empty, the refusal gives the sizes that don't fit
    std::string_view unknown_kind = "unknown kind {}";
    std::string_view invalid_boolean = "invalid boolean {}";
    std::string_view left_over = "{} bytes left over";
};
struct Format {
    Count length;
    Count kind;
    Words words = {};
    int version = 0; // for types that a later version of the format writes otherwise
};
inline constexpr Format borsh{Count::Word32, Count::Byte};     // NEAR, and most programs on Solana
inline constexpr Format bcs{Count::Uleb128, Count::Uleb128};   // Sui
inline constexpr Format bincode{Count::Word64, Count::Word32}; // Solana's own programs
inline constexpr Format solana{Count::Short16, Count::Word32}; // Solana's messages and transactions

// Records within records, at the most. It protects the stack from input that nests without end.
inline constexpr int max_depth = 128;

template<class... Kinds>
std::tuple<Kinds...> kinds_of(const std::variant<Kinds...>&);
template<class T>
concept Choice = requires(const T& value) { kinds_of(value); };
template<class T>
concept Record = requires { T::members; };
template<class T>
concept Number = Unsigned<T> || (std::signed_integral<T> && !std::same_as<T, char>);

class Reader
{
public:
    Reader(ByteView input, Format format) : input_(input), format_(format) {}

    // Takes the next value off the input.
    template<class T>
    Result<T> read()
    {
        T value{};
        TRY(into(value));
        return value;
    }
    Result<ByteView> take(std::uint64_t size);
    Result<std::uint64_t> count(Count form);

    // The number of a list's items. Each takes a byte at least, so a number above what is left is a lie.
    Result<std::size_t> length();

    ByteView rest() const { return input_.rest(); }
    const Format& format() const { return format_; }
    Result<void> end() const;

private:
    Result<void> into(bool& out);
    Result<void> into(std::string& out); // UTF-8
    Result<void> into(Bytes& out);
    template<Number Int>
    Result<void> into(Int& out)
    {
        if constexpr (Unsigned<Int>)
            out = read_little_endian<Int>(TRY(take(sizeof(Int))));
        else
            out = static_cast<Int>(read_little_endian<std::make_unsigned_t<Int>>(TRY(take(sizeof(Int)))));
        return {};
    }
    template<std::size_t N>
    Result<void> into(ByteArray<N>& out)
    {
        out = to_array<N>(TRY(take(N)));
        return {};
    }
    template<class T, std::size_t N>
    Result<void> into(std::array<T, N>& out)
    {
        for (auto& item : out)
            TRY(into(item));
        return {};
    }
    template<class T>
    Result<void> into(std::optional<T>& out)
    {
        return TRY(read<bool>()) ? into(out.emplace()) : Result<void>();
    }
    template<class T>
    Result<void> into(std::vector<T>& out)
    {
        // The list grows as its items arrive, because a count is only a claim.
        for (auto left = TRY(length()); left > 0; --left)
            TRY(into(out.emplace_back()));
        return {};
    }
    template<class First, class Second>
    Result<void> into(std::pair<First, Second>& out)
    {
        TRY(into(out.first));
        return into(out.second);
    }
    template<class T>
    Result<void> into(Box<T>& out)
    {
        return into(*out);
    }
    template<Record T>
    Result<void> into(T& out)
    {
        TRY(enter());
        Result<void> done;
        std::apply([&](auto... member) { (void)((done = into(out.*member)) && ...); }, T::members);
        --depth_;
        return done;
    }
    template<Choice T>
    Result<void> into(T& out)
    {
        constexpr auto kinds = std::variant_size_v<T>;
        const auto kind = TRY(count(format_.kind));
        if (kind >= kinds)
            return unknown_kind(kind);
        TRY(enter());
        Result<void> done;
        [&]<std::size_t... Kinds>(std::index_sequence<Kinds...>) {
            (void)((Kinds == kind && (done = into(out.template emplace<Kinds>()), true)) || ...);
        }(std::make_index_sequence<kinds>());
        --depth_;
        return done;
    }
    template<class T>
        requires requires(Reader& reader) { T::read(reader); }
    Result<void> into(T& out)
    {
        TRY(enter());
        out = TRY(T::read(*this));
        --depth_;
        return {};
    }
    Result<void> into(std::monostate&) { return {}; }

    Result<void> enter();
    std::unexpected<std::string> unknown_kind(std::uint64_t kind) const;
    std::unexpected<std::string> end_of_input(std::string_view sizes) const;

    Cursor input_;
    Format format_;
    int depth_ = 0;
};

// Reads a whole input as one value.
template<class T>
Result<T> read(ByteView input, Format format)
{
    Reader reader(input, format);
    auto value = TRY(reader.read<T>());
    TRY(reader.end());
    return value;
}

class Writer
{
public:
    explicit Writer(Format format) : format_(format) {}

    template<class T>
    Writer& put(const T& value)
    {
        if constexpr (requires { value.write(*this); }) {
            value.write(*this);
        } else if constexpr (Unsigned<T>) {
            raw(little_endian(value));
        } else if constexpr (std::signed_integral<T>) {
            raw(little_endian(static_cast<std::make_unsigned_t<T>>(value)));
        } else if constexpr (std::same_as<T, std::string>) {
            counted(bytes_of(value));
        } else if constexpr (std::same_as<T, Bytes>) {
            counted(value);
        } else if constexpr (Record<T>) {
            std::apply([&](auto... member) { (put(value.*member), ...); }, T::members);
        } else if constexpr (Choice<T>) {
            count(format_.kind, value.index());
            std::visit([&](const auto& content) { put(content); }, value);
        } else if constexpr (!std::same_as<T, std::monostate>) {
            put_within(value);
        }
        return *this;
    }
    Writer& raw(ByteView bytes)
    {
        append(out_, bytes);
        return *this;
    }
    Writer& count(Count form, std::uint64_t number);
    const Format& format() const { return format_; }
    Bytes take() { return std::move(out_); }

private:
    Writer& counted(ByteView bytes) { return count(format_.length, bytes.size()).raw(bytes); }

    template<class T>
    void put_within(const std::optional<T>& value)
    {
        put(value.has_value());
        if (value)
            put(*value);
    }
    template<class T>
    void put_within(const std::vector<T>& items)
    {
        count(format_.length, items.size());
        for (const auto& item : items)
            put(item);
    }
    template<class T, std::size_t N>
    void put_within(const std::array<T, N>& items)
    {
        for (const auto& item : items)
            put(item);
    }
    template<class First, class Second>
    void put_within(const std::pair<First, Second>& value)
    {
        put(value.first).put(value.second);
    }
    template<class T>
    void put_within(const Box<T>& value)
    {
        put(*value);
    }

    Format format_;
    Bytes out_;
};

template<class T>
Bytes write(const T& value, Format format)
{
    return Writer(format).put(value).take();
}

} // namespace base::packed
