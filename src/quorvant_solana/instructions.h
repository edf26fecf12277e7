#pragma once

#include "quorvant/payload.h"
#include "quorvant_solana/preset.h"
#include "trenvik/message.h"

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace quorvant_solana
{

// The instructions of a message, each with the accounts that its indexes stand for.
class Instructions
{
public:
    explicit Instructions(const trenvik::Message& message);

    // The instructions that another one carries. Their indexes stand for the accounts of that one.
    Instructions(std::span<const Account> accounts, std::span<const trenvik::CompiledInstruction> instructions);

    Instructions(const Instructions&) = delete;
    Instructions& operator=(const Instructions&) = delete;

    // Stays valid until the next one is asked for.
    Instruction operator[](std::size_t index);

    std::size_t size() const { return compiled_.size(); }

private:
    std::span<const trenvik::CompiledInstruction> compiled_;
    std::vector<std::string> texts_;
    std::vector<Account> accounts_; // by index: an instruction can hold 256 of them
    std::vector<Account> own_;      // of the instruction that was asked for
};

// The chain takes a transaction of 1232 bytes. One far above that isn't put into words, because a few bytes of it can
// mean many rows.
bool is_too_large(const trenvik::Message& message);

// Amounts of confidential transfers, which only the caller's wallet can decrypt, by the index of their instruction.
using ConfidentialTransferHints = std::map<std::uint32_t, std::uint64_t>;

struct DecodedInstructions {
    std::vector<quorvant::SignablePayloadField> fields; // one for each instruction, in their order
    std::optional<TransactionSummary> summary;          // when one instruction says what the transaction does
    std::optional<quorvant::SignablePayloadField> priority_fee;
};

// `sender` is who is asked to sign.
DecodedInstructions decode_instructions(const trenvik::Message& message, std::string_view sender,
                                        const ConfidentialTransferHints& hints, const IdlRegistry& idls);

// Inserts the instructions that `outer` carries into its rows, from `place` on. If one of them can't be read, `outer`
// counts as unread, too.
void show_inner_instructions(Shown& shown, std::size_t place, const Instruction& outer, Instructions& inner);

} // namespace quorvant_solana
