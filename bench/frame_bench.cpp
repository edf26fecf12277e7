// Measures: keldo_wire
#include "keldo_wire/session.h"

#include <benchmark/benchmark.h>
#include <sodium.h>

using namespace keldo_wire;
using session::Session;

namespace
{

// 4 << 20 is 4,194,304 bytes. Sealing and opening use the same size, so each session can be read
// against its yardstick.
constexpr std::size_t size = 4 << 20;

// The yardstick for sealing a frame, which holds this call's output and 10 bytes in front of it.
void libsodium_encrypts(benchmark::State& state)
{
    const base::Bytes plaintext(size, 1);
    // The cipher puts a 16-byte tag behind the ciphertext, which is as long as the plaintext.
    base::Bytes sealed(size + 16);
    // The same array is passed as nonce and as key. The nonce takes its first 12 bytes.
    const base::ByteArray<32> key{};
    for (auto _ : state)
        crypto_aead_chacha20poly1305_ietf_encrypt(sealed.data(), nullptr, plaintext.data(), size, key.data(), 32,
                                                  nullptr, key.data(), key.data());
    state.SetBytesProcessed(state.iterations() * size);
}

void libsodium_decrypts(benchmark::State& state)
{
    base::Bytes plaintext(size, 1), sealed(size + 16);
    const base::ByteArray<32> key{};
    // Sealed once before the timing starts. Decryption leaves its input as it is, so every
    // iteration opens the same ciphertext.
    crypto_aead_chacha20poly1305_ietf_encrypt(sealed.data(), nullptr, plaintext.data(), size, key.data(), 32, nullptr,
                                              key.data(), key.data());
    for (auto _ : state)
        benchmark::DoNotOptimize(crypto_aead_chacha20poly1305_ietf_decrypt(
            plaintext.data(), nullptr, nullptr, sealed.data(), sealed.size(), key.data(), 32, key.data(), key.data()));
    state.SetBytesProcessed(state.iterations() * size);
}

// Each call builds a session from the same arguments, which is what lets one session below receive
// what another one sealed.
Session open()
{
    const auto identity = identity::StaticKey::from_seed({});
    return {{}, {}, {}, identity::PeerIdentity::from_bytes(identity.public_key()).value()};
}

void session_seals(benchmark::State& state)
{
    const base::Bytes plaintext(size, 1);
    auto session = open();
    for (auto _ : state)
        benchmark::DoNotOptimize(session.seal(plaintext));
    state.SetBytesProcessed(state.iterations() * size);
}

// The receiver takes over each frame, so the sender seals a new one every time while the clock is
// paused. The two sessions advance together: every frame is received once, in the order of
// sealing.
void session_opens(benchmark::State& state)
{
    const base::Bytes plaintext(size, 1);
    auto sender = open(), receiver = open();
    for (auto _ : state) {
        state.PauseTiming();
        auto frame = sender.seal(plaintext).value();
        state.ResumeTiming();
        benchmark::DoNotOptimize(receiver.receive(std::move(frame)));
    }
    state.SetBytesProcessed(state.iterations() * size);
}

BENCHMARK(libsodium_encrypts);
BENCHMARK(session_seals);
BENCHMARK(libsodium_decrypts);
BENCHMARK(session_opens);

} // namespace
