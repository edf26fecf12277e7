/*
 * Writes parsed intents as labelled fields, in the order in which people read them.
 * `render_single` writes the envelope and then, through `Rows`, each intent; `section` does this
 * for one signed message of a call, after stating what its signature is worth. These append to a
 * `Fields` that the caller owns, so after an error it may hold the rows written so far. Content
 * that can't be shown faithfully is refused with an error, while lesser matters become "Warning"
 * fields and rendering goes on.
 */
#include "quorvant_intents/render.h"

#include "base/decimal.h"
#include "base/hex.h"
#include "quorvant/field_builders.h"
#include "quorvant_intents/text.h"
#include "quorvant_intents/verify.h"

#include <algorithm>
#include <iterator>

#include <fmt/format.h>

namespace quorvant_intents::render
{
namespace
{

using namespace quorvant::field_builders;
using base::U128;
using quorvant::Completeness;
using quorvant::marked;
using quorvant::QuorvantError;
using quorvant::Result;
using quorvant::SignablePayloadField;
using tokens::Provenance;

// Amounts of NEAR arrive in units of 10^-24 NEAR, so 10^24 of them make one NEAR.
constexpr unsigned near_decimals = 24;

// The gas of a transaction pays for fewer checks of signatures than that.
constexpr std::size_t max_signed_payloads = 2048;

// The kind matters to callers: `checked` in intents.cpp turns a ValidationError into Refused, and
// other kinds into RenderFailed.
std::unexpected<QuorvantError> refuse_content(std::string text)
{
    return quorvant::refuse(QuorvantError::Kind::ValidationError, std::move(text));
}

// Escaped values hold no backslash, so that none can look like the text for an empty one.
std::string present_value(std::string_view text)
{
    // The text for an empty value ends in one backslash. A value that really reads "(empty)" is
    // shown without it, so the two stay distinct.
    return text.empty() ? "(empty)\\" : charset_escaped(text);
}

// A field that people must not overlook. The kind is for machines.
SignablePayloadField diagnostic(std::string_view kind, std::string_view message)
{
    // Only the message is made fit for display, so `kind` should be a literal, as it is in the
    // calls here.
    return create_text_field("Warning", fmt::format("{}: {}", kind, charset_safe(message)));
}

// The rows of one intent.
class Rows
{
public:
    // Keeps references only, so the intent, the registry and the fields must outlive it.
    Rows(const Intent& intent, const tokens::Registry& registry, Fields& fields)
        : intent_(intent), registry_(registry), fields_(fields)
    {
    }

    Result<void> render()
    {
        // Must come before the first row: `show` pairs ids with amounts by index and relies on the
        // lengths checked here.
        TRY(check());
        const auto keys = intent_.kind->used_keys();
        // `values[i]` belongs to `keys[i]`, and the type held by the value picks the overload of
        // `show`. A value that was left out holds monostate and adds no row.
        for (std::size_t i = 0; i < keys.size(); ++i)
            std::visit([&](const auto& value) { show(keys[i], value); }, intent_.values[i]);
        return {};
    }

private:
    Result<void> check() const
    {
        const auto* ids = intent_.find<std::vector<std::string>>("token_ids");
        const auto* amounts = intent_.find<std::vector<U128>>("amounts");
        // Two ids with one amount are refused, for instance. `amounts` is read without a test of
        // its own, so a kind that has "token_ids" must have "amounts" too.
        if (ids != nullptr && ids->size() != amounts->size())
            return refuse_content(
                fmt::format("mt_withdraw token_ids/amounts length mismatch: {} token_ids vs {} amounts", ids->size(),
                            amounts->size()));
        const auto* changes = intent_.find<std::vector<TokenAmount>>("diff");
        // Kinds without a "diff" have nothing more to check.
        if (changes == nullptr)
            return {};
        if (changes->empty())
            return refuse_content("token_diff carries no entries");
        // Amounts carry no sign, so this finds a change of "-0" as well as one of "0". The first
        // such entry is the one named.
        const auto zero = std::ranges::find(*changes, U128{0}, &TokenAmount::amount);
        if (zero != changes->end())
            return refuse_content(
                fmt::format("token_diff entry for {} has a zero delta", charset_safe(zero->token.text())));
        return {};
    }

