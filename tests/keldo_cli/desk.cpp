/*
 * Starts a test phone and keldo-cli and pairs them over a local port. restart_phone sets the
 * address that link and companion are made from, so copies of either are out of date after the
 * next restart. Pairing carries text between the two programs: the invitation to the phone, the
 * words back to keldo-cli.
 */
#include "tests/keldo_cli/desk.h"

#include <sstream>

namespace test
{

Desk::Desk()
{
    restart_phone();
    if (const auto created = run({"init"}); created.status != 0)
        throw std::runtime_error(created.err);
}

void Desk::restart_phone(std::vector<std::string> options)
{
    // The old phone has to go before the new one starts, as both use the same state folder.
    phone_.reset();
    options.insert(options.end(), {"--state", (folder_ / "phone").string()});
    phone_ = std::make_unique<Program>("test-phone", options);
    address_ = "127.0.0.1:" + phone_->value("port: ");
    link = {"--tcp", address_};
}

std::string Desk::companion() const
{
    const auto path = folder_ / "companion";
    const auto port = address_.substr(address_.rfind(':') + 1);
    // The second process ends with the first, so that the link ends too.
    fill(path,
         "#!/bin/bash\nexec 3<>/dev/tcp/127.0.0.1/" + port + "\nsetpriv --pdeathsig KILL cat <&3 &\nexec cat >&3\n",
         0700);
    return path;
}

std::unique_ptr<Program> Desk::start(std::vector<std::string> arguments) const
{
    arguments.insert(arguments.end(), {"--home", home()});
    return std::make_unique<Program>("keldo-cli", arguments);
}

Finished Desk::run(const std::vector<std::string>& arguments, std::string_view input) const
{
    const auto program = start(arguments);
    program->type(input);
    return program->finish();
}

std::unique_ptr<Program> Desk::begin_pairing(const std::vector<std::string>& options)
{
    std::vector<std::string> arguments = {"pair", "--text"};
    arguments.insert(arguments.end(), link.begin(), link.end());
    arguments.insert(arguments.end(), options.begin(), options.end());
    auto program = start(std::move(arguments));
    // The prefix is put back because value gives only what follows it.
    const auto invitation = "UR:KELDO-PAIR/" + program->value("UR:KELDO-PAIR/");
    program->wait_for("Press Enter");
    phone_->forget();
    phone_->type(invitation + '\n');
    program->type("\n");
    return program;
}

std::string Desk::right_words(Program& pairing)
{
    std::istringstream question(pairing.value("Type words "));
    std::size_t first = 0, second = 0;
    std::string word;
    // For "3 and 7", word swallows the "and" and the answer is made of the words at indexes 2 and
    // 6. If the phone showed too few words, at throws.
    question >> first >> word >> second;
    std::istringstream shown(phone_->value("words: "));
    std::vector<std::string> words;
    while (shown >> word)
        words.push_back(word);
    return words.at(first - 1) + ' ' + words.at(second - 1) + '\n';
}

Finished Desk::pair(const std::vector<std::string>& options)
{
    const auto program = begin_pairing(options);
    program->type(right_words(*program));
    return program->finish();
}

} // namespace test
