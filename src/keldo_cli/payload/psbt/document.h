#pragma once

#include "base/bytes.h"

#include <cstdint>
#include <expected>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

// Partially signed Bitcoin transactions of both versions (BIP 174 and 370).
namespace keldo_cli::payload::psbt
{

// Everything that is read here consists of views of the bytes that it was read from.
using base::ByteView;

template<class T>
using Checked = std::expected<T, std::string_view>;

// The fields of one part of the document, in the order of their keys, of which each is there once.
class Map
{
public:
    using Entry = std::pair<ByteView, ByteView>;

    static Checked<Map> read(base::Cursor& input);

    std::optional<ByteView> find(ByteView key) const;
    std::optional<ByteView> find(std::uint8_t type) const { return find({&type, 1}); }

    auto begin() const { return entries_.begin(); }
    auto end() const { return entries_.end(); }

private:
    std::vector<Entry> entries_;
};

struct Output {
    std::uint64_t amount = 0;
    ByteView script;
};

struct Input {
    ByteView id; // of the transaction whose output it spends
    std::uint32_t index = 0;
    std::uint32_t sequence = 0xffffffff;
};

struct Transaction {
    std::uint32_t version = 0;
    std::vector<Input> inputs;
    std::vector<Output> outputs;
    std::uint32_t lock_time = 0;
};
bool same(const Transaction& a, const Transaction& b);

// The types of the fields that matter here.
namespace global
{
constexpr std::uint8_t unsigned_transaction = 0x00, transaction_version = 0x02, fallback_lock_time = 0x03,
                       input_count = 0x04, output_count = 0x05, modifiable = 0x06, version = 0xfb;
}
namespace input
{
constexpr std::uint8_t previous_transaction = 0x00, previous_output = 0x01, partial_signature = 0x02,
                       sighash_type = 0x03, redeem_script = 0x04, witness_script = 0x05, final_script = 0x07,
                       final_witness = 0x08, previous_id = 0x0e, output_index = 0x0f, sequence = 0x10,
                       required_time = 0x11, required_height = 0x12, taproot_key_signature = 0x13,
                       taproot_script_signature = 0x14, taproot_leaf_script = 0x15;
}
namespace output
{
constexpr std::uint8_t derivation = 0x02, amount = 0x03, script = 0x04, taproot_derivation = 0x07;
}

struct Document {
    Map global;
    std::vector<Map> inputs, outputs;
    Transaction transaction;

    static Checked<Document> read(ByteView bytes);

    // The output that an input spends, if the document tells it.
    std::optional<Output> spent(std::size_t input) const;
};

} // namespace keldo_cli::payload::psbt
