#include "tests/phone/psbt.h"

#include "base/hash.h"
#include "tests/phone/wallet.h"

#include <map>
#include <optional>
#include <vector>

#include <secp256k1_extrakeys.h>
#include <secp256k1_schnorrsig.h>

namespace phone
{
namespace
{

using base::Bytes;
using base::ByteView;
using Map = std::map<Bytes, Bytes>;

// The keys of an input's map that matter here.
constexpr std::uint8_t previous_transaction = 0x00, previous_output = 0x01, partial_signature = 0x02,
                       sighash_type = 0x03, redeem_script = 0x04, witness_script = 0x05, derivation = 0x06,
                       taproot_signature = 0x13, taproot_derivation = 0x16, taproot_internal_key = 0x17,
                       taproot_merkle_root = 0x18;

constexpr std::uint8_t sighash_all = 1;

void put_size(Bytes& out, std::uint64_t size)
{
    if (size < 0xfd) {
        out.push_back(static_cast<std::uint8_t>(size));
    } else if (size <= 0xffff) {
        out.push_back(0xfd);
        base::append(out, base::little_endian(static_cast<std::uint16_t>(size)));
    } else {
        out.push_back(0xfe);
        base::append(out, base::little_endian(static_cast<std::uint32_t>(size)));
    }
}

void put_sized(Bytes& out, ByteView bytes)
{
    put_size(out, bytes.size());
    base::append(out, bytes);
}

// Reads on, or throws: what it reads was made by the tests.
class Reader
{
public:
    explicit Reader(ByteView bytes) : rest_(bytes) {}

    ByteView bytes(std::uint64_t count) { return rest_.take(count).value(); }
    template<class Int>
    Int little_endian()
    {
        return rest_.take_little_endian<Int>().value();
    }
    std::uint64_t size()
    {
        const auto first = little_endian<std::uint8_t>();
        if (first < 0xfd)
            return first;
        return first == 0xfd   ? little_endian<std::uint16_t>()
               : first == 0xfe ? little_endian<std::uint32_t>()
                               : little_endian<std::uint64_t>();
    }
    Bytes sized() { return base::copy(bytes(size())); }
    bool done() const { return rest_.done(); }
    ByteView rest() const { return rest_.rest(); }

private:
    base::Cursor rest_;
};

struct Output {
    std::uint64_t amount = 0;
    Bytes script;
};

Output read_output(Reader& reader)
{
    const auto amount = reader.little_endian<std::uint64_t>();
    return {amount, reader.sized()};
}

struct Transaction {
    struct Input {
        Bytes outpoint;
        std::uint32_t sequence;
        std::uint32_t output() const { return base::read_little_endian<std::uint32_t>(ByteView(outpoint).subspan(32)); }
    };
    std::uint32_t version = 0;
    std::vector<Input> inputs;
    std::vector<Output> outputs;
    std::uint32_t lock_time = 0;

