#include "keldo_cli/failure.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace keldo_cli
{
namespace
{

std::string indented(std::string_view text, std::size_t columns)
{
    std::string out;
    for (const char c : text) {
        out += c;
        if (c == '\n')
            out.append(columns, ' ');
    }
    return out;
}

} // namespace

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
    std::string out = fmt::format("Error: {}", message());
    if (chain_.size() > 1)
        out += "\n\nCaused by:";
    if (chain_.size() == 2)
        out += fmt::format("\n    {}", indented(chain_[1], 4));
    for (std::size_t i = 1; chain_.size() > 2 && i < chain_.size(); ++i)
        out += fmt::format("\n{:>5}: {}", i - 1, indented(chain_[i], 7));
    return out + '\n';
}

} // namespace keldo_cli
