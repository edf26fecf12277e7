// Measures: base
#include <array>
#include <cstdlib>
#include <filesystem>
#include <stdexcept>
#include <string>

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>

namespace
{

// From start to exit of a program that stands beside this one, with its output thrown away.
void run(const char* name, const char* command)
{
    // The link leads to the running benchmark, so its neighbours are found from any working
    // directory.
    static const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    auto path = (folder / name).string();
    auto argument = std::string(command);
    // An empty command puts the null pointer in second place, which ends the list there: the
    // program gets its path and no argument.
    const std::array<char*, 3> arguments = {path.data(), command[0] == '\0' ? nullptr : argument.data(), nullptr};
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    // Only standard output is redirected, so error messages still appear.
    posix_spawn_file_actions_addopen(&actions, 1, "/dev/null", O_WRONLY, 0);
    pid_t child = 0;
    int status = posix_spawn(&child, path.c_str(), &actions, nullptr, arguments.data(), environ);
    posix_spawn_file_actions_destroy(&actions);
    // If the start fails, nothing is waited for. Otherwise waitpid overwrites status, which is 0
    // only after a normal exit with code 0.
    if (status != 0 || waitpid(child, &status, 0) != child || status != 0)
        throw std::runtime_error(path + " failed");
}

// A configuration directory with an identity, which the environment names while the benchmark runs.
void prepare_home()
{
    // Being static, this runs once, however many benchmarks call the function.
    static const std::string home = [] {
        std::string name = std::filesystem::temp_directory_path() / "keldo-bench-XXXXXX";
        if (mkdtemp(name.data()) == nullptr)
            throw std::runtime_error("no temporary folder");
        // Has to precede run, because the child inherits the environment. The handler at exit
        // can't capture the name and reads it from there too.
        setenv("KELDO_CLI_HOME", name.c_str(), 1);
        run("keldo-cli", "init");
        std::atexit([] { std::filesystem::remove_all(getenv("KELDO_CLI_HOME")); });
        return name;
    }();
}

void start(benchmark::State& state, const char* name, const char* command)
{
    prepare_home();
    for (auto _ : state)
        run(name, command);
}

// Real time is what counts here, since this process spends the run waiting for its child.
BENCHMARK_CAPTURE(start, empty_program, "empty-program", "")->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(start, peers, "keldo-cli", "peers")->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(start, identity, "keldo-cli", "identity")->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
