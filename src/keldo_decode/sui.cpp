/*
 * Reads a Sui programmable transaction, lets an account sign it as sender or gas owner, and lays
 * out what its commands do. One template makes an entry for each of the two key types, which share
 * everything but the accounts and the key size that sign expects. Later steps rely on earlier
 * ones: show_uncovered needs the transaction kind that read has checked, and show needs the
 * addresses and digest that sign has put together. The hash functions at the end serve both
 * signing and display.
 */
#include "keldo_decode/sui.h"

#include "base/base58.h"
#include "base/hex.h"
#include "keldo_decode/addresses.h"
#include "keldo_decode/review/store.h"
#include "keldo_keys/p256_derive.h"
#include "quorvant_sui/converter.h"
#include "quorvant_sui/visualizer.h"

#include <algorithm>
#include <array>

#include <fmt/format.h>

namespace keldo_decode::sui
{
namespace
{

using namespace review;
using quorvant_sui::SuiProgrammableMoveCall;
using quorvant_sui::SuiTransactionWrapper;

// The byte in front of a public key when it is hashed into an address.
constexpr std::uint8_t ed25519_flag = 0;
constexpr std::uint8_t p256_flag = 2;

constexpr std::size_t ed25519_size = 32;
// A compressed point: one byte for the parity of y, then the 32 bytes of x.
constexpr std::size_t p256_size = 33;

// Functions of the framework that only take values apart, put them together or look at them. `redeem_funds` takes money
// out of an address balance, but that is shown where the money goes.
struct FrameworkCall {
    // Last byte of the package address. The rest is taken to be zero, so a package above 0xff
    // can't be listed here.
    std::uint8_t package;
    std::string_view module;
    // Six is the length of the longest list, that of coin. Shorter lists are padded with empty
    // views, and a longer one needs a larger array.
    std::array<std::string_view, 6> functions;
};

constexpr FrameworkCall framework_calls[] = {
    {1, "option", {"none", "some", "destroy_none", "destroy_some"}},
    {2, "balance", {"zero", "value", "join", "destroy_zero", "redeem_funds"}},
    {2, "coin", {"zero", "value", "into_balance", "from_balance", "destroy_zero", "redeem_funds"}},
    {2, "clock", {"timestamp_ms"}},
    {2, "tx_context", {"sender", "epoch", "epoch_timestamp_ms"}},
};

bool is_framework_call(const SuiProgrammableMoveCall& call)
{
    return std::ranges::any_of(framework_calls, [&](const FrameworkCall& known) {
        // Widens the one byte to a full address, so 2 becomes 0x2 with zeros in front. Comparing
        // the full address keeps out a package that merely ends in the same byte.
        quorvant_sui::ObjectID package{};
        package.back() = known.package;
        return call.package == package && call.module.text == known.module &&
               std::ranges::find(known.functions, std::string_view(call.function.text)) != known.functions.end();
    });
}

Result<SuiTransactionWrapper> read(const Request& request)
{
    // The first byte is the BCS variant tag of TransactionData, 0 for V1. An empty payload or
    // another tag is refused before parsing.
    if (request.payload.empty() || request.payload.front() != 0)
        return malformed("expected a bare TransactionData (V1)");
    auto wrapper = SuiTransactionWrapper::from_bytes(request.payload);
    if (!wrapper)
        return malformed(wrapper.error().message());
    // show_uncovered calls std::get for this alternative without asking again, so other kinds have
    // to stop here.
    if (!std::holds_alternative<quorvant_sui::ProgrammableTransaction>(wrapper->transaction.kind))
        return unsupported("only programmable transactions are signed");
    return *std::move(wrapper);
}

// Encodes the transaction without its wrapper, which is the bare form that read accepts, so that
// the result is comparable with the payload.
base::Bytes write(const SuiTransactionWrapper& wrapper)
{
    return encode(wrapper.transaction);
}

// The length picks the scheme: 33 bytes are taken for P-256, and any other length is left to
// addresses::ed25519 to judge.
Result<Address> address_of(base::ByteView public_key)
{
    if (public_key.size() == p256_size)
        return address_p256(public_key);
    return address(TRY(addresses::ed25519(public_key)));
}

// KeySize ties an entry to its key type. Without this check address_of would go by length alone
// and take a 33-byte P-256 key under the ed25519 entry too.
template<std::size_t KeySize>
Result<SignPayload> sign(const SuiTransactionWrapper& wrapper, const Request& request)
{
    const auto& key = request.account.public_key;
    if (key.size() != KeySize)
        return unsupported_account(fmt::format("expected a public key of {} bytes", KeySize));
    const auto account = TRY(address_of(key));
    const auto& transaction = wrapper.transaction;
    // Sender and gas owner differ when a sponsor pays for the gas, and then both have to sign.
    // Either role is enough to go on.
    if (account != transaction.sender && account != transaction.gas.owner)
        return unsupported("this account is neither the transaction sender nor the gas owner (a Sui multisig sender is "
                           "refused until its members and threshold can be shown)");
    // Both addresses are kept so that show can tell in which role the account signs.
    return Sui{intent_digest(request.payload), transaction.sender, transaction.gas.owner};
}

// A command that no visualiser covers.
void show_uncovered(const quorvant_sui::VisualizerContext& context, Rows& rows)
{
    const auto& command = context.block.commands()[context.command_index];
    const auto* call = std::get_if<SuiProgrammableMoveCall>(&command);
    // The last byte stands for the whole package in the text, because is_framework_call has
    // matched the rest as zero: package 2 prints as 0x2. Such a call gets a plain row and leaves
    // no gap.
    if (call != nullptr && is_framework_call(*call))
        return rows.local("Framework call",
                          fmt::format("0x{:x}::{}::{}", call->package.back(), call->module.text, call->function.text));
    const auto label = fmt::format("Command {}", context.command_index);
    rows.gap(label,
             fmt::format("{} is not shown (no decoder). Blind signing.",
                         call != nullptr ? full_name(*call) : to_string(command)),
             Completeness::Undecoded);
    // Arguments are listed for Move calls alone. For other commands the one gap above is all.
    if (call == nullptr)
        return;
    for (const auto& text : describe_taken(context, call->arguments))
        rows.gap(label + " Takes", text, Completeness::Undecoded);
}

// Walks the whole block again to reach the commands listed in places, which must be in ascending
// order for the binary search. Once the rows are full the walk goes on but adds nothing.
void show_uncovered(const quorvant_sui::TransactionDataV1& transaction, std::span<const std::size_t> places, Rows& rows)
{
    const quorvant_sui::ptb::Block block(std::get<quorvant_sui::ProgrammableTransaction>(transaction.kind));
    quorvant_sui::for_each_command(block, transaction.sender, transaction.gas.owner, [&](const auto& context) {
        if (std::ranges::binary_search(places, context.command_index) && !rows.is_full())
            show_uncovered(context, rows);
    });
}

Result<void> show(const SuiTransactionWrapper& wrapper, const Request& request, Review& review)
{
    const auto shown = quorvant_sui::SuiQuorvantConverter().to_quorvant_payload(wrapper, {.decode_transfers = true});
    if (!shown)
        return malformed(shown.error().message());
    auto& rows = review.rows;
    review.title = shown->payload.title;
    rows.add(shown->payload.fields);
    if (!shown->uncovered_commands.empty())
        show_uncovered(wrapper.transaction, shown->uncovered_commands, rows);

    // sign has refused every account but the sender and the gas owner, so one that isn't the
    // sender must be the sponsor. An account that is both is shown as the sender.
    const auto& signed_form = std::get<Sui>(review.sign);
    const bool is_sender = address_of(request.account.public_key) == signed_form.sender;
    rows.local("Signing as", is_sender ? "Sender (this account)" : "Gas sponsor (this account)");
    // The two digests cover the same payload but differ in their prefix. This one identifies the
    // transaction on the chain, and the intent digest is what gets signed.
    rows.local("Transaction digest", base::base58(blake2b256(base::bytes_of("TransactionData::"), request.payload)));
    rows.local("Intent digest", base::hex(signed_form.intent_digest));
    return {};
}

template<std::size_t KeySize>
constexpr Entry<SuiTransactionWrapper> transaction(Accounts accounts)
{
    return {
        .chain = ChainKind::Sui,
        .accounts = accounts,
        .read = read,
        .write = write,
        .not_canonical = "parsed transaction does not re-encode to the input",
        .sign = sign<KeySize>,
        .show = show,
    };
}

constexpr auto of_ed25519 = transaction<ed25519_size>({"sui", "ed25519"});
constexpr auto of_p256 = transaction<p256_size>({"sui", "secp256r1"});

} // namespace

// Joins prefix and body in a copy and hashes them in one go, so the caller's bytes stay as they
// are.
base::Digest blake2b256(base::ByteView prefix, base::ByteView body)
{
    auto input = base::copy(prefix);
    base::append(input, body);
    return base::to_array<32>(base::blake2b(32, {}, input));
}

// The flag is viewed as a prefix of one byte, so the hash covers 33 bytes: a 0 and the 32 of the
// key.
Address address(const base::ByteArray<32>& ed25519_key)
{
    return blake2b256({&ed25519_flag, 1}, ed25519_key);
}

Result<Address> address_p256(base::ByteView public_key)
{
    // Hashing would give an address for any bytes at all, so the key has to parse first. The hash
    // then covers 34 bytes, the flag 2 and the 33 of the key.
    if (!keldo_keys::p256_derive::parse_p256_public_key(public_key))
        return unsupported_account("invalid compressed P-256 public key");
    return blake2b256({&p256_flag, 1}, public_key);
}

base::Digest intent_digest(base::ByteView transaction)
{
    constexpr base::ByteArray<3> intent{}; // a transaction, in the first version of its form, for Sui itself
    return blake2b256(intent, transaction);
}

} // namespace keldo_decode::sui

namespace keldo_decode::review
{

// Takes keys of 32 bytes; a key of 33 bytes is refused in sign and belongs to decode_sui_p256.
Result<std::uint64_t> ReviewStore::decode_sui(const Request& request, std::uint64_t now)
{
    return insert(sui::of_ed25519, request, now);
}

Result<std::uint64_t> ReviewStore::decode_sui_p256(const Request& request, std::uint64_t now)
{
    return insert(sui::of_p256, request, now);
}

} // namespace keldo_decode::review
