#pragma once

#include "base/json.h"
#include "keldo_cli/failure.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

// What programs and agents ask the user to sign, as it is stored and printed.
namespace keldo_cli::proposals
{

enum class Status : std::uint8_t {
    Pending,
    Uncertain, // it was handed to a phone, and no answer was recorded
    Signed,
    Rejected,
};

std::span<const std::string_view> json_names(Status);

// The phone's answer.
struct ProposalResult {
    std::string ur_type;
    std::string body_hex;
    std::string description;
    std::optional<std::string> raw_hex; // the answer as other programs take it

    // Without white space, as it is stored.
    std::string to_json() const;
    static Outcome<ProposalResult> from_json(std::string_view json);

    bool operator==(const ProposalResult&) const = default;
    static const base::json::Record record;
};

struct Proposal {
    std::uint8_t version = 1; // 2 once it may have left for a phone
    std::string id;
    std::string title; // this and the note are an agent's words
    std::optional<std::string> note;
    std::string ur_type;
    std::string sha256; // of the request's body: what the user approves
    std::uint64_t created_at = 0;
    Status status = Status::Pending;
    std::optional<ProposalResult> result;

    std::string to_json() const;
    static Outcome<Proposal> from_json(std::string_view json);

    bool operator==(const Proposal&) const = default;
    static const base::json::Record record;
};

Outcome<void> validate_text(std::string_view title, const std::optional<std::string>& note);

} // namespace keldo_cli::proposals
