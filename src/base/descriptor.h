#pragma once

#include <utility>

#include <unistd.h>

namespace base
{

// An open file, pipe or socket, closed with the value that holds it. Open every one with its close-on-exec flag: a
// child that inherits one keeps locks held and pipes open.
class Descriptor
{
public:
    Descriptor() = default;
    explicit Descriptor(int number) : number_(number) {}
    Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
    Descriptor& operator=(Descriptor&& other) noexcept
    {
        std::swap(number_, other.number_);
        return *this;
    }
    ~Descriptor() { close(); }

    void close()
    {
        if (number_ >= 0)
            ::close(std::exchange(number_, -1));
    }

    int number() const { return number_; }
    explicit operator bool() const { return number_ >= 0; }

private:
    int number_ = -1;
};

} // namespace base
