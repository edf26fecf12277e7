#pragma once

#include "base/bytes.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <memory>
#include <span>
#include <vector>

namespace base
{

// Overwrites memory in a way that the compiler doesn't optimise away.
void wipe(std::span<std::uint8_t> bytes);
void wipe(void* memory, std::size_t size);

// Compares secrets in a time that depends on their lengths alone.
bool equal_secrets(ByteView a, ByteView b);

// N secret bytes that wipe themselves. Copies are possible, because a key is used in several places, and each copy
// wipes itself too. Moving leaves nothing behind.
template<std::size_t N>
class Secret
{
public:
    Secret() = default;
    explicit Secret(std::span<const std::uint8_t, N> bytes) { std::copy(bytes.begin(), bytes.end(), bytes_.begin()); }
    Secret(const Secret&) = default;
    Secret& operator=(const Secret&) = default;
    Secret(Secret&& other) noexcept : bytes_(other.bytes_) { wipe(other.bytes_); }
    Secret& operator=(Secret&& other) noexcept
    {
        if (this != &other) {
            bytes_ = other.bytes_;
            wipe(other.bytes_);
        }
        return *this;
    }
    ~Secret() { wipe(bytes_); }

    static constexpr std::size_t size() { return N; }
    std::uint8_t* data() { return bytes_.data(); }
    const std::uint8_t* data() const { return bytes_.data(); }
    std::span<std::uint8_t, N> span() { return bytes_; }
    std::span<const std::uint8_t, N> view() const { return bytes_; }
    operator ByteView() const { return bytes_; }

private:
    std::array<std::uint8_t, N> bytes_{};
};

template<class T>
struct WipingAllocator {
    using value_type = T;
    WipingAllocator() = default;
    template<class U>
    WipingAllocator(const WipingAllocator<U>&)
    {
    }
    T* allocate(std::size_t count) { return std::allocator<T>{}.allocate(count); }
    void deallocate(T* memory, std::size_t count)
    {
        wipe(memory, count * sizeof(T));
        std::allocator<T>{}.deallocate(memory, count);
    }
    bool operator==(const WipingAllocator&) const = default;
};

// Secret bytes of any length. Every block that the vector ever held is wiped before it is released.
using SecretBytes = std::vector<std::uint8_t, WipingAllocator<std::uint8_t>>;

} // namespace base
