#pragma once

#include "base/bytes.h"
#include "trenvik/message.h"

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <tuple>
#include <variant>

// Token-2022's transfers whose amounts are encrypted. Ciphertexts and proofs are neither checked nor decrypted.
namespace quorvant_solana
{

struct ConfidentialWithdraw {
    std::string source, mint, owner;
    std::uint64_t amount = 0;
    std::uint8_t decimals = 0;
    std::string new_decryptable_available_balance; // base64
    std::optional<std::string> equality_proof_context, range_proof_context;

    static constexpr auto members =
        std::tuple(&ConfidentialWithdraw::source, &ConfidentialWithdraw::mint, &ConfidentialWithdraw::owner,
                   &ConfidentialWithdraw::amount, &ConfidentialWithdraw::decimals,
                   &ConfidentialWithdraw::new_decryptable_available_balance,
                   &ConfidentialWithdraw::equality_proof_context, &ConfidentialWithdraw::range_proof_context);
};

struct ConfidentialTransfer {
    std::string source, mint, destination, owner;
    std::string new_source_decryptable_available_balance; // base64
    bool has_auditor_ciphertext = false;
    std::optional<std::string> equality_proof_context, ciphertext_validity_proof_context, range_proof_context;

    static constexpr auto members = std::tuple(
        &ConfidentialTransfer::source, &ConfidentialTransfer::mint, &ConfidentialTransfer::destination,
        &ConfidentialTransfer::owner, &ConfidentialTransfer::new_source_decryptable_available_balance,
        &ConfidentialTransfer::has_auditor_ciphertext, &ConfidentialTransfer::equality_proof_context,
        &ConfidentialTransfer::ciphertext_validity_proof_context, &ConfidentialTransfer::range_proof_context);
};

using ConfidentialTransferIx = std::variant<ConfidentialWithdraw, ConfidentialTransfer>;

// Decodes the instruction at `index` among its `siblings`, which may hold its proofs. Gives nothing for any other kind
// of instruction; an error says why one of this kind can't be read.
std::expected<std::optional<ConfidentialTransferIx>, std::string>
try_decode_confidential_transfer(base::ByteView data, std::span<const std::string> accounts,
                                 std::span<const trenvik::CompiledInstruction> siblings, std::size_t index);

} // namespace quorvant_solana
