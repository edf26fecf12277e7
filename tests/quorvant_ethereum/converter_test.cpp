/*
 * Follows whole transactions through the converter, from the header rows to the reading of the
 * input data. Transactions come from the vectors or are put together by call, and are then
 * converted and flattened into text in which well-known addresses appear by name. Tests of the
 * input data cut off the header and compare the rest with a readable form or with the raw bytes,
 * which are what remains when nobody can read a call. The cases vary who is asked: the built-in
 * contracts, a registry of the caller's, and ABIs that come with the request.
 */
#include "base/hex.h"
#include "quorvant_ethereum/converter.h"
#include "quorvant_ethereum/uniswap/config.h"
#include "tests/quorvant_ethereum/calls.h"

#include <gtest/gtest.h>

using namespace quorvant_ethereum;

namespace
{

const std::string usdc = "0xa0b86991c6218b36c1d19d4a2e9eb0ce3606eb48";
const std::string router = "0x66a9893cc07d91d95644aedd05d03f95e1dba8af";
const std::string permit2 = "0x000000000022d473030f116ddee9f6b43ac78ba3";
const std::string bob = "0xde709f2102306220921060314715629080e2fb77";

// The result is dereferenced without a check, so the named vector has to be a transaction that
// parses.
EthereumTransactionWrapper read(std::string_view name)
{
    return *EthereumTransactionWrapper::from_string(test::vector_text("transactions", name));
}

// Only the chain, the recipient and the input are set; all else keeps its default. That is enough
// for tests that look below the header.
EthereumTransactionWrapper call(std::string_view to, std::string_view name, std::uint64_t chain_id = 1)
{
    EthereumTransactionWrapper wrapper;
    wrapper.transaction.chain_id = chain_id;
    wrapper.transaction.to = *parse_address(to);
    wrapper.transaction.input = test::vector("calls", name);
    return wrapper;
}

// A failed conversion gives its message in place of the rows, so one comparison serves both
// outcomes.
std::string outline(const quorvant::Result<quorvant::SignablePayload>& payload)
{
    if (!payload)
        return payload.error().message();
    std::string text;
    for (const auto& field : payload->fields)
        text += test::outline(field);
    return test::with_names(std::move(text));
}

// What follows the header, which ends with the nonce.
std::string below_header(const quorvant::Result<quorvant::SignablePayload>& payload)
{
    // An error has no nonce line and comes back whole, so a failure shows up in the comparison. If
    // the nonce is the last line, the rest is an empty string.
    const auto text = outline(payload);
    const auto nonce = text.find("\nNonce: ");
    return nonce == text.npos ? text : text.substr(text.find('\n', nonce + 1) + 1);
}

// The same for a call, with the options of a review.
std::string input_of(const EthereumTransactionWrapper& wrapper, quorvant::QuorvantOptions options = {})
{
    // Set here whatever the caller passed; tests that need it off call transaction_to_quorvant
    // themselves.
    options.decode_transfers = true;
    return below_header(transaction_to_quorvant(wrapper, options));
}

std::string raw(std::string_view name)
{
    // The single row that is left when a call can't be read, put through with_names just as
    // outline does with its text.
    return "Input Data: " + test::with_names(base::prefixed_hex(test::vector("calls", name))) + "\n";
}

TEST(Converter, ShowsWhoGetsWhatAtWhichPrice)
{
    const auto payload = transaction_to_quorvant(read("eip1559_transfer"), {});
    ASSERT_TRUE(payload);
    EXPECT_EQ(payload->title, "Ethereum Transaction");
    EXPECT_EQ(payload->version, "0");
    EXPECT_EQ(payload->payload_type, "EthereumTx");
    EXPECT_EQ(outline(payload), "Network: Ethereum Mainnet\n"
                                "To: ALICE\n"
                                "Value: 1 ETH\n"
                                "Gas Limit: 21000\n"
                                "Gas Price: 30 gwei\n"
                                "Max Priority Fee Per Gas: 1.5 gwei\n"
                                "Nonce: 7\n");
    // The recipient is the second field, after the network.
    const auto* to = payload->fields[1].as<quorvant::SignablePayloadFieldAddressV2>();
    ASSERT_TRUE(to);
    EXPECT_EQ(to->asset_label, "ETH");

    auto elsewhere = read("eip1559_transfer");
    // A chain that isn't known has no symbol for its currency, so the value is a bare 1 and claims
    // no ETH.
    elsewhere.transaction.chain_id = 999'999;
    EXPECT_TRUE(outline(transaction_to_quorvant(elsewhere, {.transaction_name = "Mine"}))
                    .starts_with("Network: Unknown Network (Chain ID: 999999)\nTo: ALICE\nValue: 1\n"));
}

TEST(Converter, SaysThatAContractIsCreated)
{
    auto creation = read("eip1559_creation");
    // These bytes would read as a token transfer if the transaction had a recipient.
    creation.transaction.input = test::vector("calls", "erc20_transfer");
    const auto text = outline(transaction_to_quorvant(creation, {.decode_transfers = true}));
    EXPECT_TRUE(text.contains("To: Contract creation: the input data is the code of a new contract\n")) << text;
    EXPECT_TRUE(text.ends_with(raw("erc20_transfer"))) << "code is never a token's call";
}

TEST(Converter, AsksWhoKnowsTheContract)
{
    // The vector moves 1234567 base units, and with the token's 6 decimals that is 1.234567.
    const std::string transfer = "ERC20 Transfer: Transfer 1.234567 USDC to alice\n"
                                 "  Recipient: alice\n"
                                 "  Amount: 1.234567 USDC\n";
    EXPECT_EQ(input_of(call(usdc, "erc20_transfer")), transfer);
    EXPECT_EQ(input_of(call(usdc, "permit2_approve")), raw("permit2_approve"));
    // The same address on chain 10 is not a known token. With decode_transfers the call is still
    // read, but in base units and without a symbol; without the option, as in the next check, it
    // stays raw.
    EXPECT_TRUE(input_of(call(usdc, "erc20_transfer", 10)).starts_with("ERC20 Transfer: Transfer 1234567 base units"));
    EXPECT_EQ(below_header(transaction_to_quorvant(call(usdc, "erc20_transfer", 10), {})), raw("erc20_transfer"));

    EXPECT_TRUE(input_of(call(router, "router_v3_in")).starts_with("Universal Router: "));
    EXPECT_EQ(input_of(call(router, "erc20_transfer")), raw("erc20_transfer"));
    // The address decides and not the selector: a router's call sent elsewhere is not taken for
    // one.
    EXPECT_EQ(input_of(call(bob, "router_v3_in")), raw("router_v3_in"));
    EXPECT_TRUE(input_of(call(permit2, "permit2_approve", 56)).starts_with("Permit2 Approve: "));
    EXPECT_EQ(input_of(call(permit2, "permit2_lockdown")), raw("permit2_lockdown"));
    // Decoding transfers is on here and reads calls to unknown addresses, but a contract known to
    // be something else is left out of it.
    EXPECT_EQ(input_of(call(permit2, "erc20_transfer")), raw("erc20_transfer")) << "it is no token";

    // A transaction for any chain may go to a token that is known on one of them, but not in its units.
    auto anywhere = call("0x82af49447d8a07e3bd95bd0d56f35241523fbab1", "erc20_transfer");
    anywhere.transaction.chain_id.reset();
    EXPECT_TRUE(input_of(anywhere).starts_with("Warning: The transaction names no network: once signed, it is valid on "
                                               "all\nERC20 Transfer: Transfer 1234567 base units"));
}

TEST(Converter, KnowsTokensOfManyKinds)
{
    // Here bob is a contract of many tokens and usdc is of no standard that can be read, so the
    // ERC-20 transfer stays raw for both.
    ContractRegistry registry;
    ASSERT_TRUE(registry.register_token(1, {"MANY", "Many", bob, TokenStandard::Erc1155, 0}));
    ASSERT_TRUE(registry.register_token(1, {"ONE", "One", usdc, TokenStandard::Other, 0}));
    EXPECT_EQ(registry.register_token(1, {"BAD", "Bad", "0x12", TokenStandard::Erc20, 0}).error(),
              "Invalid contract address: 0x12");
    const auto converter = EthereumQuorvantConverter::with_policy({}, &registry);
    const auto show = [&](std::string_view to, std::string_view name) {
        return below_header(converter.to_quorvant_payload(call(to, name), {})->payload);
    };
    EXPECT_TRUE(show(bob, "erc1155_transfer").starts_with("ERC1155 Transfer: Transfer 5 of token 42"));
    EXPECT_EQ(show(bob, "erc20_transfer"), raw("erc20_transfer"));
    EXPECT_EQ(show(usdc, "erc20_transfer"), raw("erc20_transfer"));
}

TEST(Converter, BelievesTheTransactionOverItsMetadata)
{
    const auto named = [](std::string_view network) {
        return quorvant::QuorvantOptions{.metadata = quorvant::EthereumMetadata{std::string(network), {}}};
    };
    // The name resolves to 137 while the transaction says 1. Showing either network could mislead
    // the signer, so there is no payload at all.
    EXPECT_EQ(
        outline(transaction_to_quorvant(read("eip1559_transfer"), named("polygon_MAINNET"))),
        "Validation failed: chain_id mismatch: transaction bytes declare chain_id 1 but chain_metadata.network_id "
        "resolves to chain_id 137. The transaction bytes are authoritative; refusing to produce a payload.");
    // A name that resolves to no chain can't contradict the transaction and is passed over, as is
    // the metadata of another kind of chain.
    EXPECT_TRUE(transaction_to_quorvant(read("eip1559_transfer"), named("nowhere")));
    EXPECT_TRUE(transaction_to_quorvant(read("eip1559_transfer"), {.metadata = quorvant::SolanaMetadata{}}));

    // This transaction carries no chain id, so the metadata may fill the gap, and without metadata
    // Ethereum is assumed. The first 14 characters are enough to tell the names apart: "Network:
    // Base" and its line break are exactly 14.
    const auto network = [&](const quorvant::QuorvantOptions& options) {
        return outline(transaction_to_quorvant(read("legacy_any_chain"), options)).substr(0, 14);
    };
    EXPECT_EQ(network({}), "Network: Ether");
    EXPECT_EQ(network(named("Base_mainnet")), "Network: Base\n");

    // The type alone is enough for the refusal; the other fields are left at their defaults.
    EthereumTransactionWrapper blob;
    blob.transaction.type = TransactionType::Eip4844;
    EXPECT_EQ(outline(transaction_to_quorvant(blob, {})),
              "Failed to decode instruction: Unsupported transaction type: EIP-4844");
}

const std::string unverified = "Warning: What this call is said to be comes with the request and is not verified\n";
const std::string described_transfer = "transfer: transfer(address,uint256)\n"
                                       "  to: alice\n"
                                       "  amount: 1234567\n";

TEST(Converter, LooksThroughProxies)
{
    const std::string document = test::vector_text("metadata", "abi");
    const auto show = [&](std::map<std::string, quorvant::Abi> abis, std::string_view name) {
        return input_of(call(bob, name), {.metadata = quorvant::EthereumMetadata{{}, std::move(abis)}});
    };
    // The address appears with its checksum, a form that with_names has no entry for, so it stays
    // in full.
    const std::string implementation = unverified + "Implementation: 0xA0b86991c6218b36c1d19D4a2e9Eb0cE3606eB48\n";
    // The proxy's own ABI has no functions, so whatever is decoded must come from the
    // implementation's.
    const quorvant::Abi proxy{"[]", {}, usdc, quorvant::Abi::Proxy};
    EXPECT_EQ(show({{bob, {document, {}, {}, {}}}}, "erc20_transfer"), unverified + described_transfer);
    EXPECT_EQ(show({{bob, proxy}, {usdc, {document, {}, {}, {}}}}, "erc20_transfer"),
              implementation + described_transfer);
    // The implementation's ABI lacks this function. The call stays raw, but the implementation is
    // still shown, and with it the warning, since that too comes from the request.
    EXPECT_EQ(show({{bob, proxy}, {usdc, {document, {}, {}, {}}}}, "erc20_name"), implementation + raw("erc20_name"));
    // With no ABI for the implementation, the proxy's own one is used and the implementation isn't
    // mentioned.
    EXPECT_EQ(show({{bob, {document, {}, usdc, quorvant::Abi::Proxy}}}, "erc20_transfer"),
              unverified + described_transfer)
        << "an implementation without an ABI is of no use";
    // Nothing from the request is shown here, so there is nothing to warn about.
    EXPECT_EQ(show({{bob, {document, {}, {}, {}}}}, "erc20_name"), raw("erc20_name"));
}

TEST(Converter, SaysWhatNobodySigned)
{
    const auto metadata_text = [](std::string_view name) { return test::vector_text("metadata", name); };
    const std::string address = metadata_text("address");
    quorvant::SignerAllowlist signers;
    signers.insert(test::unhex(metadata_text("uncompressed_key")));
    const auto converter = EthereumQuorvantConverter::with_policy(std::move(signers));
    // With no implementation the ABI is an ordinary one, otherwise a proxy's. The signed text and
    // its signature are the same in both cases.
    const auto show = [&](std::optional<std::string> implementation) {
        const auto type = implementation ? quorvant::Abi::Proxy : quorvant::Abi::Ordinary;
        const quorvant::SignatureMetadata signature{
            metadata_text("signature"), {{"algorithm", "secp256k1"}, {"public_key", metadata_text("public_key")}}};
        const quorvant::EthereumMetadata metadata{
            {}, {{address, {metadata_text("abi"), signature, std::move(implementation), type}}}};
        return below_header(
            converter.to_quorvant_payload(call(address, "erc20_transfer"), {.metadata = metadata})->payload);
    };
    // An allowed signer vouches for this ABI, so the warning is absent.
    EXPECT_EQ(show({}), described_transfer);
    // The proxy names itself as its implementation, so the ABI in use is the signed one. The
    // warning stays because the link between the two is unsigned.
    EXPECT_TRUE(show(address).starts_with(unverified)) << "the signature doesn't cover what is behind a proxy";
}

TEST(UniswapContracts, AreKnownOnTheirChains)
{
    const auto& known = uniswap::known_contracts();
    const auto shared_router = *parse_address("0x8B844f885672f333Bc0042cB669255f93a4C1E6b");
    for (const std::uint64_t chain_id : {10, 56, 137, 480, 42161, 42220, 43114, 81457, 11155111})
        EXPECT_EQ(known.contract_type(chain_id, shared_router), uniswap::universal_router_type) << chain_id;
    // These chains are known too, but not with a router at this address; for chain 1 it is the one
    // at the top.
    for (const std::uint64_t chain_id : {1, 8453})
        EXPECT_FALSE(known.contract_type(chain_id, shared_router)) << chain_id;
    EXPECT_EQ(known.contract_type(8453, *parse_address(permit2)), uniswap::permit2_type);
    EXPECT_FALSE(known.contract_type(5, *parse_address(permit2)));

    // The prefix may also be written with a capital X.
    const auto weth = *parse_address("0X4200000000000000000000000000000000000006");
    EXPECT_TRUE(known.token(8453, weth));
    EXPECT_FALSE(known.token(1, weth));
    // Without a chain id the token is looked for on all known chains; with one, only there. That
    // is how a transaction for any chain can still find its token.
    EXPECT_EQ(known.get_token_erc_standard({}, weth), TokenStandard::Erc20);
    EXPECT_EQ(known.get_token_erc_standard(1, weth), std::nullopt);
}

} // namespace
