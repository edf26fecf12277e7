/*
 * Turns the JSON of a message, or the arguments of an "execute_intents" call, into fields for
 * display, and reports what goes wrong as a NearIntentsError. Text passes through `read`, which
 * yields a DefusePayload, and then through `render_message`; a caller that already holds a parsed
 * message can start there. The rows themselves come from the `render` namespace, whose errors
 * `checked` translates.
 */
#include "quorvant_intents/intents.h"

#include "quorvant_intents/strict.h"

#include <algorithm>

#include <fmt/format.h>

namespace quorvant_intents
{
namespace
{

using ErrorKind = NearIntentsError::Kind;

// The gas of a transaction pays for fewer checks of signatures than that.
constexpr std::size_t max_signed_payloads = 2048;

// A ValidationError becomes Refused, which has no prefix in `message()`, so its text reaches
// people as it was written. Other kinds become RenderFailed.
Result<void> checked(quorvant::Result<void>&& rendered)
{
    if (rendered)
        return {};
    auto& error = rendered.error();
    if (error.kind == quorvant::QuorvantError::Kind::ValidationError)
        return std::unexpected(NearIntentsError{ErrorKind::Refused, std::move(error.text)});
    return std::unexpected(NearIntentsError{ErrorKind::RenderFailed, error.message()});
}

Result<DefusePayload> read(std::string_view json)
{
    auto message = DefusePayload::parse(json);
    if (!message)
        return std::unexpected(NearIntentsError{
            strict::looks_like_intents(json) ? ErrorKind::Malformed : ErrorKind::NotJson, std::move(message).error()});
    // Runs only after a successful parse, so a text that is malformed and also has extra keys is
    // reported as malformed.
    if (auto declared = strict::require_declared_keys(json, defuse_payload_keys); !declared)
        return std::unexpected(NearIntentsError{ErrorKind::UndeclaredKeys, std::move(declared).error()});
    return *std::move(message);
}

} // namespace

std::string NearIntentsError::message() const
{
    // Indexed by the value of `Kind`, so the entries must follow the order of the enum, and a new
    // kind needs an entry here.
    constexpr std::string_view prefixes[] = {
        "input was not valid JSON: ", "malformed intents payload: ", "Failed to render intents: ", "", ""};
    return std::string(prefixes[static_cast<std::size_t>(kind)]) + text;
}

Result<RenderedIntents> try_render_single_intent(std::string_view json, const tokens::Registry& registry,
                                                 SettlementNetwork network)
{
    return render_message(TRY(read(json)), registry, network);
}

Result<RenderedIntents> render_message(const DefusePayload& message, const tokens::Registry& registry,
                                       SettlementNetwork network)
{
    render::Fields fields;
    TRY(checked(render::render_single(message, registry, network, fields)));
    return RenderedIntents{render::title_for_intents(message.content.intents), std::move(fields)};
}

Result<render::Fields> try_decode_execute_intents(base::ByteView args, const tokens::Registry& registry,
                                                  SettlementNetwork network)
{
    const auto decoded = args::decode_args(args);
    if (!decoded)
        return std::unexpected(NearIntentsError{ErrorKind::NotJson, decoded.error()});
    const auto& payloads = decoded->signed_payloads;
    // Comes before the loop because each section verifies a signature: 2048 payloads pass, 2049
    // are refused without checking one.
    if (payloads.size() > max_signed_payloads)
        return std::unexpected(
            NearIntentsError{ErrorKind::Refused, fmt::format("{} signed payloads in one call (at most {})",
                                                             payloads.size(), max_signed_payloads)});
    render::Fields fields;
    for (std::size_t i = 0; i < payloads.size(); ++i)
        TRY(checked(render::section(i + 1, payloads.size(), payloads[i], registry, network, fields)));
    return fields;
}

bool single_intent_consumes_token_registry(std::string_view json)
{
    // A text that doesn't parse gives false.
    const auto message = DefusePayload::parse(json);
    return message && consumes_token_registry(*message);
}

bool consumes_token_registry(const DefusePayload& message)
{
    return std::ranges::any_of(message.content.intents,
                               [](const Intent& intent) { return intent.kind->moves_tokens(); });
}

} // namespace quorvant_intents
