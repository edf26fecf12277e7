/*
 * Turns proposals and their results into JSON and back, and checks the texts that people give
 * them. The field tables tie members to JSON keys, and the `record` constants offer these tables
 * to the JSON library. Writing and reading go through the same tables, so a key changed there
 * changes for both.
 */
#include "keldo_cli/proposals/proposal.h"

#include "base/json_record.h"
#include "base/text.h"
#include "keldo_cli/text.h"

namespace keldo_cli::proposals
{
namespace
{

namespace json = base::json;

// The order matters: `json_names` hands out bare names, so only its place ties a name to a status.
constexpr std::string_view status_names[] = {"pending", "uncertain", "signed", "rejected"};

constexpr json::Field result_fields[] = {
    json::field<&ProposalResult::ur_type>("ur_type"),
    json::field<&ProposalResult::body_hex>("body_hex"),
    json::field<&ProposalResult::description>("description"),
    json::omittable<&ProposalResult::raw_hex>("raw_hex"),
};

// Only `result` may be left out.
constexpr json::Field proposal_fields[] = {
    json::field<&Proposal::version>("version"),       json::field<&Proposal::id>("id"),
    json::field<&Proposal::title>("title"),           json::field<&Proposal::note>("note"),
    json::field<&Proposal::ur_type>("ur_type"),       json::field<&Proposal::sha256>("sha256"),
    json::field<&Proposal::created_at>("created_at"), json::field<&Proposal::status>("status"),
    json::omittable<&Proposal::result>("result"),
};

template<class Record>
Outcome<Record> read(std::string_view text)
{
    auto record = json::from_text<Record>(text);
    // Wraps the JSON library's error in the failure type that the rest of the program passes on.
    if (!record)
        return std::unexpected(Failure(std::move(record).error()));
    return *std::move(record);
}

} // namespace

const json::Record ProposalResult::record{"ProposalResult", result_fields};
const json::Record Proposal::record{"Proposal", proposal_fields};

// The argument has no name because its type alone selects this list.
std::span<const std::string_view> json_names(Status)
{
    return status_names;
}

std::string ProposalResult::to_json() const
{
    return json::write(*this).dump();
}

Outcome<ProposalResult> ProposalResult::from_json(std::string_view json)
{
    return read<ProposalResult>(json);
}

std::string Proposal::to_json() const
{
    return json::write(*this).dump();
}

Outcome<Proposal> Proposal::from_json(std::string_view json)
{
    return read<Proposal>(json);
}

Outcome<void> validate_text(std::string_view title, const std::optional<std::string>& note)
{
    // The limit counts bytes, so 65 letters of two bytes each are too long. A title of nothing but
    // blanks is refused as well, which `is_plain` alone wouldn't ensure.
    if (!text::is_plain(title, 128) || base::trim(title).empty())
        return refuse("title must be 1-128 UTF-8 bytes without controls");
    // No note at all is fine, and one of blanks isn't singled out as a title would be.
    if (note && !text::is_plain(*note, 2048))
        return refuse("note must be at most 2048 UTF-8 bytes without controls");
    return {};
}

} // namespace keldo_cli::proposals
