// Feeds: quorvant_solana
#include "quorvant_solana/arg_rendering.h"
#include "quorvant_solana/preset.h"
#include "quorvant_solana/programs.h"
#include "trenvik/idl_parser.h"

#include <algorithm>
#include <cstdlib>

#include <nlohmann/json.hpp>

using namespace trenvik;

namespace
{

// The document stands in front of the first zero byte, an instruction's data behind it.
void decode(base::ByteView input)
{
    // An offset rather than an iterator; without a zero byte it equals the size of the input.
    const auto end = std::ranges::find(input, std::uint8_t{0}) - input.begin();
    const auto document = base::text_of(input.first(static_cast<std::size_t>(end)));
    const auto idl = decode_idl_data(document);
    if (!idl)
        return;
    // An interface that was read must survive being written and read again, with the same hash.
    const auto again = decode_idl_data(idl_json(*idl));
    if (!again || idl_hash_of(*again) != idl_hash_of(*idl))
        std::abort();
    // Without a zero byte there is no data, and the subspan below would start one past the end of
    // the input.
    if (end == static_cast<std::ptrdiff_t>(input.size()))
        return;
    // Skips the zero byte. If that was the last byte, the data is empty.
    const auto data = input.subspan(static_cast<std::size_t>(end) + 1);
    const auto instruction = find_instruction_by_discriminator_ref(data, *idl);
    if (!instruction)
        return;
    const auto args = parse_data_into_args(data, **instruction, *idl);
    // Short data may still be shown at length, up to a million bytes, but beyond that the text
    // must stay in proportion to the input.
    if (args && quorvant_solana::format_arg_value(**args).size() > 1'000'000 + 100 * input.size())
        std::abort();
}

// The first byte chooses among the programs, and the second says how many accounts there are.
void show(base::ByteView input)
{
    const auto programs = quorvant_solana::programs();
    // The remainder keeps the index in range for each value of the byte.
    const auto& program = programs[input[0] % programs.size()].id;
    // Between 0 and 255 copies of one account, so programs also meet lists that are too short for
    // them.
    const std::vector<quorvant_solana::Account> accounts(input[1], {"A", &program});
    quorvant_solana::Instruction instruction{};
    instruction.program = {"P", &program};
    instruction.accounts = accounts;
    instruction.data = input.subspan(2);
    // Even data that a program can't make sense of must be shown under some title.
    if (quorvant_solana::show(instruction).title.empty())
        std::abort();
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    decode({data, size});
    // show reads two bytes before it takes the rest as data, which may be empty.
    if (size >= 2)
        show({data, size});
    return 0;
}
