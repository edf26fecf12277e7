#pragma once

#include <expected>
#include <type_traits>
#include <utility>

namespace base
{

template<class T, class E>
T take(std::expected<T, E>&& result)
{
    if constexpr (!std::is_void_v<T>)
        return *std::move(result);
}

} // namespace base

// Unwraps a result, or returns its error from the enclosing function, converted to that function's error type.
// Keep it out of braced lists: g++ 12 forgets to destroy the members that were built before it.
#define TRY(...) BASE_TRY_NUMBERED(__COUNTER__, __VA_ARGS__)

// The variable has a different name in each use, so that one TRY can stand within another.
#define BASE_TRY_NUMBERED(number, ...) BASE_TRY(number, __VA_ARGS__)
#define BASE_TRY(number, ...)                                                                                          \
    __extension__({                                                                                                    \
        auto&& try_result_##number = (__VA_ARGS__);                                                                    \
        if (!try_result_##number) [[unlikely]]                                                                         \
            return std::unexpected(std::move(try_result_##number).error());                                            \
        base::take(std::move(try_result_##number));                                                                    \
    })
