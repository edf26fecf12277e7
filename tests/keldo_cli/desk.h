#pragma once

#include "tests/keldo_cli/program.h"
#include "tests/keldo_cli/temporary_folder.h"

#include <memory>
#include <string>
#include <vector>

namespace test
{

// A desktop with an identity, and a phone within its reach: both are the built programs, and talk over TCP.
class Desk
{
public:
    Desk();

    // Ends the phone and starts it again, the same one, with other options.
    void restart_phone(std::vector<std::string> options = {});
    Program& phone() { return *phone_; }
    std::string address() const { return address_; }
    std::vector<std::string> link; // the options that reach the phone

    // A program in the desktop companion's place, which reaches the phone over TCP instead of Bluetooth.
    std::string companion() const;

    std::string home() const { return (folder_ / "home").string(); }
    std::filesystem::path operator/(std::string_view name) const { return folder_ / name; }

    // The program with this desktop's configuration.
    std::unique_ptr<Program> start(std::vector<std::string> arguments) const;
    Finished run(const std::vector<std::string>& arguments, std::string_view input = {}) const;

    // Goes through the whole pairing as a person would.
    Finished pair(const std::vector<std::string>& options = {});

    // The same in two steps: the phone has scanned the invitation, and the desktop talks to it; then the right answer
    // to its question for two words.
    std::unique_ptr<Program> begin_pairing(const std::vector<std::string>& options = {});
    std::string right_words(Program& pairing);

private:
    TemporaryFolder folder_;
    std::unique_ptr<Program> phone_;
    std::string address_;
};

} // namespace test
