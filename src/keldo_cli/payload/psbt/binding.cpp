#include "keldo_cli/payload/psbt/binding.h"

#include "base/result.h"
#include "keldo_cli/payload/psbt/digests.h"
#include "keldo_cli/payload/psbt/document.h"
#include "keldo_cli/payload/psbt/signatures.h"

#include <algorithm>
#include <memory>
#include <ranges>

namespace keldo_cli::payload::psbt
{
namespace
{

std::unexpected<std::string_view> refuse(std::string_view why)
{
    return std::unexpected(why);
}

bool same(std::optional<ByteView> a, std::optional<ByteView> b)
{
    return a.has_value() == b.has_value() && (!a || base::equal(*a, *b));
}

// Whether a key consists of this type alone, as it does for types of which there is only one field.
bool is(ByteView key, std::uint8_t type)
{
    return key.size() == 1 && key.front() == type;
}

bool is_final(const Map& input)
{
    return input.find(input::final_script) || input.find(input::final_witness);
}

// Whether a field may be left out once its input is final. The fields for the spent output and the final scripts have
// to stay, and so do fields of types that aren't known here.
bool goes_when_final(ByteView key)
{
    constexpr std::uint8_t last_preimage = 0x0d, last_taproot = 0x18;
    const auto type = key.front();
    return (type >= input::partial_signature && type <= last_preimage) ||
           (type >= input::taproot_key_signature && type <= last_taproot);
}

bool finalises(const Map& asked, const Map& returned)
{
    return is_final(returned) && !is_final(asked);
}

constexpr std::string_view changed = "PSBT response changed original transaction or review metadata";

// The signatures of others have to stay. They may be missing only where an input became final, because then its final
// scripts hold the signatures.
Checked<void> check_kept(const Map& asked, const Map& returned)
{
    for (const auto& [key, value] : asked) {
        const auto* const signature = signature_field(key);
        const auto now = returned.find(key);
        if (signature != nullptr && !same(now, value) && (now || !finalises(asked, returned)))
            return refuse(signature->missed);
    }
    for (const auto type : {input::final_script, input::final_witness})
        if (is_final(asked) && !same(asked.find(type), returned.find(type)))
            return refuse(changed);
    return {};
}

template<class MayDiffer>
bool same_entries(const Map& asked, const Map& returned, MayDiffer may_differ)
{
    const auto has_all = [&](const Map& some, const Map& others) {
        return std::ranges::all_of(some, [&](const Map::Entry& entry) {
            return same(others.find(entry.first), entry.second) || may_differ(entry.first);
        });
    };
    return has_all(asked, returned) && has_all(returned, asked);
}

bool same_input(const Map& asked, const Map& returned)
{
    return same_entries(asked, returned, [&](ByteView key) {
        if (is(key, input::sequence)) // compared as part of the transaction; the usual one may be left out
            return true;
        const bool is_final_field = is(key, input::final_script) || is(key, input::final_witness);
        if (returned.find(key))
            return signature_field(key) != nullptr || (is_final_field && finalises(asked, returned));
        return finalises(asked, returned) && goes_when_final(key);
    });
}

// A signer forbids changes to what its signatures cover: it may clear the first two flags, which allow changes, and set
// the third, which tells of a signature over a single output.
bool may_become(ByteView asked, ByteView returned)
{
    constexpr std::uint8_t open = 3, has_single = 4;
    const auto flags = [](ByteView value) { return value.empty() ? 0 : value.front(); };
    const auto cleared = flags(asked) & ~flags(returned), set = flags(returned) & ~flags(asked);
    return asked.size() <= 1 && returned.size() <= 1 && (cleared & ~open) == 0 && (set & ~has_single) == 0;
}

// Compares what is left after the transaction and the signatures of others. Only what honest signers change may differ:
// they write that the document has the usual version, and leave out whose keys the outputs have once all inputs are
// final.
bool same_description(const Document& asked, const Document& returned)
{
    const auto flags = [](const Document& document) {
        return document.global.find(global::modifiable).value_or(ByteView());
    };
    const bool all_final = std::ranges::all_of(returned.inputs, is_final);
    const auto same_output = [&](const Map& one, const Map& other) {
        return same_entries(one, other, [&](ByteView key) {
            return all_final && !other.find(key) &&
                   (key.front() == output::derivation || key.front() == output::taproot_derivation);
        });
    };
    return same_entries(asked.global, returned.global,
                        [](ByteView key) { return is(key, global::version) || is(key, global::modifiable); }) &&
           may_become(flags(asked), flags(returned)) && std::ranges::equal(asked.inputs, returned.inputs, same_input) &&
           std::ranges::equal(asked.outputs, returned.outputs, same_output);
}

// Whether the new signatures could be verified.
Checked<bool> check_answer(const Document& asked, ByteView answer, Arrival arrival)
{
    const auto returned = TRY(Document::read(answer));
    if (asked.inputs.size() != returned.inputs.size())
        return refuse("PSBT input count changed");
    for (std::size_t i = 0; i < asked.inputs.size(); ++i)
        TRY(check_kept(asked.inputs[i], returned.inputs[i]));
    if (!same(asked.transaction, returned.transaction) ||
        (arrival == Arrival::Codes && !same_description(asked, returned)))
        return refuse(changed);

    std::size_t added = 0;
    bool is_verified = true;
    const Digests digests(asked);
    for (std::size_t i = 0; i < asked.inputs.size(); ++i) {
        InputSignatures signatures(asked, returned, digests, i);
        for (const auto& [key, value] : returned.inputs[i])
            if (signature_field(key) != nullptr && !asked.inputs[i].find(key))
                TRY(signatures.check(key, value));
        if (finalises(asked.inputs[i], returned.inputs[i]))
            TRY(signatures.check_final());
        added += signatures.added();
        is_verified = is_verified && signatures.is_verified();
    }
    if (added == 0)
        return refuse("PSBT response contains no new signature");
    return is_verified;
}

// The document borrows from the bytes, so the two stay in one place.
struct Sent {
    base::Bytes bytes;
    Document document;
};

} // namespace

Checked<CheckDocument> read_request(base::Bytes request)
{
    const auto sent = std::make_shared<Sent>(std::move(request));
    sent->document = TRY(Document::read(sent->bytes));
    return [sent](ByteView answer, Arrival arrival) -> std::expected<bool, std::string> {
        const auto checked = check_answer(sent->document, answer, arrival);
        return checked ? std::expected<bool, std::string>(*checked) : std::unexpected(std::string(checked.error()));
    };
}

} // namespace keldo_cli::payload::psbt
