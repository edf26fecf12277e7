#pragma once

#include "keldo_cli/coordinator.h"
#include "keldo_cli/native_host/host.h"

#include <optional>
#include <string>

namespace keldo_cli::native_host
{

// Has the extension ask for the two words: it gets an event, and sends the words as a request of its own.
class NativePrompt final : public coordinator::SasPrompt
{
public:
    explicit NativePrompt(Host& host) : host_(host) {}

    Result<std::optional<std::string>> ask(std::size_t first, std::size_t second) override;
    Result<void> checked(const keldo_wire::Error* failure) override;

private:
    Host& host_;
    std::string confirmation_; // the request that brought the words and waits for its answer
};

} // namespace keldo_cli::native_host
