#pragma once

#include "base/bytes.h"
#include "keldo_wire/error.h"

#include <cstdint>
#include <vector>

// How messages travel over a byte stream, whether TCP, Bluetooth or a pipe: each behind its length, four bytes
// big-endian.
namespace keldo_wire::ble
{

// The largest session frame.
constexpr std::uint32_t max_message = 4'259'866;

Result<base::Bytes> frame(base::ByteView message);

// Cuts a stream back into its messages, however it arrives. After one refusal it refuses everything.
class StreamDecoder
{
public:
    explicit StreamDecoder(std::uint64_t max_length) : max_length_(max_length) {}

    // The messages that these bytes complete, in the order of the stream; none, if the bytes are refused.
    Result<std::vector<base::Bytes>> push(base::ByteView bytes);

    std::uint64_t max_length() const { return max_length_; }
    void set_max_length(std::uint64_t max_length) { max_length_ = max_length; }

    // Whether the stream may end here.
    bool at_boundary() const { return prefix_.empty(); }

private:
    Result<std::vector<base::Bytes>> cut(base::Cursor input);
    Result<void> check(std::uint32_t length) const;

    std::uint64_t max_length_;
    base::Bytes prefix_; // stays until its message is complete
    base::Bytes body_;
    bool failed_ = false;
};

} // namespace keldo_wire::ble
