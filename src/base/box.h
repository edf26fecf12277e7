#pragma once

#include <memory>
#include <utility>

namespace base
{

// A value on the heap that copies and compares like one in place, so that a type can hold values of its own kind.
template<class T>
class Box
{
public:
    Box() : value_(std::make_unique<T>()) {}
    Box(T value) : value_(std::make_unique<T>(std::move(value))) {}
    Box(const Box& other) : value_(std::make_unique<T>(*other.value_)) {}
    Box(Box&& other) noexcept = default;
    Box& operator=(Box other) noexcept
    {
        std::swap(value_, other.value_);
        return *this;
    }
    ~Box() = default;

    T& operator*() { return *value_; }
    const T& operator*() const { return *value_; }
    T* operator->() { return value_.get(); }
    const T* operator->() const { return value_.get(); }

    bool operator==(const Box& other) const { return *value_ == *other.value_; }

private:
    std::unique_ptr<T> value_;
};

} // namespace base
