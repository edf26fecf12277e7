#pragma once

#include "base/hash.h"
#include "keldo_cli/payload/psbt/document.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace keldo_cli::payload::psbt
{

// What the last byte of a signature says that it covers.
namespace sighash
{
constexpr std::uint8_t whole = 0x00, all = 0x01, none = 0x02, single = 0x03, anyone_can_pay = 0x80;
}

// What is signed for each of a transaction's inputs. What the inputs have in common is hashed once.
class Digests
{
public:
    explicit Digests(const Document& document);

    const std::optional<Output>& spent(std::size_t input) const { return spent_[input]; }

    // The original form, for a script that was never part of a witness.
    base::Digest legacy(std::size_t input, ByteView script, std::uint8_t type) const;

    // BIP 143.
    base::Digest witness(std::size_t input, ByteView script, std::uint8_t type) const;

    // BIP 341, and BIP 342 for a spend by the script with this hash. Nothing if the digest covers a spent output that
    // isn't known.
    std::optional<base::Digest> taproot(std::size_t input, std::uint8_t type, std::optional<base::Digest> leaf) const;

private:
    const Transaction& transaction_;
    std::vector<std::optional<Output>> spent_;
    bool all_spent_known_ = true;
    base::Digest outpoints_, amounts_, scripts_, sequences_, outputs_;
};

base::Digest tagged_hash(std::string_view tag, ByteView message);

} // namespace keldo_cli::payload::psbt
