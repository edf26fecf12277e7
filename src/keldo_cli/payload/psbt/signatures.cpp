#include "keldo_cli/payload/psbt/signatures.h"

#include "base/result.h"
#include "base/secp256k1.h"
#include "keldo_cli/payload/compact_size.h"
#include "keldo_cli/payload/script.h"

#include <algorithm>
#include <iterator>
#include <string_view>
#include <vector>

namespace keldo_cli::payload::psbt
{
namespace
{

namespace secp256k1 = base::secp256k1;
using base::Bytes;
using base::Digest;

constexpr std::unexpected malformed(std::string_view("an added PSBT signature is malformed"));
constexpr std::unexpected stranger(std::string_view("an added PSBT signature is by a key that can't spend its input"));
constexpr std::unexpected another(std::string_view("an added PSBT signature isn't for this transaction"));
constexpr std::unexpected unknown(std::string_view("an input is signed of which the PSBT doesn't say what it spends"));
constexpr std::unexpected nothing(std::string_view("PSBT response contains no new signature"));

std::vector<ByteView> witness_items(ByteView witness)
{
    std::vector<ByteView> items;
    base::Cursor rest(witness);
    for (auto left = compact_size::take(rest).value_or(0); left > 0; --left) {
        const auto item = compact_size::take_sized(rest);
        if (!item)
            break;
        items.push_back(*item);
    }
    return items;
}

// The script that a key has to stand in to spend an output, and how it is hashed.
struct Spending {
    Bytes script;
    bool witness = false;
};

std::optional<Spending> spending(const Map& input, ByteView spent)
{
    const auto script = script::behind_hash(spent, input.find(input::redeem_script));
    if (!script)
        return std::nullopt;
    if (script::has_form(*script, {0, 20}, 22)) {
        Bytes code{0x76, 0xa9};
        base::append(code, script->subspan(1));
        code.insert(code.end(), {0x88, 0xac});
        return Spending{std::move(code), true};
    }
    if (script::has_form(*script, {0, 32}, 34)) {
        const auto inner = input.find(input::witness_script);
        if (!inner || !base::equal(base::sha256(*inner), script->subspan(2)))
            return std::nullopt;
        return Spending{base::copy(*inner), true};
    }
    return Spending{base::copy(*script)};
}

bool is_taproot(ByteView script)
{
    return script::has_form(script, {0x51, 32}, 34);
}

// Whether the output that is spent allows a script, which the control block proves.
bool allows(ByteView output_key, ByteView control, const Digest& leaf)
{
    if (control.size() < 33 || (control.size() - 33) % 32 != 0 || control.size() > 33 + 32 * 128)
        return false;
    auto node = leaf;
    for (auto path = control.subspan(33); !path.empty(); path = path.subspan(32)) {
        const auto other = base::to_array<32>(path);
        Bytes pair;
        base::append(pair, std::min(node, other));
        base::append(pair, std::max(node, other));
        node = tagged_hash("TapBranch", pair);
    }
    const auto internal_key = base::to_array<32>(control.subspan(1));
    auto tweak = base::copy(internal_key);
    base::append(tweak, node);
    return secp256k1::is_moved(base::to_array<32>(output_key), (control[0] & 1) != 0, internal_key,
                               tagged_hash("TapTweak", tweak));
}

Digest leaf_hash(std::uint8_t version, ByteView script)
{
    Bytes leaf{version};
    compact_size::put_sized(leaf, script);
    return tagged_hash("TapLeaf", leaf);
}

// What spends an input holds signatures among other things, and doesn't say whose they are. Each has to pass with one
// of the keys.
template<class Check>
Checked<void> check_all(const std::vector<ByteView>& signatures, const std::vector<ByteView>& keys, Check check)
{
    constexpr std::size_t most_checks = 400; // twenty signatures by twenty keys, the most that a script can ask for
    if (signatures.empty() || signatures.size() * keys.size() > most_checks)
        return nothing;
    for (const auto signature : signatures) {
        Checked<void> checked = stranger;
        for (std::size_t i = 0; i < keys.size() && (i == 0 || !checked); ++i)
            checked = check(keys[i], signature);
        TRY(checked);
    }
    return {};
}

std::vector<ByteView> of_size(const std::vector<ByteView>& items, std::initializer_list<std::size_t> sizes)
{
    std::vector<ByteView> found;
    std::ranges::copy_if(items, std::back_inserter(found),
                         [&](ByteView item) { return std::ranges::find(sizes, item.size()) != sizes.end(); });
    return found;
}

} // namespace

Checked<void> InputSignatures::check(ByteView key, ByteView signature) const
{
    if (!digests_.spent(number_))
        return unknown;
    switch (key.front()) {
    case input::partial_signature:
        return check_ecdsa(key.subspan(1), signature);
    case input::taproot_key_signature:
        return check_key_path(signature);
    default:
        return check_script_path(key.subspan(1), signature);
    }
}

Checked<void> InputSignatures::check_key_path(ByteView signature) const
{
    const auto script = digests_.spent(number_)->script;
    if (!is_taproot(script))
        return stranger;
    return check_schnorr(script.subspan(2), signature, std::nullopt);
}

Checked<void> InputSignatures::check_type(std::uint8_t type, std::initializer_list<std::uint8_t> usual) const
{
    const auto declared = fields_.find(input::sighash_type);
    const bool expected = declared ? declared->size() == 4 && base::read_little_endian<std::uint32_t>(*declared) == type
                                   : std::ranges::find(usual, type) != usual.end();
    const bool has_no_output = (type & 3) == sighash::single && number_ >= transaction_.outputs.size();
    if (!expected || has_no_output)
        return std::unexpected(std::string_view("an added PSBT signature doesn't cover what its input declares"));
    return {};
}

Checked<void> InputSignatures::check_ecdsa(ByteView key, ByteView signature) const
{
    if (signature.empty())
        return malformed;
    const auto type = signature.back();
    TRY(check_type(type, {sighash::all}));
    const auto compact = secp256k1::parse_der_signature(signature.first(signature.size() - 1));
    if (!compact)
        return malformed;
    const auto spend =
        is_taproot(digests_.spent(number_)->script) ? std::nullopt : spending(fields_, digests_.spent(number_)->script);
    if (!spend || !script::can_spend(key, spend->script))
        return stranger;
    const auto digest =
        spend->witness ? digests_.witness(number_, spend->script, type) : digests_.legacy(number_, spend->script, type);
    if (!secp256k1::verify(*compact, digest, key))
        return another;
    return {};
}

Checked<void> InputSignatures::check_schnorr(ByteView key, ByteView signature, std::optional<Digest> leaf) const
{
    // The type is left out when it is the usual one.
    const bool has_type = signature.size() == 65 && signature.back() != sighash::whole;
    if (signature.size() != 64 && !has_type)
        return malformed;
    const auto type = has_type ? signature.back() : sighash::whole;
    TRY(check_type(type, {sighash::whole, sighash::all}));
    const auto digest = digests_.taproot(number_, type, leaf);
    if (!digest)
        return unknown;
    if (!secp256k1::verify_schnorr(base::to_array<64>(signature), *digest, base::to_array<32>(key)))
        return another;
    return {};
}

Checked<void> InputSignatures::check_script_path(ByteView key_and_leaf, ByteView signature) const
{
    const auto spent = digests_.spent(number_)->script;
    for (const auto& [key, value] : fields_) {
        if (key.front() != input::taproot_leaf_script || value.empty())
            continue;
        const auto leaf_script = value.first(value.size() - 1);
        const auto leaf = leaf_hash(value.back(), leaf_script);
        if (key_and_leaf.size() == 64 && base::equal(key_and_leaf.last(32), leaf) && is_taproot(spent) &&
            allows(spent.subspan(2), key.subspan(1), leaf) && script::has_push(leaf_script, key_and_leaf.first(32)))
            return check_schnorr(key_and_leaf.first(32), signature, leaf);
    }
    return stranger;
}

Checked<void> InputSignatures::check_final(const Map& answer) const
{
    const auto& spent = digests_.spent(number_);
    if (!spent)
        return unknown;
    auto items = witness_items(answer.find(input::final_witness).value_or(ByteView()));
    if (is_taproot(spent->script))
        return items.size() == 1 ? check_key_path(items.front()) : check_final_script_path(std::move(items));

    const auto spend = spending(fields_, spent->script);
    const auto script = spend ? ByteView(spend->script) : ByteView();
    for (const auto pushing : {answer.find(input::final_script).value_or(ByteView()), script})
        std::ranges::copy(script::pushes(pushing), std::back_inserter(items));
    std::vector<ByteView> signatures;
    std::ranges::copy_if(items, std::back_inserter(signatures), [](ByteView item) {
        return !item.empty() && secp256k1::parse_der_signature(item.first(item.size() - 1));
    });
    return check_all(signatures, of_size(items, {33, 65}),
                     [&](ByteView key, ByteView signature) { return check_ecdsa(key, signature); });
}

// The last two items are the script and the proof that the output allows it.
Checked<void> InputSignatures::check_final_script_path(std::vector<ByteView> items) const
{
    if (items.size() < 2 || items.back().empty())
        return nothing;
    const auto leaf_script = items[items.size() - 2];
    const auto leaf = leaf_hash(items.back().front() & 0xfe, leaf_script);
    items.resize(items.size() - 2);
    return check_all(of_size(items, {64, 65}), of_size(script::pushes(leaf_script), {32}),
                     [&](ByteView key, ByteView signature) {
                         auto key_and_leaf = base::copy(key);
                         base::append(key_and_leaf, leaf);
                         return check_script_path(key_and_leaf, signature);
                     });
}

} // namespace keldo_cli::payload::psbt
