/*
 * A command-line check that takes a kind of transaction and the names of two files. main picks a
 * function by the kind, reads both files whole and hands over their contents. For Ethereum the
 * transaction's fields are printed and the signer's address is recovered from the signature; for
 * Bitcoin phone::check_psbt compares the two transactions and counts the signatures. The helpers
 * report failure by throwing, which main turns into a message and exit code 1, while wrong
 * arguments give 2.
 */
#include "base/hex.h"
#include "base/secp256k1.h"
#include "keldo_cli/payload/request.h"
#include "quorvant_ethereum/converter.h"
#include "tests/phone/psbt.h"

#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <map>
#include <stdexcept>
#include <string>
#include <string_view>

#include <fmt/format.h>

// Looks at what a phone signed as somebody would who trusts neither the phone nor the coordinator: with the request and
// the answer alone.
namespace
{

constexpr std::string_view usage = R"(Checks what a signature is for, with nothing but the request and the answer.

check-answer ethereum TRANSACTION OUTPUT   OUTPUT is what `keldo-cli sign` printed
check-answer bitcoin PSBT SIGNED_PSBT

Transactions are read as `keldo-cli sign` reads them: as bytes, or as hex or base64.
)";

std::string read(const std::string& path)
{
    std::ifstream file(path, std::ios::binary);
    // On some systems a directory opens like a file and then reads as empty, so it is asked about
    // separately.
    if (!file || std::filesystem::is_directory(path))
        throw std::runtime_error("can't read " + path);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Takes the hex after the first label up to the end of that line, or to the end of the output if
// no line break follows.
base::ByteArray<65> signature_in(std::string_view output)
{
    constexpr std::string_view label = "signature[0]: ";
    const auto at = output.find(label);
    if (at == std::string_view::npos)
        throw std::runtime_error("there is no signature in the output");
    output.remove_prefix(at + label.size());
    const auto digits = output.substr(0, output.find_first_of("\r\n"));
    // Unreadable hex becomes an empty byte string, which isn't 65 bytes long, so both mistakes end
    // in the same message.
    const auto signature = base::exact<65>(base::unhex(digits).value_or(base::Bytes()));
    if (!signature)
        throw std::runtime_error("this is no signature of an Ethereum transaction");
    return *signature;
}

// The bytes that a file holds or spells out.
base::Bytes transaction_in(const std::string& content)
{
    return keldo_cli::payload::decode_input(base::copy(base::bytes_of(content)));
}

// Unwraps a result or throws its error. The value is moved out and returned by value, because the
// callers pass temporaries that are gone after the call.
template<class Result>
auto readable(Result&& transaction)
{
    if (!transaction)
        throw std::runtime_error("this is no transaction that can be read: " + transaction.error().message());
    return *std::move(transaction);
}

void ethereum(const std::string& transaction, const std::string& output)
{
    // The same bytes are shown and hashed below, so the printed fields belong to what the
    // signature covers.
    const auto bytes = transaction_in(transaction);
    const auto wrapper = readable(quorvant_ethereum::EthereumTransactionWrapper::from_bytes(bytes));
    const auto shown = readable(quorvant_ethereum::transaction_to_quorvant(wrapper, {}));
    // Printed before the signature is checked, so the fields appear even when the check then
    // fails.
    for (const auto& field : shown.fields)
        fmt::print("   {}: {}\n", field.common.label, field.common.fallback_text);

    auto signature = signature_in(output);
    // Recovery needs 0 or 1 here: 27 becomes 0, 28 becomes 1, and 37 becomes 0 again.
    if (auto& number = signature.back(); number > 1) // of a legacy transaction, which counts from an odd number
        number = (number + 1) % 2;
    // The last byte must be brought to 0 or 1 before this. Recovery finds a key rather than
    // confirming one, so the address printed below is what the user has to compare with the
    // expected signer.
    const auto key =
        base::secp256k1::recover({base::to_array<64>(signature), signature.back()}, base::keccak256(bytes));
    if (!key)
        throw std::runtime_error("nobody made this signature over this transaction");
    fmt::print("Checked: 0x{} signed exactly this transaction.\n", base::hex(base::secp256k1::ethereum_address(*key)));
}

void bitcoin(const std::string& sent, const std::string& returned)
{
    const auto signatures = phone::check_psbt(transaction_in(sent), transaction_in(returned));
    // A count of zero is a failure too, or an unsigned answer would be reported as checked.
    if (!signatures || *signatures == 0)
        throw std::runtime_error(signatures ? "nothing is signed" : signatures.error().text);
    fmt::print("Checked: the transaction is the one that was sent, and its signatures ({}) are valid.\n", *signatures);
}

} // namespace

int main(int argc, char** argv)
{
    const std::map<std::string_view, void (*)(const std::string&, const std::string&)> checks = {{"ethereum", ethereum},
                                                                                                 {"bitcoin", bitcoin}};
    // The count is tested first, so argv[1] is only looked up when it exists, and at() below can't
    // miss.
    if (argc != 4 || !checks.contains(argv[1])) {
        std::cerr << usage;
        return 2;
    }
    try {
        checks.at(argv[1])(read(argv[2]), read(argv[3]));
        return 0;
    } catch (const std::exception& error) {
        std::cerr << "check-answer: " << error.what() << '\n';
        return 1;
    }
}
