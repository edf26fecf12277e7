/*
 * Builds the sample requests for Cosmos accounts: a transaction in the form that is signed
 * directly, written field by field as a protocol buffer. `build` finds the row of `samples`, forms
 * the other party's address under the account's own prefix, and hands both to `sign_document`.
 * There, each inner message is finished first, because its bytes and their length go into the
 * message around it. Fields stand in the order of the `put` calls.
 */
#include "keldo_decode/cosmos.h"

#include "keldo_cli/payload/request.h"
#include "keldo_cli/synthetic/scenario.h"
#include "keldo_wire/urtypes/cosmos.h"

#include <algorithm>
#include <iterator>

namespace keldo_cli::synthetic::cosmos
{
namespace
{

using base::Bytes;
using base::ByteView;

// The generator of the curve: nobody's account.
constexpr base::ByteArray<33> other_key = {0x02, 0x79, 0xbe, 0x66, 0x7e, 0xf9, 0xdc, 0xbb, 0xac, 0x55, 0xa0,
                                           0x62, 0x95, 0xce, 0x87, 0x0b, 0x07, 0x02, 0x9b, 0xfc, 0xdb, 0x2d,
                                           0xce, 0x28, 0xd9, 0x59, 0xf2, 0x81, 0x5b, 0x16, 0xf8, 0x17, 0x98};

// Fields of a protocol buffer, written one after the other.
class Fields
{
public:
    // The tag holds the field's number above three bits for the kind of content: field 1 with a
    // length gives 1 << 3 | 2 = 0x0a.
    Fields& put(std::uint8_t field, ByteView content)
    {
        constexpr std::uint8_t of_a_length = 2;
        put_number(static_cast<std::uint64_t>(field << 3 | of_a_length));
        put_number(content.size());
        base::append(bytes_, content);
        return *this;
    }
    Fields& put(std::uint8_t field, std::string_view text) { return put(field, base::bytes_of(text)); }
    // A zero is written like any other number, though proto3 leaves defaults out; a field that
    // should be zero is therefore not put at all.
    Fields& put(std::uint8_t field, std::uint64_t number)
    {
        put_number(static_cast<std::uint64_t>(field << 3));
        put_number(number);
        return *this;
    }
    operator ByteView() const { return bytes_; }
    const Bytes& bytes() const { return bytes_; }

private:
    // Seven bits to a byte, the lowest first; the high bit says that more follow. 200000 becomes
    // c0 9a 0c.
    void put_number(std::uint64_t number)
    {
        for (; number >= 0x80; number >>= 7)
            bytes_.push_back(static_cast<std::uint8_t>(number | 0x80));
        bytes_.push_back(static_cast<std::uint8_t>(number));
    }

    Bytes bytes_;
};

Fields any(std::string_view type_url, ByteView value)
{
    return Fields().put(1, type_url).put(2, value);
}

Fields coin(std::string_view amount)
{
    return Fields().put(1, "uatom").put(2, amount);
}

// Both messages have the sender, the other party and the amount as fields 1 to 3, so one function
// can write either.
struct Sample {
    std::string_view scenario;
    std::string_view type_url;
    std::string_view prefix; // what the other party's address adds to the chain's own prefix
};
constexpr Sample samples[] = {
    {"cosmos-send", "/cosmos.bank.v1beta1.MsgSend", ""},
    {"cosmos-delegate", "/cosmos.staking.v1beta1.MsgDelegate", "valoper"},
};

Bytes sign_document(const Sample& sample, const AccountExport& account, std::string_view recipient)
{
    constexpr std::uint64_t direct = 1, gas = 200'000;
    const auto message = Fields().put(1, account.value).put(2, recipient).put(3, coin("1000000"));
    const auto body = Fields().put(1, any(sample.type_url, message)).put(2, "Keldo synthetic QA - no broadcast");
    const auto key = any("/cosmos.crypto.secp256k1.PubKey", Fields().put(1, account.public_key));
    // The signer's sequence and the document's account number are left out, which proto3 reads as
    // zero.
    const auto signer = Fields().put(1, key).put(2, Fields().put(1, Fields().put(1, direct)));
    const auto fee = Fields().put(1, coin("5000")).put(2, gas);
    const auto authorisation = Fields().put(1, signer).put(2, fee);
    return Fields().put(1, body).put(2, authorisation).put(3, "keldo-synthetic-1").bytes();
}

} // namespace

Outcome<UrMessage> build(std::string_view scenario_id, const AccountExport& account, const RequestId& request_id)
{
    const auto* const sample = std::ranges::find(samples, scenario_id, &Sample::scenario);
    if (sample == std::end(samples))
        return refuse("unknown Cosmos synthetic scenario");
    if (account.key_scheme != "secp256k1")
        return refuse("Cosmos samples require a secp256k1 Cosmos account");
    // Bech32 data never contains a '1', so the last one ends the prefix: `cosmos1...` gives
    // `cosmos`, and `cosmosvaloper` for a delegation.
    const auto prefix = account.value.substr(0, account.value.rfind('1')) + std::string(sample->prefix);
    const auto recipient = TRY(keldo_decode::cosmos::secp256k1_address(prefix, other_key));

    keldo_wire::urtypes::CosmosSignRequest request;
    request.request_id = request_id;
    request.sign_data = sign_document(*sample, account, recipient);
    request.derivation_paths = {TRY(payload::parse_path(account.path, std::nullopt))};
    request.addresses = {account.value};
    request.origin = "Keldo synthetic QA (offline)";
    return UrMessage{keldo_wire::qr::UrType::CosmosSignRequest, request.to_cbor()};
}

} // namespace keldo_cli::synthetic::cosmos
