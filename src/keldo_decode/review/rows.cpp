/*
 * Flattens a visualiser's tree of fields, and rows made elsewhere, into labelled lines, and tracks
 * how much of the request they tell. `add` walks the tree and hands its leaves to `push` or
 * `unknown`; these go through `put`, which brings the text onto one line, to `copy`, which stores
 * it. All share one budget of rows and text. Once that is spent, a closing row is stored and the
 * rows count as undecoded.
 */
#include "keldo_decode/review/rows.h"

#include "base/text.h"

#include <algorithm>
#include <array>
#include <utility>

namespace keldo_decode::review
{
namespace
{

using quorvant::SignablePayloadField;
using quorvant::SignablePayloadFieldListLayout;
using quorvant::SignablePayloadFieldPreviewLayout;

// Fields at depths 0 to 7 have their lists opened; a list at depth 8 is cut, which also bounds the
// recursion of `add`.
constexpr int deepest = 8;

// Nobody reads more. What comes behind is left out, and the last row says so.
constexpr std::size_t most_rows = 20'000;
// 33,554,432 bytes, for labels and values together.
constexpr std::size_t most_text = 32 << 20;

std::string_view of(const std::optional<std::string>& text)
{
    return text ? std::string_view(*text) : std::string_view();
}

// What a field may say beside its fallback text.
std::array<std::string_view, 3> details(const SignablePayloadField& field)
{
    return std::visit(
        []<class Body>(const Body& body) -> std::array<std::string_view, 3> {
            // A body with a badge has a name too, so the badge must be tested first, or the note
            // and the badge would be lost.
            if constexpr (requires { body.badge_text; })
                return {body.name, of(body.note), of(body.badge_text)};
            else if constexpr (requires { body.name; })
                return {body.name};
            else if constexpr (requires { body.abbreviation; })
                return {of(body.abbreviation)};
            else if constexpr (requires { body.explanation; })
                return {body.explanation};
            else
                return {};
        },
        field.body);
}

// The fallback text, and in parentheses what it leaves out.
std::string value_of(const SignablePayloadField& field)
{
    auto value = field.common.fallback_text;
    // An empty detail is contained in any text, so absent ones drop out below. The fallback "5"
    // with the details "USDC" and "low" gives "5 (USDC, low)".
    std::string rest;
    for (const auto detail : details(field)) {
        if (detail != field.common.label && !value.contains(detail))
            rest.append(rest.empty() ? "" : ", ").append(detail);
    }
    if (rest.empty())
        return value;
    return value.empty() ? rest : value.append(" (").append(rest).append(")");
}

// What a preview says above its rows, beside its label.
std::string heading_of(const SignablePayloadField& field)
{
    const auto* preview = field.as<SignablePayloadFieldPreviewLayout>();
    if (preview == nullptr)
        return "";
    // The heading gets a row under the field's label, so a title equal to that label would only
    // say it twice.
    std::string heading(of(preview->title) == field.common.label ? "" : of(preview->title));
    if (!of(preview->subtitle).empty())
        heading.append(heading.empty() ? "" : ": ").append(*preview->subtitle);
    return heading;
}

const SignablePayloadFieldListLayout* list_within(const SignablePayloadField& field)
{
    if (const auto* list = field.as<SignablePayloadFieldListLayout>())
        return list;
    const auto* preview = field.as<SignablePayloadFieldPreviewLayout>();
    if (preview == nullptr)
        return nullptr;
    // The expanded list wins unless it is empty. The result points into `field` and mustn't
    // outlive it.
    if (preview->expanded && !preview->expanded->fields.empty())
        return &*preview->expanded;
    return preview->condensed ? &*preview->condensed : nullptr;
}

} // namespace

std::string one_line(std::string_view text)
{
    // Most texts are ASCII, and all long ones.
    const bool is_plain = std::ranges::all_of(text, [](char c) { return c >= ' ' && c <= '~'; });
    return is_plain || base::is_readable(text) ? std::string(text) : base::quote(text);
}

std::string join(std::string_view prefix, std::string_view label)
{
    std::string out(prefix);
    if (!prefix.empty() && !label.empty())
        out += " / ";
    return out.append(label);
}

void Rows::push(std::string_view label, std::string_view value)
{
    put(label, value, true, false);
}

void Rows::local(std::string_view label, std::string_view value)
{
    put(label, value, true, true);
}

void Rows::unknown(std::string_view label, std::string_view value, Completeness left)
{
    put(label, value, false, false);
    lower_to(left);
}

void Rows::gap(std::string_view label, std::string_view value, Completeness left)
{
    put(label, value, false, true);
    lower_to(left);
}

// The first look at the room spares `one_line` the work on a text that is too long anyway. Quoting
// can lengthen a text, so `copy` measures the result again, and only that size is counted.
void Rows::put(std::string_view label, std::string_view value, bool decoded, bool own)
{
    if (has_room(label.size() + value.size()))
        copy({one_line(label), one_line(value), decoded, own});
}

void Rows::copy(ReviewField row)
{
    const auto size = row.label.size() + row.value.size();
    if (!has_room(size))
        return;
    text_size_ += size;
    // Holds for rows made elsewhere too, and for `unknown` or `gap` with `left` as Complete: a row
    // that isn't decoded costs at least Partial.
    if (!row.decoded)
        lower_to(Completeness::Partial);
    fields_.push_back(std::move(row));
}

// The first row that doesn't fit closes the rows for good. Later ones are refused even if they are
// short enough, so nothing can follow the closing row.
bool Rows::has_room(std::size_t text_size)
{
    if (is_full_)
        return false;
    // The subtraction can't wrap, as `text_size_` grows only by sizes that passed this test.
    is_full_ = fields_.size() == most_rows || text_size > most_text - text_size_;
    if (is_full_) {
        fields_.push_back({"Too much to show", "more follows that has no row here", false, true});
        lower_to(Completeness::Undecoded);
    }
    return !is_full_;
}

void Rows::copy(const Rows& rows)
{
    for (const auto& row : rows.fields_)
        copy(row);
    // The other rows may have been lowered without a row that shows it, so their completeness is
    // carried over by itself.
    lower_to(rows.completeness_);
}

void Rows::lower_to(Completeness completeness)
{
    // Relies on `Completeness` listing worse values later. Since the greater one stays, no later
    // call can raise it again.
    completeness_ = std::max(completeness_, completeness);
}

void Rows::add(std::span<const SignablePayloadField> fields)
{
    for (const auto& field : fields) {
        // Counts even where the walk below makes no row, as for a divider or once the rows are
        // full.
        lower_to(quorvant::completeness(field));
        add(field, "", true, 0);
    }
}

void Rows::add(const SignablePayloadField& field, std::string_view prefix, bool decoded, int depth)
{
    if (is_full_ || field.as<quorvant::SignablePayloadFieldDivider>() != nullptr)
        return;
    const auto label = join(prefix, field.common.label);
    const auto* list = list_within(field);
    const bool has_rows = list != nullptr && !list->fields.empty();
    const bool is_cut = has_rows && depth == deepest;
    // A field's own mark overrides what it inherits, in both directions. Partial passes as decoded
    // here, but a leaf must be Complete as well to get a `push`.
    if (field.mark)
        decoded = *field.mark != Completeness::Undecoded;
    decoded = decoded && !is_cut;
    if (has_rows && !is_cut) {
        if (const auto heading = heading_of(field); !heading.empty())
            put(label, heading, decoded, false);
        for (const auto& inner : list->fields)
            add(inner.signable_payload_field, label, decoded, depth + 1);
    } else if (decoded && quorvant::completeness(field) == Completeness::Complete) {
        push(label, value_of(field));
    } else {
        unknown(label, value_of(field));
    }
}

} // namespace keldo_decode::review
