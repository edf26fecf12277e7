/*
 * Shows a change of a Fluid vault: what is deposited, withdrawn, borrowed or repaid, and who
 * receives what the call returns. An Operation is built for the call, and its show first resolves
 * the facts into members, then forms rows and a title from them. Resolving walks the transaction
 * both ways, back to the commands that made the arguments and forward to where the results go. A
 * step that can't be settled ends show with an error. Commands explained on the way are collected
 * and handed back with the result.
 */
#include "quorvant/field_builders.h"
#include "quorvant_sui/coin.h"
#include "quorvant_sui/inputs.h"
#include "quorvant_sui/protocol.h"
#include "quorvant_sui/protocols/fluid_tracing.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <ranges>
#include <utility>

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace quorvant_sui::protocols
{
namespace
{

using namespace quorvant::field_builders;
using ptb::missing;
using quorvant::AnnotatedPayloadField;

// The requested change of one side of a vault.
struct OperateAmount {
    // The order counts: wordings is indexed by it, and the collateral's pays_out takes Negative
    // and what follows as a withdrawal.
    enum class Kind : std::uint8_t { None, Positive, Negative, Max };

    Kind kind = Kind::None;
    std::uint64_t units = 0;
};

// How a change is named in its row and in the title.
struct Wording {
    std::string_view label;
    // Except for None, holds one {} for the amount or the coin and starts with a capital ASCII
    // letter, which summarize relies on.
    std::string_view phrase;
};

// What differs between the collateral and the debt of a vault.
struct Side {
    std::string_view parameter;
    // This and the next two are places in the operate call: of the amount among the arguments, of
    // the coin among the type arguments, and of the balance among the results.
    std::uint8_t argument;
    std::uint8_t type_argument;
    std::uint16_t result;
    std::string_view balance;
    std::array<Wording, 4> wordings; // by the kind of the amount
    std::string_view everything;
    // Whether a change of this kind makes the call pay out this side's coin, as opposed to
    // returning what was left of a payment.
    bool (*pays_out)(OperateAmount::Kind kind);
};

constexpr Side collateral{
    .parameter = "col_amount",
    .argument = 10,
    .type_argument = 0,
    .result = 0,
    .balance = "collateral balance",
    .wordings = {Wording{},
                 {"Collateral Deposit", "Deposit {} collateral"},
                 {"Collateral Withdrawal", "Withdraw {} collateral"},
                 {"Collateral Withdrawal", "Withdraw all {} collateral"}},
    .everything = "All {} collateral",
    .pays_out = [](OperateAmount::Kind kind) { return kind >= OperateAmount::Kind::Negative; },
};
// The signs mean the opposite for who gets money: a positive debt is a borrow and pays out, while
// a positive collateral is a deposit.
constexpr Side debt{
    .parameter = "debt_amount",
    .argument = 11,
    .type_argument = 1,
    .result = 1,
    .balance = "debt balance",
    .wordings = {Wording{}, {"Borrow", "Borrow {}"}, {"Repayment", "Repay {}"}, {"Repayment", "Repay all {} debt"}},
    .everything = "All {} debt",
    .pays_out = [](OperateAmount::Kind kind) { return kind == OperateAmount::Kind::Positive; },
};

struct Change {
    const Side& side;
    std::string coin_type = {};
    OperateAmount amount = {};
    Destination destination = {};
};

// Good for one show, which moves the covered commands out. It holds references to the context and
// the call, so both must outlive it.
class Operation
{
public:
    Operation(const VisualizerContext& context, const SuiProgrammableMoveCall& call) : context_(context), call_(call) {}

    quorvant::Result<VisualizeResult> show()
    {
        // Must come first: the rows and the title read members that this fills.
        TRY(resolve());
        auto fields = TRY(main_fields());
        // A copy, since the layout takes both lists: the main fields alone, and the same fields
        // followed by the details.
        auto rows = fields;
        rows.push_back(create_address_field("Signer", base::prefixed_hex(context_.sender)));
        rows.push_back(create_address_field("Vault Market", base::prefixed_hex(market_)));
        rows.push_back(create_text_field("Collateral Coin", changes_[0].coin_type));
        rows.push_back(create_text_field("Debt Coin", changes_[1].coin_type));
        rows.push_back(create_address_field("Vaults Package", base::prefixed_hex(fluid_vaults), "Fluid"));
        add_gas_owner(rows, context_, call_.arguments);

        const auto title = summarize() + " on Fluid";
        const auto subtitle = position_ ? "Position " + base::prefixed_hex(*position_) : "New position";
        return VisualizeResult{create_preview_layout_field(
                                   "Fluid Vault", title, {title, subtitle, {{std::move(fields)}}, {{std::move(rows)}}}),
                               std::move(covered_)};
    }

private:
    quorvant::Result<void> resolve()
    {
        for (auto& change : changes_) {
            const auto position = change.side.type_argument;
            if (position >= call_.type_arguments.size())
                return missing(fmt::format("Type argument {} not found", position));
            change.coin_type = type_tag_to_string(call_.type_arguments[position]);
            change.amount = TRY(resolve_operate_amount(change.side));
        }
        // A positive or negative amount of zero has become None by now, so positive(0) together
        // with none ends here too. This also keeps the title from lacking a change to name.
        if (std::ranges::all_of(changes_, [](const Change& c) { return c.amount.kind == OperateAmount::Kind::None; }))
            return missing("Fluid operate with neither a collateral nor a debt change aborts");
        for (auto& change : changes_)
            change.destination = TRY(trace_funds(context_, change.side.result, change.side.balance, change.coin_type));
        cap_ = TRY(trace_cap(context_));
        // Needs all three destinations traced, since it compares their transfers.
        add_untraced_objects();
        TRY(resolve_market());
        return resolve_position();
    }

    // Goes back from the argument to the command that built it, and from there to the number:
    // negative(500) gives Negative with 500 units, negative(0) gives None, and max gives Max
    // without a number. An amount built in another way, or whose number is not an input of the
    // transaction, is an error.
    quorvant::Result<OperateAmount> resolve_operate_amount(const Side& side)
    {
        const auto& block = context_.block;
        const auto argument = TRY(ptb::argument_at(call_.arguments, side.argument, side.parameter));
        const auto producer = TRY(ptb::producing_command(block, context_.command_index, argument, side.parameter));
        const auto* maker = block.call(producer);
        if (maker == nullptr || !is_amount_constructor(*maker))
            return missing(
                fmt::format("`{}` is not built by Fluid's structs::{{none, positive, negative, max}}", side.parameter));
        TRY(ptb::ensure_unmodified_before(block, argument, context_.command_index, side.parameter, takes_by_value));
        covered_.push_back(producer);
        if (maker->function.text == "none")
            return OperateAmount{};
        if (maker->function.text == "max")
            return OperateAmount{OperateAmount::Kind::Max};

        const auto units = TRY(ptb::argument_at(maker->arguments, 0, side.parameter));
        // The number counts as the constructor read it, so this check runs up to producer, while
        // the check above runs up to the operate call.
        TRY(ptb::ensure_unmodified_before(block, units, producer, side.parameter, takes_by_value));
        const auto number = TRY(decode_number<std::uint64_t>(*TRY(ptb::input_at(block, units, side.parameter))));
        if (number == 0)
            return OperateAmount{};
        // The constructors none and max have returned above, so what isn't positive is taken as
        // negative.
        return OperateAmount{
            maker->function.text == "positive" ? OperateAmount::Kind::Positive : OperateAmount::Kind::Negative, number};
    }

    quorvant::Result<void> resolve_market()
    {
        const auto market = TRY(ptb::argument_at(call_.arguments, 1, "market"));
        const auto* object = std::get_if<ObjectInput>(TRY(ptb::input_at(context_.block, market, "market")));
        if (object == nullptr)
            return missing("`market` is not an object input");
        market_ = object_id(*object);
        return {};
    }

    // An existing position arrives as an object input and sets position_; a new one comes from
    // user::init_position earlier in the block and leaves it empty, which the rows and the
    // subtitle read as new.
    quorvant::Result<void> resolve_position()
    {
        const auto position = TRY(ptb::argument_at(call_.arguments, 5, "position"));
        if (std::holds_alternative<Input>(position)) {
            const auto* object = std::get_if<ObjectInput>(TRY(ptb::input_at(context_.block, position, "position")));
            if (object == nullptr)
                return missing("Position is not an object input");
            position_ = object_id(*object);
            return {};
        }
        const auto producer = TRY(ptb::producing_command(context_.block, context_.command_index, position, "position"));
        const auto* opener = context_.block.call(producer);
        if (opener == nullptr || !ptb::is_call(*opener, fluid_vaults, "user", "init_position"))
            return missing("Position is neither an object input nor opened by Fluid's user::init_position");
        covered_.push_back(producer);
        return {};
    }

    // A transfer that sends a traced value may send other objects along. Adds these to the value's destination, once
    // for each transfer.
    void add_untraced_objects()
    {
        Destination* const destinations[] = {&changes_[0].destination, &changes_[1].destination, &cap_};
        std::vector<std::size_t> described;
        for (auto* destination : destinations) {
            std::ranges::move(destination->calls, std::back_inserter(covered_));
            // If the collateral and the cap both leave in transfer 4, the collateral gets its
            // other objects and the cap, coming later, gets none, so they are listed once.
            if (!destination->transfer || std::ranges::find(described, destination->transfer->first) != described.end())
                continue;
            const auto transfer = destination->transfer->first;
            described.push_back(transfer);
            // Gathers what this transfer carries of the three traced values, so that none of them
            // is described as an extra.
            std::vector<SuiArgument> traced;
            for (const auto* other : destinations) {
                if (other->transfer && other->transfer->first == transfer)
                    traced.push_back(other->transfer->second);
            }
            std::ranges::move(describe_untraced_objects(context_, transfer, traced),
                              std::back_inserter(destination->additions));
        }
    }

    quorvant::Result<std::vector<AnnotatedPayloadField>> main_fields() const
    {
        std::vector<AnnotatedPayloadField> fields;
        for (const auto& change : changes_) {
            const auto& label = wording(change).label;
            // The transaction holds no number for a max, so its row names the coin alone and is
            // marked unresolved.
            if (change.amount.kind == OperateAmount::Kind::Max)
                fields.push_back(
                    unresolved(label, fmt::format(fmt::runtime(change.side.everything), coin_name(change.coin_type))));
            else if (change.amount.kind != OperateAmount::Kind::None)
                fields.push_back(TRY(amount_field(label, coin_amount(change.amount.units, change.coin_type))));
        }
        fields.push_back(position_ ? create_address_field("Position", base::prefixed_hex(*position_))
                                   : create_text_field("Position", "New position"));
        for (const auto& change : changes_) {
            const auto& recipient = change.destination.recipient;
            const bool pays_out = change.side.pays_out(change.amount.kind);
            // A deposit or repayment whose leftovers return to the signer needs no row; leftovers
            // sent to another address get one. A withdrawal or borrow with a known recipient gets
            // its row even when that is the signer.
            if (!recipient || (!pays_out && *recipient == context_.sender))
                continue;
            add_recipient(fields, coin_name(change.coin_type) + " Recipient", change.destination);
            if (!pays_out) // the call pays back what it didn't need, and only the network knows how much
                fields.back() = quorvant::marked(quorvant::Completeness::Partial, std::move(fields.back()));
        }
        if (cap_.recipient)
            add_recipient(fields, "Position Owner", cap_);
        fields.push_back(create_text_field("Network", "Sui"));
        return fields;
    }

    void add_recipient(std::vector<AnnotatedPayloadField>& fields, const std::string& label,
                       const Destination& destination) const
    {
        fields.push_back(recipient_field(context_.sender, label, *destination.recipient));
        const auto& additions = destination.additions;
        // Extra objects matter for a transfer to someone else; those that go back to the signer
        // are left out.
        if (additions.empty() || *destination.recipient == context_.sender)
            return;
        const auto texts = fmt::format("{}", fmt::join(additions | std::views::transform(&Description::text), "; "));
        const bool are_exact = std::ranges::all_of(additions, &Description::is_exact);
        fields.push_back(
            quorvant::marked(are_exact ? quorvant::Completeness::Complete : quorvant::Completeness::Partial,
                             create_text_field(label + " Also Receives", texts)));
    }

    static const Wording& wording(const Change& change)
    {
        return change.side.wordings[static_cast<std::size_t>(change.amount.kind)];
    }

    std::string summarize() const
    {
        std::string text;
        for (const auto& change : changes_) {
            if (change.amount.kind == OperateAmount::Kind::None)
                continue;
            const bool is_all = change.amount.kind == OperateAmount::Kind::Max;
            auto phrase = fmt::format(fmt::runtime(wording(change).phrase),
                                      is_all ? coin_name(change.coin_type)
                                             : coin_amount(change.amount.units, change.coin_type).text());
            if (!text.empty()) {
                // The second phrase continues a sentence: 'B' - 'A' + 'a' is 'b', which holds for
                // capital ASCII letters.
                phrase.front() = static_cast<char>(phrase.front() - 'A' + 'a');
                text += " and ";
            }
            text += phrase;
        }
        return text;
    }

    const VisualizerContext& context_;
    const SuiProgrammableMoveCall& call_;
    // Collateral comes first and debt second; show picks the coins by these places.
    std::array<Change, 2> changes_{Change{collateral}, Change{debt}};
    Destination cap_;
    ObjectID market_{};
    std::optional<ObjectID> position_; // none for a new one
    std::vector<std::size_t> covered_;
};

quorvant::Result<VisualizeResult> operate(const VisualizerContext& context, const SuiProgrammableMoveCall& call)
{
    return Operation(context, call).show();
}

constexpr SuiAddress packages[] = {fluid_vaults};

// The function converts to the Show* alternative, so no card is checked for it.
constexpr KnownCall calls[] = {
    {"user", "operate", operate},
};

} // namespace
} // namespace quorvant_sui::protocols

// A qualified name must match the header's declaration, so a misspelt one fails to compile instead
// of defining a second object.
constinit const quorvant_sui::Protocol quorvant_sui::protocols::fluid{VisualizerKind::Lending, "Fluid", packages,
                                                                      calls};
