/*
 * Checks signatures in a PSBT response: their form, what they cover, and whether a key that may
 * spend the input made them for this transaction. For a signature field, check() chooses the rules
 * by the field's type. For a finished input, check_final() first has to pick signatures and keys
 * out of the witness and the script by size and form. Both ways lead to check_ecdsa or
 * check_schnorr, which match each signature with a key of its own. Meanwhile added_ counts new
 * signatures, and is_verified_ turns false, without an error, where a spent output that is needed
 * isn't known.
 */
#include "keldo_cli/payload/psbt/signatures.h"

#include "base/result.h"
#include "base/secp256k1.h"
#include "keldo_cli/payload/compact_size.h"
#include "keldo_cli/payload/script.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <string_view>
#include <vector>

namespace keldo_cli::payload::psbt
{
namespace
{

namespace secp256k1 = base::secp256k1;
using base::Bytes;
using base::Digest;

// The types listed here are what signature_field, and through it count_final, takes for
// signatures. A type added here also needs a case in InputSignatures::check, which treats any type
// that it doesn't name as a Taproot script signature.
constexpr SignatureField signature_fields[] = {
    {input::partial_signature, "existing PSBT signature removed or changed"},
    {input::taproot_script_signature, "existing PSBT taproot signature removed or changed"},
    {input::taproot_key_signature, "existing PSBT taproot key signature removed or changed"},
};

constexpr std::unexpected malformed(std::string_view("an added PSBT signature is malformed"));
constexpr std::unexpected stranger(std::string_view("an added PSBT signature is by a key that can't spend its input"));
constexpr std::unexpected another(std::string_view("an added PSBT signature isn't for this transaction"));
constexpr std::unexpected too_few(std::string_view("a PSBT input is final with fewer signatures than it needs"));
constexpr std::unexpected nothing(std::string_view("PSBT response contains no new signature"));

// Nothing if the witness can't be read to its end, or has more items than a script can take.
std::vector<ByteView> witness_items(ByteView witness)
{
    constexpr std::size_t most = 1000;
    std::vector<ByteView> items;
    base::Cursor rest(witness);
    const auto count = compact_size::take(rest);
    // The loop follows the bytes rather than the claimed count, which is only compared at the end.
    // An absent witness comes in as no bytes, has no count, and gives an empty list too.
    while (!rest.done()) {
        const auto item = compact_size::take_sized(rest);
        if (!item || items.size() == most + 2) // the last two are the script and its proof
            return {};
        items.push_back(*item);
    }
    return items.size() == count ? items : std::vector<ByteView>();
}

// The opcode 0x51 stands for version 1 and 32 is the length of the key behind it, so the script
// has 2 + 32 = 34 bytes.
bool is_taproot(ByteView script)
{
    return script::has_form(script, {0x51, 32}, 34);
}

std::optional<ByteView> last_of(const std::vector<ByteView>& items)
{
    return items.empty() ? std::nullopt : std::optional(items.back());
}

// How an output is spent, other than by Taproot. If the output holds a script's hash, that script has to be given;
// otherwise there is nothing.
std::optional<Spending> spending(ByteView spent, std::optional<ByteView> redeem_script,
                                 std::optional<ByteView> witness_script)
{
    const auto script = script::behind_hash(spent, redeem_script);
    if (!script || is_taproot(*script))
        return std::nullopt;
    // A witness program with a key's hash is signed as if it were the older script for that hash.
    // Leaving out only the first byte keeps the length byte 20 with the hash, so the result has 2
    // + 21 + 2 = 25 bytes.
    if (script::has_form(*script, {0, 20}, 22)) {
        Bytes code{0x76, 0xa9};
        base::append(code, script->subspan(1));
        code.insert(code.end(), {0x88, 0xac});
        return Spending{std::move(code), true};
    }
    if (script::has_form(*script, {0, 32}, 34)) {
        // The program holds the SHA-256 of the witness script behind its first two bytes, so a
        // script with another hash is refused.
        if (!witness_script || !base::equal(base::sha256(*witness_script), script->subspan(2)))
            return std::nullopt;
        return Spending{base::copy(*witness_script), true};
    }
    return Spending{base::copy(*script)};
}

// Whether the output that is spent allows a script, which the control block proves.
bool allows(ByteView output_key, ByteView control, const Digest& leaf)
{
    // The control block is one byte, a 32-byte internal key and up to 128 hashes of 32 bytes. With
    // 97 bytes, for example, there are (97 - 33) / 32 = 2 hashes to climb.
    if (control.size() < 33 || (control.size() - 33) % 32 != 0 || control.size() > 33 + 32 * 128)
        return false;
    auto node = leaf;
    for (auto path = control.subspan(33); !path.empty(); path = path.subspan(32)) {
        const auto other = base::to_array<32>(path);
        Bytes pair;
        // The smaller hash goes first at each level, so the proof needn't tell which side a node
        // is on.
        base::append(pair, std::min(node, other));
        base::append(pair, std::max(node, other));
        node = tagged_hash("TapBranch", pair);
    }
    const auto internal_key = base::to_array<32>(control.subspan(1));
    auto tweak = base::copy(internal_key);
    base::append(tweak, node);
    // The climb ends at the root, which together with the internal key gives the tweak. The lowest
    // bit of the control byte tells the parity of the output key.
    return secp256k1::is_moved(base::to_array<32>(output_key), (control[0] & 1) != 0, internal_key,
                               tagged_hash("TapTweak", tweak));
}

Digest leaf_hash(std::uint8_t version, ByteView script)
{
    Bytes leaf{version};
    compact_size::put_sized(leaf, script);
    return tagged_hash("TapLeaf", leaf);
}

std::vector<ByteView> of_size(const std::vector<ByteView>& items, std::initializer_list<std::size_t> sizes)
{
    std::vector<ByteView> found;
    std::ranges::copy_if(items, std::back_inserter(found),
                         [&](ByteView item) { return std::ranges::find(sizes, item.size()) != sizes.end(); });
    return found;
}

// The same items in the same order, but each only once.
std::vector<ByteView> without_repeats(const std::vector<ByteView>& items)
{
    // The set holds views of the items' bytes, so equal items count as repeats wherever they are
    // stored. This keeps a signature that appears twice from counting twice towards a threshold.
    std::set<std::string_view> seen;
    std::vector<ByteView> once;
    std::ranges::copy_if(items, std::back_inserter(once),
                         [&](ByteView item) { return seen.insert(base::text_of(item)).second; });
    return once;
}

// Whether there are signatures, and no more keys than anybody can ask for in a script.
bool are_checkable(const std::vector<ByteView>& signatures, const std::vector<ByteView>& keys)
{
    // Signatures may be tried against many keys, so both limits bound the work that one input can
    // cause.
    constexpr std::size_t most = 1000;
    return !signatures.empty() && signatures.size() <= most && keys.size() <= most;
}

// Removes the key that made a signature from those that may have made it, because each key signs once. Signatures
// mostly come in the order of their keys, so the next search begins behind this one.
template<class MadeIt>
bool take_key(std::vector<ByteView>& keys, MadeIt made_it)
{
    const auto key = std::ranges::find_if(keys, made_it);
    if (key == keys.end())
        return false;
    // With keys A, B, C, D and a signature by B, the list becomes B, C, D, A and then C, D, A, so
    // that the next search begins at C and still reaches A.
    std::ranges::rotate(keys, key);
    keys.erase(keys.begin());
    return true;
}

} // namespace

// The key must not be empty, which holds for keys out of a Map. The result is null for a field
// that isn't a signature.
const SignatureField* signature_field(ByteView key)
{
    const auto* const field = std::ranges::find(signature_fields, key.front(), &SignatureField::type);
    return field == std::end(signature_fields) ? nullptr : field;
}

// A script in the answer goes before the one in the request.
std::optional<ByteView> InputSignatures::script(std::uint8_t type) const
{
    const auto returned = answer_.find(type);
    return returned ? returned : request_.find(type);
}

Checked<void> InputSignatures::check(ByteView key, ByteView signature)
{
    // The signature is counted even if the missing spent output keeps it from being checked.
    ++added_;
    if (!digests_.spent(number_)) {
        is_verified_ = false;
        return {};
    }
    switch (key.front()) {
    case input::partial_signature:
        return check_ecdsa(
            {signature}, {key.subspan(1)},
            spending(digests_.spent(number_)->script, script(input::redeem_script), script(input::witness_script)));
    // This field's key is the type byte alone, because the public key is already in the output.
    case input::taproot_key_signature:
        return key.size() == 1 ? check_key_path(signature) : stranger;
    default:
        return check_script_path(key.subspan(1), signature);
    }
}

Checked<void> InputSignatures::check_key_path(ByteView signature)
{
    const auto script = digests_.spent(number_)->script;
    if (!is_taproot(script))
        return stranger;
    // The key is the one in the output itself, behind its two leading bytes, and no leaf is
    // involved.
    return check_schnorr({signature}, {script.subspan(2)}, std::nullopt);
}

// Takes its own copy of the list, because it removes from it. The threshold is compared first, so
// signatures from the request still count towards it, but only the others raise added_. With 2
// needed and 2 given, of which 1 was in the request, the check passes and added_ grows by 1.
Checked<void> InputSignatures::count_final(Views signatures, ByteView script)
{
    if (signatures.size() < script::multisig_threshold(script).value_or(0))
        return too_few;
    for (const auto& [key, value] : request_)
        if (signature_field(key) != nullptr)
            std::erase_if(signatures, [&](ByteView one) { return base::equal(one, value); });
    added_ += signatures.size();
    return {};
}

Checked<void> InputSignatures::check_type(std::uint8_t type, std::initializer_list<std::uint8_t> usual) const
{
    // A declared type has to match exactly and fill its 4 bytes; only without a declaration do the
    // usual types apply.
    const auto declared = request_.find(input::sighash_type);
    const bool expected = declared ? declared->size() == 4 && base::read_little_endian<std::uint32_t>(*declared) == type
                                   : std::ranges::find(usual, type) != usual.end();
    // The mask also catches the type combined with anyone_can_pay: 0x83 & 3 is 3. Such a signature
    // covers the output with the input's own number, so input 2 of a transaction with 2 outputs
    // has none.
    const bool has_no_output = (type & 3) == sighash::single && number_ >= transaction_.outputs.size();
    if (!expected || has_no_output)
        return std::unexpected(std::string_view("an added PSBT signature doesn't cover what its input declares"));
    return {};
}

Checked<void> InputSignatures::check_ecdsa(const Views& signatures, const Views& keys,
                                           const std::optional<Spending>& spend) const
{
    auto able = keys;
    // Without a known way to spend, no key is left and the method returns below, so spend is set
    // wherever the loop uses it.
    std::erase_if(able, [&](ByteView key) { return !spend || !script::can_spend(key, spend->script); });
    if (able.empty())
        return stranger;
    for (const auto signature : signatures) {
        if (signature.empty())
            return malformed;
        // The last byte is the type and the bytes before it are the DER signature. Each signature
        // may have its own type, so the digest is made anew for each.
        const auto type = signature.back();
        TRY(check_type(type, {sighash::all}));
        const auto compact = secp256k1::parse_der_signature(signature.first(signature.size() - 1));
        if (!compact)
            return malformed;
        const auto digest = spend->witness ? digests_.witness(number_, spend->script, type)
                                           : digests_.legacy(number_, spend->script, type);
        if (!take_key(able, [&](ByteView key) { return secp256k1::verify(*compact, digest, key); }))
            return another;
    }
    return {};
}

Checked<void> InputSignatures::check_schnorr(const Views& signatures, const Views& keys, std::optional<Digest> leaf)
{
    auto able = keys;
    for (const auto signature : signatures) {
        // The type is left out when it is the usual one.
        const bool has_type = signature.size() == 65 && signature.back() != sighash::whole;
        // A 65-byte signature that ends in 0 is refused, because that type may only be expressed
        // by leaving it out.
        if (signature.size() != 64 && !has_type)
            return malformed;
        const auto type = has_type ? signature.back() : sighash::whole;
        TRY(check_type(type, {sighash::whole, sighash::all}));
        const auto digest = digests_.taproot(number_, type, leaf);
        // The digest covers a spent output that isn't known, so this signature stays unchecked,
        // while the form and type of the others are still examined.
        if (!digest) {
            is_verified_ = false;
            continue;
        }
        const auto made_it = [&](ByteView key) {
            return secp256k1::verify_schnorr(base::to_array<64>(signature), *digest, base::to_array<32>(key));
        };
        if (!take_key(able, made_it))
            return another;
    }
    return {};
}

Checked<void> InputSignatures::check_script_path(ByteView key_and_leaf, ByteView signature)
{
    const auto spent = digests_.spent(number_)->script;
    // Behind the type, the field's key holds a 32-byte public key and the 32-byte hash of the
    // leaf.
    if (key_and_leaf.size() != 64 || !is_taproot(spent))
        return stranger;
    const auto key = key_and_leaf.first(32);
    const auto leaf = base::to_array<32>(key_and_leaf.last(32));
    TRY(check_schnorr({signature}, {key}, leaf));
    if (!is_verified_)
        return {}; // without a valid signature, the search below could be made to take minutes
    const auto is_its_leaf = [&](const Map::Entry& field) {
        const auto& [control, value] = field;
        if (control.front() != input::taproot_leaf_script || value.empty())
            return false;
        // The field's value is the script followed by one byte for the leaf version. All three
        // conditions are needed: the script has the signed leaf hash, the output commits to it,
        // and it names the key.
        const auto script = value.first(value.size() - 1);
        return leaf_hash(value.back(), script) == leaf && allows(spent.subspan(2), control.subspan(1), leaf) &&
               script::names(script, key);
    };
    // The leaf script may come from either document, because its hash and control block are
    // checked in both cases.
    if (std::ranges::none_of(request_, is_its_leaf) && std::ranges::none_of(answer_, is_its_leaf))
        return stranger;
    return {};
}

Checked<void> InputSignatures::check_final()
{
    const auto& spent = digests_.spent(number_);
    if (!spent) {
        is_verified_ = false;
        ++added_;
        return {};
    }
    auto items = witness_items(answer_.find(input::final_witness).value_or(ByteView()));
    // A Taproot witness of one item is a signature for the output's key; any other number of items
    // is read as a spend by script.
    if (is_taproot(spent->script) && items.size() != 1)
        return check_final_script_path(std::move(items));
    if (is_taproot(spent->script)) {
        TRY(count_final(items, {}));
        return check_key_path(items.front());
    }

    const auto pushed = script::pushes(answer_.find(input::final_script).value_or(ByteView()));
    // The last push is offered as the redeem script and the last witness item as the witness
    // script; spending() uses them only where the output calls for them.
    const auto spend = spending(spent->script, last_of(pushed), last_of(items));
    std::ranges::copy(pushed, std::back_inserter(items));
    // The script itself may hold the public keys, as in a multisig. These items point into spend,
    // which has to live as long as they are used.
    if (spend)
        std::ranges::copy(script::pushes(spend->script), std::back_inserter(items));
    // Keys are collected by their length, 33 bytes compressed or 65 uncompressed, before the next
    // step drops from items whatever isn't a signature.
    const auto keys = of_size(items, {33, 65});
    std::erase_if(items, [](ByteView item) {
        return item.empty() || !secp256k1::parse_der_signature(item.first(item.size() - 1));
    });
    items = without_repeats(items);
    if (!are_checkable(items, keys))
        return nothing;
    TRY(count_final(items, spend ? ByteView(spend->script) : ByteView()));
    return check_ecdsa(items, keys, spend);
}

// The last two items are the script and the proof that the output allows it.
Checked<void> InputSignatures::check_final_script_path(Views items)
{
    if (items.size() < 2 || items.back().empty())
        return nothing;
    const auto control = items.back(), script = items[items.size() - 2];
    // The lowest bit of the control byte is the parity, not part of the leaf version: 0xc1 gives
    // version 0xc0.
    const auto leaf = leaf_hash(control.front() & 0xfe, script);
    if (!allows(digests_.spent(number_)->script.subspan(2), control, leaf))
        return stranger;
    // What remains are the script's arguments, among which signatures are known by their size, 64
    // bytes or 65 with a type.
    items.resize(items.size() - 2);
    auto signatures = without_repeats(of_size(items, {64, 65}));
    std::ranges::reverse(signatures); // the last one is on top of the stack, where the script takes it first
    auto keys = of_size(script::pushes(script), {32});
    // A 32-byte argument counts as a key only if the script names it, so a key that merely lies in
    // the witness can't vouch for a signature.
    std::ranges::copy_if(of_size(items, {32}), std::back_inserter(keys),
                         [&](ByteView item) { return script::names(script, item); });
    if (!are_checkable(signatures, keys))
        return nothing;
    TRY(count_final(signatures, script));
    return check_schnorr(signatures, keys, leaf);
}

} // namespace keldo_cli::payload::psbt
