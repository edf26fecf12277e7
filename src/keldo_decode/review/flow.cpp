/*
 * Makes the two checks that `run` needs before it reads a payload: that it isn't too long, and
 * that the account may sign this kind of request.
 */
#include "keldo_decode/review/flow.h"

#include "keldo_wire/account_export/kind.h"

namespace keldo_decode::review
{

Result<void> check_size(base::ByteView payload)
{
    // A payload of exactly 4,194,304 bytes still passes.
    if (payload.size() > longest_payload)
        return refuse(DecodeError::Kind::TooLarge);
    return {};
}

Result<KeyRef> find_key(const Accounts& accounts, const Request& request)
{
    const auto& [path, public_key, vault] = request.account;
    if (vault == nullptr) {
        const auto* kind = keldo_wire::account_export::find_kind(accounts.chain, accounts.key_scheme);
        if (!kind->has_path(path))
            return unsupported_account(std::string(path));
        return KeyRef{std::string(path), kind->key};
    }
    // `run` copies the request's vault id into the review, so it must agree with the vault whose
    // key signs.
    if (vault->id != request.vault_id)
        return unsupported_account("vault mismatch");
    const auto* scheme = vault->schemes.get(path);
    if (scheme == nullptr || accounts.takes_vault_key == nullptr || !accounts.takes_vault_key(*scheme))
        return unsupported_account(std::string(path).append(accounts.refused_vault_key));
    return KeyRef{std::string(path), KeyForm::MlDsa65, *scheme};
}

} // namespace keldo_decode::review
