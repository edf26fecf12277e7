#pragma once

#include "base/hash.h"
#include "keldo_cli/payload/pczt/document.h"

#include <cstddef>
#include <optional>

namespace keldo_cli::payload::pczt
{

// From when the transaction may be on the chain. Nothing if one input knows only times and another only heights.
std::optional<std::uint32_t> lock_time_of(const Document& document);

// What is signed for each of a transaction's transparent inputs (ZIP 244). What the inputs have in common is hashed
// once.
class Digests
{
public:
    // Zeros stand for what the document leaves out.
    explicit Digests(const Document& document);

    // Whether the document has all that is hashed, in a version that is known here. Otherwise the digests still tell
    // two transactions apart, but they aren't those that signers sign.
    bool is_complete() const { return is_complete_; }

    // Covers what the input declares.
    base::Digest signed_by(std::size_t input) const;

    bool has_header_of(const Digests& other) const { return header_ == other.header_; }
    bool is_transaction_of(const Digests& other) const
    {
        return has_header_of(other) && inputs_ == other.inputs_ && all_outputs_ == other.all_outputs_ &&
               shielded_ == other.shielded_;
    }

private:
    base::Digest transparent(std::size_t input) const;

    const Document* document_;
    bool is_complete_;
    base::Digest header_, all_outputs_;
    Bytes inputs_;   // the four hashes over all inputs
    Bytes shielded_; // a hash for each pool
};

} // namespace keldo_cli::payload::pczt
