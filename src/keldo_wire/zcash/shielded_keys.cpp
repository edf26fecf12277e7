#include "keldo_wire/zcash/shielded_keys.h"

#include "base/u256.h"

#include <algorithm>

namespace keldo_wire::zcash
{
namespace
{

using base::U256;
using namespace boost::multiprecision::literals;

constexpr U256 jubjub_field = 0x73eda753299d7d483339d80809a1d80553bda402fffe5bfeffffffff00000001_cppui256;
constexpr U256 jubjub_order = 0x0e7db4ea6533afa906673b0101343b00a6682093ccc81082d0970e5ed6f72cb7_cppui256;
constexpr U256 pallas_field = 0x40000000000000000000000000000000224698fc094cf91b992d30ed00000001_cppui256;
constexpr U256 pallas_order = 0x40000000000000000000000000000000224698fc0994a8dd8c46eb2100000001_cppui256;

constexpr std::size_t element_size = 32;

// A whole number modulo a prime below 2^255.
template<const U256& prime>
struct Element {
    U256 value;

    Element operator+(const Element& other) const { return {(value + other.value) % prime}; }
    Element operator-(const Element& other) const { return {(value + prime - other.value) % prime}; }
    Element operator*(const Element& other) const
    {
        const boost::multiprecision::uint512_t product = boost::multiprecision::uint512_t(value) * other.value;
        return {static_cast<U256>(product % prime)};
    }
    bool operator==(const Element&) const = default;

    bool is_square() const { return powm(value, (prime - 1) / 2, prime) <= 1; }
};

U256 read_number(base::ByteView little_endian)
{
    base::Bytes digits = base::copy(little_endian);
    std::ranges::reverse(digits);
    return base::u256_from_big_endian(digits);
}

using JubjubElement = Element<jubjub_field>;
using PallasElement = Element<pallas_field>;

// Whether multiplying the point with this v by the prime order gives the neutral point. Montgomery's ladder needs only
// one coordinate, here the fraction x/z = (1 + v)/(1 - v), so no square root has to be computed.
bool has_prime_order(const JubjubElement& v)
{
    const JubjubElement one{1};
    const JubjubElement quarter{10240}; // (A - 2)/4 of the curve in Montgomery's form
    const JubjubElement x = one + v;
    const JubjubElement z = one - v;
    JubjubElement x2 = one, z2{0}, x3 = x, z3 = z;
    for (unsigned bit = 252; bit-- > 0;) {
        const bool set = bit_test(jubjub_order, bit);
        if (set) {
            std::swap(x2, x3);
            std::swap(z2, z3);
        }
        const auto sum = x2 + z2, difference = x2 - z2;
        const auto cross = (x3 - z3) * sum, other = (x3 + z3) * difference;
        const auto sum_squared = sum * sum, difference_squared = difference * difference;
        const auto gap = sum_squared - difference_squared;
        x3 = z * (cross + other) * (cross + other);
        z3 = x * (cross - other) * (cross - other);
        x2 = sum_squared * difference_squared;
        z2 = gap * (sum_squared + quarter * gap);
        if (set) {
            std::swap(x2, x3);
            std::swap(z2, z3);
        }
    }
    return z2.value == 0;
}

enum class Neutral { Allowed, Refused };

// A point is its v-coordinate with the sign of the other one in the top bit.
bool is_jubjub_point(base::ByteView encoding, Neutral neutral)
{
    U256 number = read_number(encoding);
    const bool sign = bit_test(number, 255);
    bit_unset(number, 255);
    // The v of the point of order 2 is the last element of the field. The ladder gives no right answer for that point.
    if (number >= jubjub_field - 1)
        return false;
    if (number == 1)
        return neutral == Neutral::Allowed && !sign;

    // u² = (v² - 1)/(1 + dv²) with d = -10240/10241.
    const JubjubElement v{number};
    const auto numerator = v * v - JubjubElement{1};
    const auto denominator = JubjubElement{10241} - JubjubElement{10240} * v * v;
    return (JubjubElement{10241} * numerator * denominator).is_square() && has_prime_order(v);
}

bool is_pallas_x(base::ByteView encoding)
{
    const PallasElement x{read_number(encoding)};
    return x.value < pallas_field && (x * x * x + PallasElement{5}).is_square();
}

} // namespace

bool is_sapling_viewing_key(base::ByteView bytes)
{
    // The last two parts, an outgoing viewing key and a diversifier key, are any bytes.
    return bytes.size() == sapling_key_size && is_jubjub_point(bytes.first(element_size), Neutral::Refused) &&
           is_jubjub_point(bytes.subspan(element_size, element_size), Neutral::Allowed);
}

bool is_orchard_viewing_key(base::ByteView bytes)
{
    return bytes.size() == orchard_key_size && is_pallas_x(bytes.first(element_size)) &&
           read_number(bytes.subspan(element_size, element_size)) < pallas_field &&
           read_number(bytes.last(element_size)) < pallas_order;
}

} // namespace keldo_wire::zcash
