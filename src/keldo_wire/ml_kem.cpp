#include "keldo_wire/ml_kem.h"

#include "base/keccak.h"

#include <algorithm>
#include <bit>

namespace keldo_wire::ml_kem
{
namespace
{

using base::Sponge;
using Row = Polynomial::Row;
using Coefficients = std::array<std::int16_t, 256>;

constexpr std::int32_t q = 3329;
constexpr std::int16_t q_inverse = -3327; // modulo 2^16

struct SecretPolynomial : Polynomial {
    ~SecretPolynomial() { base::wipe(this, sizeof(Polynomial)); }
};

// Arithmetic of whole rows. Products are a * b / 2^16 modulo q (Montgomery's form) and lie strictly between -q and q.
// The loops are as long as one or two vector registers, so that the compiler turns them into vector instructions.

constexpr std::int16_t high_half(std::int16_t a, std::int16_t b)
{
    return static_cast<std::int16_t>((std::int32_t{a} * b) >> 16);
}

constexpr std::int16_t low_half(std::int16_t a, std::int16_t b)
{
    return static_cast<std::int16_t>(static_cast<std::uint16_t>(a) * std::uint32_t{static_cast<std::uint16_t>(b)});
}

constexpr std::int16_t multiply(std::int16_t a, std::int16_t b)
{
    return static_cast<std::int16_t>(high_half(a, b) - high_half(low_half(low_half(a, b), q_inverse), q));
}

// From any 16-bit value to the same modulo q, between 0 and q inclusive.
constexpr std::int16_t reduce(std::int16_t a)
{
    return static_cast<std::int16_t>(a - (high_half(a, 20159) >> 10) * q);
}

// The same, below q.
constexpr std::int16_t canonical(std::int16_t a)
{
    const auto below = static_cast<std::int16_t>(reduce(a) - q);
    return static_cast<std::int16_t>(below + ((below >> 15) & q));
}

template<class Operation>
inline void each(Polynomial& a, Operation operation)
{
    for (auto& row : a.rows)
        for (auto& value : row)
            value = operation(value);
}

inline void add(Polynomial& a, const Polynomial& b)
{
    for (std::size_t row = 0; row < 16; ++row)
        for (std::size_t i = 0; i < 16; ++i)
            a.rows[row][i] = static_cast<std::int16_t>(a.rows[row][i] + b.rows[row][i]);
}

// The number-theoretic transform. A polynomial in its usual order has its sixteen rows behind one another. Four layers
// work between rows; then rows and columns change places, so that the other three work between rows too. The result
// stays like that: coefficient i of the transform is in row i % 16, column i / 16.

// In place: a copy would leave a secret behind.
void transpose(Polynomial& a)
{
    for (std::size_t row = 1; row < 16; ++row)
        for (std::size_t column = 0; column < row; ++column)
            std::swap(a.rows[row][column], a.rows[column][row]);
}

constexpr std::int16_t power_of_17(unsigned exponent)
{
    std::int32_t value = 65536 % q; // in Montgomery's form
    for (unsigned i = 0; i < exponent; ++i)
        value = value * 17 % q;
    return static_cast<std::int16_t>(value > q / 2 ? value - q : value);
}

constexpr unsigned reversed(unsigned seven_bits)
{
    unsigned out = 0;
    for (unsigned bit = 0; bit < 7; ++bit)
        out |= ((seven_bits >> bit) & 1) << (6 - bit);
    return out;
}

// The factors of the layers. In a layer with n groups, the factor of group g is at n + g, once for each column.
struct Factors {
    std::array<Row, 16> before; // for the layers before the transposition
    std::array<Row, 8> after;
};

constexpr Factors factors(bool inverse)
{
    const auto factor = [inverse](unsigned k) { return power_of_17(inverse ? 256 - reversed(k) : reversed(k)); };
    Factors out{};
    for (unsigned k = 1; k < 16; ++k)
        out.before[k].fill(factor(k));
    for (unsigned groups = 1; groups < 8; groups *= 2)
        for (unsigned group = 0; group < groups; ++group)
            for (unsigned column = 0; column < 16; ++column)
                out.after[groups + group][column] = factor(16 * groups + column * groups + group);
    return out;
}

constexpr Factors forward_factors = factors(false);
constexpr Factors inverse_factors = factors(true);

inline void forward(Row& __restrict a, Row& __restrict b, const Row& __restrict factor)
{
    for (std::size_t i = 0; i < 16; ++i) {
        const auto product = multiply(b[i], factor[i]);
        b[i] = static_cast<std::int16_t>(a[i] - product);
        a[i] = static_cast<std::int16_t>(a[i] + product);
    }
}

inline void inverse(Row& __restrict a, Row& __restrict b, const Row& __restrict factor)
{
    for (std::size_t i = 0; i < 16; ++i) {
        const auto difference = static_cast<std::int16_t>(a[i] - b[i]);
        a[i] = reduce(static_cast<std::int16_t>(a[i] + b[i]));
        b[i] = multiply(difference, factor[i]);
    }
}

template<auto butterfly, std::size_t count>
inline void layer(Polynomial& a, const std::array<Row, count>& factor, std::size_t distance)
{
    auto group = std::size_t{8} >> std::countr_zero(distance); // 8 / distance
    for (std::size_t start = 0; start < 16; start += 2 * distance, ++group)
        for (std::size_t row = start; row < start + distance; ++row)
            butterfly(a.rows[row], a.rows[row + distance], factor[group]);
}

// Takes coefficients between -q and q, and leaves them between 0 and q.
void transform(Polynomial& a)
{
    for (const std::size_t distance : {8, 4, 2, 1})
        layer<forward>(a, forward_factors.before, distance);
    transpose(a);
    for (const std::size_t distance : {8, 4, 2})
        layer<forward>(a, forward_factors.after, distance);
    each(a, reduce);
}

// Undoes the transform and the division by 2^16 that a product brought along.
void transform_back(Polynomial& a)
{
    for (const std::size_t distance : {2, 4, 8})
        layer<inverse>(a, inverse_factors.after, distance);
    transpose(a);
    for (const std::size_t distance : {1, 2, 4, 8})
        layer<inverse>(a, inverse_factors.before, distance);
    each(a, [](std::int16_t value) { return multiply(value, 1441); }); // 2^32 / 128
}

// One row pair of a product: (a0 + a1 x) (b0 + b1 x) modulo x^2 - factor.
template<int sign>
inline void multiply_pair(Row* __restrict out, const Row* __restrict a, const Row* __restrict b,
                          const Row& __restrict factor)
{
    for (std::size_t i = 0; i < 16; ++i) {
        const auto square = multiply(multiply(a[1][i], b[1][i]), factor[i]);
        out[0][i] = static_cast<std::int16_t>(out[0][i] + multiply(a[0][i], b[0][i]) + sign * square);
        out[1][i] = static_cast<std::int16_t>(out[1][i] + multiply(a[0][i], b[1][i]) + multiply(a[1][i], b[0][i]));
    }
}

// The inner product of transformed vectors, divided by 2^16.
void multiply(Polynomial& out, const std::array<const Polynomial*, 3>& a, const Vector& b)
{
    out = {};
    for (std::size_t k = 0; k < 3; ++k)
        for (std::size_t row = 0; row < 16; row += 4) {
            const auto& factor = forward_factors.after[4 + row / 4];
            multiply_pair<1>(&out.rows[row], &a[k]->rows[row], &b[k].rows[row], factor);
            multiply_pair<-1>(&out.rows[row + 2], &a[k]->rows[row + 2], &b[k].rows[row + 2], factor);
        }
    each(out, reduce);
}

// Sampling.

// Uniform values for a transformed polynomial, which are public.
void sample_uniform(Polynomial& out, std::span<const std::uint8_t, 32> seed, std::uint8_t x, std::uint8_t y)
{
    constexpr std::size_t rate = 168;
    Sponge sponge(rate, Sponge::Padding::Shake);
    sponge.absorb(seed).absorb(std::array{x, y});
    Coefficients values;
    std::size_t count = 0;
    const auto take = [&](int value) {
        if (count < 256)
            values[count] = static_cast<std::int16_t>(value);
        count += value < q;
    };
    while (count < 256) {
        std::array<std::uint8_t, rate> block;
        sponge.squeeze(block);
        for (std::size_t i = 0; i < rate; i += 3) {
            take(block[i] | (block[i + 1] & 15) << 8);
            take(block[i + 1] >> 4 | block[i + 2] << 4);
        }
    }
    std::copy_n(values.data(), 256, out.rows[0].data());
    transpose(out);
}

// Small values from -2 to 2, each the difference of two sums of two bits.
void sample_noise(Polynomial& out, std::span<const std::uint8_t, 32> seed, std::uint8_t nonce)
{
    base::Secret<128> bits;
    Sponge(136, Sponge::Padding::Shake).absorb(seed).absorb(std::array{nonce}).squeeze(bits.span());
    const auto* const in = bits.data();
    for (std::size_t i = 0; i < 128; ++i) {
        const int sums = (in[i] & 0x55) + (in[i] >> 1 & 0x55);
        auto& row = out.rows[i / 8];
        row[2 * i % 16] = static_cast<std::int16_t>((sums & 3) - (sums >> 2 & 3));
        row[2 * i % 16 + 1] = static_cast<std::int16_t>((sums >> 4 & 3) - (sums >> 6 & 3));
    }
}

// Bytes.

// Rounds 2^bits * value / q, modulo 2^bits, without a division, whose time could depend on the value.
template<unsigned bits>
constexpr std::uint32_t compress(std::int16_t value)
{
    const auto scaled = (static_cast<std::uint64_t>(value) << bits) + q / 2;
    return static_cast<std::uint32_t>(scaled * 20642679 >> 36) & ((1U << bits) - 1);
}

template<unsigned bits>
constexpr std::int16_t decompress(std::uint32_t value)
{
    return static_cast<std::int16_t>((value * q + (1U << (bits - 1))) >> bits);
}

// Writes 8 values of so many bits into as many bytes, the lowest bits first.
template<unsigned bits, class Value>
inline void pack(std::uint8_t* out, Value value)
{
    std::uint64_t buffer = 0;
    unsigned filled = 0;
    for (std::size_t i = 0; i < 8; ++i) {
        buffer |= std::uint64_t{value(i)} << filled;
        for (filled += bits; filled >= 8; filled -= 8, buffer >>= 8)
            *out++ = static_cast<std::uint8_t>(buffer);
    }
}

template<unsigned bits, class Take>
inline void unpack(const std::uint8_t* in, Take take)
{
    std::uint64_t buffer = 0;
    unsigned filled = 0;
    for (std::size_t i = 0; i < 8; ++i) {
        for (; filled < bits; filled += 8)
            buffer |= std::uint64_t{*in++} << filled;
        take(i, static_cast<std::uint32_t>(buffer & ((1U << bits) - 1)));
        buffer >>= bits;
        filled -= bits;
    }
}

template<unsigned bits>
void write_compressed(std::uint8_t* out, const Polynomial& a)
{
    for (std::size_t i = 0; i < 256; i += 8)
        pack<bits>(out + i / 8 * bits,
                   [&](std::size_t k) { return compress<bits>(canonical(a.rows[i / 16][i % 16 + k])); });
}

template<unsigned bits>
void read_compressed(Polynomial& out, const std::uint8_t* in)
{
    for (std::size_t i = 0; i < 256; i += 8)
        unpack<bits>(in + i / 8 * bits, [&](std::size_t k, std::uint32_t value) {
            out.rows[i / 16][i % 16 + k] = decompress<bits>(value);
        });
}

constexpr std::size_t whole_size = 384;   // a polynomial with 12 bits a coefficient
constexpr std::size_t rounded_size = 320; // with 10 bits

void write_whole(std::uint8_t* out, const Polynomial& transformed)
{
    Polynomial a = transformed;
    transpose(a);
    for (std::size_t i = 0; i < 256; i += 8)
        pack<12>(out + i / 8 * 12,
                 [&](std::size_t k) { return static_cast<std::uint32_t>(canonical(a.rows[i / 16][i % 16 + k])); });
}

// Tells whether all coefficients are below q.
bool read_whole(Polynomial& out, const std::uint8_t* in)
{
    std::uint32_t largest = 0;
    for (std::size_t i = 0; i < 256; i += 8)
        unpack<12>(in + i / 8 * 12, [&](std::size_t k, std::uint32_t value) {
            largest = std::max(largest, value);
            out.rows[i / 16][i % 16 + k] = static_cast<std::int16_t>(value);
        });
    transpose(out);
    return largest < q;
}

void expand_matrix(Matrix& out, std::span<const std::uint8_t, 32> seed)
{
    for (std::uint8_t row = 0; row < 3; ++row)
        for (std::uint8_t column = 0; column < 3; ++column)
            sample_uniform(out[row][column], seed, column, row);
}

base::Secret<64> hash_to_two(base::ByteView a, base::ByteView b)
{
    base::Secret<64> out;
    Sponge(72, Sponge::Padding::Sha3).absorb(a).absorb(b).squeeze(out.span());
    return out;
}

// Keeps the compiler from seeing that a mask has two values only, and from branching on it.
std::uint8_t mask_of(bool secret)
{
    auto mask = static_cast<unsigned>(secret);
    __asm__("" : "+r"(mask));
    return static_cast<std::uint8_t>(-mask);
}

} // namespace

std::optional<EncapsulationKey> EncapsulationKey::parse(std::span<const std::uint8_t, public_key_size> bytes)
{
    EncapsulationKey key;
    for (std::size_t i = 0; i < 3; ++i)
        if (!read_whole(key.key_[i], bytes.data() + i * whole_size))
            return std::nullopt;
    expand_matrix(key.matrix_, bytes.last<32>());
    key.hash_ = base::sha3_256({bytes});
    return key;
}

Ciphertext EncapsulationKey::encrypt(std::span<const std::uint8_t, 32> message,
                                     std::span<const std::uint8_t, 32> coins) const
{
    SecretVector blinding;
    for (std::uint8_t i = 0; i < 3; ++i) {
        sample_noise(blinding[i], coins, i);
        transform(blinding[i]);
    }

    Ciphertext out;
    SecretPolynomial sum, noise;
    for (std::uint8_t i = 0; i < 3; ++i) {
        multiply(sum, {&matrix_[0][i], &matrix_[1][i], &matrix_[2][i]}, blinding);
        transform_back(sum);
        sample_noise(noise, coins, static_cast<std::uint8_t>(3 + i));
        add(sum, noise);
        write_compressed<10>(out.data() + i * rounded_size, sum);
    }

    multiply(sum, {&key_[0], &key_[1], &key_[2]}, blinding);
    transform_back(sum);
    sample_noise(noise, coins, 6);
    add(sum, noise);
    read_compressed<1>(noise, message.data());
    add(sum, noise);
    write_compressed<4>(out.data() + 3 * rounded_size, sum);
    return out;
}

Encapsulation EncapsulationKey::encapsulate(std::span<const std::uint8_t, 32> randomness) const
{
    const auto secret_and_coins = hash_to_two(randomness, hash_);
    const auto& both = secret_and_coins.view();
    return {encrypt(randomness, both.last<32>()), SharedSecret(both.first<32>())};
}

DecapsulationKey::DecapsulationKey(const base::Secret<64>& seed) : rejection_(seed.view().last<32>())
{
    const auto seeds = hash_to_two(seed.view().first<32>(), std::array<std::uint8_t, 1>{3});
    const auto matrix_seed = seeds.view().first<32>();
    const auto noise_seed = seeds.view().last<32>();
    auto& [matrix, key, hash] = encapsulation_key_;
    expand_matrix(matrix, matrix_seed);

    for (std::uint8_t i = 0; i < 3; ++i) {
        sample_noise(key_[i], noise_seed, i);
        transform(key_[i]);
    }
    SecretPolynomial noise;
    for (std::uint8_t i = 0; i < 3; ++i) {
        multiply(key[i], {&matrix[i][0], &matrix[i][1], &matrix[i][2]}, key_);
        each(key[i], [](std::int16_t value) { return multiply(value, 1353); }); // 2^32: undoes the division
        sample_noise(noise, noise_seed, static_cast<std::uint8_t>(3 + i));
        transform(noise);
        add(key[i], noise);
        each(key[i], canonical);
        write_whole(public_key_.data() + i * whole_size, key[i]);
    }
    std::ranges::copy(matrix_seed, public_key_.end() - 32);
    hash = base::sha3_256({public_key_});
}

SharedSecret DecapsulationKey::decapsulate(std::span<const std::uint8_t, ciphertext_size> ciphertext) const
{
    Vector rounded;
    for (std::size_t i = 0; i < 3; ++i) {
        read_compressed<10>(rounded[i], ciphertext.data() + i * rounded_size);
        transform(rounded[i]);
    }
    SecretPolynomial sum, message_and_noise;
    multiply(sum, {&key_[0], &key_[1], &key_[2]}, rounded);
    transform_back(sum);
    read_compressed<4>(message_and_noise, ciphertext.data() + 3 * rounded_size);
    each(sum, [](std::int16_t value) { return static_cast<std::int16_t>(-value); });
    add(message_and_noise, sum);
    base::Secret<32> message;
    write_compressed<1>(message.data(), message_and_noise);

    const auto secret_and_coins = hash_to_two(message, encapsulation_key_.hash_);
    auto expected = encapsulation_key_.encrypt(message.view(), secret_and_coins.view().last<32>());
    SharedSecret secret;
    Sponge(136, Sponge::Padding::Shake).absorb(rejection_).absorb(ciphertext).squeeze(secret.span());
    const auto genuine = mask_of(base::equal_secrets(expected, ciphertext));
    base::wipe(expected); // it would show what message an altered ciphertext decrypts to
    for (std::size_t i = 0; i < 32; ++i)
        secret.data()[i] ^= genuine & (secret.data()[i] ^ secret_and_coins.data()[i]);
    return secret;
}

} // namespace keldo_wire::ml_kem
