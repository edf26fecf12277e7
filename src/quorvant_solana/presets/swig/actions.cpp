/*
 * Shows the permissions of a Swig role, and changes to them, as rows. `append_update` reads the
 * operation from the first byte and passes the rest to the function for that operation. Lists of
 * whole actions go to `append_actions`, which takes one after another from a cursor and renders
 * each by the table `known`. What can't be matched or read is marked as undecoded, and the bytes
 * are also shown as hex, so nothing is dropped without a trace.
 */
#include "quorvant_solana/presets/swig/actions.h"

#include "base/hex.h"
#include "quorvant/field_builders.h"
#include "quorvant_solana/presets/swig/fields.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <optional>

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace quorvant_solana::presets::swig
{
namespace
{

using namespace quorvant::field_builders;
using quorvant::Completeness;
using enum Form;

constexpr std::size_t header_size = 8; // the type, the size of what follows, and where the next one is said to begin

// Describes how a record of one type is shown: the fields at `places` fill the gaps in `text` from
// left to right, so both must be changed together.
struct Action {
    std::uint16_t type;
    std::string_view name;
    std::size_t size; // of its record; 0 for any
    std::string_view text;
    std::array<Place, 10> places = {};
    // If false, a record with a nonzero `size` must have exactly that size.
    bool may_be_longer = false;
};

// Listed in the order of the text, not of the record: the limit at 0, the slots at 8, the current
// amount at 24 and the last reset at 16.
constexpr std::array<Place, 10> recurring = {{{0, Lamports}, {8, Word64}, {24, Lamports}, {16, Word64}}};

// Offsets can't be carried over from one type to another. "TokenRecurringLimit" has the current
// amount at 48 before the last reset at 56, while the other recurring limits have the last reset
// first.
constexpr Action known[] = {
    {1, "SolLimit", 8, "SOL limit: {}", {{{0, Lamports}}}},
    {2, "SolRecurringLimit", 32, "SOL recurring limit: {} per {} slot(s); current {} (last reset {})", recurring},
    {3, "Program", 32, "Program access: {}", {{{0, Key}}}},
    {4,
     "ProgramScope",
     144,
     "Program scope ({}) for program {} target {}; limit {} (current {}), window {} slot(s), last reset {}, numeric "
     "{}, balance field bytes {}..{}",
     {{{112, ScopeType},
       {48, Key},
       {80, Key},
       {16, Word128},
       {0, Word128},
       {32, Word64},
       {40, Word64},
       {120, NumericType},
       {128, Word64},
       {136, Word64}}},
     true},
    {5, "TokenLimit", 40, "Token limit: mint {} remaining {}", {{{0, Key}, {32, Word64}}}},
    {6,
     "TokenRecurringLimit",
     64,
     "Token recurring limit: mint {} limit {} per {} slot(s); current {} (last reset {})",
     {{{0, Key}, {40, Word64}, {32, Word64}, {48, Word64}, {56, Word64}}}},
    {7, "All", 0, "All permissions (full access)"},
    {8, "ManageAuthority", 0, "Manage authority (add/remove/update authorities)"},
    {9,
     "SubAccount",
     72,
     "Sub-account permission: target {}, role {}, bump {}, enabled {}, swig id {}",
     {{{0, KeyToCome}, {36, Word32}, {32, Byte}, {33, Flag}, {40, Key}}}},
    {10, "StakeLimit", 8, "Stake limit: {}", {{{0, Lamports}}}},
    {11, "StakeRecurringLimit", 32, "Stake recurring limit: {} per {} slot(s); current {} (last reset {})", recurring},
    {12, "StakeAll", 0, "Stake all permissions (unrestricted staking)"},
    {13, "ProgramAll", 0, "Program access: all programs (unrestricted CPI)"},
    {14, "ProgramCurated", 0, "Program access: curated set of well-known programs"},
    {15, "AllButManageAuthority", 0, "All operations except authority management"},
    {16, "SolDestinationLimit", 40, "SOL destination limit: destination {} remaining {}", {{{0, Key}, {32, Lamports}}}},
    {17,
     "SolRecurringDestinationLimit",
     64,
     "SOL recurring destination limit: destination {} limit {} per {} slot(s); current {} (last reset {})",
     {{{0, Key}, {32, Lamports}, {40, Word64}, {56, Lamports}, {48, Word64}}}},
    {18,
     "TokenDestinationLimit",
     72,
     "Token destination limit: mint {} destination {} remaining {}",
     {{{0, Key}, {32, Key}, {64, Word64}}}},
    {19,
     "TokenRecurringDestinationLimit",
     96,
     "Token recurring destination limit: mint {} destination {} limit {} per {} slot(s); current {} (last reset {})",
     {{{0, Key}, {32, Key}, {64, Word64}, {72, Word64}, {88, Word64}, {80, Word64}}}},
};

// Gives null for an unknown type. Otherwise the pointer refers to the constant table and stays
// valid.
const Action* find(std::uint16_t type)
{
    const auto* action = std::ranges::find(known, type, &Action::type);
    return action == std::end(known) ? nullptr : action;
}

// `record` is a view of the input's bytes, without the header, and may not outlive them.
struct Taken {
    std::uint16_t type;
    base::ByteView record;
};

// The next action, if it is whole. The program steps from one to the next by their sizes; where the next one is said to
// begin makes no difference.
std::optional<Taken> take_action(base::Cursor& input)
{
    // Works on a copy of the cursor, so an action that is cut short leaves `input` where it was.
    // `append_actions` relies on this to notice what is left over.
    auto ahead = input;
    const auto header = ahead.take(header_size);
    // The size stands in bytes 2 and 3 of the header. If the header itself is missing, its empty
    // optional is passed on and the test below covers both cases. A record of size 0 still uses up
    // 8 bytes, so the caller's loop moves on each time.
    const auto record = header ? ahead.take(base::read_little_endian<std::uint16_t>(header->subspan(2))) : header;
    if (!record)
        return std::nullopt;
    input = ahead;
    return Taken{base::read_little_endian<std::uint16_t>(*header), *record};
}

quorvant::AnnotatedPayloadField show(const Taken& taken, std::size_t number)
{
    const auto& [type, record] = taken;
    const auto label = fmt::format("Action {}", number);
    const auto* action = find(type);
    // The size is tested before fields are read at fixed offsets. A "SolLimit" of 7 bytes is thus
    // shown as "Unknown permission 1 (7 bytes)", while a "ProgramScope" may have 144 bytes or
    // more, its last field ending at 144.
    const bool fits = action != nullptr && (action->size == 0 || record.size() == action->size ||
                                            (action->may_be_longer && record.size() > action->size));
    if (fits)
        return create_text_field(label, fill(action->text, texts_at(record, action->places)));
    return marked(Completeness::Undecoded,
                  create_text_field(label, fmt::format("Unknown permission {} ({} bytes)", type, record.size())));
}

void append_hex(Rows& rows, std::string_view label, base::ByteView bytes)
{
    rows.push_back(create_text_field(fmt::format("{} (hex)", label), base::hex(bytes)));
}

void append_removal_by_type(Rows& rows, base::ByteView types)
{
    std::vector<std::string_view> names;
    bool is_known = true;
    // Here each type takes one byte, not two as in an action's header. The bytes 1, 7 and 200 give
    // "SolLimit, All, Unknown", and the one unknown type marks the whole row as undecoded.
    for (const auto type : types) {
        const auto* action = find(type);
        is_known &= action != nullptr;
        names.push_back(action != nullptr ? action->name : "Unknown");
    }
    auto row = create_text_field("Action Types", names.empty() ? "(none)" : fmt::format("{}", fmt::join(names, ", ")));
    rows.push_back(is_known ? std::move(row) : marked(Completeness::Undecoded, std::move(row)));
    if (!types.empty())
        append_hex(rows, "Action Type Bytes", types);
}

void append_removal_by_index(Rows& rows, base::ByteView places)
{
    std::vector<std::uint16_t> indexes;
    // Reads two bytes at a time, the low one first: 02 00 05 00 gives "2, 5". The loop ends before
    // a single last byte, which `append_update` has already ruled out.
    for (base::Cursor input(places); input.left() > 1;)
        indexes.push_back(*input.take_little_endian<std::uint16_t>());
    rows.push_back(
        create_text_field("Action Indices", indexes.empty() ? "(none)" : fmt::format("{}", fmt::join(indexes, ", "))));
    if (!places.empty())
        append_hex(rows, "Action Indices", places);
}

} // namespace

void append_actions(Rows& rows, std::string_view label, base::ByteView actions)
{
    base::Cursor input(actions);
    // Collected apart from `rows`, because the summary with their count goes first.
    Rows taken;
    while (const auto action = take_action(input))
        taken.push_back(show(*action, taken.size() + 1));
    const auto summary = fmt::format("{} bytes (~{} action(s))", actions.size(), taken.size());
    rows.push_back(create_text_field("Actions Summary", summary));
    std::ranges::move(taken, std::back_inserter(rows));
    if (actions.empty())
        rows.push_back(create_text_field(label, "(none)"));
    // Comes in addition to the actions that could be read. If 4 bytes follow a whole "SolLimit" of
    // 16 bytes with its header, the row says "20 bytes (~1 action(s)) (unable to decode)".
    if (!input.done())
        rows.push_back(marked(Completeness::Undecoded, create_text_field(label, summary + " (unable to decode)")));
    if (!actions.empty())
        append_hex(rows, label, actions);
}

// Both errors are returned before a row is added, so `rows` is unchanged on failure. A legacy
// payload has no operation byte and may be empty.
std::expected<void, std::string> append_update(Rows& rows, base::ByteView update, bool is_legacy)
{
    if (update.empty() && !is_legacy)
        return std::unexpected("update_authority missing operation byte");
    // 0xFF leads a legacy payload to the default case, whatever its first byte is. The emptiness
    // test above must come first, since `update[0]` needs a byte.
    const auto operation = is_legacy ? 0xFF : update[0];
    const auto name = [&](std::string_view text) { rows.push_back(create_text_field("Operation Type", text)); };
    switch (operation) {
    case 0:
        name("Replace actions");
        append_actions(rows, "Updated Actions", update.subspan(1));
        return {};
    case 1:
        name("Add actions");
        append_actions(rows, "Actions To Add", update.subspan(1));
        return {};
    case 2:
        name("Remove actions by type");
        append_removal_by_type(rows, update.subspan(1));
        return {};
    case 3:
        // The size includes the operation byte, so an even total means an odd number of bytes for
        // the indexes. Two indexes make 1 + 4 = 5 bytes, which passes.
        if (update.size() % 2 == 0)
            return std::unexpected("remove_actions_by_index payload must be even");
        name("Remove actions by index");
        append_removal_by_index(rows, update.subspan(1));
        return {};
    default:
        name("Legacy payload");
        // Passes on the whole payload, first byte included. An operation byte above 3 ends up
        // here, too, and is read as the start of an action.
        append_actions(rows, "Legacy Actions", update);
        return {};
    }
}

} // namespace quorvant_solana::presets::swig
