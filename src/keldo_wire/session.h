#pragma once

#include "base/bytes.h"
#include "base/hash.h"
#include "base/secret.h"
#include "keldo_wire/error.h"
#include "keldo_wire/identity.h"

#include <cstddef>
#include <cstdint>
#include <utility>
#include <variant>

namespace keldo_wire::session
{

inline constexpr std::size_t max_plaintext = 4'259'840;
inline constexpr std::size_t header_size = 10;
inline constexpr std::size_t overhead = header_size + 16;
inline constexpr std::size_t max_frame = max_plaintext + overhead;

enum class FrameType : std::uint8_t { Data = 16, Close = 17 };

// The plaintext of a data frame. It stays in the frame's memory, which is wiped when it is released.
class Message
{
public:
    explicit Message(base::Bytes&& frame) : frame_(std::move(frame)) {}
    Message(Message&&) = default;
    Message& operator=(Message&&) = delete;
    ~Message() { base::wipe(frame_); }

    base::ByteView plaintext() const { return base::ByteView(frame_).subspan(header_size, frame_.size() - overhead); }

private:
    base::Bytes frame_;
};

struct Closed {
};

using Incoming = std::variant<Message, Closed>;

// The encrypted channel that a finished handshake yields. Frames are numbered, and the first one that is out of order
// or otherwise wrong ends the session for good. A session is moved and never copied, because no number may be used
// twice.
class Session
{
public:
    using Key = base::Secret<32>;

    Session(const Key& send, const Key& receive, const base::Digest& binding, identity::PeerIdentity peer)
        : send_key_(send), receive_key_(receive), binding_(binding), peer_(std::move(peer))
    {
    }
    Session(Session&&) = default;
    Session& operator=(Session&&) = default;

    Result<base::Bytes> seal(base::ByteView plaintext) { return seal_typed(FrameType::Data, plaintext); }
    Result<base::Bytes> seal_typed(FrameType type, base::ByteView plaintext);

    // Takes the frame over, because it decrypts it in place.
    Result<Incoming> receive(base::Bytes frame);

    const identity::PeerIdentity& peer() const { return peer_; }

private:
    enum class State { Open, ClosedByPeer, Failed };

    Result<Incoming> open(base::Bytes&& frame);

    Key send_key_;
    Key receive_key_;
    base::Digest binding_;
    identity::PeerIdentity peer_;
    std::uint64_t sent_ = 0;
    std::uint64_t received_ = 0;
    State state_ = State::Open;
};

} // namespace keldo_wire::session
