/*
 * Reads and writes the list of signers that an account is to get. from_json takes null or an
 * object with users and threshold, checks them against the account and sorts the users, and
 * to_json writes the result in one fixed spelling. Documents that differ in spacing or in the
 * order of the users therefore end up as the same text.
 */
#include "keldo_hypercore/action/new_signers.h"

#include "keldo_hypercore/action/fields.h"
#include "keldo_hypercore/strict.h"

#include <algorithm>

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace keldo_hypercore::action
{
namespace
{

// keys looks at the names and presences here and doesn't run the forms, so from_json checks both
// values itself.
constexpr Field new_signers_fields[] = {{"authorizedUsers", {any}}, {"threshold", {uint}}};

} // namespace

Result<NewSigners> NewSigners::from_json(const Request& request, std::string_view text)
{
    const auto document = TRY(strict::parse(text));
    if (document.is_null())
        return NewSigners{};
    TRY(keys(document, new_signers_fields));
    const auto& users = document.at("authorizedUsers");
    if (!users.is_array())
        return bad("authorizedUsers must be array");
    const auto& threshold = document.at("threshold");
    NewSigners signers{{}, TRY(uint({request, "threshold", &threshold, {uint}})).get<std::uint64_t>()};
    // A threshold of 0 goes with an empty list and no other. With 3 users 1 to 3 are allowed,
    // while 0 of 3, 4 of 3 and 1 of 0 are refused.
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

std::string NewSigners::to_json() const
{
    // An empty list with threshold 0 is written like a null document, so both spellings become
    // one.
    if (users.empty())
        return "null";
    return fmt::format(R"({{"authorizedUsers": ["{}"], "threshold": {}}})", fmt::join(users, R"(", ")"), threshold);
}

} // namespace keldo_hypercore::action
