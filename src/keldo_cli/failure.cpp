/*
 * Builds the chain of texts behind a failed command and prints it as one line or as a report. Each
 * constructor puts in a first text, so the front entry is there to read.
 */
#include "keldo_cli/failure.h"

#include "keldo_cli/text.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace keldo_cli
{

Failure::Failure(const Error& error) : Failure(error.message())
{
    if (auto cause = error.cause())
        chain_.push_back(*std::move(cause));
}

Failure Failure::in(std::string context) &&
{
    chain_.insert(chain_.begin(), std::move(context));
    return std::move(*this);
}

std::string Failure::line() const
{
    return fmt::format("{}", fmt::join(chain_, ": "));
}

std::string Failure::report() const
{
    const auto shown = [&](std::size_t i) { return text::neutralize_message(chain_[i]); };
    std::string out = "Error: " + shown(0);
    if (chain_.size() > 1)
        out += "\n\nCaused by:";
    if (chain_.size() == 2)
        out += "\n    " + shown(1);
    // Two or more causes are numbered from 0, so chain_[1] gets 0 and chain_[2] gets 1.
    for (std::size_t i = 1; chain_.size() > 2 && i < chain_.size(); ++i)
        out += fmt::format("\n{:>5}: {}", i - 1, shown(i));
    return out + '\n';
}

} // namespace keldo_cli
