#pragma once

#include <memory>
#include <optional>
#include <utility>

namespace quorvant::registry
{

// Two layers of a registry: what one request brings along, and behind it what the program knows by itself.
template<class Registry>
class LayeredRegistry
{
public:
    explicit LayeredRegistry(std::shared_ptr<const Registry> base, std::optional<Registry> request = {})
        : request_(std::move(request)), base_(std::move(base))
    {
    }

    // Asks the request's layer first. The query returns an optional or a pointer: something that can be empty.
    template<class Query>
    auto lookup(Query&& query) const
    {
        if (request_) {
            if (auto answer = query(*request_))
                return answer;
        }
        return query(*base_);
    }

private:
    std::optional<Registry> request_;
    std::shared_ptr<const Registry> base_;
};

} // namespace quorvant::registry
