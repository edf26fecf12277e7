/*
 * Decodes legacy and EIP-1559 transactions and encodes them again for signing. Tables of members
 * give the order of the fields, and the same tables drive reading and writing, so both directions
 * stay in step. Text is first told apart as JSON or encoded bytes; bytes are then decoded, checked
 * for a remainder and compared with their own re-encoding. If that fails and the options allow it,
 * the bytes are tried as a signed transaction. outline_of stands apart and reads just the type and
 * the chain.
 */
#include "quorvant_ethereum/transaction.h"

#include "base/hex.h"
#include "base/log.h"
#include "base/result.h"
#include "quorvant_ethereum/rlp.h"

#include <span>
#include <utility>

#include <fmt/format.h>

namespace quorvant_ethereum
{
namespace
{

using Kind = EthereumParserError::Kind;
using quorvant::TransactionParseError;
using quorvant::encodings::SupportedEncodings;

// Carries a kind and a text, unlike rlp::Result, whose errors are bare views; take_unsigned turns
// the latter into the former.
template<class T>
using Result = std::expected<T, EthereumParserError>;

std::unexpected<EthereumParserError> refuse(Kind kind, std::string text)
{
    return std::unexpected(EthereumParserError{kind, std::move(text)});
}

// The members of a transaction in the order in which its encoding holds them.
enum class Member : std::uint8_t {
    ChainId,
    Nonce,
    MaxPriorityFeePerGas,
    // In an EIP-1559 transaction this place holds the maximum fee per gas, and both forms share
    // the field gas_price.
    GasPrice,
    GasLimit,
    To,
    Value,
    Input,
    AccessList,
    Zero,
};
using enum Member;

constexpr Member legacy_members[] = {Nonce, GasPrice, GasLimit, To, Value, Input};
// EIP-155 puts these three behind the legacy members when the transaction is bound to a chain.
constexpr Member replay_protection[] = {ChainId, Zero, Zero};
constexpr Member eip1559_members[] = {ChainId, Nonce,     MaxPriorityFeePerGas, GasPrice, GasLimit, To, Value,
                                      Input,   AccessList};

// The limit of eight bytes makes the cast lossless; longer numbers are refused as an overflow.
rlp::Result<std::uint64_t> take_u64(base::Cursor& input)
{
    return static_cast<std::uint64_t>(TRY(rlp::take_number(input, 8)));
}

// An empty string means that a contract is created and gives an absent address. Any other length
// than 20 bytes is an error.
rlp::Result<std::optional<Address>> take_destination(base::Cursor& input)
{
    const auto bytes = TRY(rlp::take_string(input));
    if (bytes.empty())
        return std::nullopt;
    const auto address = base::exact<20>(bytes);
    if (!address)
        return std::unexpected("unexpected length");
    return address;
}

rlp::Result<void> check_string(base::Cursor& input, std::size_t size)
{
    if (TRY(rlp::take_string(input)).size() != size)
        return std::unexpected("unexpected length");
    return {};
}

// A list of pairs: an address, and a list of 32-byte storage keys.
rlp::Result<base::Bytes> take_access_list(base::Cursor& input)
{
    // The list is walked only to check its shape. An entry that holds more than its address and
    // its keys is refused, and an empty list passes without entering the loop.
    const auto list = TRY(rlp::take_list(input));
    for (base::Cursor entries(list.content); !entries.done();) {
        base::Cursor entry(TRY(rlp::take_list(entries)).content);
        TRY(check_string(entry, 20));
        for (base::Cursor keys(TRY(rlp::take_list(entry)).content); !keys.done();)
            TRY(check_string(keys, 32));
        if (!entry.done())
            return std::unexpected("unexpected length");
    }
    // The encoding is kept with its head, so that put_member can append it unchanged. It is copied
    // because the view would otherwise depend on the caller's input.
    return base::copy(list.encoding);
}

rlp::Result<void> take_member(base::Cursor& input, Member member, EthereumTransaction& transaction)
{
    switch (member) {
    case ChainId:
        transaction.chain_id = TRY(take_u64(input));
        break;
    case Nonce:
        transaction.nonce = TRY(take_u64(input));
        break;
    case MaxPriorityFeePerGas:
        // Both fees are limited to 16 bytes, that is 128 bits, while the value below may take the
        // full 32.
        transaction.max_priority_fee_per_gas = TRY(rlp::take_number(input, 16));
        break;
    case GasPrice:
        transaction.gas_price = TRY(rlp::take_number(input, 16));
        break;
    case GasLimit:
        transaction.gas_limit = TRY(take_u64(input));
        break;
    case To:
        transaction.to = TRY(take_destination(input));
        break;
    case Value:
        transaction.value = TRY(rlp::take_number(input, 32));
        break;
    case Input:
        transaction.input = base::copy(TRY(rlp::take_string(input)));
        break;
    case AccessList:
        transaction.access_list = TRY(take_access_list(input));
        break;
    case Zero: // other numbers are refused later, because the encoding to be signed has a zero here
        TRY(rlp::take_number(input, 32));
        break;
    }
    return {};
}

// The counterpart of take_member: what one reads, the other must write in the same form, or
// decode_unsigned would refuse valid input as non-canonical.
void put_member(base::Bytes& out, Member member, const EthereumTransaction& transaction)
{
    switch (member) {
    case ChainId:
        return rlp::put_number(out, transaction.chain_id.value_or(0));
    case Nonce:
        return rlp::put_number(out, transaction.nonce);
    case MaxPriorityFeePerGas:
        return rlp::put_number(out, transaction.max_priority_fee_per_gas);
    case GasPrice:
        return rlp::put_number(out, transaction.gas_price);
    case GasLimit:
        return rlp::put_number(out, transaction.gas_limit);
    case To:
        // An absent address is written as the empty string, the single byte 0x80, which
        // take_destination reads back as absent.
        return rlp::put_string(out, transaction.to ? base::ByteView(*transaction.to) : base::ByteView());
    case Value:
        return rlp::put_number(out, transaction.value);
    case Input:
        return rlp::put_string(out, transaction.input);
    case AccessList:
        // The list already has its head, so it is appended as it is; put_string would wrap it a
        // second time.
        return base::append(out, transaction.access_list);
    case Zero:
        return rlp::put_number(out, 0);
    }
}

// Stops at the first member that fails, with the earlier ones already stored, so a transaction
// must be dropped after an error.
rlp::Result<void> take_members(base::Cursor& input, std::span<const Member> members, EthereumTransaction& transaction)
{
    for (const auto member : members)
        TRY(take_member(input, member, transaction));
    return {};
}

rlp::Result<void> expect_end(const base::Cursor& input)
{
    if (!input.done())
        return std::unexpected("unexpected length");
    return {};
}

rlp::Result<EthereumTransaction> take_legacy(base::Cursor& input)
{
    EthereumTransaction transaction;
    base::Cursor members(TRY(rlp::take_list(input)).content);
    TRY(take_members(members, legacy_members, transaction));
    // Six members are the form without a chain. If anything follows them, all three of the further
    // members must be there: a list of seven fails when the next one is read from an empty cursor.
    if (!members.done())
        TRY(take_members(members, replay_protection, transaction));
    TRY(expect_end(members));
    return transaction;
}

rlp::Result<EthereumTransaction> take_eip1559(base::Cursor& input)
{
    EthereumTransaction transaction;
    // The type byte must already be off the input, because the list is expected next.
    transaction.type = TransactionType::Eip1559;
    base::Cursor members(TRY(rlp::take_list(input)).content);
    TRY(take_members(members, eip1559_members, transaction));
    TRY(expect_end(members));
    return transaction;
}

// The recovery value of a legacy signature holds the chain id, if there is one.
rlp::Result<std::optional<std::uint64_t>> signed_chain_id(const base::U256& recovery_value)
{
    if (recovery_value == 27 || recovery_value == 28)
        return std::nullopt;
    // A bound signature has 35 or 36 plus twice the chain id, so 37 and 38 both give chain 1.
    // Values that fit neither form are refused, as are chain ids of more than 64 bits.
    const base::U256 chain_id = (recovery_value - 35) / 2;
    if (recovery_value < 35 || (chain_id >> 64) != 0)
        return std::unexpected("unexpected recovery value");
    return static_cast<std::uint64_t>(chain_id);
}

// Reads the unsigned members and then the three numbers of the signature, which are not kept. The
// whole input must be used up, since no caller looks at the rest.
rlp::Result<EthereumTransaction> take_signed(base::Cursor& input)
{
    EthereumTransaction transaction;
    if (!input.done() && input.rest().front() == 2) {
        transaction.type = TransactionType::Eip1559;
        input.take(1);
    }
    const bool is_legacy = transaction.type == TransactionType::Legacy;
    base::Cursor members(TRY(rlp::take_list(input)).content);
    TRY(take_members(members, is_legacy ? std::span<const Member>(legacy_members) : eip1559_members, transaction));
    const auto recovery_value = TRY(rlp::take_number(members, 32));
    // An EIP-1559 transaction has its chain among its members, so only the legacy form takes it
    // from the recovery value.
    if (is_legacy)
        transaction.chain_id = TRY(signed_chain_id(recovery_value));
    TRY(rlp::take_number(members, 32));
    TRY(rlp::take_number(members, 32));
    TRY(expect_end(members));
    TRY(expect_end(input));
    return transaction;
}

Result<EthereumTransaction> take_unsigned(base::Cursor& input)
{
    if (input.done())
        return refuse(Kind::DecodeError, "Input too short");
    // The first byte decides the form: from 0xc0 on it is the head of a list and so a legacy
    // transaction, from 0x80 to 0xbf it would be the head of a string, and below that it is a
    // type.
    const unsigned type = input.rest().front();
    if (type == 0 || (type >= 0x80 && type < 0xc0))
        return refuse(Kind::DecodeError, fmt::format("Unexpected type flag {}.", type));
    if (type == 1 || type == 3 || type == 4)
        return refuse(Kind::UnsupportedTransactionType, type == 1 ? "eip-2930" : type == 3 ? "eip-4844" : "eip-7702");
    if (type > 4 && type < 0x80)
        return refuse(Kind::DecodeError, fmt::format("Unexpected type flag. Got {}.", type));
    // Only a type byte is taken off. In the legacy form the first byte belongs to the list and
    // must stay for take_list.
    if (type == 2)
        input.take(1);
    auto transaction = type == 2 ? take_eip1559(input) : take_legacy(input);
    if (!transaction)
        return refuse(Kind::DecodeError, std::string(transaction.error()));
    return *std::move(transaction);
}

Result<EthereumTransaction> decode_unsigned(base::ByteView bytes)
{
    base::Cursor input(bytes);
    auto transaction = TRY(take_unsigned(input));
    // This comes before the comparison, which surplus bytes would fail too, so that they are
    // reported as trailing data together with their hex.
    if (!input.done())
        return refuse(Kind::TrailingData, base::hex(input.rest()));
    // Catches what the decoder lets through: a legacy list that ends in 1, 5, 0 is read as chain
    // 1, but is written again as 1, 0, 0 and so differs.
    if (!base::equal(transaction.signing_encoding(), bytes))
        return refuse(Kind::NonCanonicalEncoding, "input bytes differ from the transaction's signing encoding");
    return transaction;
}

Result<EthereumTransaction> decode_bytes(base::ByteView bytes, const EthereumParseOptions& options)
{
    auto transaction = decode_unsigned(bytes);
    // The unsigned reading comes first, and its error is also the one returned if the signed
    // reading fails, so allow_signed doesn't change the message for broken input.
    if (transaction || !options.allow_signed)
        return transaction;
    base::Cursor input(bytes);
    auto without_signature = take_signed(input);
    if (!without_signature)
        return transaction;
    base::log::write(base::log::Level::Info,
                     "Detected signed transaction, extracting unsigned portion for visualization");
    return *std::move(without_signature);
}

Result<base::Bytes> read_bytes(std::string_view text)
{
    auto bytes = quorvant::encodings::decode(text);
    if (bytes)
        return *std::move(bytes);
    // The text is examined again only after a failure, to say in the message that it was taken for
    // hex.
    const bool is_hex = quorvant::encodings::detect(text) == SupportedEncodings::Hex;
    return refuse(Kind::DecodeError, (is_hex ? "Failed to decode hex: " : "") + bytes.error());
}

Result<EthereumTransaction> decode_encoded(std::string_view text, const EthereumParseOptions& options)
{
    return decode_bytes(TRY(read_bytes(text)), options);
}

// Joins the paths to the public type. The caller chooses the outer kind of the error, and the
// inner kind survives only as the phrase at the start of the message.
std::expected<EthereumTransactionWrapper, TransactionParseError> wrap(Result<EthereumTransaction> transaction,
                                                                      TransactionParseError::Kind refusal)
{
    if (!transaction)
        return std::unexpected(TransactionParseError{refusal, transaction.error().message()});
    return EthereumTransactionWrapper{*std::move(transaction)};
}

bool is_json(std::string_view text)
{
    const auto start = text.find_first_not_of(" \t\r\n\v\f");
    // A text that is empty or all white space has no start and counts as not JSON, so it goes on
    // to the decoder of encoded text.
    return start != text.npos && text[start] == '{';
}

// Indexed by EthereumParserError::Kind, so the phrases must stay in the order of its enumerators,
// and a new kind needs a phrase at the same position.
constexpr std::string_view phrases[] = {
    "Unexpected trailing data: ",         "Unexpected transaction type: ",
    "Unsupported transaction type: ",     "Failed to decode transaction: ",
    "Failed to parse JSON transaction: ", "Not a canonical unsigned transaction encoding: ",
};

} // namespace

std::optional<Outline> outline_of(base::ByteView transaction)
{
    constexpr std::uint8_t last_known = 4, authorization = 5, first_beyond_types = 0x80;
    Outline outline;
    base::Cursor input(transaction);
    // Empty input counts as legacy here, which keeps front() from being called on it; take_list
    // then fails and the result is nothing.
    const bool is_legacy = transaction.empty() || transaction.front() >= first_beyond_types;
    if (!is_legacy)
        outline.type = input.take(1)->front();
    const auto list = rlp::take_list(input);
    // Legacy transactions have no type byte, so an explicit 0 in front is refused, although the
    // outline of a real legacy transaction also says 0.
    if (!list || !input.done() || (outline.type == 0 && !is_legacy) || outline.type == authorization)
        return std::nullopt;
    // From 6 to 0x7f the order of the members isn't known, so the type is told without a chain.
    if (outline.type > last_known)
        return outline;

    // Transactions of the known types begin with their chain. In the legacy form the chain may stand behind the other
    // members, with two zeros behind it.
    base::Cursor members(list->content);
    // Errors can be ignored: if the list has fewer than six members, the cursor is empty, take_u64
    // fails as well and the chain stays absent.
    for (std::size_t i = 0; is_legacy && i < std::size(legacy_members); ++i)
        (void)rlp::take(members);
    const auto chain_id = take_u64(members);
    constexpr std::uint8_t two_zeros[] = {0x80, 0x80};
    // The two zeros must be all that is left. In a signed legacy transaction the signature stands
    // here, and its recovery value must not be mistaken for a chain id.
    if (chain_id && (!is_legacy || base::equal(members.rest(), two_zeros)))
        outline.chain_id = *chain_id;
    return outline;
}

std::string EthereumParserError::message() const
{
    return std::string(phrases[static_cast<std::size_t>(kind)]) + text;
}

// Needs the access list to be a complete encoding, head included, as the default 0xc0 for an empty
// list is. The members are gathered first, because the head of the list depends on their total
// length.
base::Bytes EthereumTransaction::signing_encoding() const
{
    if (type != TransactionType::Legacy && type != TransactionType::Eip1559)
        return {};
    base::Bytes members;
    members.reserve(input.size() + access_list.size() + 256);
    for (const auto member :
         type == TransactionType::Legacy ? std::span<const Member>(legacy_members) : eip1559_members)
        put_member(members, member, *this);
    // Without a chain the list ends after six members, so an absent chain id and one of 0 give
    // different bytes.
    if (type == TransactionType::Legacy && chain_id) {
        for (const auto member : replay_protection)
            put_member(members, member, *this);
    }
    base::Bytes encoding;
    encoding.reserve(members.size() + 16);
    // The type stands in front of the list and isn't counted in its length.
    if (type == TransactionType::Eip1559)
        encoding.push_back(2);
    rlp::put_list(encoding, members);
    return encoding;
}

std::expected<EthereumTransactionWrapper, TransactionParseError>
EthereumTransactionWrapper::from_bytes(base::ByteView bytes)
{
    // Signed transactions are refused here, since decode_unsigned has no options to allow them.
    return wrap(decode_unsigned(bytes), TransactionParseError::Kind::DecodeError);
}

std::expected<EthereumTransactionWrapper, TransactionParseError>
EthereumTransactionWrapper::from_string(std::string_view text)
{
    return from_string_with_options(text, {});
}

std::expected<EthereumTransactionWrapper, TransactionParseError>
EthereumTransactionWrapper::from_string_with_options(std::string_view text, const EthereumParseOptions& options)
{
    // The options reach only the encoded form. JSON failures are reported as InvalidFormat and all
    // others as DecodeError.
    if (is_json(text))
        return wrap(decode_json_transaction(text), TransactionParseError::Kind::InvalidFormat);
    return wrap(decode_encoded(text, options), TransactionParseError::Kind::DecodeError);
}

} // namespace quorvant_ethereum
