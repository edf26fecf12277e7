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

    // Waits for room. False once the channel is closed.
    bool send(T value)
    {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [this] { return closed_ || values_.size() < capacity_; });
        return put(std::move(value));
    }

    // False when there is no room, too.
    bool offer(T value)
    {
        const std::lock_guard lock(mutex_);
        return values_.size() < capacity_ && put(std::move(value));
    }

    // Waits for as long as it takes.
    std::expected<T, Silence> receive()
    {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [this] { return closed_ || !values_.empty(); });
        return take();
    }

    std::expected<T, Silence> receive(std::chrono::nanoseconds at_most)
    {
        std::unique_lock lock(mutex_);
        if (!changed_.wait_for(lock, at_most, [this] { return closed_ || !values_.empty(); }))
            return std::unexpected(Silence::Timeout);
        return take();
    }

    void close()
    {
        const std::lock_guard lock(mutex_);
        closed_ = true;
        changed_.notify_all();
    }

private:
    bool put(T&& value)
    {
        if (closed_)
            return false;
        values_.push_back(std::move(value));
        changed_.notify_all();
        return true;
    }

    std::expected<T, Silence> take()
    {
        if (values_.empty())
            return std::unexpected(Silence::Closed);
        T value = std::move(values_.front());
        values_.pop_front();
        changed_.notify_all();
        return value;
    }

    std::mutex mutex_; // guards all below
    std::condition_variable changed_;
    std::deque<T> values_;
    std::size_t capacity_;
    bool closed_ = false;
};

} // namespace keldo_cli::native_host
