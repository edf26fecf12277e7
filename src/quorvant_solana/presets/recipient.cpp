#include "quorvant_solana/presets/recipient.h"

#include "quorvant/field_builders.h"
#include "trenvik/program_address.h"

#include <algorithm>
#include <optional>
#include <string>

namespace quorvant_solana::presets
{
namespace
{

constexpr Address token_programs[] = {trenvik::spl_token_program, trenvik::token_2022_program};

// In the order of `Ownership`.
constexpr struct {
    const char* name;
    const char* badge;
} words[] = {
    {"Signer's associated token account", nullptr},
    {"Not the signer's associated token account", "THIRD PARTY"},
    {"Ownership not verified", "UNVERIFIED"},
};

} // namespace

bool is_derived(const Account* account, const Account* wallet, const Account* mint)
{
    return is_known(account) && is_known(wallet) && is_known(mint) &&
           std::ranges::any_of(token_programs, [&](const Address& token_program) {
               return *account->address == trenvik::get_associated_token_address_with_program_id(
                                               *wallet->address, *mint->address, token_program);
           });
}

Ownership ownership(const Described& described, const Account& recipient, const Account* wallet, const Account* mint)
{
    const auto& instruction = *described.instruction;
    const auto* program = described.account("token_program");
    const bool is_token_program =
        !is_known(program) || std::ranges::find(token_programs, *program->address) != std::end(token_programs);
    if (!is_known(&recipient) || !is_known(wallet) || !is_known(mint) || !is_token_program)
        return Ownership::Unverified;
    if (!is_derived(&recipient, wallet, mint))
        return Ownership::Other;
    if (wallet->text == instruction.sender)
        return Ownership::Own;
    // The account belongs to the wallet that acts here, which isn't the sender's: it may be a delegate's. If another
    // instruction carries this one, the wallet may also be a shared one, and only the chain knows whether the sender
    // has a part in it.
    return instruction.depth == 0 ? Ownership::Other : Ownership::Unverified;
}

quorvant::AnnotatedPayloadField create_recipient_field(const Account& recipient, Ownership ownership)
{
    const auto& [name, badge] = words[static_cast<std::size_t>(ownership)];
    auto field = quorvant::field_builders::create_address_field(
        "Recipient", recipient.text, name, {}, {}, badge != nullptr ? std::optional<std::string>(badge) : std::nullopt);
    return recipient.address != nullptr ? field : marked(quorvant::Completeness::Partial, std::move(field));
}

} // namespace quorvant_solana::presets
