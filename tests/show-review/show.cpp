/*
 * Turns the JSON text of a signing request into the printed form of its review. The text is read
 * into a record, its hex members become bytes, and a table picks the decoder by chain, kind and,
 * for some chains, key size. The decoder puts the review into a store that lives for this one
 * call, from which it is taken at once and printed. Bad hex, an unlisted kind and a decoder's
 * refusal come back as error text.
 */
#include "tests/show-review/show.h"

#include "base/hex.h"
#include "base/json_record.h"
#include "keldo_decode/review/store.h"

#include <algorithm>

#include <fmt/format.h>

namespace test
{
namespace
{

using namespace keldo_decode::review;

struct Prepare {
    std::string chain;
    std::string kind;
    std::string payload_hex;
    std::string public_key_hex;
    std::string path;
    std::optional<std::uint64_t> chain_id;
    std::optional<std::string> near_account_id;

    static const base::json::Record record;
};

constexpr base::json::Field fields[] = {
    base::json::field<&Prepare::chain>("chain"),
    base::json::field<&Prepare::kind>("kind"),
    base::json::field<&Prepare::payload_hex>("payloadHex"),
    base::json::field<&Prepare::public_key_hex>("publicKeyHex"),
    base::json::field<&Prepare::path>("path"),
    base::json::field<&Prepare::chain_id>("chainId"),
    base::json::field<&Prepare::near_account_id>("nearAccountId"),
};

constinit const base::json::Record Prepare::record{"request", fields};

struct Kind {
    std::string_view chain;
    std::string_view kind;
    // A pointer to a member function, so one table can lead to decoders that share these
    // parameters; each returns the id under which the store holds the review.
    keldo_decode::Result<std::uint64_t> (ReviewStore::*decode)(const Request& request, std::uint64_t now);
    // Zero matches a public key of any size.
    std::size_t key_size = 0; // for a chain with keys of several sizes
};

// The first matching row wins, so rows with the same chain and kind must differ in key size. A
// "sui" key of 33 bytes passes over the 32-byte row and takes the next; one of 64 bytes matches
// neither and is refused as unsupported.
constexpr Kind kinds[] = {
    {"solana", "transaction", &ReviewStore::decode_solana_message},
    {"sui", "transaction", &ReviewStore::decode_sui, 32},
    {"sui", "transaction", &ReviewStore::decode_sui_p256, 33},
    {"ethereum", "transaction", &ReviewStore::decode_ethereum_request},
    {"ethereum", "typedData", &ReviewStore::decode_eip712},
    {"near", "transaction", &ReviewStore::decode_near},
    {"near", "nep413", &ReviewStore::decode_near_nep413},
    {"cosmos", "direct", &ReviewStore::decode_cosmos_direct},
    {"cosmos", "amino", &ReviewStore::decode_cosmos_amino},
};

// Both lists are indexed by an enumerator's number, so they must keep the order of their enums.
constexpr std::string_view completeness_names[] = {"Complete", "Partial", "Undecoded"};
constexpr std::string_view level_names[] = {"warning", "danger"};

} // namespace

std::string show(const Review& review)
{
    auto out =
        fmt::format("{}\ncompleteness: {}\ndigest: {}\n", review.title,
                    completeness_names[static_cast<std::size_t>(review.completeness())], base::hex(review.digest()));
    for (const auto& flag : review.flags)
        out += fmt::format("{}: {}\n", level_names[static_cast<std::size_t>(flag.level)], flag.text);
    if (review.notice)
        out += fmt::format("notice: {}\n", *review.notice);
    for (const auto& row : review.rows.fields())
        out += fmt::format("[{}{}] {}: {}\n", row.decoded ? "decoded" : "raw", row.own ? ", own" : "", row.label,
                           row.value);
    return out;
}

std::expected<std::string, std::string> show_review(std::string_view text)
{
    const auto prepare = TRY(base::json::from_text<Prepare>(text));
    const auto payload = base::unhex(prepare.payload_hex);
    const auto public_key = base::unhex(prepare.public_key_hex);
    // Checked before the decoder is chosen, because that choice looks at the key's size in bytes.
    if (!payload || !public_key)
        return std::unexpected("expected even-length hexadecimal bytes");
    const auto* kind = std::ranges::find_if(kinds, [&](const Kind& known) {
        return known.chain == prepare.chain && known.kind == prepare.kind &&
               (known.key_size == 0 || known.key_size == public_key->size());
    });
    if (kind == std::end(kinds))
        return std::unexpected("unsupported signing kind for chain");

    ReviewStore store(1);
    // The payload counts as typed if its first byte is 2; the test for emptiness must come first,
    // since front() needs an element.
    const auto id = (store.*kind->decode)({.payload = *payload,
                                           .account = {prepare.path, *public_key},
                                           .chain_id = prepare.chain_id,
                                           .is_typed = !payload->empty() && payload->front() == 2,
                                           .near_account_id = prepare.near_account_id.value_or("")},
                                          0);
    if (!id)
        return std::unexpected(id.error().message());
    // Taken at the same time, 0, at which it was stored, so no time passes for the store in
    // between.
    return show(store.take(*id, 0).value());
}

} // namespace test
