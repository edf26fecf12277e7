#pragma once

#include "keldo_wire/cbor.h"

#include <algorithm>
#include <initializer_list>
#include <string>

// What tests need to change one thing in a valid record and see what is said of it.
namespace test
{

using keldo_wire::cbor::Value;

inline Value number(std::uint64_t value)
{
    return keldo_wire::cbor::Unsigned{value};
}

inline Value& untagged(Value& value)
{
    auto* const tag = value.as<keldo_wire::cbor::Tag>();
    return tag == nullptr ? value : untagged(tag->inner());
}

// The value that stands in a record under a path of keys; tags on the way are looked through.
inline Value& at(Value& record, std::initializer_list<std::uint64_t> keys)
{
    Value* value = &record;
    for (const auto key : keys) {
        value = &untagged(*value);
        if (auto* const items = value->as<keldo_wire::cbor::Array>())
            value = &items->at(key);
        else
            value = &std::ranges::find(*value->as<keldo_wire::cbor::Map>(), number(key), &keldo_wire::cbor::Entry::key)
                         ->value;
    }
    return *value;
}

inline void add(Value& record, Value key, Value value)
{
    untagged(record).as<keldo_wire::cbor::Map>()->push_back({std::move(key), std::move(value)});
}

inline void remove(Value& record, std::uint64_t key)
{
    std::erase_if(*untagged(record).as<keldo_wire::cbor::Map>(),
                  [&](const auto& entry) { return entry.key == number(key); });
}

template<class Outcome>
std::string message(const Outcome& outcome)
{
    return outcome ? "accepted" : outcome.error().message();
}

} // namespace test
