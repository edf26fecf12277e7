#include "base/hex.h"
#include "base/secp256k1.h"
#include "quorvant_ethereum/converter.h"
#include "tests/phone/psbt.h"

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
)";

std::string read(const std::string& path)
{
    std::ifstream file(path, std::ios::binary);
    if (!file)
        throw std::runtime_error("can't read " + path);
    return {std::istreambuf_iterator<char>(file), {}};
}

base::Bytes signature_in(std::string_view output)
{
    constexpr std::string_view label = "signature[0]: ";
    const auto at = output.find(label);
    if (at == std::string_view::npos)
        throw std::runtime_error("there is no signature in the output");
    output.remove_prefix(at + label.size());
    return base::unhex(output.substr(0, output.find('\n'))).value();
}

void ethereum(const std::string& transaction, const std::string& output)
{
    const auto bytes = base::bytes_of(transaction);
    const auto wrapper = quorvant_ethereum::EthereumTransactionWrapper::from_string(base::hex(bytes)).value();
    const auto shown = quorvant_ethereum::transaction_to_quorvant(wrapper, {}).value();
    for (const auto& field : shown.fields)
        fmt::print("   {}: {}\n", field.common.label, field.common.fallback_text);

    const auto signature = signature_in(output);
    const auto key = base::secp256k1::recover(
        {base::to_array<64>(base::ByteView(signature).first(64)), signature.at(64)}, base::keccak256(bytes));
    if (!key)
        throw std::runtime_error("nobody made this signature over this transaction");
    fmt::print("Checked: 0x{} signed exactly this transaction.\n", base::hex(base::secp256k1::ethereum_address(*key)));
}

void bitcoin(const std::string& sent, const std::string& returned)
{
    const auto signatures = phone::check_psbt(base::bytes_of(sent), base::bytes_of(returned));
    if (!signatures || *signatures == 0)
        throw std::runtime_error(signatures ? "nothing is signed" : signatures.error().text);
    fmt::print("Checked: the transaction is the one that was sent, and its signatures ({}) are valid.\n", *signatures);
}

} // namespace

int main(int argc, char** argv)
{
    const std::map<std::string_view, void (*)(const std::string&, const std::string&)> checks = {{"ethereum", ethereum},
                                                                                                 {"bitcoin", bitcoin}};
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