    void show(const Key&, std::monostate) {}
    void show(const Key& key, bool is_enabled) { text(key.label, is_enabled ? "enabled" : "disabled"); }
    void show(const Key& key, const AccountId& account) { text(key.label, account.text); }
    void show(const Key& key, const PublicKey& public_key) { text(key.label, public_key.text()); }

    void show(const Key& key, U128 amount)
    {
        // NEAR and token amounts have the same type, so the form decides. A token amount needs its
        // token as well, which `token_amounts()` supplies.
        if (key.form == Form::Near)
            add(*create_amount_field(key.label, tokens::format_units(amount, near_decimals), "NEAR"));
        else if (key.form == Form::Amount)
            token_amount(key.label, intent_.token_amounts().front());
    }

    void show(const Key& key, const std::string& value)
    {
        // A message is shown even when it is empty, because its mere presence makes a difference
        // to the intent; an empty memo is left out below.
        if (key.form == Form::Message)
            return text(key.label, present_value(value));
        if (key.form != Form::Memo)
            return text(key.label, charset_escaped(value));
        // The memo of a withdrawal may hold an address on another chain. In that case the address
        // is shown in place of the memo, under a label of its own.
        if (const auto address = withdrawal_address())
            text("Withdraw to", charset_escaped(*address));
        else if (!value.empty())
            text(key.label, charset_escaped(value));
    }

    void show(const Key& key, const StateInit&)
    {
        // The mark tells programs that read the fields that this row doesn't show the whole value.
        add(marked(Completeness::Undecoded, create_text_field(key.label, "(not fully decoded)")));
    }

    void show(const Key& key, const std::vector<std::string>& ids)
    {
        const auto amounts = intent_.token_amounts();
        // Each id is followed by its own amount: ids a and b with amounts 5 and 7 give the rows a,
        // 5, b, 7.
        for (std::size_t i = 0; i < ids.size(); ++i) {
            text(key.label, charset_escaped(ids[i]));
            token_amount("Amount", amounts[i]);
        }
    }
    void show(const Key&, const std::vector<U128>&) {} // shown with the tokens

    void show(const Key& key, const std::vector<TokenAmount>& amounts)
    {
        // Only changes have a direction: a diff of "-5" is shown as "Send" with 5, one of "5" as
        // "Receive". Other lists use the label of their key.
        for (const auto& amount : amounts)
            token_amount(key.form != Form::Changes ? key.label : amount.is_given ? "Send" : "Receive", amount);
    }

    std::optional<std::string_view> withdrawal_address() const
    {
        // `show` calls this only for a memo that is present, which is what allows the lookup of
        // "memo" below to be dereferenced. A call from elsewhere would have to check that first.
        if (intent_.kind->name != "ft_withdraw")
            return std::nullopt;
        return quorvant_intents::withdrawal_address(
            *intent_.find<AccountId>("token"), *intent_.find<AccountId>("receiver_id"),
            *intent_.find<std::string>("memo"), intent_.find<std::string>("msg") != nullptr);
    }

    void token_amount(std::string_view label, const TokenAmount& amount)
    {
        const auto id = amount.token.text();
        const auto meta = tokens::resolve(id, registry_);
        // Without metadata the number of decimals is unknown, so the raw integer is shown together
        // with the token's id, and no scaled amount is suggested.
        if (!meta) {
            const auto raw = fmt::format("{} (unresolved {})", base::decimal(amount.amount), charset_escaped(id));
            return text(label, raw);
        }
        // The decimals set the scale: 1500000 with 6 decimals stands for 1.5 of the symbol.
        add(*create_amount_field(label, tokens::format_units(amount.amount, meta->decimals), meta->symbol));
        // The amount is still shown with such metadata, but the warning follows directly, since
        // wrong decimals would change the amount that people read.
        if (meta->provenance == Provenance::UnrecognizedSigner || meta->provenance == Provenance::Unsigned)
            add(diagnostic("unverified-token-metadata",
                           fmt::format("symbol/decimals for {}: {}", charset_escaped(id),
                                       meta->provenance == Provenance::Unsigned
                                           ? "unsigned request entry"
                                           : "unrecognized signer (signature verified, key not enrolled)")));
    }

