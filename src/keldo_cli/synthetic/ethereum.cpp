/*
 * Builds sample requests on the Sepolia test chain, in one of two forms. `build` finds the row of
 * `calls`, derives the account's address from its public key, and lets the row's `data` function
 * make the call data for that address. A row with gas becomes an EIP-1559 transaction; one without
 * becomes the EIP-712 document that an owner of a Safe signs. The same chain number goes into the
 * signed bytes and into the request.
 */
#include "keldo_wire/urtypes/ethereum.h"

#include "base/hex.h"
#include "base/json.h"
#include "base/secp256k1.h"
#include "keldo_cli/payload/request.h"
#include "keldo_cli/synthetic/scenario.h"
#include "quorvant_ethereum/abi/encode.h"
#include "quorvant_ethereum/address.h"
#include "quorvant_ethereum/transaction.h"

#include <algorithm>
#include <iterator>

#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace keldo_cli::synthetic::ethereum
{
namespace
{

namespace abi = quorvant_ethereum::abi;
using base::Bytes;
using base::json::Value;
using keldo_wire::urtypes::EthDataType;
using quorvant_ethereum::Address;

constexpr std::uint64_t sepolia = 11155111;
constexpr std::uint64_t deadline = 2000000000;

constexpr auto burned = base::address("0x000000000000000000000000000000000000dEaD");
constexpr Address token = filled<20>(0x11), second_token = filled<20>(0x22), safe = filled<20>(0x33);
constexpr auto router = base::address("0x3fC91A3afd70395Cd496C647d5a6CC9D4B2b7FAD");
constexpr auto multi_send = base::address("0x38869bf66a61cF6bDB996A6aE40D5853Fd43B526");
// As a recipient, this address means the router itself.
constexpr auto router_itself = base::address("0x0000000000000000000000000000000000000002");

Bytes no_data(const Address&)
{
    return {};
}

Bytes transfer(const Address&)
{
    return abi::call("transfer(address,uint256)", {burned, 123000000U});
}

// The spender is the router that the swap rows call, and the allowance is a fixed amount, not the
// largest possible number.
Bytes approve(const Address&)
{
    return abi::call("approve(address,uint256)", {router, 456000000U});
}

// A swap whose result goes to the router, and then a sweep that sends it on to the account.
Bytes swap(std::uint8_t command, abi::Value path, const Address& account)
{
    constexpr std::uint8_t sweep = 0x04;
    // The sweep asks for at least the 900000 that the swap has to yield, so neither step can pass
    // with less.
    const auto swapped = abi::encode({router_itself, 1000000U, 900000U, std::move(path), true});
    const auto swept = abi::encode({second_token, account, 900000U});
    // The router pairs each command byte with the entry at the same place in the list, so both
    // must keep the same order.
    return abi::call("execute(bytes,bytes[],uint256)",
                     {abi::Value::bytes(std::array{command, sweep}),
                      abi::Value::list({abi::Value::bytes(swapped), abi::Value::bytes(swept)}), deadline});
}

Bytes swap_v2(const Address& account)
{
    return swap(0x08, abi::Value::list({token, second_token}), account);
}

Bytes swap_v3(const Address& account)
{
    // 0x000bb8 is 3000, in millionths: a pool fee of 0.3 %. The packed path has 20 + 3 + 20 = 43
    // bytes.
    constexpr std::uint8_t fee[] = {0x00, 0x0b, 0xb8};
    auto path = base::copy(token);
    base::append(path, fee);
    base::append(path, second_token);
    return swap(0x00, abi::Value::bytes(path), account);
}

// Payments by a Safe, each of them packed: the operation 0 (a call), the target, the value, and no data.
Bytes payments(const Address& account)
{
    Bytes packed;
    for (const auto& [to, wei] :
         {std::pair(burned, 1'000'000'000'000'000U), std::pair(account, 2'000'000'000'000'000U)}) {
        packed.push_back(0);
        base::append(packed, to);
        // Two words of 32 bytes: the value, and zero as the length of the data. So one payment has
        // 1 + 20 + 64 = 85 bytes, and both have 170.
        base::append(packed, abi::encode({wei, 0U}));
    }
    return abi::call("multiSend(bytes)", {abi::Value::bytes(packed)});
}

struct Call {
    std::string_view scenario;
    Address to;
    std::uint64_t wei;
    std::uint64_t gas; // 0 where a Safe is to make the call, which an owner signs as typed data
    Bytes (*data)(const Address& account);
    int operation = 0; // of the Safe: 1 runs the target's code as its own
};
// The batch needs operation 1: run as the Safe's own code, it pays from the Safe's balance. Its
// row has no wei, because the amounts are in the data, as those of the token rows are.
constexpr Call calls[] = {
    {"eth-transfer", burned, 1'000'000'000'000'000, 21000, no_data},
    {"erc20-transfer", token, 0, 65000, transfer},
    {"erc20-approve", token, 0, 65000, approve},
    {"uniswap-v2-swap", router, 0, 300000, swap_v2},
    {"uniswap-v3-swap", router, 0, 300000, swap_v3},
    {"safe-transfer", burned, 1'000'000'000'000'000, 0, no_data},
    {"safe-multisend", multi_send, 0, 0, payments, 1},
};

Bytes transaction(const Call& call, const Address& account)
{
    quorvant_ethereum::EthereumTransaction out;
    out.type = quorvant_ethereum::TransactionType::Eip1559;
    out.chain_id = sepolia;
    out.gas_limit = call.gas;
    // EIP-1559 doesn't allow a priority fee above the fee limit: here it is 0.1 gwei of 1 gwei. At
    // 21000 gas, the plain transfer costs at most 0.000021 ether in fees.
    out.gas_price = 1'000'000'000;
    out.max_priority_fee_per_gas = 100'000'000;
    out.to = call.to;
    out.value = call.wei;
    out.input = call.data(account);
    return out.signing_encoding();
}

// The order of the fields counts: EIP-712 hashes the type as text, such as `SafeTx(address
// to,uint256 value,...)`, so another order gives another hash to sign.
Value declared(std::initializer_list<std::pair<std::string_view, std::string_view>> fields)
{
    auto out = Value::array();
    for (const auto& [name, type] : fields)
        out.push_back({{"name", name}, {"type", type}});
    return out;
}

Bytes safe_transaction(const Call& call, const Address& account)
{
    // With a gas price of zero the Safe refunds nobody, so the token and the receiver of a refund
    // are both the zero address. Amounts are decimal strings, since a uint256 can be more than a
    // JSON number holds exactly.
    const auto nobody = quorvant_ethereum::checksummed(Address{});
    const Value document = {
        {"types",
         {{"EIP712Domain", declared({{"chainId", "uint256"}, {"verifyingContract", "address"}})},
          {"SafeTx", declared({{"to", "address"},
                               {"value", "uint256"},
                               {"data", "bytes"},
                               {"operation", "uint8"},
                               {"safeTxGas", "uint256"},
                               {"baseGas", "uint256"},
                               {"gasPrice", "uint256"},
                               {"gasToken", "address"},
                               {"refundReceiver", "address"},
                               {"nonce", "uint256"}})}}},
        {"primaryType", "SafeTx"},
        {"domain", {{"chainId", sepolia}, {"verifyingContract", quorvant_ethereum::checksummed(safe)}}},
        {"message",
         {{"to", quorvant_ethereum::checksummed(call.to)},
          {"value", fmt::to_string(call.wei)},
          {"data", base::prefixed_hex(call.data(account))},
          {"operation", call.operation},
          {"safeTxGas", "0"},
          {"baseGas", "0"},
          {"gasPrice", "0"},
          {"gasToken", nobody},
          {"refundReceiver", nobody},
          {"nonce", "0"}}},
    };
    return base::copy(base::bytes_of(document.dump()));
}

} // namespace

Outcome<UrMessage> build(std::string_view scenario_id, const AccountExport& account, const RequestId& request_id)
{
    const auto* const call = std::ranges::find(calls, scenario_id, &Call::scenario);
    const auto key = base::secp256k1::parse_public_key(account.public_key);
    if (call == std::end(calls) || !key)
        return refuse(fmt::format("unknown Ethereum synthetic scenario: {}", scenario_id));
    // The address comes from the key, so the request names the one that the key's signature leads
    // back to.
    const auto address = base::secp256k1::ethereum_address(*key);
    keldo_wire::urtypes::EthSignRequest request;
    request.request_id = request_id;
    // This line and the next must decide alike, or a JSON document would be announced as a
    // transaction.
    request.sign_data = call->gas > 0 ? transaction(*call, address) : safe_transaction(*call, address);
    request.data_type = call->gas > 0 ? EthDataType::TypedTransaction : EthDataType::TypedData;
    request.chain_id = sepolia;
    request.derivation_path = TRY(payload::parse_path(account.path, std::nullopt));
    request.address = address;
    request.origin = "Keldo synthetic QA";
    return UrMessage{keldo_wire::qr::UrType::EthSignRequest, request.to_cbor()};
}

} // namespace keldo_cli::synthetic::ethereum
