#pragma once

#include "base/bytes.h"
#include "quorvant/payload.h"
#include "quorvant_intents/render.h"

#include <expected>
#include <string>
#include <utility>

// NEAR Intents in plain words: what a message asks the verifier to do, or what a call brings it to do.
namespace quorvant_intents
{

struct NearIntentsError {
    enum class Kind : std::uint8_t { NotJson, Malformed, RenderFailed, Refused, UndeclaredKeys };

    Kind kind;
    std::string text;

    std::string message() const;
};

template<class T>
using Result = std::expected<T, NearIntentsError>;

struct RenderedIntents {
    std::string title;
    render::Fields fields;
};

Result<RenderedIntents> try_render_single_intent(std::string_view json, const tokens::Registry& registry,
                                                 SettlementNetwork network);
Result<RenderedIntents> render_message(const DefusePayload& message, const tokens::Registry& registry,
                                       SettlementNetwork network);

// Takes the arguments of a call to "execute_intents".
Result<render::Fields> try_decode_execute_intents(base::ByteView args, const tokens::Registry& registry,
                                                  SettlementNetwork network);

// Whether the tokens' symbols and decimals make a difference to what is shown.
bool single_intent_consumes_token_registry(std::string_view json);
bool consumes_token_registry(const DefusePayload& message);

} // namespace quorvant_intents
