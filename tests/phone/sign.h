#pragma once

#include "base/bytes.h"
#include "keldo_wire/qr.h"
#include "tests/phone/accounts.h"
#include "tests/phone/link.h"

#include <string>

namespace phone
{

struct Answer {
    keldo_wire::qr::UrMessage message;
    std::string done; // what the phone did, in a few words
};

// Does what a request asks for, or says why this phone can't.
Outcome<Answer> answer(keldo_wire::qr::UrType type, base::ByteView body, const Choice& choice = {});

} // namespace phone
