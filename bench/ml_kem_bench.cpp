// Measures: keldo_wire
#include "keldo_wire/ml_kem.h"

#include <benchmark/benchmark.h>
#include <sodium.h>

using namespace keldo_wire;

namespace
{

// The yardstick: none of the three operations may take longer than this.
void x25519(benchmark::State& state)
{
    base::ByteArray<32> scalar{7}, point{9}, product;
    for (auto _ : state) {
        benchmark::DoNotOptimize(crypto_scalarmult(product.data(), scalar.data(), point.data()));
        scalar = product;
    }
}

void key_generation(benchmark::State& state)
{
    base::Secret<64> seed;
    for (auto _ : state) {
        const ml_kem::DecapsulationKey key(seed);
        seed.data()[0] = key.public_key()[0];
    }
}

// Starts from the bytes of a public key, as a sender does.
void encapsulation(benchmark::State& state)
{
    const ml_kem::DecapsulationKey key{base::Secret<64>{}};
    base::Secret<32> randomness;
    for (auto _ : state)
        randomness = ml_kem::EncapsulationKey::parse(key.public_key())->encapsulate(randomness.view()).secret;
}

void decapsulation(benchmark::State& state)
{
    const ml_kem::DecapsulationKey key{base::Secret<64>{}};
    auto ciphertext = ml_kem::EncapsulationKey::parse(key.public_key())->encapsulate(base::Secret<32>{}.view());
    for (auto _ : state)
        ciphertext.ciphertext[0] ^= key.decapsulate(ciphertext.ciphertext).data()[0];
}

BENCHMARK(x25519);
BENCHMARK(key_generation);
BENCHMARK(encapsulation);
BENCHMARK(decapsulation);

} // namespace
