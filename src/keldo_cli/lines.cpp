/*
 * Builds each line from pieces of a shared buffer, refilled only once its unread bytes are used
 * up.
 */
#include "keldo_cli/lines.h"

#include <algorithm>

namespace keldo_cli
{

IoResult<std::string> Lines::next()
{
    std::string line;
    while (!line.ends_with('\n') && line.size() <= longest_) {
        if (unread_.empty())
            unread_ = base::text_of(base::ByteView(buffer_).first(TRY(source_(buffer_))));
        if (unread_.empty())
            break;
        // With a limit of 4, "abcdefg" gives "abcde". Taking the minimum before adding 1 keeps
        // npos from wrapping to 0.
        const auto piece = unread_.substr(0, std::min(unread_.find('\n'), longest_ - line.size()) + 1);
        line += piece;
        unread_.remove_prefix(piece.size());
    }
    return line;
}

} // namespace keldo_cli
