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
#define TRY(...)                                                                                                       \
    __extension__({                                                                                                    \
        auto&& try_result = (__VA_ARGS__);                                                                             \
        if (!try_result) [[unlikely]]                                                                                  \
            return std::unexpected(std::move(try_result).error());                                                     \
        base::take(std::move(try_result));                                                                             \
    })
