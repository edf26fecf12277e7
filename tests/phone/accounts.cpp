/*
 * Derives the phone's accounts from its test wallet and puts them into the records that a desktop
 * asks for. A table has one row for each chain, with the path, the key scheme and the function
 * that turns a key into the shown value. account() looks up the chosen chain, fills in its address
 * and, if asked, adds what it takes to watch the account; addresses() does the first part for the
 * whole table. Zcash is the exception: its watch-only record carries a fixed viewing key, not one
 * derived from the row's path.
 */
#include "tests/phone/accounts.h"

#include "base/base58.h"
#include "base/bech32.h"
#include "base/hex.h"
#include "keldo_wire/urtypes/fields.h"
#include "tests/phone/wallet.h"

#include <algorithm>

namespace phone
{

using namespace keldo_wire;
using account_export::ExportScope;
using qr::UrType;
using urtypes::Writer;
using wallet::Key;

namespace
{

std::string bitcoin_address(const Key& key)
{
    auto words = base::to_five_bits(base::hash160(key.public_key));
    // The witness version is a five-bit word of its own, so it goes in after the conversion. The
    // 20 bytes of the hash make 32 words, and 33 with the version.
    words.insert(words.begin(), 0);
    return base::bech32({"bc", words, base::Bech32Checksum::Bech32});
}

// With the capitals that make up its checksum.
std::string ethereum_address(const Key& key)
{
    auto digits = base::hex(wallet::ethereum_address(key));
    // The checksum of EIP-55 hashes the lower-case digits as text, without "0x". A letter becomes
    // a capital where the hash has 8 or more in the same place: an "a" over a "c" turns into "A",
    // over a "7" it stays. Comparing characters works because in ASCII the letters come after the
    // digits, and toupper leaves digits as they are.
    const auto marks = base::hex(base::keccak256({base::bytes_of(digits)}));
    for (std::size_t i = 0; i < digits.size(); ++i)
        digits[i] = static_cast<char>(marks[i] >= '8' ? std::toupper(digits[i]) : digits[i]);
    return "0x" + digits;
}

// The version is a list because its length differs by chain: one byte for tron, two for zcash. The
// checksum covers version and hash together.
std::string with_checksum(std::initializer_list<std::uint8_t> version, base::ByteView hash)
{
    base::Bytes payload(version);
    base::append(payload, hash);
    return base::base58check(payload);
}

// The path of an account, and how its key is shown as an address.
struct Row {
    std::string_view chain;
    // The same number as the second step of the path; hd_key() puts it into the key record.
    std::uint32_t coin;
    std::string_view path;
    // "ed25519" chooses that derivation, and any other text means secp256k1, here and in the
    // functions below.
    std::string_view scheme;
    // A plain function pointer, so a lambda in the table can't capture anything.
    std::string (*value)(const Key& key);
};

// Every step of the ed25519 paths is hardened, since that scheme has no other kind of derivation.
const Row rows[] = {
    {"bitcoin", 0, "m/84'/0'/0'/0/0", "secp256k1", bitcoin_address},
    {"ethereum", 60, "m/44'/60'/0'/0/0", "secp256k1", ethereum_address},
    {"solana", 501, "m/44'/501'/0'/0'", "ed25519", [](const Key& key) { return base::base58(key.ed25519()); }},
    {"sui", 784, "m/44'/784'/0'/0'/0'", "ed25519",
     [](const Key& key) { return "0x" + base::hex(wallet::sui_address(key, 0)); }},
    {"near", 397, "m/44'/397'/0'", "ed25519", [](const Key& key) { return "ed25519:" + base::base58(key.ed25519()); }},
    {"cosmos", 118, "m/44'/118'/0'/0/0", "secp256k1",
     [](const Key& key) { return wallet::cosmos_address(key, "cosmos"); }},
    {"tron", 195, "m/44'/195'/0'/0/0", "secp256k1",
     [](const Key& key) { return with_checksum({0x41}, wallet::ethereum_address(key)); }},
    {"zcash", 133, "m/44'/133'/0'/0/0", "secp256k1",
     [](const Key& key) { return with_checksum({0x1c, 0xb8}, base::hash160(key.public_key)); }},
};

// Throws if the path can't be derived, which would be a mistake in the table and not something to
// report to the desktop.
Key key_of(const Row& row)
{
    const auto path = wallet::path(row.path);
    return (row.scheme == "ed25519" ? wallet::ed25519_key(path) : wallet::secp256k1_key(path)).value();
}

AccountExport address(const Row& row)
{
    const auto key = key_of(row);
    AccountExport out;
    out.chain = row.chain;
    out.account_label = "Test account";
    out.path = row.path;
    out.value = row.value(key);
    // The value for near is the public key itself in base58 after its prefix, not a hash of it.
    out.is_public_key = row.chain == "near";
    out.public_key = base::copy(row.scheme == "ed25519" ? key.ed25519() : base::ByteView(key.public_key));
    out.key_scheme = row.scheme;
    return out;
}

// The key record of a path, from which the desktop derives what comes below it.
cbor::Value hd_key(const Row& row, wallet::KeyPath path)
{
    const bool ed25519 = row.scheme == "ed25519";
    const auto key = (ed25519 ? wallet::ed25519_key(path) : wallet::secp256k1_key(path)).value();
    path.source_fingerprint = wallet::master_fingerprint();
    return Writer()
        .put(3, ed25519 ? key.ed25519() : base::ByteView(key.public_key))
        .put(4, ed25519 ? std::nullopt : std::optional(key.chain_code))
        .put(5, cbor::Tag(305, Writer().put(1, row.coin).value()))
        .put(6, path.to_value())
        .value();
}

// The transparent key in it is this phone's. The shielded keys aren't, because nothing here can make them.
constexpr std::string_view zcash_viewing_key =
    "uview1p0kh3090sxa6tsye4hwkpwcp64l3m97hjh2j7aq0pg8p2gje5u7z956gt9yx0yklhct6dlkg5vuf9cjmn72t8z72zr60p6"
    "e4yhatxzx9eg070m6dad8mqhqhdqs7la3ge7qzmp3mhhp7qznj2mmxyegay8lwdqvdwv0a55k0lwqkxt30c3xvp49cheaanzlqkq"
    "qusntdy37a32qxhh8prwgdp3zvmk70s3kl9u2eal0wprpyj2xvn92a36lc68wqchpwt2qlmlpyj9gqtducvy2q36ewtgawwuv2am"
    "wwezh0rr0d2ar4gnk7h4ts74mg9kaln3jx9dt0944g877gxqquq9ldlezrn29rnlus9vqp990gaumsnk4v6z9muzmcfskwwsl6du"
    "090rnpyv0gqdyney4we005nvau70y0dg3mvjacvhpqcj3raq9czx7z3rrnayyxpre8rkxggsh7d35vz3v6jcgqsph6t6ggj8d578"
    "xmkyn4t5kr";

account_export::WatchOnlyBody zcash_accounts()
{
    const cbor::Tag account(49203, Writer().put(1, zcash_viewing_key).put(2, 0U).value());
    return {UrType::ZcashAccounts, Writer().put(1, wallet::seed_fingerprint()).put(2, cbor::Array{account}).encode()};
}

account_export::WatchOnlyBody watch_only(const Row& row)
{
    // This must come first: by its scheme alone, the zcash row would go on and be sent as a plain
    // key record.
    if (row.chain == "zcash")
        return zcash_accounts();
    auto path = wallet::path(row.path);
    if (row.chain != "bitcoin")
        return {UrType::CryptoHdKey, cbor::encode(hd_key(row, path))};
    // So m/84'/0'/0'/0/0 becomes m/84'/0'/0'. The two steps that are dropped aren't hardened, so
    // the public key and its chain code are enough to derive them.
    path.components.resize(3); // the account's key, two steps above its first address
    const cbor::Tag witness_key_hash(404, cbor::Tag(303, hd_key(row, path)));
    return {
        UrType::CryptoAccount,
        Writer().put(1, wallet::master_fingerprint()).put(2, cbor::Array{cbor::Tag(308, witness_key_hash)}).encode()};
}

} // namespace

// The address is filled in either way; the watch-only body comes on top of it. A chain that isn't
// in the table is an error for the caller, not an empty account.
Outcome<AccountExport> account(const Choice& choice)
{
    const auto* const row = std::ranges::find(rows, choice.chain, &Row::chain);
    if (row == std::end(rows))
        return trouble("this phone has no account on " + choice.chain);
    auto out = address(*row);
    if (choice.watch_only) {
        out.scope = ExportScope::WatchOnly;
        out.watch_only = watch_only(*row);
    }
    return out;
}

std::vector<AccountExport> addresses()
{
    std::vector<AccountExport> out;
    for (const auto& row : rows)
        out.push_back(address(row));
    return out;
}

} // namespace phone