    void text(std::string_view label, std::string_view value) { add(create_text_field(label, value)); }
    void add(SignablePayloadField field) { fields_.push_back(std::move(field)); }

    const Intent& intent_;
    const tokens::Registry& registry_;
    Fields& fields_;
};

// Whether an account's name is made of a key, so that the key can be checked without the chain.
bool is_implicit(std::string_view account)
{
    const bool is_short = account.starts_with("0x") || account.size() == 40;
    const auto digits = account.substr(account.starts_with("0x") ? 2 : 0);
    // Passes 64 lowercase hex digits, and also "0x" followed by 40 of them. A named account such
    // as "alice.near" fails, and so do uppercase digits.
    return digits.size() == (is_short ? 40 : 64) && base::is_lowercase_hex(digits);
}

// What a signature is worth: who made it, and whether the account is theirs.
Fields show_signature(const verify::Extracted& extracted)
{
    if (const auto* malformed = std::get_if<verify::Malformed>(&extracted.signature))
        return {diagnostic("signature", malformed->reason)};
    const auto* verified = std::get_if<verify::Verified>(&extracted.signature);
    // What is neither malformed nor verified is a well-formed signature that failed its check.
    if (verified == nullptr)
        return {diagnostic("signature", "signature verification failed")};

    // The remark says how far the validity reaches: a valid signature proves the key, not that the
    // key belongs to the account.
    const auto valid = [&](std::string_view remark) -> SignablePayloadField {
        return create_text_field("Signature", fmt::format("valid for key {}{}", verified->signer.text(), remark));
    };
    // When the payload couldn't be extracted there is no signer_id to compare, and the binding is
    // reported as not verified.
    const auto signer = extracted.payload ? extracted.payload->content.signer_id.text : "";
    if (!is_implicit(signer))
        return {valid(" (key-to-account binding not verified)")};
    // An implicit account is derived from its key, so comparing the names settles the question
    // without asking the chain.
    const auto derived = verified->signer.account().text;
    if (signer == derived)
        return {valid(fmt::format(" (derives signer_id {})", signer))};
    return {valid(""), diagnostic("account-binding",
                                  fmt::format("the signing key does not derive signer_id {} (it derives {}); the "
                                              "account may still have authorized this key on-chain, which this parser "
                                              "cannot check",
                                              signer, derived))};
}

// One of several signed messages.
Result<void> section(std::size_t position, std::size_t count, const SignedPayload& payload,
                     const tokens::Registry& registry, SettlementNetwork network, Fields& fields)
{
    // Signature and payload are judged separately, so a message with a bad signature still has its
    // intents shown, below the warning.
    const auto extracted = verify::verify_and_extract(payload);
    fields.push_back(create_text_field("Signed Intent", fmt::format("{} of {}", position, count)));
    fields.push_back(create_text_field("Standard", payload.standard->name));
    std::ranges::move(show_signature(extracted), std::back_inserter(fields));
    if (!extracted.payload) {
        fields.push_back(marked(Completeness::Undecoded,
                                diagnostic("extraction", fmt::format("could not extract the envelope/intents: {}",
                                                                     extracted.payload.error()))));
        // Counts as success, so that the remaining messages of the call are still shown; the mark
        // on the field records the gap. An error from `render_single` below, by contrast, ends the
        // whole call.
        return {};
    }
    // Undeclared keys only lead to a warning here, whereas `read` in intents.cpp refuses a message
    // that has them.
    if (!extracted.undeclared.empty())
        fields.push_back(diagnostic("extraction", extracted.undeclared));
    return render_single(*extracted.payload, registry, network, fields);
}

} // namespace

Fields rejected_metadata_diagnostics(const std::vector<token_signature::RejectedTokenMetadata>& rejected)
{
    Fields fields;
    // One warning for each rejected entry, and no fields at all for an empty list.
    for (const auto& [asset, reason] : rejected)
        fields.push_back(
            diagnostic("rejected-token-metadata",
                       fmt::format("token metadata supplied for {} was rejected and not used: {}", asset, reason)));
    return fields;
}

std::string title_for_intents(const std::vector<Intent>& intents)
{
    // The title names the kind only when there is exactly one intent; none or several get the
    // general title.
    return intents.size() == 1 ? fmt::format("NEAR Intent: {}", intents.front().kind->title) : "NEAR Intent";
}

Result<void> render_single(const DefusePayload& message, const tokens::Registry& registry, SettlementNetwork network,
                           Fields& fields)
{
    const auto& [signer, deadline, intents] = message.content;
    // Both accounts are checked before the first row, so a message for the wrong network leaves
    // `fields` untouched. The list holds pointers to avoid copying the accounts.
    for (const auto& [role, account] :
         {std::pair("signer", &signer), std::pair("verifying contract", &message.verifying_contract)})
        if (auto mismatch = network::account_network_mismatch(role, account->text, network))
            return refuse_content(*std::move(mismatch));

    fields.push_back(create_text_field("Signer", signer.text));
    fields.push_back(create_text_field("Verifying Contract", message.verifying_contract.text));
    fields.push_back(create_text_field("Deadline", deadline.text()));
    fields.push_back(create_text_field("Nonce", base::prefixed_hex(message.nonce.bytes)));
    // Compares with the clock, so the same message can gain this warning when it is rendered
    // later. The moment of the deadline itself doesn't count as passed.
    if (Timestamp::now() > deadline)
        fields.push_back(diagnostic("deadline", "deadline has passed; the intents would be rejected"));
    if (intents.empty())
        fields.push_back(diagnostic("empty-intents",
                                    "this envelope carries no intents; signing it moves nothing but spends the nonce"));
    for (std::size_t i = 0; i < intents.size(); ++i) {
        const auto& intent = intents[i];
        const auto& kind = *intent.kind;
        // A lone intent shows its title only; the second of three reads "2 of 3: " and then the
        // title.
        fields.push_back(create_text_field(
            "Intent", intents.size() == 1 ? std::string(kind.title)
                                          : fmt::format("{} of {}: {}", i + 1, intents.size(), kind.title)));
        TRY(Rows(intent, registry, fields).render());
        if (!kind.warning.empty())
            fields.push_back(diagnostic("account-control", kind.warning));
        const auto* receiver = intent.find<AccountId>("receiver_id");
        // The name is tested first because `receiver` is null for kinds without that key.
        if (kind.name == "transfer" && *receiver == signer)
            fields.push_back(diagnostic(
                "self-transfer", "the recipient is the signer's own account; the contract rejects a transfer to self"));
    }
    return {};
}

Result<void> try_decode_execute_intents(base::ByteView args, const tokens::Registry& registry,
                                        SettlementNetwork network, Fields& fields)
{
    const auto decoded = args::decode_args(args);
    if (!decoded)
        return quorvant::refuse(QuorvantError::Kind::ConversionError, "input was not valid JSON: " + decoded.error());
    const auto& payloads = decoded->signed_payloads;
    // Refuses before any signature is verified, so an oversized call costs no more than its
    // decoding.
    if (payloads.size() > max_signed_payloads)
        return refuse_content(
            fmt::format("{} signed payloads in one call (at most {})", payloads.size(), max_signed_payloads));
    // Positions are counted from 1 for people. The first error stops the loop, and the sections
    // after it aren't rendered.
    for (std::size_t i = 0; i < payloads.size(); ++i)
        TRY(section(i + 1, payloads.size(), payloads[i], registry, network, fields));
    return {};
}

} // namespace quorvant_intents::render
