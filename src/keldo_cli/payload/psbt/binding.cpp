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

// In what words a signature is missed.
struct SignatureField {
    std::uint8_t type;
    std::string_view missed;
};
constexpr SignatureField signature_fields[] = {
    {input::partial_signature, "existing PSBT signature removed or changed"},
    {input::taproot_script_signature, "existing PSBT taproot signature removed or changed"},
    {input::taproot_key_signature, "existing PSBT taproot key signature removed or changed"},
};

const SignatureField* signature_field(ByteView key)
{
    const auto* const field = std::ranges::find(signature_fields, key.front(), &SignatureField::type);
    return field == std::end(signature_fields) ? nullptr : field;
}

bool is_final(const Map& input)
{
    return input.find(input::final_script) || input.find(input::final_witness);
}

// What is left out once an input is final: everything but what it spends, what spends it, and what others wrote.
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

// The signatures that were there have to stay, unless the input became final.
Checked<void> check_kept_signatures(const Map& asked, const Map& returned)
{
    for (const auto& [key, value] : asked) {
        const auto* const signature = signature_field(key);
        const auto now = returned.find(key);
        if (signature != nullptr && !same(now, value) && (now || !finalises(asked, returned)))
            return refuse(signature->missed);
    }
    return {};
}

// Whether one field of an input may be in only one of the two documents.
bool may_differ(const Map& asked, const Map& returned, ByteView key)
{
    const bool final_field = key.size() == 1 && (key[0] == input::final_script || key[0] == input::final_witness);
    if (returned.find(key))
        return signature_field(key) != nullptr || (final_field && finalises(asked, returned));
    return finalises(asked, returned) && goes_when_final(key);
}

bool same_inputs(const Map& asked, const Map& returned)
{
    const auto has_all = [&](const Map& some, const Map& others) {
        return std::ranges::all_of(some, [&](const Map::Entry& entry) {
            const auto other = others.find(entry.first);
            return other ? base::equal(*other, entry.second) : may_differ(asked, returned, entry.first);
        });
    };
    return has_all(asked, returned) && has_all(returned, asked);
}

// A signer has to close what its signatures cover: it clears the first two flags, and may set the third.
bool may_become(ByteView asked, ByteView returned)
{
    constexpr std::uint8_t open = 3, has_single = 4;
    const auto flags = [](ByteView value) { return value.empty() ? 0 : value.front(); };
    const auto cleared = flags(asked) & ~flags(returned), set = flags(returned) & ~flags(asked);
    return asked.size() <= 1 && returned.size() <= 1 && (cleared & ~open) == 0 && (set & ~has_single) == 0;
}

bool same_entries(const Map& asked, const Map& returned, std::optional<std::uint8_t> without = {})
{
    const auto counts = [&](const Map::Entry& entry) { return entry.first.size() != 1 || entry.first[0] != without; };
    return std::ranges::equal(asked | std::views::filter(counts), returned | std::views::filter(counts),
                              [](const Map::Entry& a, const Map::Entry& b) {
                                  return base::equal(a.first, b.first) && base::equal(a.second, b.second);
                              });
}

bool same_global(const Map& asked, const Map& returned)
{
    if (asked.find(global::unsigned_transaction))
        return same_entries(asked, returned);
    const auto flags = [](const Map& map) { return map.find(global::modifiable).value_or(ByteView()); };
    return same_entries(asked, returned, global::modifiable) && may_become(flags(asked), flags(returned));
}

Checked<void> check_answer(const Document& asked, ByteView answer)
{
    const auto returned = TRY(Document::read(answer));
    if (asked.inputs.size() != returned.inputs.size())
        return refuse("PSBT input count changed");
    for (std::size_t i = 0; i < asked.inputs.size(); ++i)
        TRY(check_kept_signatures(asked.inputs[i], returned.inputs[i]));
    if (!same_global(asked.global, returned.global) ||
        !std::ranges::equal(asked.inputs, returned.inputs, same_inputs) ||
        !std::ranges::equal(asked.outputs, returned.outputs,
                            [](const Map& a, const Map& b) { return same_entries(a, b); }))
        return refuse("PSBT response changed original transaction or review metadata");

    std::size_t added = 0;
    const Digests digests(asked);
    for (std::size_t i = 0; i < asked.inputs.size(); ++i) {
        const InputSignatures signatures(asked, digests, i);
        for (const auto& [key, value] : returned.inputs[i]) {
            if (signature_field(key) == nullptr || asked.inputs[i].find(key))
                continue;
            TRY(signatures.check(key, value));
            ++added;
        }
        if (!finalises(asked.inputs[i], returned.inputs[i]))
            continue;
        TRY(signatures.check_final(returned.inputs[i]));
        ++added;
    }
    if (added == 0)
        return refuse("PSBT response contains no new signature");
    return {};
}

// The document borrows from the bytes, so the two stay in one place.
struct Sent {
    base::Bytes bytes;
    Document document;
};

} // namespace

Checked<CheckAnswer> read_request(base::Bytes request)
{
    const auto sent = std::make_shared<Sent>(std::move(request));
    sent->document = TRY(Document::read(sent->bytes));
    return [sent](ByteView answer) { return check_answer(sent->document, answer); };
}

} // namespace keldo_cli::payload::psbt
