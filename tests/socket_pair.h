#pragma once

#include "base/descriptor.h"

#include <stdexcept>
#include <utility>

#include <sys/socket.h>

namespace test
{

// The two ends of a connection within this machine.
inline std::pair<base::Descriptor, base::Descriptor> socket_pair(int flags = 0)
{
    int ends[2];
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | flags, 0, ends) != 0)
        throw std::runtime_error("no sockets");
    return {base::Descriptor(ends[0]), base::Descriptor(ends[1])};
}

} // namespace test
