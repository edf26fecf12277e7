#pragma once

#include "base/bytes.h"
#include "quorvant/errors.h"
#include "quorvant/payload.h"
#include "trenvik/address.h"
#include "trenvik/message.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// A preset shows the instructions of a program. It is a function that says what an instruction does, and a row in
// programs.cpp.
namespace quorvant_solana
{

using trenvik::Address;
class IdlRegistry;

// An account as the message knows it. One from a lookup table has no address here, because only the chain knows it; its
// text names the table and the place in it. Everything is borrowed from the message.
struct Account {
    std::string_view text;
    const Address* address = nullptr;
    bool is_signer = false;
    bool is_writable = false;
};

struct Instruction {
    Account program;
    std::span<const Account> accounts;
    base::ByteView data;
    std::size_t index = 0;        // its place in the message or in the instruction that holds it, from 0
    std::size_t depth = 0;        // how many instructions it lies within
    std::string_view sender = {}; // who is asked to sign
    const IdlRegistry* idls = nullptr;
    std::optional<std::uint64_t> confidential_transfer_hint = {};
    std::span<const trenvik::CompiledInstruction> siblings = {}; // all instructions of the message, this one among them

    // The text of the account at a position, or "unresolved(oob:9)" when there are fewer.
    std::string account(std::size_t position) const;
};

// Whether an account is there and its address known.
inline bool is_known(const Account* account)
{
    return account != nullptr && account->address != nullptr;
}

using Rows = std::vector<quorvant::AnnotatedPayloadField>;

// A preset's proposal for the head of the payload, used when the transaction does nothing else.
struct TransactionSummary {
    std::string title;
    std::optional<std::string> subtitle = {};
    Rows fields = {};
};

struct ComputeBudget {
    std::optional<std::uint64_t> unit_limit = {};
    std::optional<std::uint64_t> unit_price = {}; // in millionths of a lamport
};

// What a preset says about an instruction. `frame` turns it into a field of the same form for all instructions:
// "Instruction 3" with these lists.
struct Shown {
    std::string title;
    Rows condensed = {};
    Rows expanded = {};
    std::string subtitle = {};
    std::optional<std::string> fallback_text = {}; // in place of the program's id and the data
    bool is_undecoded = false;                     // set by `undecoded`
    bool is_infrastructure = false;                // serves the other instructions and needs no words in a summary
    std::optional<TransactionSummary> summary = {};
    ComputeBudget compute_budget = {};
};

// A refusal doesn't hide the instruction: it is shown undecoded, with the reason.
using Show = quorvant::Result<Shown>(const Instruction& instruction);

// An instruction that can't be put into words: its program, its accounts and its data, as they stand.
Shown undecoded(const Instruction& instruction, std::string title, std::string_view reason,
                std::string_view data_label = "Instruction Data");

// A row for the account at a position. One that only the chain can resolve leaves the instruction partly unread.
quorvant::AnnotatedPayloadField create_account_field(std::string_view label, const Instruction& instruction,
                                                     std::size_t position);

// A row for each account of an instruction that doesn't say what they are for: "Account 1".
void append_accounts(Rows& rows, const Instruction& instruction);

// Shows any instruction with the preset of its program.
Shown show(const Instruction& instruction);

// The field made of what a preset says. A part that couldn't be read leaves the whole unread.
quorvant::AnnotatedPayloadField frame(const Instruction& instruction, Shown shown);

inline std::unexpected<quorvant::QuorvantError> refuse(std::string reason)
{
    return quorvant::refuse(quorvant::QuorvantError::Kind::DecodeError, std::move(reason));
}

} // namespace quorvant_solana
