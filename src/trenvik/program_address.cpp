#include "trenvik/program_address.h"

#include "base/hash.h"

#include <initializer_list>

#include <sodium/crypto_core_ed25519.h>

namespace trenvik
{
namespace
{

// libsodium's addition fails only for bytes that can't be decompressed to a point. Its own test of points refuses more.
bool is_on_curve(const Address& address)
{
    constexpr Address base_point = [] {
        Address point;
        point.fill(0x66);
        point[0] = 0x58;
        return point;
    }();
    Address sum;
    return crypto_core_ed25519_add(sum.data(), address.data(), base_point.data()) == 0;
}

// The address that a program derives from seeds. It is no point of the curve, so that nobody can have its key.
Address find_program_address(std::initializer_list<base::ByteView> seeds, const Address& program)
{
    base::Sha256 start;
    for (const auto seed : seeds)
        start.update(seed);
    Address address{};
    for (std::uint8_t bump = 255; bump > 0; --bump) {
        auto hash = start;
        address = hash.update({&bump, 1}).update(program).update(base::bytes_of("ProgramDerivedAddress")).finish();
        if (!is_on_curve(address))
            break;
    }
    return address;
}

} // namespace

Address get_associated_token_address_with_program_id(const Address& wallet, const Address& mint,
                                                     const Address& token_program)
{
    constexpr auto associated_token_program = address("ATokenGPvbdGVxr1b2hvZbsiqW5xWH25efTNsLJA8knL");
    return find_program_address({wallet, token_program, mint}, associated_token_program);
}

} // namespace trenvik
