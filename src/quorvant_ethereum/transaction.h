#pragma once

#include "base/bytes.h"
#include "base/u256.h"
#include "quorvant/errors.h"
#include "quorvant_ethereum/address.h"

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

namespace quorvant_ethereum
{

enum class TransactionType : std::uint8_t { Legacy, Eip2930, Eip1559, Eip4844, Eip7702 };

// An unsigned transaction. Only legacy and EIP-1559 transactions are read; the other types are known by name.
struct EthereumTransaction {
    TransactionType type = TransactionType::Legacy;
    std::optional<std::uint64_t> chain_id; // absent from the legacy form that any chain accepts
    std::uint64_t nonce = 0;
    std::uint64_t gas_limit = 0;
    base::U256 gas_price = 0; // the most that a unit of gas may cost
    base::U256 max_priority_fee_per_gas = 0;
    std::optional<Address> to; // absent when the input is the code of a new contract
    base::U256 value = 0;
    base::Bytes input;
    base::Bytes access_list = {0xc0}; // in its own encoding

    // The bytes whose hash is signed. Nothing for the types that aren't read.
    base::Bytes signing_encoding() const;
    bool operator==(const EthereumTransaction&) const = default;
};

// What can be told of an unsigned transaction of any type, also of those that only other chains have.
struct Outline {
    std::uint8_t type = 0;                      // 0 for the legacy form, which has no type in front
    std::optional<std::uint64_t> chain_id = {}; // if the transaction names it in a known place
};

// Nothing if the bytes are no transaction. An authorisation by which an account takes on the code of a contract
// (EIP-7702) looks like a transaction, but is none.
std::optional<Outline> outline_of(base::ByteView transaction);

struct EthereumParserError {
    enum class Kind : std::uint8_t {
        TrailingData,
        UnexpectedTransactionType,
        UnsupportedTransactionType,
        DecodeError,
        JsonParseError,
        NonCanonicalEncoding,
    };

    Kind kind;
    std::string text;

    std::string message() const;
};

struct EthereumParseOptions {
    bool allow_signed = false; // takes a signed transaction too, and drops its signature
};

// Reads one transaction, as bytes or as a text in hex, base64 or JSON. Bytes must be exactly what is signed.
struct EthereumTransactionWrapper {
    EthereumTransaction transaction;

    static std::expected<EthereumTransactionWrapper, quorvant::TransactionParseError> from_bytes(base::ByteView bytes);
    static std::expected<EthereumTransactionWrapper, quorvant::TransactionParseError>
    from_string(std::string_view text);
    static std::expected<EthereumTransactionWrapper, quorvant::TransactionParseError>
    from_string_with_options(std::string_view text, const EthereumParseOptions& options);
};

// The JSON form alone: an object whose "type" is "transaction".
std::expected<EthereumTransaction, EthereumParserError> decode_json_transaction(std::string_view text);

} // namespace quorvant_ethereum
