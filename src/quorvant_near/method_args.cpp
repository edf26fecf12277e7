/*
 * Turns the JSON arguments of NEAR's token calls into the fields that a signer reads. The method
 * name picks a struct, whose record maps JSON members onto it, and one function per struct lists
 * the fields. Both functions then share the step that adds the amount, the memo or the address
 * behind a withdrawal, and the message. An empty list means that the call isn't one of these or
 * that its arguments didn't parse; an error arises only while fields are built from arguments that
 * did.
 */
#include "quorvant_near/method_args.h"

#include "quorvant/field_builders.h"
#include "quorvant_intents/json_values.h"
#include "quorvant_intents/text.h"

#include <string>

namespace quorvant_near::actions
{
namespace
{

using namespace quorvant::field_builders;
namespace json = base::json;
using quorvant::Completeness;
using quorvant_intents::AccountId;
using quorvant_intents::charset_escaped;
using quorvant_intents::charset_safe;

// An absent msg and an empty one mean different things: in a call without one, the recipient is
// marked Partial, while an empty one sent to the verifier credits the sender.
struct FtTransferArgs {
    AccountId receiver_id;
    std::string amount;
    std::optional<std::string> memo = {};
    std::optional<std::string> msg = {};
    static const json::Record record;
};
constexpr json::Field transfer_fields[] = {
    json::readable<&FtTransferArgs::receiver_id>("receiver_id"),
    json::readable<&FtTransferArgs::amount>("amount"),
    json::readable<&FtTransferArgs::memo>("memo"),
    json::readable<&FtTransferArgs::msg>("msg"),
};
// With constinit the record is ready at compile time, so it doesn't depend on the order in which
// static objects are initialized.
constinit const json::Record FtTransferArgs::record{"FtTransferArgs", transfer_fields};

struct FtWithdrawArgs {
    AccountId token;
    AccountId receiver_id;
    std::string amount;
    std::optional<std::string> memo = {};
    std::optional<std::string> msg = {};
    static const json::Record record;
};
constexpr json::Field withdraw_fields[] = {
    json::readable<&FtWithdrawArgs::token>("token"),   json::readable<&FtWithdrawArgs::receiver_id>("receiver_id"),
    json::readable<&FtWithdrawArgs::amount>("amount"), json::readable<&FtWithdrawArgs::memo>("memo"),
    json::readable<&FtWithdrawArgs::msg>("msg"),
};
constinit const json::Record FtWithdrawArgs::record{"FtWithdrawArgs", withdraw_fields};

quorvant::Result<void> push_amount_and_notes(Fields& fields, const AccountId& token, const auto& args)
{
    fields.push_back(TRY(create_number_field("Amount", args.amount, "raw token units")));
    // When there is a memo or not, value_or returns a new string, which this reference keeps alive
    // until the function ends.
    const auto& memo = args.memo.value_or("");
    // An address that is found here takes the memo's place, so the two are never shown together.
    if (const auto address = withdrawal_address(token, args.receiver_id, memo, args.msg.has_value()))
        fields.push_back(create_text_field("Withdraw to", charset_escaped(*address)));
    else if (args.memo)
        fields.push_back(create_text_field("Memo", charset_safe(memo)));
    // The message has to stay the last field, because show_transfer changes the mark of whichever
    // field is last.
    if (args.msg) // the recipient is called with it, and what that does isn't known here
        fields.push_back(marked(Completeness::Partial, create_text_field("Message", charset_escaped(*args.msg))));
    return {};
}

// Whom the verifier credits with tokens that it receives. The message names the account in one of several ways.
struct Credited {
    std::string account = {}; // empty when the message names it in a way that isn't known
    Completeness message = Completeness::Undecoded;
};

// Text that doesn't start with a brace must be an account name as a whole: "alice.near" gives that
// account and Complete. {"receiver_id":"bob.near"} gives bob.near and Partial, since other members
// may say more; with execute_intents beside it, the message is Undecoded but the account is still
// known.
Credited credited_account(const std::string& message)
{
    if (message.empty())
        return {"(the sender)", Completeness::Complete};
    if (!message.starts_with('{'))
        return AccountId::parse(message) ? Credited{message, Completeness::Complete} : Credited();
    const auto object = json::parse(message, json::Numbers::Any, json::Repeats::Replace);
    // If parsing failed, this iterator is only a placeholder; the condition below tests the object
    // first, so the iterator is never compared then.
    const auto receiver = object ? object->find("receiver_id") : json::Value::const_iterator();
    if (!object || receiver == object->end() || !receiver->is_string())
        return {};
    return {charset_escaped(receiver->get_ref<const std::string&>()),
            object->contains("execute_intents") ? Completeness::Undecoded : Completeness::Partial};
}

// The token is the contract that is called, as the arguments of a transfer don't name it.
quorvant::Result<Fields> show_transfer(std::string_view token, const FtTransferArgs& args, bool is_call)
{
    Fields fields{create_address_field("Recipient", args.receiver_id.text)};
    // A plain ft_transfer doesn't call the recipient, so its msg credits nobody even if the
    // verifier receives the tokens.
    const bool is_deposit = is_call && args.msg && quorvant_intents::is_verifier(args.receiver_id);
    const auto credited = is_deposit ? credited_account(*args.msg) : Credited();
    if (!credited.account.empty())
        fields.push_back(create_address_field("Credited Account", credited.account));
    TRY(push_amount_and_notes(fields, {std::string(token)}, args));
    if (is_call && !args.msg) // the recipient is called even without a message
        fields.front().mark = Completeness::Partial;
    // A deposit has a msg, so the last field is the message. Its Partial mark gives way to what
    // credited_account found out: an empty message becomes Complete.
    if (is_deposit)
        fields.back().mark = credited.message;
    return fields;
}

// Here the token comes from the arguments, not from the contract that is called, which
// decode_known_method_args doesn't pass on.
quorvant::Result<Fields> show_withdrawal(const FtWithdrawArgs& args)
{
    Fields fields{create_address_field("Token", args.token.text),
                  create_address_field("Recipient", args.receiver_id.text)};
    TRY(push_amount_and_notes(fields, args.token, args));
    return fields;
}

} // namespace

quorvant::Result<Fields> decode_known_method_args(std::string_view receiver_id, std::string_view method_name,
                                                  base::ByteView args)
{
    const auto text = base::text_of(args);
    if (method_name == "ft_transfer" || method_name == "ft_transfer_call") {
        if (const auto transfer = json::from_text<FtTransferArgs>(text))
            return show_transfer(receiver_id, *transfer, method_name == "ft_transfer_call");
    } else if (method_name == "ft_withdraw") {
        if (const auto withdrawal = json::from_text<FtWithdrawArgs>(text))
            return show_withdrawal(*withdrawal);
    }
    return Fields();
}

} // namespace quorvant_near::actions
