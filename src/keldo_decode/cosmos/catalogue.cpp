/*
 * Holds the tables by which Cosmos messages are read and shown. A field's entry gives its number,
 * type, name and label, and the way its content is shown; a row of types ties such a table to a
 * type URL, to amino names or to both. Bytes are checked and read with exact, a row is picked from
 * message_types, and MessageRows turns the content of one field after another into labelled rows.
 * Tables stand in the order of display, which may differ from the order of the numbers, because
 * the canonical writer sorts by itself.
 */
#include "keldo_decode/cosmos/catalogue.h"

#include "base/text.h"

#include <algorithm>
#include <utility>

#include <fmt/format.h>

namespace keldo_decode::cosmos
{
namespace
{

constexpr Field text(std::uint32_t number, std::string_view name, std::string_view label, Show show = Show::Plain)
{
    return {number, Type::Text, name, label, show};
}

// This isn't marked as a list, so a coin that is given twice is merged into one when the record is
// written canonically. The table it points to is defined further down; only its address is needed
// here.
constexpr Field one_coin(std::uint32_t number, std::string_view name)
{
    return {number, Type::Record, name, "Amount", Show::Coins, &coin};
}

constexpr Field coins(std::uint32_t number, std::string_view name, std::string_view label)
{
    return {number, Type::Record, name, label, Show::Coins, &coin, true};
}

constexpr Field any_fields[] = {text(1, "type_url", ""), {2, Type::Bytes, "value"}};
// Coins::add takes the amount first, so whoever reads this table passes field 2 before field 1.
constexpr Field coin_fields[] = {text(1, "denom", ""), text(2, "amount", "")};
// The two numbers are printed by their position, as "1-500" for revision 1 and height 500, so
// their order here matters.
constexpr Field height_fields[] = {{1, Type::Uint64, "revision_number"}, {2, Type::Uint64, "revision_height"}};
constexpr Table height{height_fields};

constexpr Field fee_fields[] = {
    coins(1, "amount", "Fee"),
    {2, Type::Uint64, "gas", "Gas limit"},
    text(3, "payer", "Fee payer", Show::IfSet),
    text(4, "granter", "Fee granter", Show::IfSet),
};

constexpr Field send[] = {
    text(1, "from_address", "From"),
    text(2, "to_address", "To"),
    coins(3, "amount", "Amount"),
};
constexpr Field delegate[] = {
    text(1, "delegator_address", "Delegator"),
    text(2, "validator_address", "Validator"),
    one_coin(3, "amount"),
};
constexpr Field redelegate[] = {
    text(1, "delegator_address", "Delegator"),
    text(2, "validator_src_address", "From validator"),
    text(3, "validator_dst_address", "To validator"),
    one_coin(4, "amount"),
};
constexpr Field withdraw_rewards[] = {delegate[0], delegate[1]};
// The metadata has to stay last, because the v1beta1 row drops it by taking only the first three
// fields.
constexpr Field vote[] = {
    {1, Type::Uint64, "proposal_id", "Proposal"},
    text(2, "voter", "Voter"),
    {3, Type::Int32, "option", "Option", Show::VoteOption},
    text(4, "metadata", "Metadata", Show::IfSet),
};
// The messages must stay the last field: show_known looks at the last one alone to tell whether a
// type runs others.
constexpr Field exec[] = {
    text(1, "grantee", "Grantee"),
    {2, Type::Record, "msgs", "Message", Show::Messages, &any, true},
};
// The port has to come right before the channel, since a Front field gets no row and is put before
// the text of the field that follows.
constexpr Field transfer[] = {
    text(4, "sender", "Sender"),
    text(5, "receiver", "Receiver"),
    one_coin(3, "token"),
    text(1, "source_port", "", Show::Front),
    text(2, "source_channel", "Channel"),
    {6, Type::Record, "timeout_height", "Timeout height", Show::Height, &height},
    {7, Type::Uint64, "timeout_timestamp", "Timeout timestamp (ns)", Show::IfSet},
    text(8, "memo", "Memo", Show::IfSet),
    text(9, "encoding", "Encoding", Show::IfSet),
    {10, Type::Bool, "use_aliasing", "Use aliasing", Show::IfSet},
};
// Number 4 has no entry. A message that carries it differs from its canonical form, so show_known
// adds a row about undecoded fields.
constexpr Field execute_contract[] = {
    text(1, "sender", "Sender"),
    text(2, "contract", "Contract"),
    {3, Type::Bytes, "msg", "Message (contract-defined JSON)", Show::ContractCall},
    coins(5, "funds", "Funds"),
};

// Older forms of these messages, which only amino JSON has: with other names, or with stakes in shares.
constexpr Field old_send[] = {
    {0, Type::Record, "inputs", "Input", Show::BankEntries},
    {0, Type::Record, "outputs", "Output", Show::BankEntries},
};
// take_tag refuses the number 0, so entries with it can't match anything in protocol buffers.
constexpr Field old_delegate[] = {
    text(0, "delegator_addr", "Delegator"),
    text(0, "validator_addr", "Validator"),
    one_coin(0, "value"),
};
constexpr Field delegate_value[] = {delegate[0], delegate[1], one_coin(0, "value")};
constexpr Field shares = text(0, "shares_amount", "Delegation shares", Show::Shares);
constexpr Field undelegate_shares[] = {delegate[0], delegate[1], shares};
constexpr Field old_undelegate[] = {old_delegate[0], old_delegate[1], shares};
constexpr Field redelegate_shares[] = {redelegate[0], redelegate[1], redelegate[2], shares};
constexpr Field old_redelegate[] = {
    text(0, "delegator_addr", "Delegator"),
    text(0, "validator_src_addr", "From validator"),
    text(0, "validator_dst_addr", "To validator"),
    shares,
};

// One amino name can stand in several rows with different fields, as cosmos-sdk/MsgDelegate does
// in three, so the name alone doesn't settle which table fits.
constexpr MessageType types[] = {
    {"Send", "/cosmos.bank.v1beta1.MsgSend", {"cosmos-sdk/MsgSend", "cosmos-sdk/Send"}, {send}},
    {"Send", "", {"cosmos-sdk/Send"}, {old_send}},
    {"Delegate", "/cosmos.staking.v1beta1.MsgDelegate", {"cosmos-sdk/MsgDelegate"}, {delegate}},
    {"Delegate", "", {"cosmos-sdk/MsgDelegate"}, {delegate_value}},
    {"Delegate", "", {"cosmos-sdk/MsgDelegate"}, {old_delegate}},
    {"Undelegate", "/cosmos.staking.v1beta1.MsgUndelegate", {"cosmos-sdk/MsgUndelegate"}, {delegate}},
    {"Undelegate", "", {"cosmos-sdk/MsgUndelegate"}, {undelegate_shares}},
    {"Undelegate", "", {"cosmos-sdk/Undelegate"}, {old_undelegate}},
    {"Redelegate", "/cosmos.staking.v1beta1.MsgBeginRedelegate", {"cosmos-sdk/MsgBeginRedelegate"}, {redelegate}},
    {"Redelegate", "", {"cosmos-sdk/MsgBeginRedelegate"}, {redelegate_shares}},
    {"Redelegate", "", {"cosmos-sdk/BeginRedelegate"}, {old_redelegate}},
    {"Withdraw rewards",
     "/cosmos.distribution.v1beta1.MsgWithdrawDelegatorReward",
     {"cosmos-sdk/MsgWithdrawDelegationReward"},
     {withdraw_rewards}},
    {"Vote", "/cosmos.gov.v1.MsgVote", {"cosmos-sdk/v1/MsgVote"}, {vote}},
    {"Vote", "/cosmos.gov.v1beta1.MsgVote", {"cosmos-sdk/MsgVote"}, {std::span(vote).first(3)}},
    {"Authz exec", "/cosmos.authz.v1beta1.MsgExec", {"cosmos-sdk/MsgExec"}, {exec}},
    {"IBC transfer", "/ibc.applications.transfer.v1.MsgTransfer", {"cosmos-sdk/MsgTransfer"}, {transfer}},
    {"Wasm execute", "/cosmwasm.wasm.v1.MsgExecuteContract", {"wasm/MsgExecuteContract"}, {execute_contract}},
};

// Whether all entries of a field are shown. Any other way to show a list would show only its first entry.
constexpr bool shows_all(const Field& field)
{
    return !field.is_list || field.show == Show::Coins || field.show == Show::Messages;
}
// The build breaks when a message in types gets a list with another way of showing it. Tables
// outside of types, such as fee, aren't covered by this check.
static_assert(std::ranges::all_of(types, [](const MessageType& type) {
    return std::ranges::all_of(type.table.fields, shows_all);
}));

} // namespace

// The header declares these three extern, which gives them external linkage although they are
// constexpr.
constexpr Table any{any_fields};
constexpr Table coin{coin_fields};
constexpr Table fee{fee_fields};

std::span<const MessageType> message_types()
{
    return types;
}

Result<Record> exact(base::ByteView bytes, const Table& table, std::string_view name)
{
    const auto canonical = proto::canonical(bytes, table);
    if (!canonical)
        return malformed(fmt::format("{} does not parse", name));
    // Unknown fields, fields out of order, numbers longer than needed and zeros that are written
    // out all appear as a difference here. A SignDoc that spells out account number 0 as the bytes
    // 20 00 is refused, because the canonical form leaves it out.
    if (!base::equal(*canonical, bytes))
        return malformed(fmt::format("{} is not a canonical encoding of the displayed fields", name));
    // proto::read doesn't check its own result, so it may only run after canonical has accepted
    // the same bytes with the same table.
    return proto::read(bytes, table);
}

std::string title(const std::vector<std::string_view>& names)
{
    if (names.size() != 1)
        return fmt::format("Cosmos: {} messages", names.size());
    auto name = names.front();
    const bool is_known = std::ranges::any_of(
        types, [&](const MessageType& type) { return type.type_url == name || type.has_amino_name(name); });
    if (is_known) {
        // "/cosmos.bank.v1beta1.MsgSend" becomes "MsgSend" here and "Send" below. If there is no
        // separator, npos + 1 wraps to 0 and nothing is cut.
        name.remove_prefix(name.find_last_of("./") + 1);
        name.remove_prefix(name.starts_with("Msg") ? 3 : 0);
    }
    return fmt::format("Cosmos: {}", name);
}

std::string_view vote_option(std::uint64_t number)
{
    // Index 0 holds an empty string, so 0 is answered like 5 and above. A negative option arrives
    // as a huge unsigned number and falls out of the range as well.
    constexpr std::string_view options[] = {"", "Yes", "Abstain", "No", "No with veto"};
    return number < std::size(options) ? options[number] : "";
}

void Coins::add(std::string_view amount, std::string_view denomination)
{
    constexpr std::string_view others = "/:._-";
    // Commas and spaces aren't among these, so a denomination such as "uatom, 5 uosmo" ends up in
    // quotes and can't pass for two coins.
    const bool is_coin = !denomination.empty() && std::ranges::all_of(denomination, [&](char c) {
        return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || others.contains(c);
    });
    text_.append(text_.empty() ? "" : ", ").append(base::is_digits(amount) ? amount : base::quote(amount));
    text_.append(" ").append(is_coin ? denomination : base::quote(denomination));
}

void MessageRows::add(const Field& field, const Content& content)
{
    if (field.show == Show::Front) {
        // The text waits here for the next call, whose row it will open.
        front_ = content.text + " / ";
        return;
    }
    const auto label = review::join(prefix_, field.label);
    // The exchange empties front_, so the kept text goes into one row and not into those after it.
    const auto text = std::exchange(front_, "") + content.text;
    // Other chains obey JSON that stands here: it can send the coins on to somebody else.
    const bool may_order = field.name == "memo" || field.name == "receiver";
    // Trimming comes first, so that blanks before the brace don't hide it. The field's own text is
    // tested, without what was kept from a Front field.
    const bool is_order = may_order && base::trim(content.text).starts_with('{');
    // Content that isn't set makes no row in either branch.
    if (content.is_set && content.is_understood && !is_order)
        rows_->push(label, text);
    else if (content.is_set)
        rows_->unknown(label, text);
}

} // namespace keldo_decode::cosmos
