#pragma once

#include "base/hash.h"
#include "keldo_cli/payload/pczt/document.h"

#include <cstddef>
#include <expected>
#include <string_view>

namespace keldo_cli::payload::pczt
{

// What signatures of a transaction's transparent inputs are over (ZIP 244). What they have in common is hashed once.
class Digests
{
public:
    // Refuses a document that doesn't hold the whole transaction yet: some signers would complete it.
    static std::expected<Digests, std::string_view> of(const Document& document);

    // Covers what the input declares.
    base::Digest signed_by(std::size_t input) const;

private:
    explicit Digests(const Document& document) : document_(&document) {}

    base::Digest transparent(std::size_t input) const;

    const Document* document_;
    Bytes before_, after_; // the parts around the transparent one
    Bytes inputs_;         // the four hashes over all inputs
    base::Digest all_outputs_{};
};

} // namespace keldo_cli::payload::pczt
