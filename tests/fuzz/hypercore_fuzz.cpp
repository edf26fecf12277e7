// Feeds: keldo_cli
#include "base/json_record.h"
#include "keldo_cli/hypercore/operation.h"
#include "keldo_cli/hypercore/store/reply.h"

#include <cstdlib>

using namespace base;
using namespace keldo_cli::hypercore;

namespace
{

// The actions differ in how they name an order: by "c", by "oid", by "o" or not at all. None has
// more than two items, which is where the limit of two ids in check_reply comes from.
const json::Value actions[] = {
    {{"type", "order"}, {"orders", {{{"c", "0x1"}}, json::Value::object()}}},
    {{"type", "batchModify"}, {"modifies", {{{"oid", 7}, {"order", json::Value::object()}}}}},
    {{"type", "cancel"}, {"cancels", {{{"o", 7}}}}},
    {{"type", "usdSend"}},
};

void check_reply(const json::Value& reply, const json::Value& action)
{
    const auto verdict = store::classify_exchange(reply, action);
    const bool known = verdict.status == store::Status::Submitted || verdict.status == store::Status::Rejected;
    // The status must be Submitted or Rejected exactly when the outcome isn't "unknown"; the two
    // being equal here means that they contradict each other.
    if (known == (verdict.outcome == "unknown") || (*store::orders_of(action, *verdict.results).ids).size() > 2)
        std::abort();
}

} // namespace

// The exchange's replies, and operations from the browser.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    // Fractions and repeated keys are let through, so that such replies get past the parser.
    auto value = json::parse(text_of({data, size}), json::Numbers::Any, json::Repeats::Replace);
    if (!value)
        return 0;
    // This must come before read_operation, which takes the value away.
    for (const auto& action : actions)
        check_reply(*value, action);
    (void)read_operation(*std::move(value));
    return 0;
}
