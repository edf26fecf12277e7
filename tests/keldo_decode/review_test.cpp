#include "tests/expected.h"
#include "tests/show-review/show.h"

#include <filesystem>

#include <nlohmann/json.hpp>

namespace
{

// One file for each chain: requests by name, each with the digest that the chain's own SDK would have signed.
std::vector<std::filesystem::path> chains()
{
    std::vector<std::filesystem::path> files;
    for (const auto& entry : std::filesystem::directory_iterator(TEST_DATA)) {
        if (entry.path().extension() == ".json")
            files.push_back(entry.path());
    }
    std::ranges::sort(files);
    return files;
}

} // namespace

TEST(Review, SaysWhatIsSigned)
{
    for (const auto& file : chains()) {
        const auto cases = nlohmann::ordered_json::parse(test::data(file.filename().string()));
        for (const auto& [name, made] : cases.items()) {
            const auto review = test::show_review(made.at("request").dump());
            test::expect_text(file.stem().string() + " " + name, review ? *review : review.error() + "\n");
            if (review && made.contains("digest")) {
                EXPECT_TRUE(review->contains("\ndigest: " + made["digest"].get<std::string>() + "\n")) << name;
            }
        }
    }
}
