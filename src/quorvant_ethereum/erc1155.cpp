/*
 * Shows single and batched transfers of tokens that a contract tells apart by number.
 * show_known_call picks an entry of the table by the calldata's selector, and the function named
 * there turns typed arguments into a summary and rows. Amounts are printed as plain integers,
 * without looking up decimals.
 */
#include "quorvant_ethereum/erc1155.h"

#include "base/hex.h"
#include "quorvant/field_builders.h"

#include <algorithm>
#include <string>
#include <vector>

#include <fmt/format.h>

namespace quorvant_ethereum::erc1155
{
namespace
{

using namespace quorvant::field_builders;
using quorvant::SignablePayloadField;
using Numbers = std::vector<base::U256>;

// The parameters after the tokens follow the order of the call's arguments. The trailing bytes
// have no name because they are not shown.
SignablePayloadField safe_transfer_from(const Tokens&, const Address& from, const Address& to, const base::U256& id,
                                        const base::U256& amount, base::ByteView)
{
    const auto summary = fmt::format("Transfer {} of token {} from {} to {}", base::decimal(amount), base::decimal(id),
                                     base::prefixed_hex(from), base::prefixed_hex(to));
    return create_preview_field(
        "ERC1155 Transfer", summary,
        {create_address_field("From", base::prefixed_hex(from)), create_address_field("To", base::prefixed_hex(to)),
         create_text_field("Token ID", base::decimal(id)), create_text_field("Amount", base::decimal(amount))});
}

// Fills the gap when one list of a batch is shorter than the other.
std::string number_at(const Numbers& numbers, std::size_t i)
{
    return i < numbers.size() ? base::decimal(numbers[i]) : "(none)";
}

SignablePayloadField safe_batch_transfer_from(const Tokens&, const Address& from, const Address& to, const Numbers& ids,
                                              const Numbers& amounts, base::ByteView)
{
    std::vector rows{create_address_field("From", base::prefixed_hex(from)),
                     create_address_field("To", base::prefixed_hex(to))};
    // The longer list sets the count, so nothing is left out of view: ids 7, 8 and 9 with two
    // amounts give three rows, the last being "id 9 -> amount (none)".
    const auto count = std::max(ids.size(), amounts.size());
    for (std::size_t i = 0; i < count; ++i)
        rows.push_back(create_text_field(fmt::format("Token {}", i),
                                         fmt::format("id {} -> amount {}", number_at(ids, i), number_at(amounts, i))));
    const auto summary = fmt::format("Batch transfer {} token(s) from {} to {}", count, base::prefixed_hex(from),
                                     base::prefixed_hex(to));
    return create_preview_field("ERC1155 Batch Transfer", summary, std::move(rows));
}

// A selector must stand beside the function whose parameters match that call, or the arguments
// would be misread.
constexpr KnownCall calls[] = {
    {{0xf2, 0x42, 0x43, 0x2a}, abi::reading<safe_transfer_from>},
    {{0x2e, 0xb2, 0xc2, 0xd6}, abi::reading<safe_batch_transfer_from>},
};

} // namespace

std::optional<SignablePayloadField> visualize_tx_commands(const Tokens& tokens, base::ByteView calldata)
{
    return show_known_call(calls, tokens, calldata);
}

} // namespace quorvant_ethereum::erc1155
