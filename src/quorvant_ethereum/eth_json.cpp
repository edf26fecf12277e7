/*
 * Reads a transaction from a JSON object whose numbers and bytes are hex strings.
 * EthJsonInput::read checks the shape of the object once, so that later steps can take its members
 * for strings; member then runs one parser on one key and names the key in the error.
 * read_transaction limits the size before parsing, rejects clashing fee fields and fills in the
 * transaction. Errors travel up as plain text until decode_json_transaction wraps them.
 */
#include "base/hex.h"
#include "base/json.h"
#include "base/log.h"
#include "base/result.h"
#include "base/text.h"
#include "quorvant_ethereum/transaction.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace quorvant_ethereum
{
namespace
{

using base::json::Value;
using Level = base::log::Level;

template<class T>
using Result = std::expected<T, std::string>;

constexpr std::size_t max_json_bytes = 1'048'576;
// Counts digits without the prefix: 524,288 digits make 262,144 bytes.
constexpr std::size_t max_data_digits = 524'288;

// Other keys are refused, so a new field needs an entry here besides its reading in
// read_transaction.
constexpr std::string_view keys[] = {"type",   "from", "to",       "data",         "value",
                                     "nonce",  "gas",  "gasPrice", "maxFeePerGas", "maxPriorityFeePerGas",
                                     "chainId"};

// An input as an error may quote it.
std::string truncate_for_error(std::string_view input)
{
    if (input.size() <= 64)
        return base::neutralize(input);
    // Leaves room for the three dots within 64 bytes.
    auto end = std::size_t{61};
    // Steps back over UTF-8 continuation bytes so that the cut never splits a character. If one
    // takes up bytes 59 to 61, the end moves from 61 to 59 and the whole character is dropped.
    while ((static_cast<unsigned char>(input[end]) & 0xc0) == 0x80)
        --end;
    return base::neutralize(input.substr(0, end)) + "...";
}

// Lets a message that begins a sentence follow a colon.
std::string lowercase_first(std::string text)
{
    if (!text.empty() && text[0] >= 'A' && text[0] <= 'Z')
        text[0] = static_cast<char>(text[0] - 'A' + 'a');
    return text;
}

Result<std::string_view> require_hex_prefix(std::string_view input)
{
    const auto digits = quorvant::encodings::split_hex_prefix(input);
    if (!digits)
        return std::unexpected(fmt::format("Hex value '{}' must start with '0x' prefix", truncate_for_error(input)));
    return *digits;
}

// The prefix is optional here, unlike in numbers and data, because parse_address takes both forms.
Result<Address> parse_to(std::string_view input)
{
    const auto address = parse_address(input);
    if (!address)
        return std::unexpected(fmt::format("Invalid address '{}': {}", truncate_for_error(input),
                                           lowercase_first(address.error().message())));
    return *address;
}

// Drops what may stand among the digits: a plus sign in front of numbers of up to 128 bits, underscores in those of 256
// bits.
std::string number_digits(std::string_view digits, int bits)
{
    std::string plain(digits);
    // Only one sign is dropped: "++5" becomes "+5", which parse_hex_number then refuses.
    if (bits < 256 && plain.starts_with('+'))
        plain.erase(0, 1);
    else if (bits == 256)
        std::erase(plain, '_');
    return plain;
}

Result<base::U256> parse_hex_number(std::string_view input, std::string_view type, int bits)
{
    const auto refusal = [&](std::string_view reason) {
        return std::unexpected(fmt::format("Invalid hex {} '{}': {}", type, truncate_for_error(input), reason));
    };
    const auto after_prefix = TRY(require_hex_prefix(input));
    if (after_prefix.empty())
        return std::unexpected(fmt::format("Empty hex {} '{}'; use '0x0' for zero", type, truncate_for_error(input)));
    auto digits = number_digits(after_prefix, bits);
    // The digits can be gone by now although the text had some characters, as with "0x+" for a
    // nonce or "0x__" for a value.
    if (digits.empty() || !std::ranges::all_of(digits, [](char c) { return base::hex_digit(c) >= 0; }))
        return refusal("invalid digit found in string");
    // Leading zeros go before the length is checked, so padding does not make a number too large.
    // For "0x000" the search finds nothing, and the minimum limits the erasure to the whole text,
    // which leaves zero.
    digits.erase(0, std::min(digits.find_first_not_of('0'), digits.size()));
    // A digit holds four bits, so 64 bits allow 16 digits.
    if (digits.size() > static_cast<std::size_t>(bits) / 4)
        return refusal("number too large to fit in target type");
    // Bytes need pairs of digits: "fff" becomes "0fff".
    if (digits.size() % 2 != 0)
        digits.insert(0, "0");
    return base::u256_from_big_endian(*base::unhex(digits));
}

Result<std::uint64_t> parse_hex_u64(std::string_view input)
{
    // The cast loses nothing, as numbers of more than 64 bits were refused.
    return static_cast<std::uint64_t>(TRY(parse_hex_number(input, "u64", 64)));
}

Result<base::U256> parse_hex_u128(std::string_view input)
{
    return parse_hex_number(input, "u128", 128);
}

Result<base::U256> parse_hex_u256(std::string_view input)
{
    return parse_hex_number(input, "U256", 256);
}

Result<base::Bytes> parse_hex_bytes(std::string_view input)
{
    const auto digits = TRY(require_hex_prefix(input));
    // Checked before decoding, so that oversized data is never converted.
    if (digits.size() > max_data_digits)
        return std::unexpected(fmt::format("Hex data too large: {} chars (max {})", digits.size(), max_data_digits));
    auto bytes = quorvant::encodings::decode_hex(input);
    if (!bytes)
        return std::unexpected(fmt::format("Invalid hex data '{}': {}", truncate_for_error(input),
                                           lowercase_first(bytes.error().message())));
    return *std::move(bytes);
}

// The members of the object. A reader is asked only for those that are there; null counts as absent.
class EthJsonInput
{
public:
    static Result<EthJsonInput> read(std::string_view text)
    {
        auto object = TRY(base::json::parse(text));
        if (!object.is_object())
            return std::unexpected("expected an object");
        for (const auto& [key, value] : object.items()) {
            // A misspelled key would otherwise be dropped silently, and its default used instead.
            if (std::ranges::find(keys, key) == std::end(keys))
                return std::unexpected(fmt::format("unknown field `{}`", truncate_for_error(key)));
            // Ensures what text relies on: a member that is not null is a string.
            if (!value.is_string() && !value.is_null())
                return std::unexpected(fmt::format("field `{}` must be a string", key));
        }
        EthJsonInput input(std::move(object));
        // A missing or null type differs from the expected text too and is refused.
        if (input.text("type") != "transaction")
            return std::unexpected("field `type` must be `transaction`");
        return input;
    }

    bool has(std::string_view key) const { return text(key).has_value(); }

    // Keeps three outcomes apart: an absent member is a success without a value, a good one a
    // success with it, and a bad one an error such as "'gas': Hex value '5208' must start with
    // '0x' prefix".
    template<class Reader>
    auto member(std::string_view key, Reader&& reader) const
        -> Result<std::optional<typename std::invoke_result_t<Reader, std::string_view>::value_type>>
    {
        const auto input = text(key);
        if (!input)
            return std::nullopt;
        auto value = reader(*input);
        if (!value)
            return std::unexpected(fmt::format("'{}': {}", key, value.error()));
        return *std::move(value);
    }

private:
    explicit EthJsonInput(Value&& object) : object_(std::move(object)) {}

    // The view points into object_ and must not outlive this object.
    std::optional<std::string_view> text(std::string_view key) const
    {
        const auto member = object_.find(key);
        if (member == object_.end() || member->is_null())
            return std::nullopt;
        return member->get_ref<const std::string&>();
    }

    Value object_;
};

void warn_of_zero(const base::U256& price, std::string_view message)
{
    if (price == 0)
        base::log::write(Level::Warn, message);
}

// Both kinds of price end up in gas_price, and the presence of maxFeePerGas is what makes the
// transaction EIP-1559. The caller must already have refused input with both prices, or the second
// would overwrite the first.
Result<void> read_fees(const EthJsonInput& input, EthereumTransaction& transaction)
{
    if (const auto price = TRY(input.member("gasPrice", parse_hex_u128))) {
        warn_of_zero(*price, "Legacy transaction has gasPrice=0; will not be mined on most networks");
        transaction.gas_price = *price;
    }
    if (const auto price = TRY(input.member("maxFeePerGas", parse_hex_u128))) {
        warn_of_zero(*price, "EIP-1559 transaction has maxFeePerGas=0; will not be mined on most networks");
        transaction.type = TransactionType::Eip1559;
        transaction.gas_price = *price;
    }
    transaction.max_priority_fee_per_gas = TRY(input.member("maxPriorityFeePerGas", parse_hex_u128)).value_or(0);
    // Needs gas_price to be set already. A legacy transaction passes with its priority fee of 0.
    if (transaction.max_priority_fee_per_gas > transaction.gas_price)
        return std::unexpected("'maxPriorityFeePerGas' cannot exceed 'maxFeePerGas'");
    return {};
}

Result<EthereumTransaction> read_transaction(std::string_view text)
{
    if (text.size() > max_json_bytes)
        return std::unexpected(fmt::format("JSON input too large: {} bytes (max {})", text.size(), max_json_bytes));
    const auto input = TRY(EthJsonInput::read(text));
    // Parsed although it is not kept, so a malformed sender is still an error.
    if (TRY(input.member("from", parse_to)))
        base::log::write(Level::Debug, "JSON transaction contains 'from' field which is accepted but ignored");
    if (input.has("gasPrice") && input.has("maxFeePerGas"))
        return std::unexpected("Cannot specify both 'gasPrice' (legacy) and 'maxFeePerGas' (EIP-1559)");
    // Guarantees that read_fees sees a priority fee only together with its maximum.
    if (input.has("maxPriorityFeePerGas") && !input.has("maxFeePerGas"))
        return std::unexpected("'maxPriorityFeePerGas' requires 'maxFeePerGas' to be set");

    EthereumTransaction transaction;
    // Without a recipient this stays empty, which the converter shows as the creation of a
    // contract.
    transaction.to = TRY(input.member("to", parse_to));
    transaction.value = TRY(input.member("value", parse_hex_u256)).value_or(0);
    transaction.nonce = TRY(input.member("nonce", parse_hex_u64)).value_or(0);
    // The default is what a plain transfer of value costs; an explicit zero is refused below.
    transaction.gas_limit = TRY(input.member("gas", parse_hex_u64)).value_or(21000);
    if (transaction.gas_limit == 0)
        return std::unexpected("'gas' must be greater than 0; omit the field to use the default (21000)");
    transaction.chain_id = TRY(input.member("chainId", parse_hex_u64));
    // Required here, so that a transaction from JSON does not reach the converter's fallback to
    // chain 1.
    if (!transaction.chain_id)
        return std::unexpected("'chainId' is required");
    if (transaction.chain_id == 0)
        return std::unexpected("'chainId' must be greater than 0");
    transaction.input = TRY(input.member("data", parse_hex_bytes)).value_or(base::Bytes());
    TRY(read_fees(input, transaction));
    return transaction;
}

} // namespace

std::expected<EthereumTransaction, EthereumParserError> decode_json_transaction(std::string_view text)
{
    auto transaction = read_transaction(text);
    if (!transaction)
        return std::unexpected(
            EthereumParserError{EthereumParserError::Kind::JsonParseError, std::move(transaction).error()});
    return *std::move(transaction);
}

} // namespace quorvant_ethereum
