#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <expected>
#include <mutex>
#include <utility>

namespace keldo_cli::native_host
{

// Hands values from one thread to another, a bounded number at a time. Either side may close it: nothing goes in any
// more, and what is in it can still be received.
template<class T>
class Channel
{
public:
    enum class Silence : std::uint8_t { Timeout, Closed };

    explicit Channel(std::size_t capacity) : capacity_(capacity) {}

    // Waits for room. False when there was none in time, or when the channel is closed.
    bool offer(T value, std::chrono::nanoseconds patience)
    {
        std::unique_lock lock(mutex_);
        const auto has_room = [this] { return closed_ || values_.size() < capacity_; };
        if (!changed_.wait_for(lock, patience, has_room) || closed_)
            return false;
        values_.push_back(std::move(value));
        changed_.notify_all();
        return true;
    }

    std::expected<T, Silence> receive(std::chrono::nanoseconds at_most)
    {
        std::unique_lock lock(mutex_);
        if (!changed_.wait_for(lock, at_most, [this] { return closed_ || !values_.empty(); }))
            return std::unexpected(Silence::Timeout);
        if (values_.empty())
            return std::unexpected(Silence::Closed);
        T value = std::move(values_.front());
        values_.pop_front();
        changed_.notify_all();
        return value;
    }

    void close()
    {
        const std::lock_guard lock(mutex_);
        closed_ = true;
        changed_.notify_all();
    }

private:
    std::mutex mutex_; // guards all below
    std::condition_variable changed_;
    std::deque<T> values_;
    std::size_t capacity_;
    bool closed_ = false;
};

} // namespace keldo_cli::native_host
