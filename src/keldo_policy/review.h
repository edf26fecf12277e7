#pragma once

#include <cstdint>
#include <expected>
#include <map>
#include <string_view>
#include <utility>
#include <variant>

// Values that are kept under a number until somebody takes them back: once, and within their lifetime.
namespace keldo_policy::review
{

enum class ReviewError : std::uint8_t { Unknown, Expired, Consumed };

std::string_view message(ReviewError error);

template<class Value>
class ReviewRegistry
{
public:
    explicit ReviewRegistry(std::uint64_t ttl) : ttl_(ttl) {}

    std::uint64_t insert(Value value, std::uint64_t now)
    {
        slots_.emplace(next_id_, Ready{std::move(value), now});
        return next_id_++;
    }

    // A clock that has gone back tells nothing about a value's age, so it counts as too old.
    std::expected<Value, ReviewError> take(std::uint64_t id, std::uint64_t now)
    {
        const auto slot = slots_.find(id);
        if (slot == slots_.end())
            return std::unexpected(ReviewError::Unknown);
        if (const auto* gone = std::get_if<ReviewError>(&slot->second))
            return std::unexpected(*gone);

        auto ready = std::get<Ready>(std::move(slot->second));
        const bool is_valid = now >= ready.created && now - ready.created < ttl_;
        slot->second = is_valid ? ReviewError::Consumed : ReviewError::Expired;
        if (!is_valid)
            return std::unexpected(ReviewError::Expired);
        return std::move(ready.value);
    }

private:
    struct Ready {
        Value value;
        std::uint64_t created;
    };
    using Slot = std::variant<Ready, ReviewError>; // the value, or why it is gone

    std::uint64_t ttl_;
    std::uint64_t next_id_ = 1;
    std::map<std::uint64_t, Slot> slots_;
};

} // namespace keldo_policy::review
