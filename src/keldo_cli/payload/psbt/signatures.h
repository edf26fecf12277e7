#pragma once

#include "base/hash.h"
#include "keldo_cli/payload/psbt/digests.h"
#include "keldo_cli/payload/psbt/document.h"

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <vector>

namespace keldo_cli::payload::psbt
{

// The script that a key has to stand in to spend an output, and how it is hashed.
struct Spending {
    base::Bytes script;
    bool witness = false;
};

// Judges the signatures that an answer adds to one input of the request: whether each is valid for this transaction,
// covers what the input declares, and is by a key that can spend the input.
class InputSignatures
{
public:
    // Everything given has to outlive this.
    InputSignatures(const Document& request, const Digests& digests, std::size_t number)
        : fields_(request.inputs[number]), transaction_(request.transaction), digests_(digests), number_(number)
    {
    }

    // One signature in a field of its own.
    Checked<void> check(ByteView key, ByteView signature) const;

    // What spends an input that became final: signatures, one at least, among other things.
    Checked<void> check_final(const Map& answer) const;

private:
    using Views = std::vector<ByteView>;

    Checked<void> check_type(std::uint8_t type, std::initializer_list<std::uint8_t> usual) const;

    // Each signature has to be by one of the keys: what spends an input doesn't say by which.
    Checked<void> check_ecdsa(const Views& signatures, const Views& keys, const std::optional<Spending>& spend) const;
    Checked<void> check_schnorr(const Views& signatures, const Views& keys, std::optional<base::Digest> leaf) const;

    Checked<void> check_key_path(ByteView signature) const;
    Checked<void> check_script_path(ByteView key_and_leaf, ByteView signature) const;
    Checked<void> check_final_script_path(Views items) const;

    const Map& fields_;
    const Transaction& transaction_;
    const Digests& digests_;
    std::size_t number_;
};

} // namespace keldo_cli::payload::psbt
