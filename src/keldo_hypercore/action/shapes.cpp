/*
 * Declares which fields an action may have, how they are checked and in what order they stand in
 * the canonical tree. Small shapes are combined into larger ones, exchange and user_signed add the
 * fields that their kind of action shares, and the table at the end ties each shape to its type
 * name for find. The readers here cover rules that depend on the request, fill in a missing value
 * or choose between two forms. Shapes refer to their fields and to other shapes by span and
 * pointer, so those have to outlive them, as constants at namespace scope do.
 */
#include "keldo_hypercore/action/shapes.h"

#include "keldo_hypercore/action/new_signers.h"
#include "keldo_hypercore/action/texts.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <limits>
#include <string>

namespace keldo_hypercore::action
{
namespace
{

// The parser stores a number without a sign as unsigned and a negative one as signed, hence the
// two cases. 9223372036854775807 passes and one more is refused, -1 passes, and 1.5 is neither
// kind and is refused.
Result<Node> margin(const Found& found)
{
    const bool fits = found.value->is_number_unsigned()
                          ? found.value->get<std::uint64_t>() <= std::numeric_limits<std::int64_t>::max()
                          : found.value->is_number_integer();
    if (!fits)
        return bad("margin delta must be i64 USDC millionths");
    return *found.value;
}

// An explicit null is kept as null in the tree, unlike a missing time, which read skips. A number
// must be greater than the nonce: with nonce 1000, 1000 is refused and 1001 passes.
Result<Node> schedule_time(const Found& found)
{
    if (found.value->is_null())
        return *found.value;
    if (TRY(uint(found)).get<std::uint64_t>() <= found.request.nonce)
        return bad("scheduled cancellation must be after nonce");
    return *found.value;
}

// A user-signed action repeats its request's nonce, and may repeat the domain and the network.
Result<Node> nonce(const Found& found)
{
    if (TRY(uint(found)).get<std::uint64_t>() != found.request.nonce)
        return bad("action nonce/time does not match envelope");
    return *found.value;
}

// Returns the expected value whether the request gave it or not, so both spellings lead to the
// same tree. A value that is given must match exactly.
Result<Node> expect(const Found& found, Node expected)
{
    if (found.value != nullptr && *found.value != expected)
        return bad("action signing domain/network mismatch");
    return expected;
}

// The chain is the same for both networks; network_name is what tells them apart.
Result<Node> signing_chain(const Found& found)
{
    return expect(found, "0x66eee");
}

Result<Node> network_name(const Found& found)
{
    return expect(found, found.request.network == Network::Mainnet ? "Mainnet" : "Testnet");
}

// Handles the missing value before text would dereference it. The empty text that is filled in
// doesn't go through the form's check.
Result<Node> text_or_empty(const Found& found)
{
    return found.value == nullptr ? Node("") : text(found);
}

// Replaces the text by what to_json makes of it. A document that puts the threshold first or its
// users out of order comes back with authorizedUsers first and sorted, and that text goes into the
// tree.
Result<Node> new_signers(const Found& found)
{
    const auto document = TRY(text(found));
    return TRY(NewSigners::from_json(found.request, document.get_ref<const std::string&>())).to_json();
}

constexpr Form addr = text_of(texts::address);
constexpr Form cloid = text_of(texts::cloid);
constexpr Form amount = text_of(texts::amount);
// Order sizes use this form too, not just prices.
constexpr Form price = text_of(texts::wire_decimal);
constexpr Form flag = {boolean};
constexpr auto optional = Presence::Optional;

constexpr Field limit_fields[] = {{"tif", words("Alo Ioc Gtc", "unsupported time in force")}};
constexpr Shape limit{limit_fields, "tif"};
// The outer object names the kind and the inner one holds its settings, as in {"limit": {"tif":
// "Gtc"}}, so each kind takes two shapes.
constexpr Field limit_kind_fields[] = {{"limit", object_of(limit)}};
constexpr Shape limit_kind{limit_kind_fields, "limit"};

constexpr Field trigger_fields[] = {
    {"isMarket", flag},
    {"triggerPx", price},
    {"tpsl", words("tp sl", "invalid trigger kind")},
};
constexpr Shape trigger{trigger_fields, "isMarket triggerPx tpsl"};
constexpr Field trigger_kind_fields[] = {{"trigger", object_of(trigger)}};
constexpr Shape trigger_kind{trigger_kind_fields, "trigger"};

// Whatever lacks "limit" is checked as a trigger, and an empty object or a value that isn't an
// object fails there. An object with both keys is refused, because limit_kind knows one key only.
Result<Node> order_kind(const Found& found)
{
    return read(found.request, *found.value, found.value->contains("limit") ? limit_kind : trigger_kind);
}

constexpr Field order_fields[] = {
    {"a", asset("asset id exceeds u32")},
    {"b", flag},
    {"r", flag},
    {"p", price},
    {"s", price},
    {"c", cloid, optional},
    {"t", {order_kind}},
};
// The order of the fields decides which error is found first, and this order decides the tree: r
// is checked before p but stands after s.
constexpr Shape order{order_fields, "a b p s r t c"};

// A string is taken for a client order ID, and anything else has to be an unsigned integer.
Result<Node> order_id(const Found& found)
{
    // The reference keeps the chosen form alive until the function returns. Found is built anew
    // because a reader takes its settings from found.form, and the form of this field has no
    // check.
    const Form& form = found.value->is_string() ? cloid : Form{uint};
    return form.read({found.request, found.key, found.value, form});
}

// The fee counts tenths of a basis point, so 100,000 are 10,000 basis points, or 100%.
constexpr Field builder_fields[] = {{"b", addr}, {"f", between(0, 100'000, "builder fee exceeds 100%")}};
constexpr Shape builder{builder_fields, "b f"};
constexpr Field cancel_fields[] = {{"a", asset("asset id exceeds u32")}, {"o", {uint}}};
constexpr Shape cancel{cancel_fields, "a o"};
// The keys are written out here where cancel has a and o, so the two need separate shapes although
// both actions list their entries under "cancels".
constexpr Field cancel_by_cloid_fields[] = {{"asset", asset("asset id exceeds u32")}, {"cloid", cloid}};
constexpr Shape cancel_by_cloid{cancel_by_cloid_fields, "asset cloid"};
constexpr Field modify_fields[] = {{"oid", {order_id}}, {"order", object_of(order)}};
constexpr Shape modify{modify_fields, "oid order"};

// Copies the action's own fields and adds the type, so three fields become four. The type takes
// any value because find has matched it before the shape is read.
template<std::size_t N>
constexpr auto exchange(const Field (&own)[N])
{
    std::array<Field, N + 1> fields{};
    std::ranges::copy(own, fields.begin());
    fields[N] = {"type", {any}};
    return fields;
}

// Adds four fields to the action's own, so the two of usd_send become six. Chain and network are
// Filled and reach the tree even when the request leaves them out. The nonce is required, under
// the key that the action uses for it.
template<std::size_t N>
constexpr auto user_signed(const Field (&own)[N], std::string_view nonce_key)
{
    std::array<Field, N + 4> fields{};
    std::ranges::copy(own, fields.begin());
    fields[N] = {"signatureChainId", {signing_chain}, Presence::Filled};
    fields[N + 1] = {"hyperliquidChain", {network_name}, Presence::Filled};
    fields[N + 2] = {nonce_key, {nonce}};
    fields[N + 3] = {"type", {any}};
    return fields;
}

constexpr auto order_action = exchange({
    {"orders", list_of(order)},
    {"grouping", words("na normalTpsl positionTpsl", "unsupported grouping")},
    {"builder", object_of(builder), optional},
});
constexpr auto cancel_action = exchange({{"cancels", list_of(cancel)}});
constexpr auto cancel_by_cloid_action = exchange({{"cancels", list_of(cancel_by_cloid)}});
constexpr auto batch_modify = exchange({{"modifies", list_of(modify)}});
// The time may be missing, null or a number after the nonce, and a missing one leaves the tree
// with the type alone.
constexpr auto schedule_cancel = exchange({{"time", {schedule_time}, optional}});
// Leverage runs from 1 to 1,000 inclusive, and 0 or 1,001 is refused with the same text as a bad
// asset.
constexpr auto update_leverage = exchange({
    {"asset", asset("invalid asset or leverage")},
    {"leverage", between(1, 1'000, "invalid asset or leverage")},
    {"isCross", flag},
});
constexpr auto update_isolated_margin = exchange({
    {"asset", asset("invalid asset")},
    {"isBuy", flag},
    {"ntli", {margin}},
});
// Serves both usdSend and withdraw3, which have the same fields and differ in the primary type
// that is signed.
constexpr auto usd_send = user_signed({{"destination", addr}, {"amount", amount}}, "time");
constexpr auto spot_send =
    user_signed({{"destination", addr}, {"amount", amount}, {"token", text_of(texts::token)}}, "time");
constexpr auto usd_class_transfer = user_signed({{"amount", amount}, {"toPerp", flag}}, "nonce");
// None of the six is optional: a request without fromSubAccount is refused, not read as if it were
// empty.
constexpr auto send_asset = user_signed(
    {
        {"destination", addr},
        {"amount", amount},
        {"token", text_of(texts::asset_token)},
        {"sourceDex", text_of(texts::dex_name)},
        {"destinationDex", text_of(texts::dex_name)},
        {"fromSubAccount", text_of(texts::address_or_empty)},
    },
    "nonce");
// The lower bound of 1 refuses a delegation of zero, and the upper one is the full range of the
// type.
constexpr auto token_delegate = user_signed(
    {
        {"validator", addr},
        {"wei", between(1, std::numeric_limits<std::uint64_t>::max(), "zero delegation")},
        {"isUndelegate", flag},
    },
    "nonce");
// Written out because text_of would set text as the reader, which can't take a missing value.
constexpr Form agent_name{.read = text_or_empty, .refusal = "agentName must be string", .check = texts::agent_name};
// A missing name becomes an empty text in the tree, so agentName is there whenever the tree is
// hashed.
constexpr auto approve_agent =
    user_signed({{"agentAddress", addr}, {"agentName", agent_name, Presence::Filled}}, "nonce");
constexpr auto approve_builder_fee =
    user_signed({{"builder", addr}, {"maxFeeRate", text_of(texts::fee_rate)}}, "nonce");
// The signers are a JSON document within a text, so they need a reader that parses the text
// instead of a nested shape.
constexpr auto convert_to_multisig = user_signed({{"signers", {new_signers}}}, "nonce");

// The order of a tree's keys changes its hashes, and the phone computes the same hashes. So change an order here only
// together with the phone's.
constexpr Action actions[] = {
    {"order", {order_action, "type orders grouping builder"}},
    {"cancel", {cancel_action, "type cancels"}},
    {"cancelByCloid", {cancel_by_cloid_action, "type cancels"}},
    {"batchModify", {batch_modify, "type modifies"}},
    {"scheduleCancel", {schedule_cancel, "type time"}},
    {"updateLeverage", {update_leverage, "type asset isCross leverage"}},
    {"updateIsolatedMargin", {update_isolated_margin, "type asset isBuy ntli"}},
    {"usdSend",
     {usd_send, "destination amount time type signatureChainId hyperliquidChain"},
     "HyperliquidTransaction:UsdSend",
     "string destination string amount uint64 time"},
    {"withdraw3",
     {usd_send, "destination amount time type signatureChainId hyperliquidChain"},
     "HyperliquidTransaction:Withdraw",
     "string destination string amount uint64 time"},
    {"spotSend",
     {spot_send, "destination amount token time type signatureChainId hyperliquidChain"},
     "HyperliquidTransaction:SpotSend",
     "string destination string token string amount uint64 time"},
    {"usdClassTransfer",
     {usd_class_transfer, "type amount toPerp nonce signatureChainId hyperliquidChain"},
     "HyperliquidTransaction:UsdClassTransfer",
     "string amount bool toPerp uint64 nonce"},
    {"sendAsset",
     {send_asset, "type destination sourceDex destinationDex token amount fromSubAccount nonce "
                  "signatureChainId hyperliquidChain"},
     "HyperliquidTransaction:SendAsset",
     "string destination string sourceDex string destinationDex string token string amount string fromSubAccount "
     "uint64 nonce"},
    {"tokenDelegate",
     {token_delegate, "validator wei isUndelegate nonce type signatureChainId hyperliquidChain"},
     "HyperliquidTransaction:TokenDelegate",
     "address validator uint64 wei bool isUndelegate uint64 nonce"},
    {"approveAgent",
     {approve_agent, "type agentAddress agentName nonce signatureChainId hyperliquidChain"},
     "HyperliquidTransaction:ApproveAgent",
     "address agentAddress string agentName uint64 nonce",
     {"Delegated authority", "Agent may trade without this quorum."}},
    {"approveBuilderFee",
     {approve_builder_fee, "maxFeeRate builder nonce type signatureChainId hyperliquidChain"},
     "HyperliquidTransaction:ApproveBuilderFee",
     "string maxFeeRate address builder uint64 nonce",
     {"Fee permission", "Max builder fee. Future orders may charge it."}},
    {"convertToMultiSigUser",
     {convert_to_multisig, "type signers nonce signatureChainId hyperliquidChain"},
     "HyperliquidTransaction:ConvertToMultiSigUser",
     "string signers uint64 nonce"},
};

} // namespace

// Compares the whole name, case included, and returns null for an unknown type. The pointer leads
// into the constant table, so it stays valid and the caller doesn't own it.
const Action* find(std::string_view type)
{
    const auto* const action = std::ranges::find(actions, type, &Action::type);
    return action == std::end(actions) ? nullptr : action;
}

} // namespace keldo_hypercore::action
