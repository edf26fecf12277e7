/*
 * Reads an unsigned Ethereum transaction, works out the hash to sign and fills in the review. The
 * functions read, write, sign and show are tied together in one Entry, and the wrapper that read
 * returns is what the other three work on. That Entry serves two ways in: transaction_digest,
 * which takes only the hash, and ReviewStore::decode_ethereum_request, which inserts into the
 * store.
 */
#include "keldo_decode/ethereum.h"

#include "keldo_decode/review/store.h"
#include "quorvant_ethereum/converter.h"
#include "quorvant_ethereum/rlp.h"

#include <fmt/format.h>

namespace keldo_decode::ethereum
{
namespace
{

using namespace review;
using quorvant_ethereum::EthereumTransactionWrapper;
using quorvant_ethereum::TransactionType;

Result<EthereumTransactionWrapper> read(const Request& request)
{
    // The first byte tells the type of a typed transaction. A legacy one starts with an RLP list
    // byte, 0xc0 or more, so it can't be taken for type 1, 3 or 4. An empty payload counts as 0
    // and is left for from_bytes to judge.
    const auto type = request.payload.empty() ? 0 : request.payload.front();
    if (type == 1 || type == 3 || type == 4) // known, but not read here
        return unsupported("transaction type");
    auto wrapper = EthereumTransactionWrapper::from_bytes(request.payload);
    if (!wrapper)
        return malformed(wrapper.error().message());
    if (!wrapper->transaction.chain_id)
        return unsupported("legacy transaction without chain id (no replay protection)");
    return *std::move(wrapper);
}

// Encodes the transaction anew from its read fields, as the counterpart of read on which the
// `not_canonical` refusal rests.
base::Bytes write(const EthereumTransactionWrapper& wrapper)
{
    return wrapper.transaction.signing_encoding();
}

Result<SignPayload> sign(const EthereumTransactionWrapper& wrapper, const Request& request)
{
    const auto& transaction = wrapper.transaction;
    // Both must hold: the request says typed exactly when the transaction is EIP-1559, and the
    // chain ids agree. A legacy transaction in a typed request is refused even on the right chain.
    if ((transaction.type == TransactionType::Eip1559) != request.is_typed || transaction.chain_id != request.chain_id)
        return malformed(std::string(other_label));
    return EthereumHash{base::keccak256(request.payload)};
}

ActionKind action_of(const quorvant_ethereum::EthereumTransaction& transaction)
{
    // Without a recipient a transaction creates a contract, so it counts as a call even with no
    // input.
    if (!transaction.to || !transaction.input.empty())
        return ActionKind::Call;
    return transaction.value == 0 ? ActionKind::Empty : ActionKind::Transfer;
}

// The contracts and storage that the transaction pays for in advance. The list has been read once, so its form is
// known.
void show_access_list(base::ByteView encoding, Rows& rows)
{
    using namespace quorvant_ethereum;
    base::Cursor input(encoding);
    for (base::Cursor entries(rlp::take_list(input)->content); !entries.done();) {
        base::Cursor entry(rlp::take_list(entries)->content);
        const auto address = base::to_array<20>(*rlp::take_string(entry));
        // A content of 66 bytes holds 66 / 33 = 2 keys.
        const auto keys = rlp::take_list(entry)->content.size() / 33; // each behind a byte that tells its length
        rows.push("Access List", fmt::format("{} ({} storage keys)", checksummed(address), keys));
    }
}

Result<void> show(const EthereumTransactionWrapper& wrapper, const Request&, Review& review)
{
    const auto payload = quorvant_ethereum::transaction_to_quorvant(wrapper, {.decode_transfers = true});
    if (!payload)
        return malformed(payload.error().message());
    review.title = payload->title;
    review.rows.add(payload->fields);
    show_access_list(wrapper.transaction.access_list, review.rows);
    review.action = action_of(wrapper.transaction);
    // Only plain transfers on chain 1 get a native chain here.
    if (review.action == ActionKind::Transfer && wrapper.transaction.chain_id == 1)
        review.native_chain = ChainKind::Ethereum;
    return {};
}

constexpr Entry<EthereumTransactionWrapper> transaction{
    .chain = ChainKind::Ethereum,
    .accounts = accounts,
    .read = read,
    .write = write,
    .not_canonical = "transaction is not a canonical unsigned encoding",
    .sign = sign,
    .show = show,
};

} // namespace

Result<base::Digest> transaction_digest(const review::Request& request)
{
    return std::get<EthereumHash>(TRY(examine(transaction, request)).sign).hash;
}

} // namespace keldo_decode::ethereum

namespace keldo_decode::review
{

Result<std::uint64_t> ReviewStore::decode_ethereum_request(const Request& request, std::uint64_t now)
{
    return insert(ethereum::transaction, request, now);
}

} // namespace keldo_decode::review
