#pragma once

#include <chrono>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include <sys/types.h>

namespace test
{

struct Finished {
    int status = 0; // of the process, or minus the signal that ended it
    std::string out, err;
};

// A built program, running with pipes for its standard streams. It is killed with the test that started it.
class Program
{
public:
    using Environment = std::vector<std::pair<std::string, std::string>>;

    // The name of a program in build/bin, or a path.
    Program(const std::string& name, const std::vector<std::string>& arguments, const Environment& environment = {});
    Program(const Program&) = delete;
    Program& operator=(const Program&) = delete;
    ~Program();

    pid_t id() const { return id_; }
    void type(std::string_view input);
    void close_input();
    void close_output();

    // Reads until one of the outputs holds the text, and returns that output so far; throws after the time limit.
    const std::string& wait_for(std::string_view text);

    // The next bytes of the standard output, for programs that don't write lines.
    std::string read(std::size_t count);

    // Drops what was read so far, so that the next waits are for something new.
    void forget();

    // The rest of the first line that begins with the label, once it is there.
    std::string value(std::string_view label);

    // Closes the input, and reads until the program ends.
    Finished finish();

private:
    bool read_some(std::chrono::steady_clock::time_point deadline);

    pid_t id_ = -1;
    int input_ = -1, output_ = -1, errors_ = -1;
    std::string out_, err_;
};

inline Finished run(const std::string& name, const std::vector<std::string>& arguments, std::string_view input = {},
                    const Program::Environment& environment = {})
{
    Program program(name, arguments, environment);
    program.type(input);
    return program.finish();
}

} // namespace test
