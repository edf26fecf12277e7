/*
 * Gives tests a folder of their own, removed with all its content when the object goes, and
 * helpers that read and write whole files in binary.
 */
#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>
#include <string_view>

namespace test
{

// An empty folder that goes with the test.
class TemporaryFolder
{
public:
    TemporaryFolder()
    {
        std::string name = std::filesystem::temp_directory_path() / "keldo-test-XXXXXX";
        // Replaces the X's in the string itself, so the name is only valid afterwards.
        if (::mkdtemp(name.data()) == nullptr)
            throw std::runtime_error("no temporary folder");
        path_ = name;
    }
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;
    ~TemporaryFolder()
    {
        // With an error code remove_all reports failure without throwing, which a destructor must
        // not do.
        std::error_code ignored;
        std::filesystem::remove_all(path_, ignored);
    }

    const std::filesystem::path& path() const { return path_; }
    std::filesystem::path operator/(std::string_view name) const { return path_ / name; }

private:
    std::filesystem::path path_;
};

inline std::string content(const std::filesystem::path& path)
{
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

inline void fill(const std::filesystem::path& path, std::string_view content, unsigned mode = 0600)
{
    // The unnamed stream closes at the end of this statement, so the content is written before the
    // mode changes.
    std::ofstream(path, std::ios::binary) << content;
    std::filesystem::permissions(path, static_cast<std::filesystem::perms>(mode));
}

} // namespace test
