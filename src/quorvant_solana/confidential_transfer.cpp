#include "quorvant_solana/confidential_transfer.h"

#include "base/base64.h"
#include "base/result.h"

#include <algorithm>
#include <string_view>

#include <fmt/format.h>

namespace quorvant_solana
{
namespace
{

template<class T>
using Result = std::expected<T, std::string>;

// The accounts of one instruction. The owner stands behind those that serve the proofs, whose number varies.
class Accounts
{
public:
    Accounts(std::span<const trenvik::CompiledInstruction> siblings, std::size_t index,
             std::span<const std::string> accounts, std::size_t next)
        : siblings_(siblings), index_(index), accounts_(accounts), next_(next)
    {
    }

    Result<std::string> at(std::size_t position, std::string_view role) const
    {
        if (position < accounts_.size())
            return accounts_[position];
        return std::unexpected(fmt::format("confidential_transfer: missing {} account at index {}", role, position));
    }
    Result<std::string> next(std::string_view role) { return at(next_++, role); }

    // With an offset of 0, the proof stands in a context account. Any other offset leads to the instruction that holds
    // the proof. If that one reads the proof from a record account, the record account is listed here, too.
    Result<std::optional<std::string>> proof_context(std::uint8_t offset, std::string_view role)
    {
        if (offset == 0)
            return TRY(next(role));
        next_ += is_in_record(static_cast<std::int8_t>(offset));
        return std::nullopt;
    }

private:
    bool is_in_record(std::int8_t offset) const
    {
        constexpr std::size_t with_record = 5; // bytes: the instruction and where in the record the proof begins
        const auto place = static_cast<std::ptrdiff_t>(index_) + offset;
        return place >= 0 && place < static_cast<std::ptrdiff_t>(siblings_.size()) &&
               siblings_[static_cast<std::size_t>(place)].data.size() == with_record;
    }

    std::span<const trenvik::CompiledInstruction> siblings_;
    std::size_t index_;
    std::span<const std::string> accounts_;
    std::size_t next_;
};

bool any_set(base::ByteView bytes)
{
    return std::ranges::any_of(bytes, [](std::uint8_t byte) { return byte != 0; });
}

Result<ConfidentialTransferIx> decode_withdraw(base::ByteView payload, Accounts accounts)
{
    ConfidentialWithdraw out;
    out.equality_proof_context = TRY(accounts.proof_context(payload[45], "withdraw equality ctx"));
    out.range_proof_context = TRY(accounts.proof_context(payload[46], "withdraw range ctx"));
    out.source = TRY(accounts.at(0, "withdraw source"));
    out.mint = TRY(accounts.at(1, "withdraw mint"));
    out.owner = TRY(accounts.next("withdraw owner"));
    out.amount = base::read_little_endian<std::uint64_t>(payload);
    out.decimals = payload[8];
    out.new_decryptable_available_balance = base::base64(payload.subspan(9, 36));
    return out;
}

Result<ConfidentialTransferIx> decode_transfer(base::ByteView payload, Accounts accounts)
{
    ConfidentialTransfer out;
    out.equality_proof_context = TRY(accounts.proof_context(payload[164], "transfer equality ctx"));
    out.ciphertext_validity_proof_context = TRY(accounts.proof_context(payload[165], "transfer validity ctx"));
    out.range_proof_context = TRY(accounts.proof_context(payload[166], "transfer range ctx"));
    out.has_auditor_ciphertext = any_set(payload.subspan(36, 128));
    out.source = TRY(accounts.at(0, "transfer source"));
    out.mint = TRY(accounts.at(1, "transfer mint"));
    out.destination = TRY(accounts.at(2, "transfer destination"));
    out.owner = TRY(accounts.next("transfer owner"));
    out.new_source_decryptable_available_balance = base::base64(payload.first(36));
    return out;
}

struct Form {
    std::uint8_t tag;
    std::size_t size;          // of the payload
    std::size_t proofs;        // how many proofs' offsets stand at its end
    std::size_t first_account; // the position behind the accounts that are always there
    Result<ConfidentialTransferIx> (*decode)(base::ByteView payload, Accounts accounts);
};
constexpr Form forms[] = {{6, 47, 2, 2, decode_withdraw}, {7, 167, 3, 3, decode_transfer}};

} // namespace

Result<std::optional<ConfidentialTransferIx>>
try_decode_confidential_transfer(base::ByteView data, std::span<const std::string> accounts,
                                 std::span<const trenvik::CompiledInstruction> siblings, std::size_t index)
{
    if (data.empty() || data[0] != 27)
        return std::nullopt;
    if (data.size() == 1)
        return std::unexpected("confidential_transfer: missing sub-discriminator");
    const auto* form = std::ranges::find(forms, data[1], &Form::tag);
    if (form == std::end(forms))
        return std::nullopt;
    const auto payload = data.subspan(2);
    if (payload.size() != form->size)
        return std::unexpected("confidential_transfer: pod cast failed: SizeMismatch");
    // If a proof stands in another instruction, the accounts of the proofs begin with one from which the program reads
    // the instructions.
    const auto first = form->first_account + any_set(payload.last(form->proofs));
    return TRY(form->decode(payload, Accounts(siblings, index, accounts, first)));
}

} // namespace quorvant_solana
