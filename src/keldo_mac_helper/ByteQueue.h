#pragma once

#include "base/bytes.h"
#include "keldo_mac_helper/HelperError.h"

#include <deque>

namespace keldo_mac_helper
{

// Twice the largest message with its length prefix.
constexpr std::size_t transportQueueLimit = 8'519'740;

// Bytes in the order in which they came, never more than the limit: a full queue refuses, so that a peer that doesn't
// keep up is noticed. It holds memory for the unread bytes alone and never moves them.
class ByteQueue
{
public:
    explicit ByteQueue(std::size_t limit) : limit_(limit) {}

    std::size_t limit() const { return limit_; }
    std::size_t count() const { return bytes_.size(); }
    bool isEmpty() const { return bytes_.empty(); }

    // Adds all the bytes or, on failure, none.
    Result<void> append(base::ByteView bytes);
    // A copy of the first unread bytes, at most so many.
    base::Bytes prefix(std::size_t maxLength) const;
    // Drops the first unread bytes; the caller knows that there are as many.
    void consume(std::size_t length);

private:
    std::deque<std::uint8_t> bytes_;
    std::size_t limit_;
};

} // namespace keldo_mac_helper
