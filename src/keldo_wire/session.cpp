/*
 * Seals and opens the numbered frames of a session. A frame is a version byte, a type byte, an
 * eight-byte counter, the ciphertext and a 16-byte tag. Each direction has its own key and
 * counter; the counter gives the nonce, and the header and the session's binding are authenticated
 * with the content. `receive` turns the result of `open` into the session's state, and once that
 * is no longer open, sealing is refused too.
 */
#include "keldo_wire/session.h"

#include <sodium.h>

namespace keldo_wire::session
{
namespace
{

constexpr std::uint8_t version = 1;
constexpr std::uint64_t counter_limit = std::uint64_t{1} << 32;

// Four zero bytes, then the counter. It is unique under a key as long as no counter is used twice.
base::ByteArray<12> nonce(std::uint64_t counter)
{
    base::ByteArray<12> out{};
    std::ranges::copy(base::big_endian(counter), out.begin() + 4);
    return out;
}

base::ByteArray<header_size + 32> associated_data(base::ByteView header, const base::Digest& binding)
{
    base::ByteArray<header_size + 32> out;
    std::ranges::copy(binding, std::ranges::copy(header, out.begin()).out);
    return out;
}

} // namespace

Result<base::Bytes> Session::seal_typed(FrameType type, base::ByteView plaintext)
{
    if (state_ != State::Open)
        return refuse(Kind::SessionClosed);
    if (plaintext.size() > max_plaintext)
        return refuse(Kind::TooLarge, "frame plaintext");
    if (sent_ >= counter_limit)
        return refuse(Kind::CounterExhausted);

    base::Bytes frame(plaintext.size() + overhead);
    frame[0] = version;
    frame[1] = static_cast<std::uint8_t>(type);
    std::ranges::copy(base::big_endian(sent_), frame.begin() + 2);
    // Copies the header, so the header must be complete by now.
    const auto bound = associated_data(base::ByteView(frame).first<header_size>(), binding_);
    crypto_aead_chacha20poly1305_ietf_encrypt(frame.data() + header_size, nullptr, plaintext.data(), plaintext.size(),
                                              bound.data(), bound.size(), nullptr, nonce(sent_).data(),
                                              send_key_.data());
    // A refused call returns earlier and uses up no number.
    ++sent_;
    return frame;
}

Result<Incoming> Session::receive(base::Bytes frame)
{
    if (state_ != State::Open)
        return refuse(Kind::SessionClosed);
    auto incoming = open(std::move(frame));
    // Even a frame that is merely too short ends the session.
    if (!incoming)
        state_ = State::Failed;
    else if (std::holds_alternative<Closed>(*incoming))
        state_ = State::ClosedByPeer;
    return incoming;
}

Result<Incoming> Session::open(base::Bytes&& frame)
{
    if (frame.size() > max_frame)
        return refuse(Kind::TooLarge, "frame");
    // Makes the reads of the header and the subtraction of its size valid.
    if (frame.size() < overhead)
        return refuse(Kind::Malformed, "short frame");
    if (frame[0] != version)
        return refuse_version(frame[0]);
    const auto type = static_cast<FrameType>(frame[1]);
    if (type != FrameType::Data && type != FrameType::Close)
        return refuse(Kind::UnexpectedMessage);
    if (received_ >= counter_limit)
        return refuse(Kind::CounterExhausted);
    const auto counter = base::read_big_endian<std::uint64_t>(base::ByteView(frame).subspan(2));
    // Repeated, lost and reordered frames all fail here. After frames 0 and 1, a second frame 1 is
    // reported as 1 where 2 was expected.
    if (counter != received_)
        return std::unexpected(Error{Kind::OutOfSequence, {}, received_, counter});

    const auto bound = associated_data(base::ByteView(frame).first<header_size>(), binding_);
    auto* const content = frame.data() + header_size;
    if (crypto_aead_chacha20poly1305_ietf_decrypt(content, nullptr, nullptr, content, frame.size() - header_size,
                                                  bound.data(), bound.size(), nonce(counter).data(),
                                                  receive_key_.data()) != 0)
        return refuse(Kind::Decrypt);
    ++received_;

    // Takes the frame before the type is looked at, so the decrypted bytes are wiped on the
    // refusal below as well.
    Message message(std::move(frame));
    if (type == FrameType::Data)
        return message;
    if (!message.plaintext().empty())
        return refuse(Kind::Malformed, "close carries data");
    return Closed{};
}

} // namespace keldo_wire::session
