#pragma once

#include "quorvant_solana/preset.h"
#include "quorvant_solana/programs.h"
#include "trenvik/idl_parser.h"

#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Instructions in the words of their programs' documents.
namespace quorvant_solana::presets
{

struct Described {
    const Instruction* instruction;
    const Program* program;
    const trenvik::IdlInstruction* idl;
    base::json::Boxed args; // an object

    // "Drift: deposit"
    std::string title() const;

    // An account by its name; null when it is left out.
    const Account* account(std::string_view name) const;

    // The name of the account at a position. Those beyond the document's are counted: "Remaining Account 1".
    std::string account_name(std::size_t position) const;

    // An account that may be left out has the program's own id in its place.
    bool is_left_out(std::size_t position) const;

    // A row for the account at a position; one that is left out reads "None".
    quorvant::AnnotatedPayloadField account_field(std::string_view label, std::size_t position) const;

    // The positions of all accounts, in their own order or sorted by name. Accounts that the document doesn't name come
    // last.
    std::vector<std::size_t> positions(bool by_name) const;

    // An argument that is a whole number.
    std::optional<std::uint64_t> number(const char* name) const;
};

// The reason when the document doesn't fit.
std::expected<Described, std::string> describe(const Instruction& instruction, const Program& program,
                                               const trenvik::Idl& idl);

// Shows an instruction by the layout of its program's row, and by its details where it has some.
Shown show(const Described& described);

} // namespace quorvant_solana::presets
