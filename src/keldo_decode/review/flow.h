#pragma once

#include "base/bytes.h"
#include "keldo_decode/error.h"
#include "keldo_decode/review.h"
#include "keldo_keys/registry.h"
#include "keldo_multisig/registry.h"

#include <optional>
#include <string>
#include <string_view>
#include <utility>

// The way that every request takes to its review. What differs between the kinds of requests stands in an `Entry`.
namespace keldo_decode::review
{

struct VaultAccount {
    VaultId id;
    keldo_keys::registry::SchemeRegistry schemes;
};

struct AccountRef {
    std::string_view path = {};
    base::ByteView public_key = {};
    const VaultAccount* vault = nullptr; // for the accounts of a vault
};

// What a caller asks to have reviewed.
struct Request {
    base::ByteView payload; // as the phone is to get it
    AccountRef account = {};
    VaultId vault_id{};

    // What the signing request says beside the payload, for the chains that ask for it.
    std::optional<std::uint64_t> chain_id = {}; // of Ethereum and its kin
    bool is_typed = false;                 // an Ethereum transaction with a type in front, which only the newer have
    std::string_view near_account_id = {}; // the account that a message of NEAR is signed for
    const keldo_multisig::registry::MultisigRegistry* multisigs = nullptr; // of Safes, when any are known
};

// The accounts that may sign a kind of request.
struct Accounts {
    std::string_view chain; // as exported accounts name them
    std::string_view key_scheme;

    // Whether a vault's key may sign; without this function, none may. The text follows the key's path in the refusal.
    bool (*takes_vault_key)(const keldo_keys::registry::DerivationScheme& scheme) = nullptr;
    std::string_view refused_vault_key = {};
};

inline constexpr std::size_t longest_payload = 4'194'304;

// One kind of request. `Document` is what its payload is read as.
template<class Document, class Asked = Request>
struct Entry {
    ChainKind chain;
    Accounts accounts;

    Result<Document> (*read)(const Asked& request);

    // Writes a document as it is signed. A payload that differs from that in any byte is refused with the text. Both
    // are absent where the reader itself takes only one form.
    base::Bytes (*write)(const Document& document) = nullptr;
    std::string_view not_canonical = {};

    // What exactly the phone signs; refuses an account that isn't among the document's signers.
    Result<SignPayload> (*sign)(const Document& document, const Asked& request);

    // Fills in the title, the rows and the flags, and whatever else the chain knows.
    Result<void> (*show)(const Document& document, const Asked& request, Review& review);
};

Result<void> check_size(base::ByteView payload);
Result<KeyRef> find_key(const Accounts& accounts, const Request& request);

template<class Document>
struct Examined {
    Document document;
    SignPayload sign;
};

// Reads a request's payload, and works out what exactly the phone signs.
template<class Document, class Asked>
Result<Examined<Document>> examine(const Entry<Document, Asked>& entry, const Asked& request)
{
    auto document = TRY(entry.read(request));
    if (entry.write != nullptr && !base::equal(entry.write(document), request.payload))
        return malformed(std::string(entry.not_canonical));
    auto sign = TRY(entry.sign(document, request));
    return Examined<Document>{std::move(document), std::move(sign)};
}

template<class Document, class Asked>
Result<Review> run(const Entry<Document, Asked>& entry, const Asked& request)
{
    TRY(check_size(request.payload));
    auto key = TRY(find_key(entry.accounts, request));
    auto [document, sign] = TRY(examine(entry, request));
    Review review{.chain = entry.chain, .key = std::move(key), .sign = std::move(sign), .vault_id = request.vault_id};
    TRY(entry.show(document, request, review));
    review.title = one_line(review.title);
    return review;
}

} // namespace keldo_decode::review
