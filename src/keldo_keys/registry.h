#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

// How the keys of a vault are derived. Its accounts are meant to withstand quantum computers.
namespace keldo_keys::registry
{

// The drafts that this build follows. Each label names the revision of its draft, because another revision derives
// other keys. No revision is fixed yet, so zeros stand in their places.
inline constexpr std::string_view pqhd_label = "pqhd-draft-v0.1.0@0000000000000000000000000000000000000000"
                                               ";pqseed@0000000000000000000000000000000000000000";
inline constexpr std::string_view nep649_label = "nep-0649-draft@0000000000000000000000000000000000000000";

struct Pqhd {
    std::string label;
    std::uint32_t coin_type;
    bool operator==(const Pqhd&) const = default;
};

struct SecpDerived {
    std::string label;
    bool from_secp256k1; // such a key is as weak as the one that it is derived from
    bool operator==(const SecpDerived&) const = default;
};

struct Nep649 {
    std::string label;
    std::vector<std::uint32_t> indices;
    bool operator==(const Nep649&) const = default;
};

using DerivationScheme = std::variant<Pqhd, SecpDerived, Nep649>;

// The derivation scheme of each path. Paths are compared as texts.
class SchemeRegistry
{
public:
    SchemeRegistry(std::map<std::string, DerivationScheme, std::less<>> schemes) : schemes_(std::move(schemes)) {}

    const DerivationScheme* get(std::string_view path) const
    {
        const auto found = schemes_.find(path);
        return found == schemes_.end() ? nullptr : &found->second;
    }

private:
    std::map<std::string, DerivationScheme, std::less<>> schemes_;
};

} // namespace keldo_keys::registry