    explicit Transaction(ByteView bytes)
    {
        Reader reader(bytes);
        version = reader.little_endian<std::uint32_t>();
        const bool witness = reader.rest()[0] == 0;
        if (witness)
            reader.bytes(2);
        for (auto count = reader.size(); count > 0; --count) {
            const auto outpoint = base::copy(reader.bytes(36));
            reader.sized();
            inputs.push_back({outpoint, reader.little_endian<std::uint32_t>()});
        }
        for (auto count = reader.size(); count > 0; --count)
            outputs.push_back(read_output(reader));
        lock_time = base::read_little_endian<std::uint32_t>(bytes.last(4));
    }
};

// Parts of what is hashed for a signature.
Bytes outpoints(const Transaction& transaction)
{
    Bytes out;
    for (const auto& input : transaction.inputs)
        base::append(out, input.outpoint);
    return out;
}

Bytes sequences(const Transaction& transaction)
{
    Bytes out;
    for (const auto& input : transaction.inputs)
        base::append(out, base::little_endian(input.sequence));
    return out;
}

Bytes written(const std::vector<Output>& outputs)
{
    Bytes out;
    for (const auto& [amount, script] : outputs) {
        base::append(out, base::little_endian(amount));
        put_sized(out, script);
    }
    return out;
}

base::Digest legacy_digest(const Transaction& transaction, std::size_t signed_input, ByteView script)
{
    auto out = base::copy(base::little_endian(transaction.version));
    put_size(out, transaction.inputs.size());
    for (std::size_t i = 0; i < transaction.inputs.size(); ++i) {
        base::append(out, transaction.inputs[i].outpoint);
        put_sized(out, i == signed_input ? script : ByteView{});
        base::append(out, base::little_endian(transaction.inputs[i].sequence));
    }
    put_size(out, transaction.outputs.size());
    base::append(out, written(transaction.outputs));
    base::append(out, base::little_endian(transaction.lock_time));
    base::append(out, base::little_endian(std::uint32_t{sighash_all}));
    return base::double_sha256(out);
}

// BIP-143.
base::Digest segwit_digest(const Transaction& transaction, std::size_t signed_input, ByteView script,
                           std::uint64_t amount)
{
    const auto& input = transaction.inputs[signed_input];
    auto out = base::copy(base::little_endian(transaction.version));
    base::append(out, base::double_sha256(outpoints(transaction)));
    base::append(out, base::double_sha256(sequences(transaction)));
    base::append(out, input.outpoint);
    put_sized(out, script);
    base::append(out, base::little_endian(amount));
    base::append(out, base::little_endian(input.sequence));
    base::append(out, base::double_sha256(written(transaction.outputs)));
    base::append(out, base::little_endian(transaction.lock_time));
    base::append(out, base::little_endian(std::uint32_t{sighash_all}));
    return base::double_sha256(out);
}

base::Digest tagged_hash(std::string_view tag, ByteView message)
{
    const auto hash = base::sha256(base::bytes_of(tag));
    return base::sha256({hash, hash, message});
}

// BIP-341, for a spend by key with the default sighash type.
base::Digest taproot_digest(const Transaction& transaction, std::size_t signed_input, const std::vector<Output>& spent)
{
    Bytes amounts, scripts;
    for (const auto& [amount, script] : spent) {
        base::append(amounts, base::little_endian(amount));
        put_sized(scripts, script);
    }
    Bytes out{0, 0};
    base::append(out, base::little_endian(transaction.version));
    base::append(out, base::little_endian(transaction.lock_time));
    for (const auto& part :
         {outpoints(transaction), amounts, scripts, sequences(transaction), written(transaction.outputs)})
        base::append(out, base::sha256(part));
    out.push_back(0);
    base::append(out, base::little_endian(static_cast<std::uint32_t>(signed_input)));
    return tagged_hash("TapSighash", out);
}

base::ByteArray<64> taproot_sign(const wallet::Key& key, ByteView merkle_root, const base::Digest& digest)
{
    const auto* const context = secp256k1_context_static;
    static auto* const signing = secp256k1_context_create(SECP256K1_CONTEXT_NONE);
    auto tweak_input = base::copy(ByteView(key.public_key).subspan(1));
    base::append(tweak_input, merkle_root);
    const base::ByteArray<32> no_randomness{};
    secp256k1_keypair pair;
    base::ByteArray<64> signature;
    if (secp256k1_keypair_create(signing, &pair, key.secret.data()) != 1 ||
        secp256k1_keypair_xonly_tweak_add(context, &pair, tagged_hash("TapTweak", tweak_input).data()) != 1 ||
        secp256k1_schnorrsig_sign32(signing, signature.data(), digest.data(), &pair, no_randomness.data()) != 1)
        throw std::runtime_error("no Taproot signature");
    return signature;
}

// The last byte of a signature in a PSBT tells what it covers.
bool verify(ByteView signature, const base::Digest& digest, ByteView key)
{
    if (signature.empty() || signature.back() != sighash_all)
        return false;
    const auto compact = base::secp256k1::parse_der_signature(signature.first(signature.size() - 1));
    return compact && base::secp256k1::verify(*compact, digest, key);
}

Bytes field(const Map& map, std::uint8_t key)
{
    const auto found = map.find({key});
    return found == map.end() ? Bytes{} : found->second;
}

bool starts_with(ByteView script, std::initializer_list<std::uint8_t> first, std::size_t size)
{
    return script.size() == size && std::equal(first.begin(), first.end(), script.begin());
}

// The digest that a key of an input signs, by the kind of script that the input spends.
base::Digest digest(const Transaction& transaction, std::size_t i, const Map& input, const Output& spent)
{
    auto script = spent.script;
    const auto redeem = field(input, redeem_script);
    if (!redeem.empty())
        script = redeem;
    if (starts_with(script, {0, 20}, 22)) {
        Bytes code{0x76, 0xa9, 20};
        code.insert(code.end(), script.begin() + 2, script.end());
        code.insert(code.end(), {0x88, 0xac});
        return segwit_digest(transaction, i, code, spent.amount);
    }
    if (starts_with(script, {0, 32}, 34))
        return segwit_digest(transaction, i, field(input, witness_script), spent.amount);
    return legacy_digest(transaction, i, script);
}

// The key that an origin (a fingerprint, then indices) names, if it is of this phone's seed.
std::optional<wallet::Key> own_key(ByteView origin)
{
    if (base::read_big_endian<std::uint32_t>(origin) != wallet::master_fingerprint())
        return std::nullopt;
    wallet::KeyPath path;
    for (auto rest = origin.subspan(4); !rest.empty(); rest = rest.subspan(4)) {
        const auto index = base::read_little_endian<std::uint32_t>(rest);
        path.components.push_back({index & 0x7fffffff, index >> 31 != 0});
    }
    return wallet::secp256k1_key(path).value();
}

class Psbt
{
public:
    explicit Psbt(ByteView bytes) : reader_(bytes.subspan(5)), global_(read_map()), transaction_(field(global_, 0))
    {
        for (std::size_t i = 0; i < transaction_.inputs.size(); ++i)
            inputs_.push_back(read_map());
        for (std::size_t i = 0; i < transaction_.outputs.size(); ++i)
            outputs_.push_back(read_map());
        for (std::size_t i = 0; i < inputs_.size(); ++i)
            spent_.push_back(spent(i));
    }

