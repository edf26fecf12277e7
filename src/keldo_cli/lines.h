#pragma once

#include "base/bytes.h"
#include "keldo_cli/error.h"

#include <cstddef>
#include <functional>
#include <span>
#include <string>
#include <string_view>

namespace keldo_cli
{

// Cuts the bytes of a source into lines, as they come.
class Lines
{
public:
    // Gives some of the bytes that follow, or none at their end.
    using Source = std::function<IoResult<std::size_t>(std::span<std::uint8_t> buffer)>;

    Lines(Source source, std::size_t longest) : source_(std::move(source)), longest_(longest) {}

    // The next line with its line break, or an empty text after the last one. Of a line that is longer than `longest`,
    // one byte more than that.
    IoResult<std::string> next();

private:
    Source source_;
    std::size_t longest_;
    base::Bytes buffer_ = base::Bytes(8192);
    std::string_view unread_;
};

} // namespace keldo_cli
