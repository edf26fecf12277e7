#pragma once

#include "base/descriptor.h"
#include "keldo_cli/error.h"

#include <chrono>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include <sys/types.h>

// The programs that this one starts.
namespace keldo_cli::process
{

// A running child, ended and waited for at the latest when it is destroyed.
class Child
{
public:
    explicit Child(pid_t id) : id_(id) {}
    Child(Child&& other) noexcept : id_(std::exchange(other.id_, 0)) {}
    ~Child() { (void)end(); }

    // Asks it to end, with the signal USR1, and kills it if it is still there a second later. Returns the same as
    // `wait`; 0 when there is nothing to end.
    IoResult<int> end();

    // Lets it run to its end, and returns its exit status, or minus the signal that ended it.
    IoResult<int> wait();

private:
    pid_t id_;
};

// What becomes of the child's error output; it may be read together with the other output, or kept until somebody asks
// for it.
enum class Errors : std::uint8_t { Shown, Dropped, Read, Kept };

// A child with this program's ends of the pipes that are its standard streams.
struct Piped {
    Child child;
    base::Descriptor input;
    base::Descriptor output;
    base::Descriptor errors; // only what is kept: as much as a pipe holds, without waiting for more
};

IoResult<Piped> start(const std::string& program, const std::vector<std::string>& arguments, Errors errors);

// Waits until a pipe can be read or written, as `event` says in the words of poll. False when that didn't come about in
// time, or when the job is cancelled.
IoResult<bool> wait_for(const base::Descriptor& pipe, short event, std::chrono::steady_clock::time_point deadline);

} // namespace keldo_cli::process