    std::size_t sign()
    {
        std::size_t signatures = 0;
        for (std::size_t i = 0; i < inputs_.size(); ++i)
            for (const auto& [name, value] : Map(inputs_[i]))
                signatures += sign(i, name, value);
        return signatures;
    }

    bool has_same_transaction(const Psbt& other) const { return field(global_, 0) == field(other.global_, 0); }

    // Throws at the first signature that isn't valid.
    std::size_t check_signatures() const
    {
        std::size_t signatures = 0;
        for (std::size_t i = 0; i < inputs_.size(); ++i)
            for (const auto& [name, value] : inputs_[i]) {
                if (name[0] != partial_signature)
                    continue;
                if (!verify(value, digest(transaction_, i, inputs_[i], spent_[i]), ByteView(name).subspan(1)))
                    throw std::runtime_error("a signature isn't valid for this transaction");
                ++signatures;
            }
        return signatures;
    }

    Bytes write() const
    {
        Bytes out{'p', 's', 'b', 't', 0xff};
        write(out, global_);
        for (const auto& map : inputs_)
            write(out, map);
        for (const auto& map : outputs_)
            write(out, map);
        return out;
    }

private:
    bool sign(std::size_t i, ByteView name, ByteView value)
    {
        auto& input = inputs_[i];
        const auto wanted = field(input, sighash_type);
        if (name[0] == derivation && (wanted.empty() || wanted[0] == sighash_all)) {
            const auto key = own_key(value);
            if (!key || !base::equal(key->public_key, name.subspan(1)))
                return false;
            const auto signature = wallet::sign_ecdsa(*key, digest(transaction_, i, input, spent_[i]), sighash_all);
            Bytes entry{partial_signature};
            base::append(entry, key->public_key);
            return input.emplace(entry, signature).second;
        }
        if (name[0] == taproot_derivation && (wanted.empty() || wanted[0] == 0) && value[0] == 0) {
            const auto key = own_key(value.subspan(1));
            if (!key || !base::equal(field(input, taproot_internal_key), ByteView(key->public_key).subspan(1)))
                return false;
            const auto signature =
                taproot_sign(*key, field(input, taproot_merkle_root), taproot_digest(transaction_, i, spent_));
            return input.emplace(Bytes{taproot_signature}, base::copy(signature)).second;
        }
        return false;
    }

    Output spent(std::size_t i) const
    {
        if (const auto output = field(inputs_[i], previous_output); !output.empty()) {
            Reader reader(output);
            return read_output(reader);
        }
        const auto transaction = field(inputs_[i], previous_transaction);
        return transaction.empty() ? Output{} : Transaction(transaction).outputs.at(transaction_.inputs[i].output());
    }

    Map read_map()
    {
        Map map;
        for (auto key = reader_.sized(); !key.empty(); key = reader_.sized())
            map[key] = reader_.sized();
        return map;
    }

    static void write(Bytes& out, const Map& map)
    {
        for (const auto& [key, value] : map) {
            put_sized(out, key);
            put_sized(out, value);
        }
        out.push_back(0);
    }

    Reader reader_;
    Map global_;
    Transaction transaction_;
    std::vector<Map> inputs_, outputs_;
    std::vector<Output> spent_;
};

} // namespace

Outcome<SignedPsbt> sign_psbt(base::ByteView bytes)
{
    try {
        Psbt psbt(bytes);
        const auto signatures = psbt.sign();
        if (signatures == 0)
            return trouble("no input of this PSBT waits for a signature by this phone");
        return SignedPsbt{psbt.write(), signatures};
    } catch (const std::exception& error) {
        return trouble(std::string("this phone can't read the PSBT, or it isn't of version 0: ") + error.what());
    }
}

Outcome<std::size_t> check_psbt(base::ByteView unsigned_psbt, base::ByteView signed_psbt)
{
    try {
        const Psbt answer(signed_psbt);
        if (!answer.has_same_transaction(Psbt(unsigned_psbt)))
            return trouble("this PSBT holds another transaction");
        return answer.check_signatures();
    } catch (const std::exception& error) {
        return trouble(error.what());
    }
}

} // namespace phone
