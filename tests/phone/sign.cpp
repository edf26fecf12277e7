#include "tests/phone/sign.h"

#include <fmt/format.h>

namespace phone
{

Outcome<Answer> answer(keldo_wire::qr::UrType type, base::ByteView)
{
    return trouble(fmt::format("this phone has no answer to a {}", type.as_str()));
}

} // namespace phone
