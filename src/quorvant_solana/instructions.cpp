/*
 * Resolves the account indexes of a message's instructions and turns each instruction into a
 * field. For a message of acceptable size, decode_instructions gives every instruction its sender,
 * registry and hint, has it shown, lets the accumulator collect its summary and budget values, and
 * frames the result. The accumulator then decides whether one summary can speak for the whole
 * transaction and works out the priority fee. Oversized messages skip all this and get raw fields.
 * Instructions carried by others take a similar path through show_inner_instructions, down to a
 * fixed depth.
 */
#include "quorvant_solana/instructions.h"

#include "base/hex.h"
#include "quorvant/field_builders.h"
#include "quorvant_solana/tokens.h"
#include "trenvik/parser.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <utility>

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace quorvant_solana
{
namespace
{

using namespace quorvant::field_builders;

// Collects what the instructions say about the transaction as a whole.
class SummaryAccumulator
{
public:
    // Moves the summary's contents out of `shown`, so code that gets `shown` afterwards can't rely
    // on them.
    void add(Shown& shown)
    {
        take(compute_unit_limit_, shown.compute_budget.unit_limit);
        take(compute_unit_price_, shown.compute_budget.unit_price);
        if (shown.summary)
            summaries_.push_back(*std::move(shown.summary));
        else if (!shown.is_infrastructure)
            unsummarised_ = true;
    }

    // One summary stands for the transaction if nothing else is left unexplained: a second
    // summary, an unsummarised instruction that isn't infrastructure or a repeated budget value
    // each suppress it. Call it once, as it moves the summary out.
    std::optional<TransactionSummary> finish()
    {
        if (unsummarised_ || duplicate_budget_ || summaries_.size() != 1)
            return std::nullopt;
        return std::move(summaries_.front());
    }

    std::optional<quorvant::SignablePayloadField> priority_fee() const
    {
        constexpr std::uint64_t most_units = 1'400'000; // of a transaction, whatever limit it sets
        if (compute_unit_price_.value_or(0) == 0)
            return std::nullopt;
        // Without a limit, the most units possible are assumed, and the label below says
        // "Maximum".
        const auto units = std::min(compute_unit_limit_.value_or(most_units), most_units);
        // The price is in millionths of a lamport per unit, and the sum rounds up: price 1 with
        // limit 200,000 gives 1,199,999 / 1,000,000 = 1 lamport. 128 bits are needed because a
        // 64-bit price times 1,400,000 can overflow, and even the quotient can exceed 64 bits,
        // hence the cap.
        const auto lamports = (base::U128{*compute_unit_price_} * units + 999'999) / 1'000'000;
        const auto fee =
            static_cast<std::uint64_t>(std::min<base::U128>(lamports, std::numeric_limits<std::uint64_t>::max()));
        return *create_amount_field(compute_unit_limit_ ? "Priority fee" : "Maximum priority fee",
                                    format_token_amount(fee, 9), "SOL");
    }

private:
    void take(std::optional<std::uint64_t>& kept, std::optional<std::uint64_t> value)
    {
        // Tests presence, not value, so a repeated 0 counts too. After limits of 200,000 and
        // 300,000, the later one is kept for the fee, but finish() gives no summary.
        duplicate_budget_ |= kept && value;
        kept = value ? value : kept;
    }

    std::optional<std::uint64_t> compute_unit_price_;
    std::optional<std::uint64_t> compute_unit_limit_;
    bool duplicate_budget_ = false;
    std::vector<TransactionSummary> summaries_;
    bool unsummarised_ = false;
};

// Instructions that carry others deeper than this are shown without them.
constexpr std::size_t max_depth = 3;

quorvant::SignablePayloadField in_short(const Instruction& instruction, base::ByteView accounts)
{
    return marked(quorvant::Completeness::Undecoded,
                  create_text_field(
                      fmt::format("Instruction {}", instruction.index + 1),
                      fmt::format("Not decoded, too large for the chain: program {}, accounts {}, data {}",
                                  instruction.program.text, fmt::join(accounts, " "), base::hex(instruction.data))));
}

} // namespace

Instructions::Instructions(const trenvik::Message& message) : compiled_(message.instructions)
{
    const auto resolved = trenvik::resolve_accounts(message);
    // The accounts refer to strings in texts_, so it must not reallocate while it grows.
    texts_.reserve(256);
    // Fills all 256 values of a one-byte index, so operator[] can look accounts up without a
    // bounds check. With 3 keys and 2 table entries, 0 to 2 are keys, 3 and 4 name their table
    // entry, and the rest are just "unresolved(n)".
    for (std::size_t i = 0; i < 256; ++i) {
        Account account;
        texts_.push_back(fmt::format("unresolved({})", i));
        if (i < message.account_keys.size()) {
            const auto& known = std::get<trenvik::SolanaAccount>(resolved[i]);
            texts_.back() = known.account_key;
            account = {{}, &message.account_keys[i], known.signer, known.writable};
        } else if (i < resolved.size()) {
            const auto& entry = std::get<trenvik::SolanaSingleAddressTableLookup>(resolved[i]);
            texts_.back() += fmt::format(": entry {} of lookup table {}", entry.index, entry.address_table_key);
            account.is_writable = entry.writable;
        }
        account.text = texts_.back();
        accounts_.push_back(account);
    }
}

// Copies the accounts but not what they refer to, nor the instructions, so both have to outlive
// this object.
Instructions::Instructions(std::span<const Account> accounts,
                           std::span<const trenvik::CompiledInstruction> instructions)
    : compiled_(instructions), accounts_(accounts.begin(), accounts.end())
{
    texts_.reserve(256);
    for (auto i = accounts.size(); i < 256; ++i)
        accounts_.push_back({texts_.emplace_back(fmt::format("unresolved({})", i))});
}

Instruction Instructions::operator[](std::size_t index)
{
    const auto& compiled = compiled_[index];
    // The buffer is reused, so the accounts of the instruction returned before change here.
    // Sender, registry, hint and depth are left for the caller to set.
    own_.clear();
    for (const auto account : compiled.accounts)
        own_.push_back(accounts_[account]);
    return {.program = accounts_[compiled.program_index],
            .accounts = own_,
            .data = compiled.data,
            .index = index,
            .siblings = compiled_};
}

bool is_too_large(const trenvik::Message& message)
{
    return write(message).size() > 65'536;
}

DecodedInstructions decode_instructions(const trenvik::Message& message, std::string_view sender,
                                        const ConfidentialTransferHints& hints, const IdlRegistry& idls)
{
    Instructions instructions(message);
    DecodedInstructions decoded;
    decoded.fields.reserve(instructions.size());
    if (is_too_large(message)) {
        for (std::size_t i = 0; i < instructions.size(); ++i)
            decoded.fields.push_back(in_short(instructions[i], message.instructions[i].accounts));
        return decoded;
    }
    SummaryAccumulator accumulator;
    for (std::size_t i = 0; i < instructions.size(); ++i) {
        auto instruction = instructions[i];
        instruction.sender = sender;
        instruction.idls = &idls;
        // Hints go by position in the message; instructions carried by others get none.
        if (const auto hint = hints.find(static_cast<std::uint32_t>(i)); hint != hints.end())
            instruction.confidential_transfer_hint = hint->second;
        auto shown = show(instruction);
        // Has to precede frame(), which takes `shown` over.
        accumulator.add(shown);
        decoded.fields.push_back(frame(instruction, std::move(shown)));
    }
    decoded.summary = accumulator.finish();
    decoded.priority_fee = accumulator.priority_fee();
    return decoded;
}

void show_inner_instructions(Shown& shown, std::size_t place, const Instruction& outer, Instructions& inner)
{
    Rows fields;
    // An outer instruction at depth 3 is still expanded; its inner ones get depth 4, and whatever
    // they carry is replaced by the note. This bounds the recursion through show().
    if (outer.depth > max_depth) {
        fields.push_back(marked(quorvant::Completeness::Undecoded,
                                create_text_field("Inner Instructions", "<truncated: maximum nested-instruction "
                                                                        "visualization depth reached>")));
    } else {
        for (std::size_t i = 0; i < inner.size(); ++i) {
            auto instruction = inner[i];
            instruction.depth = outer.depth + 1;
            instruction.sender = outer.sender;
            instruction.idls = outer.idls;
            fields.push_back(frame(instruction, show(instruction)));
        }
    }
    // `place` must not exceed the number of rows; those from `place` on move behind the inserted
    // ones.
    shown.expanded.insert(shown.expanded.begin() + static_cast<std::ptrdiff_t>(place),
                          std::make_move_iterator(fields.begin()), std::make_move_iterator(fields.end()));
}

} // namespace quorvant_solana
