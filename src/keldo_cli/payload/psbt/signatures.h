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

// A field that holds a signature, and the refusal of an answer that lacks or changes an earlier one.
struct SignatureField {
    std::uint8_t type;
    std::string_view missed;
};
const SignatureField* signature_field(ByteView key);

// Judges the signatures that an answer adds to one input of the request: whether each is valid for this transaction,
// covers what the input declares, and is by a key that can spend the input.
class InputSignatures
{
public:
    // Everything given has to outlive this.
    InputSignatures(const Document& request, const Document& answer, const Digests& digests, std::size_t number)
        : request_(request.inputs[number]),
          answer_(answer.inputs[number]),
          transaction_(request.transaction),
          digests_(digests),
          number_(number)
    {
    }

    // One signature in a field of its own.
    Checked<void> check(ByteView key, ByteView signature);

    // The signatures in what spends an input that became final. The earlier ones are among them.
    Checked<void> check_final();

    std::size_t added() const { return added_; }

    // False if the request doesn't say what is spent, because then nobody here can tell what was signed.
    bool is_verified() const { return is_verified_; }

private:
    using Views = std::vector<ByteView>;

    // A script from the answer or the request. It doesn't matter which, because the spent output holds the script's
    // hash.
    std::optional<ByteView> script(std::uint8_t type) const;

    // Counts the new ones among the signatures of a final input. Earlier ones may be missing if there are as many as
    // the script needs.
    Checked<void> count_final(Views signatures, ByteView script);

    Checked<void> check_type(std::uint8_t type, std::initializer_list<std::uint8_t> usual) const;

    // Each signature has to be by a different key. What spends an input doesn't say which key made which signature.
    Checked<void> check_ecdsa(const Views& signatures, const Views& keys, const std::optional<Spending>& spend) const;
    Checked<void> check_schnorr(const Views& signatures, const Views& keys, std::optional<base::Digest> leaf);

    Checked<void> check_key_path(ByteView signature);
    Checked<void> check_script_path(ByteView key_and_leaf, ByteView signature);
    Checked<void> check_final_script_path(Views items);

    const Map &request_, &answer_;
    const Transaction& transaction_;
    const Digests& digests_;
    std::size_t number_;
    std::size_t added_ = 0;
    bool is_verified_ = true;
};

} // namespace keldo_cli::payload::psbt
