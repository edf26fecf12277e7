#pragma once

#include "keldo_decode/cosmos/proto.h"
#include "keldo_decode/error.h"
#include "keldo_decode/review/rows.h"

#include <array>
#include <string>
#include <string_view>

// The messages that can be put into words, in both of the forms in which they are signed.
namespace keldo_decode::cosmos
{

using proto::Field;
using proto::Record;
using proto::Show;
using proto::Table;
using proto::Type;

struct MessageType {
    std::string_view title;
    std::string_view type_url;                   // in protocol buffers; nothing for a form that only amino JSON had
    std::array<std::string_view, 2> amino_names; // the second one is what older chains say
    Table table;

    bool has_amino_name(std::string_view name) const
    {
        return !name.empty() && (name == amino_names[0] || name == amino_names[1]);
    }
};

std::span<const MessageType> message_types();

extern const Table any; // a message behind the name of its type
extern const Table coin;
extern const Table fee;

// Reads a record, and refuses one that isn't in the canonical form, because it could hide something. The name is for
// refusals.
Result<Record> exact(base::ByteView bytes, const Table& table, std::string_view name);

// "Cosmos: Send" for one message of a known type; an unknown type is shown with its full name.
std::string title(const std::vector<std::string_view>& types);

// The answer to a proposal; nothing for a number that isn't one.
std::string_view vote_option(std::uint64_t number);

// "1000000 uatom, 5 uosmo", or "none". What no chain takes for an amount or a coin stands in quotes.
class Coins
{
public:
    void add(std::string_view amount, std::string_view denomination);
    std::string text() const { return text_.empty() ? "none" : text_; }

private:
    std::string text_;
};

// What a field says.
struct Content {
    std::string text;
    bool is_set = true; // otherwise there is nothing to say
    bool is_understood = true;
};

// The rows of one message.
class MessageRows
{
public:
    MessageRows(review::Rows& rows, std::string_view prefix) : rows_(&rows), prefix_(prefix) {}

    void add(const Field& field, const Content& content);

private:
    review::Rows* rows_;
    std::string_view prefix_;
    std::string front_;
};

inline constexpr int deepest_exec = 3; // levels of messages that run others

} // namespace keldo_decode::cosmos
