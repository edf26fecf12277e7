// Feeds: keldo_hypercore
#include "base/hex.h"
#include "base/json_record.h"
#include "base/text.h"
#include "keldo_hypercore/action.h"

#include <cstdlib>

using namespace base;
using keldo_hypercore::Request;
using keldo_hypercore::SignedResponse;

namespace
{

// Unlike assert, this also stops a build that defines NDEBUG.
void require(bool holds)
{
    if (!holds)
        std::abort();
}

// What was read is written in one form, which reads as the same.
template<class Record>
void check_record(std::string_view text)
{
    // The input itself isn't compared, since it may have other spacing or order; only from the
    // first writing on must the text stay the same.
    if (const auto record = json::from_text<Record>(text)) {
        const auto written = json::write(*record).dump();
        const auto again = json::from_text<Record>(written);
        require(again && *again == *record && json::write(*again).dump() == written);
    }
    // The record's own from_json and to_json are a second way in and out and must agree as well. A
    // failed second reading counts as a difference.
    if (const auto record = Record::from_json(text))
        require(Record::from_json(record->to_json()) == *record);
}

// A good action has the same form again when it is read from its canonical tree.
void check_action(json::Value&& action)
{
    // The signer and the nonce are fixed, so only the action decides whether the request is
    // accepted.
    Request request;
    request.signer = base::prefixed_hex(ByteArray<20>{});
    request.nonce = 1;
    request.action = std::move(action);
    const auto canonical = keldo_hypercore::action::canonical(request);
    if (!canonical)
        return;
    // From here on the request holds the canonical tree, which a second pass must leave as it is.
    request.action = canonical->action;
    require(keldo_hypercore::action::canonical(request)->action == canonical->action);
    // There is a member digest exactly when the action is one that the user signs.
    require(keldo_hypercore::encoding::member_digest(request, *canonical).has_value() == !!canonical->user_signed);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    const auto text = text_of({data, size});
    for (const auto numbers : {json::Numbers::Whole, json::Numbers::Any}) {
        auto value = json::parse(text, numbers);
        if (!value) {
            // The message must be valid UTF-8 even when the text that caused it isn't.
            require(is_utf8(value.error()));
            continue;
        }
        // Read back under the same rule for numbers, because Whole would refuse a fraction that
        // Any let in. This has to happen before the value is moved into check_action.
        require(json::parse(value->dump(), numbers) == *value);
        check_action(*std::move(value));
    }
    check_record<Request>(text);
    check_record<SignedResponse>(text);
    return 0;
}
