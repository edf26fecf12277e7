/*
 * Turns the action of a request into its canonical tree and the rows that describe it. canonical
 * finds the action's declaration by its type, has read check and arrange the fields, and then
 * builds the rows from the resulting tree, not from the input. Rows and tree therefore agree even
 * where a field was filled in or respelled. A failure at any step returns an error and no partial
 * result.
 */
#include "keldo_hypercore/action.h"

#include "base/text.h"
#include "keldo_hypercore/action/new_signers.h"
#include "keldo_hypercore/action/shapes.h"

#include <algorithm>
#include <string>

#include <fmt/format.h>

namespace keldo_hypercore::action
{
namespace
{

// Rows are matched by key alone, at any depth of the tree. A key without a row is shown as it
// stands.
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
    // In an order b is the side, but in a builder it is an address. The prefix tells them apart,
    // since flatten passes the path down to the enclosing object.
    if (key == "b" && prefix.ends_with("builder"))
        return "Builder address";
    const auto* const row = std::ranges::find(display_names, key, [](const auto& name) { return name.first; });
    return row == std::end(display_names) ? key : row->second;
}

// Walks the tree and adds a row for each leaf, named by its path. For example, {"orders": [{"a":
// 5}]} gives "orders 1 / Asset ID (unverified)" with the value 5.
void flatten(const std::string& prefix, const Node& tree, std::vector<Row>& rows)
{
    if (tree.is_object()) {
        // The two keys passed over hold values that read has set to the expected ones, whatever
        // the request said or left out.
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
        // An empty list stands for a null document, so there is no threshold to show.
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
    // The declaration lists the type before the name, and the pairs hold the name first: "uint64
    // time" becomes {"time", "uint64"}. The number of words must be even.
    const auto words = base::split_whitespace(action.signed_fields);
    for (std::size_t i = 0; i < words.size(); i += 2)
        out.fields.emplace_back(words[i + 1], words[i]);
    return out;
}

} // namespace

Result<Canonical> canonical(const Request& request)
{
    const Node& given = *request.action;
    // find returns end() on a node that isn't an object, so such input is refused here too.
    const auto type = given.find("type");
    if (type == given.end() || !type->is_string())
        return bad("type must be a string");
    const auto& name = type->get_ref<const std::string&>();
    const Action* const action = find(name);
    if (action == nullptr)
        return bad("unsupported action " + base::neutralize(name));

    Canonical out;
    out.action = TRY(read(request, given, action->shape));
    if (!action->primary_type.empty())
        out.user_signed = signed_as(*action);
    // name equals a key of the action table by now, while in the refusal above it could be any
    // text and goes through neutralize.
    out.rows.emplace_back("Action", name);
    flatten("", out.action, out.rows);
    if (!action->notice.first.empty())
        out.rows.emplace_back(action->notice);
    // The tree holds the text that to_json wrote, so this second parse yields the users in sorted
    // order.
    if (const auto signers = out.action.find("signers"); signers != out.action.end()) {
        const auto given_signers = TRY(NewSigners::from_json(request, signers->get_ref<const std::string&>()));
        describe(given_signers, out.rows);
        out.removes_multisig = given_signers.users.empty();
    }
    // The limit counts all rows, and 2,500 still passes. A batch of 100 modified trigger orders
    // with client IDs makes 10 rows each, or 1,002 with the two for the action and its type.
    if (out.rows.size() > 2'500)
        return bad("review field count exceeds limit");
    return out;
}

} // namespace keldo_hypercore::action
