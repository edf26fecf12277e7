#include "keldo_hypercore/action.h"

#include "base/text.h"
#include "keldo_hypercore/strict.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <limits>
#include <span>
#include <string>

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace keldo_hypercore::action
{
namespace
{

using encoding::Node;

// ---- The words that actions are declared in ----

struct Shape;
struct Form;

// A field on its way into the canonical tree. The value is missing where a form fills in what a request left out.
struct Found {
    const Request& request;
    std::string_view key;
    const Node* value;
    const Form& form;
};

// What a field may hold. The reader checks it and returns what the canonical tree holds; the rest are its settings.
struct Form {
    Result<Node> (*read)(const Found& found);
    std::string_view refusal = {};
    Result<void> (*check)(std::string_view text) = nullptr;
    std::string_view words = {};
    std::uint64_t min = 0;
    std::uint64_t max = std::numeric_limits<std::uint64_t>::max();
    const Shape* shape = nullptr;
};

enum class Presence : std::uint8_t { Required, Optional, Filled };

struct Field {
    std::string_view key;
    Form form;
    Presence presence = Presence::Required;
};

// An object's fields in the order in which they are checked, and its keys in the order of the canonical tree.
struct Shape {
    std::span<const Field> fields;
    std::string_view tree;
};

struct Action {
    std::string_view type;
    Shape shape;
    std::string_view primary_type = {};
    std::string_view signed_fields = {}; // each a type and a name
    std::pair<std::string_view, std::string_view> notice = {};
};

// ---- Texts ----

bool is_digits(std::string_view text)
{
    return !text.empty() && text.find_first_not_of("0123456789") == std::string_view::npos;
}

bool is_name(std::string_view text, std::string_view punctuation)
{
    return std::ranges::all_of(text, [&](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || punctuation.contains(c);
    });
}

Result<void> bounded(std::string_view text, std::size_t max_bytes)
{
    bool controls = false;
    for (auto rest = text; !rest.empty();) {
        const auto character = base::take_character(rest);
        controls |= character < 0x20 || (character >= 0x7f && character <= 0x9f);
    }
    if (text.size() > max_bytes || controls)
        return bad("text too long or contains controls");
    return {};
}

Result<void> decimal(std::string_view text, bool zero_allowed)
{
    if (text.empty() || text.size() > 40)
        return bad("invalid decimal amount");
    const auto point = text.find('.');
    const auto whole = text.substr(0, point);
    const auto fraction = point == std::string_view::npos ? "0" : text.substr(point + 1);
    const bool well_formed =
        is_digits(whole) && (whole[0] != '0' || whole.size() == 1) && is_digits(fraction) && fraction.size() <= 18;
    if (!well_formed || (!zero_allowed && text.find_first_not_of("0.") == std::string_view::npos))
        return bad("ambiguous or nonpositive decimal amount");
    return {};
}

Result<void> amount_text(std::string_view text)
{
    return decimal(text, false);
}

Result<void> wire_decimal(std::string_view text)
{
    TRY(decimal(text, false));
    const auto point = text.find('.');
    if (point != std::string_view::npos && (text.size() - point - 1 > 8 || text.back() == '0'))
        return bad("L1 decimal must be normalized with at most 8 fractional digits");
    return {};
}

template<std::size_t N>
Result<void> hex_text(std::string_view text)
{
    TRY(unhex<N>(text));
    return {};
}

Result<void> token(std::string_view text)
{
    TRY(bounded(text, 100));
    const auto colon = text.find(':');
    if (colon == std::string_view::npos)
        return bad("token must include its canonical token ID (symbol:0x...)");
    if (colon == 0 || !is_name(text.substr(0, colon), "-"))
        return bad("invalid token name");
    return hex_text<16>(text.substr(colon + 1));
}

Result<void> asset_token(std::string_view text)
{
    if (text == "USDC" || text == "HYPE")
        return {};
    return token(text);
}

Result<void> agent_text(std::string_view text)
{
    return bounded(text, 64);
}

Result<void> dex_name(std::string_view text)
{
    TRY(bounded(text, 32));
    if (!is_name(text, "-_"))
        return bad("invalid dex name");
    return {};
}

Result<void> sub_account(std::string_view text)
{
    if (text.empty())
        return {};
    return hex_text<20>(text);
}

Result<void> fee_rate(std::string_view text)
{
    if (!text.ends_with('%'))
        return bad("builder fee requires percent suffix");
    text.remove_suffix(1);
    TRY(decimal(text, true));
    if (text.substr(0, text.find('.')).size() > 2) // no leading zeros, so this is 100 or more
        return bad("builder percentage exceeds limit");
    return {};
}

// ---- Readers ----

std::unexpected<Error> must_be(const Found& found, std::string_view kind)
{
    return bad(fmt::format("{} must be {}", found.key, kind));
}

Result<Node> text(const Found& found)
{
    if (!found.value->is_string())
        return found.form.refusal.empty() ? must_be(found, "a string") : bad(std::string(found.form.refusal));
    if (found.form.check != nullptr)
        TRY(found.form.check(found.value->get_ref<const std::string&>()));
    return *found.value;
}

Result<Node> boolean(const Found& found)
{
    if (!found.value->is_boolean())
        return must_be(found, "boolean");
    return *found.value;
}

Result<Node> uint(const Found& found)
{
    if (!found.value->is_number_unsigned())
        return must_be(found, "an unsigned integer");
    const auto number = found.value->get<std::uint64_t>();
    if (number < found.form.min || number > found.form.max)
        return bad(std::string(found.form.refusal));
    return *found.value;
}

Result<Node> any(const Found& found)
{
    return *found.value;
}

Result<Node> one_of(const Found& found)
{
    if (!found.value->is_string())
        return must_be(found, "a string");
    const auto words = base::split_whitespace(found.form.words);
    if (std::ranges::find(words, found.value->get_ref<const std::string&>()) == words.end())
        return bad(std::string(found.form.refusal));
    return *found.value;
}

Result<void> keys(const Node& object, std::span<const Field> fields)
{
    if (!object.is_object())
        return bad("action field must be object");
    std::size_t known = 0;
    for (const auto& field : fields) {
        const bool there = object.contains(field.key);
        known += there ? 1 : 0;
        if (!there && field.presence == Presence::Required)
            return bad("missing or unknown action fields");
    }
    if (known != object.size())
        return bad("missing or unknown action fields");
    return {};
}

// The members that an object has, in the order of the keys given.
Node ordered(Node&& object, std::string_view keys)
{
    auto out = Node::object();
    for (const auto key : base::split_whitespace(keys))
        if (const auto found = object.find(key); found != object.end())
            out.emplace(key, std::move(*found));
    return out;
}

Result<Node> read(const Request& request, const Node& object, const Shape& shape)
{
    TRY(keys(object, shape.fields));
    auto checked = Node::object();
    for (const auto& [key, form, presence] : shape.fields) {
        const auto found = object.find(key);
        const Node* const value = found == object.end() ? nullptr : &*found;
        if (value != nullptr || presence == Presence::Filled)
            checked.emplace(key, TRY(form.read({request, key, value, form})));
    }
    return ordered(std::move(checked), shape.tree);
}

Result<Node> object(const Found& found)
{
    return read(found.request, *found.value, *found.form.shape);
}

Result<Node> list(const Found& found)
{
    if (!found.value->is_array())
        return bad("expected list");
    if (found.value->empty() || found.value->size() > 100)
        return bad("action list must contain 1..100 entries");
    auto items = Node::array();
    for (const auto& item : *found.value)
        items.push_back(TRY(read(found.request, item, *found.form.shape)));
    return items;
}

Result<Node> margin(const Found& found)
{
    const bool fits = found.value->is_number_unsigned()
                          ? found.value->get<std::uint64_t>() <= std::numeric_limits<std::int64_t>::max()
                          : found.value->is_number_integer();
    if (!fits)
        return bad("margin delta must be i64 USDC millionths");
    return *found.value;
}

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

Result<Node> expect(const Found& found, Node expected)
{
    if (found.value != nullptr && *found.value != expected)
        return bad("action signing domain/network mismatch");
    return expected;
}

Result<Node> signing_chain(const Found& found)
{
    return expect(found, "0x66eee");
}

Result<Node> network_name(const Found& found)
{
    return expect(found, found.request.network == Network::Mainnet ? "Mainnet" : "Testnet");
}

Result<Node> text_or_empty(const Found& found)
{
    return found.value == nullptr ? Node("") : text(found);
}

// ---- New signers, a JSON document within a text ----

struct NewSigners {
    std::vector<std::string> users; // in ascending order
    std::uint64_t threshold = 0;
};

constexpr Field new_signers_fields[] = {{"authorizedUsers", {any}}, {"threshold", {uint}}};

Result<NewSigners> read_new_signers(const Request& request, const Node& document)
{
    if (document.is_null())
        return NewSigners{};
    TRY(keys(document, new_signers_fields));
    const auto& users = document.at("authorizedUsers");
    if (!users.is_array())
        return bad("authorizedUsers must be array");
    const auto& threshold = document.at("threshold");
    NewSigners signers{{}, TRY(uint({request, "threshold", &threshold, {uint}})).get<std::uint64_t>()};
    if (users.size() > 10 || signers.threshold > users.size() || (signers.threshold == 0) != users.empty())
        return bad("invalid new threshold");
    const auto& account = request.multisig ? request.multisig->address : request.signer;
    for (const auto& user : users) {
        if (!user.is_string())
            return bad("invalid new signer");
        const auto& address = user.get_ref<const std::string&>();
        TRY(unhex<20>(address));
        if (std::ranges::find(signers.users, address) != signers.users.end())
            return bad("duplicate new signer");
        if (address == account)
            return bad("multisig cannot authorize its original account key");
        signers.users.push_back(address);
    }
    std::ranges::sort(signers.users);
    return signers;
}

Result<Node> new_signers(const Found& found)
{
    const auto document = TRY(strict::parse(TRY(text(found)).get_ref<const std::string&>()));
    const auto [users, threshold] = TRY(read_new_signers(found.request, document));
    if (users.empty())
        return "null";
    return fmt::format(R"({{"authorizedUsers": ["{}"], "threshold": {}}})", fmt::join(users, R"(", ")"), threshold);
}

// ---- The forms and shapes of the sixteen actions ----

constexpr Form text_of(Result<void> (*check)(std::string_view), std::string_view refusal = {})
{
    return {.read = text, .refusal = refusal, .check = check};
}

constexpr Form words(std::string_view words, std::string_view refusal)
{
    return {.read = one_of, .refusal = refusal, .words = words};
}

constexpr Form between(std::uint64_t min, std::uint64_t max, std::string_view refusal)
{
    return {.read = uint, .refusal = refusal, .min = min, .max = max};
}

constexpr Form asset(std::string_view refusal)
{
    return between(0, 0xffffffff, refusal);
}

constexpr Form object_of(const Shape& shape)
{
    return {.read = object, .shape = &shape};
}

constexpr Form list_of(const Shape& shape)
{
    return {.read = list, .shape = &shape};
}

constexpr Form addr = text_of(hex_text<20>);
constexpr Form cloid = text_of(hex_text<16>);
constexpr Form amount = text_of(amount_text);
constexpr Form price = text_of(wire_decimal);
constexpr Form flag = {boolean};
constexpr auto optional = Presence::Optional;

constexpr Field limit_fields[] = {{"tif", words("Alo Ioc Gtc", "unsupported time in force")}};
constexpr Shape limit{limit_fields, "tif"};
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
constexpr Shape order{order_fields, "a b p s r t c"};

Result<Node> order_id(const Found& found)
{
    const Form& form = found.value->is_string() ? cloid : Form{uint};
    return form.read({found.request, found.key, found.value, form});
}

constexpr Field builder_fields[] = {{"b", addr}, {"f", between(0, 100'000, "builder fee exceeds 100%")}};
constexpr Shape builder{builder_fields, "b f"};
constexpr Field cancel_fields[] = {{"a", asset("asset id exceeds u32")}, {"o", {uint}}};
constexpr Shape cancel{cancel_fields, "a o"};
constexpr Field cancel_by_cloid_fields[] = {{"asset", asset("asset id exceeds u32")}, {"cloid", cloid}};
constexpr Shape cancel_by_cloid{cancel_by_cloid_fields, "asset cloid"};
constexpr Field modify_fields[] = {{"oid", {order_id}}, {"order", object_of(order)}};
constexpr Shape modify{modify_fields, "oid order"};

template<std::size_t N>
constexpr auto exchange(const Field (&own)[N])
{
    std::array<Field, N + 1> fields{};
    std::ranges::copy(own, fields.begin());
    fields[N] = {"type", {any}};
    return fields;
}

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
constexpr auto schedule_cancel = exchange({{"time", {schedule_time}, optional}});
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
constexpr auto usd_send = user_signed({{"destination", addr}, {"amount", amount}}, "time");
constexpr auto spot_send = user_signed({{"destination", addr}, {"amount", amount}, {"token", text_of(token)}}, "time");
constexpr auto usd_class_transfer = user_signed({{"amount", amount}, {"toPerp", flag}}, "nonce");
constexpr auto send_asset = user_signed(
    {
        {"destination", addr},
        {"amount", amount},
        {"token", text_of(asset_token)},
        {"sourceDex", text_of(dex_name)},
        {"destinationDex", text_of(dex_name)},
        {"fromSubAccount", text_of(sub_account)},
    },
    "nonce");
constexpr auto token_delegate = user_signed(
    {
        {"validator", addr},
        {"wei", between(1, std::numeric_limits<std::uint64_t>::max(), "zero delegation")},
        {"isUndelegate", flag},
    },
    "nonce");
constexpr Form agent_name{.read = text_or_empty, .refusal = "agentName must be string", .check = agent_text};
constexpr auto approve_agent =
    user_signed({{"agentAddress", addr}, {"agentName", agent_name, Presence::Filled}}, "nonce");
constexpr auto approve_builder_fee = user_signed({{"builder", addr}, {"maxFeeRate", text_of(fee_rate)}}, "nonce");
constexpr auto convert_to_multisig = user_signed({{"signers", {new_signers}}}, "nonce");

// The order of a tree's keys reaches the hashes that the phone computes as well: both sides change it, or neither.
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

// ---- What a person reads ----

constexpr std::pair<std::string_view, std::string_view> display_names[] = {
    {"a", "Asset ID (unverified)"},
    {"asset", "Asset ID (unverified)"},
    {"b", "Buy (false = sell)"},
    {"c", "Client order ID"},
    {"f", "Builder fee (tenths of a basis point)"},
    {"p", "Limit price (quote units)"},
    {"r", "Reduce only"},
    {"s", "Size (base units)"},
    {"t", "Order type"},
    {"wei", "HYPE amount (raw wei units)"},
    {"ntli", "Margin delta (USDC millionths)"},
};

std::string_view display_name(std::string_view prefix, std::string_view key)
{
    if (key == "b" && prefix.ends_with("builder"))
        return "Builder address";
    const auto* const row = std::ranges::find(display_names, key, [](const auto& name) { return name.first; });
    return row == std::end(display_names) ? key : row->second;
}

void flatten(const std::string& prefix, const Node& tree, std::vector<Row>& rows)
{
    if (tree.is_object()) {
        for (const auto& [key, value] : tree.get_ref<const Node::object_t&>())
            if (key != "signatureChainId" && key != "hyperliquidChain")
                flatten(fmt::format("{}{}{}", prefix, prefix.empty() ? "" : " / ", display_name(prefix, key)), value,
                        rows);
    } else if (tree.is_array()) {
        for (std::size_t i = 0; i < tree.size(); ++i)
            flatten(fmt::format("{} {}", prefix, i + 1), tree[i], rows);
    } else {
        rows.emplace_back(prefix,
                          tree.is_string() ? base::neutralize(tree.get_ref<const std::string&>()) : tree.dump());
    }
}

void describe(const NewSigners& signers, std::vector<Row>& rows)
{
    const auto& [users, threshold] = signers;
    if (users.empty()) {
        rows.emplace_back("Security change", "REMOVE MULTISIG PROTECTION: original key regains sole control");
        return;
    }
    rows.emplace_back("New required approvals", fmt::format("{} of {}", threshold, users.size()));
    for (std::size_t i = 0; i < users.size(); ++i)
        rows.emplace_back(fmt::format("New authorized signer {}", i + 1), users[i]);
}

UserSigned signed_as(const Action& action)
{
    UserSigned out{action.primary_type, {}};
    const auto words = base::split_whitespace(action.signed_fields);
    for (std::size_t i = 0; i < words.size(); i += 2)
        out.fields.emplace_back(words[i + 1], words[i]);
    return out;
}

} // namespace

Result<Canonical> canonical(const Request& request)
{
    const Node& given = *request.action;
    const auto type = given.is_object() ? given.find("type") : given.end();
    if (type == given.end() || !type->is_string())
        return bad("type must be a string");
    const auto& name = type->get_ref<const std::string&>();
    const auto* const action = std::ranges::find(actions, name, &Action::type);
    if (action == std::end(actions))
        return bad("unsupported action " + base::neutralize(name));

    Canonical out;
    out.action = TRY(read(request, given, action->shape));
    if (!action->primary_type.empty())
        out.user_signed = signed_as(*action);
    out.rows.emplace_back("Action", name);
    flatten("", out.action, out.rows);
    if (!action->notice.first.empty())
        out.rows.emplace_back(action->notice);
    if (const auto signers = out.action.find("signers"); signers != out.action.end()) {
        const auto document = TRY(strict::parse(signers->get_ref<const std::string&>()));
        describe(TRY(read_new_signers(request, document)), out.rows);
        out.removes_multisig = document.is_null();
    }
    if (out.rows.size() > 2'500)
        return bad("review field count exceeds limit");
    return out;
}

} // namespace keldo_hypercore::action
