#pragma once

#include "quorvant/payload.h"

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace keldo_decode::review
{

using quorvant::Completeness;

// One line of a review.
struct ReviewField {
    std::string label;
    std::string value;
    bool decoded = true; // false for what is shown raw or not at all, and for dangers
    bool own = false;    // said by the review itself, not by the request
    bool operator==(const ReviewField&) const = default;
};

// The rows of a review, and how much of the request they say. Whatever a label or value holds, it stays on one line.
class Rows
{
public:
    // Content of the request, and what the review says about it.
    void push(std::string_view label, std::string_view value);
    void local(std::string_view label, std::string_view value);

    // Content that isn't understood, and what the review knows to be missing. After either, the review is at most as
    // complete as `left` says.
    void unknown(std::string_view label, std::string_view value, Completeness left = Completeness::Partial);
    void gap(std::string_view label, std::string_view value, Completeness left = Completeness::Partial);

    // A row for each field of a visualiser's tree that says something, under the labels that lead to it. The fields'
    // marks say which are raw.
    void add(std::span<const quorvant::SignablePayloadField> fields);

    // Rows as they are, which were made elsewhere.
    void copy(ReviewField row);
    void copy(const Rows& rows);

    void lower_to(Completeness completeness);

    // Whether there is more than anybody would read: then the last row says so, and further ones are left out.
    bool is_full() const { return is_full_; }

    const std::vector<ReviewField>& fields() const { return fields_; }
    Completeness completeness() const { return completeness_; }

private:
    void put(std::string_view label, std::string_view value, bool decoded, bool own);
    void add(const quorvant::SignablePayloadField& field, std::string_view prefix, bool decoded, int depth);
    bool has_room(std::size_t text_size);

    std::vector<ReviewField> fields_;
    std::size_t text_size_ = 0;
    bool is_full_ = false;
    Completeness completeness_ = Completeness::Complete;
};

// Text with characters that nobody sees, or that leave their line or turn the direction of others, in quotes and with
// escapes, so that nothing of it is lost.
std::string one_line(std::string_view text);

// The label of a row within another: "Message 1 / Amount". Without a prefix, the label alone.
std::string join(std::string_view prefix, std::string_view label);

} // namespace keldo_decode::review
