#include "quorvant_ethereum/erc1155.h"

#include "quorvant/field_builders.h"
#include "quorvant_ethereum/abi.h"

#include <algorithm>
#include <string>
#include <vector>

#include <fmt/format.h>

namespace quorvant_ethereum::erc1155
{
namespace
{

using namespace quorvant::field_builders;
using Numbers = std::vector<base::U256>;
using Shown = std::optional<quorvant::SignablePayloadField>;

constexpr abi::Selector safe_transfer_from{0xf2, 0x42, 0x43, 0x2a};
constexpr abi::Selector safe_batch_transfer_from{0x2e, 0xb2, 0xc2, 0xd6};

std::string number_at(const Numbers& numbers, std::size_t i)
{
    return i < numbers.size() ? base::decimal(numbers[i]) : "(none)";
}

Shown show_transfer(base::ByteView arguments)
{
    const auto call = abi::decode<Address, Address, base::U256, base::U256, base::ByteView>(arguments);
    if (!call)
        return std::nullopt;
    const auto& [from, to, id, amount, data] = *call;
    const auto summary = fmt::format("Transfer {} of token {} from {} to {}", base::decimal(amount), base::decimal(id),
                                     prefixed_hex(from), prefixed_hex(to));
    return create_preview_field(
        "ERC1155 Transfer", summary,
        {create_address_field("From", prefixed_hex(from)), create_address_field("To", prefixed_hex(to)),
         create_text_field("Token ID", base::decimal(id)), create_text_field("Amount", base::decimal(amount))});
}

Shown show_batch_transfer(base::ByteView arguments)
{
    const auto call = abi::decode<Address, Address, Numbers, Numbers, base::ByteView>(arguments);
    if (!call)
        return std::nullopt;
    const auto& [from, to, ids, amounts, data] = *call;
    std::vector rows{create_address_field("From", prefixed_hex(from)), create_address_field("To", prefixed_hex(to))};
    const auto count = std::max(ids.size(), amounts.size());
    for (std::size_t i = 0; i < count; ++i)
        rows.push_back(create_text_field(fmt::format("Token {}", i),
                                         fmt::format("id {} -> amount {}", number_at(ids, i), number_at(amounts, i))));
    const auto summary =
        fmt::format("Batch transfer {} token(s) from {} to {}", count, prefixed_hex(from), prefixed_hex(to));
    return create_preview_field("ERC1155 Batch Transfer", summary, std::move(rows));
}

} // namespace

Shown visualize_tx_commands(base::ByteView calldata)
{
    const auto selector = abi::selector(calldata);
    if (selector == safe_transfer_from)
        return show_transfer(calldata.subspan(4));
    if (selector == safe_batch_transfer_from)
        return show_batch_transfer(calldata.subspan(4));
    return std::nullopt;
}

} // namespace quorvant_ethereum::erc1155
