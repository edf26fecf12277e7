/*
 * Runs the viewing-key parser over the rows of accounts.json and compares the parts of the first
 * key with the transparent key recorded there.
 */
#include "keldo_wire/zcash/viewing_key.h"
#include "tests/support.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using namespace keldo_wire::zcash;

namespace
{

// Main is tried first, so "another network" means that the text parses for Test alone.
std::string outcome(const std::string& text)
{
    if (ViewingKey::parse(text, Network::Main))
        return "valid";
    return ViewingKey::parse(text, Network::Test) ? "another network" : "invalid";
}

TEST(ViewingKey, TakesValidKeysAlone)
{
    const auto accounts = nlohmann::json::parse(test::data("accounts.json"));
    for (const auto& row : accounts["viewing_keys"]) {
        SCOPED_TRACE(row["name"]);
        EXPECT_EQ(outcome(row["text"]), row["outcome"].get<std::string>());
    }
}

TEST(ViewingKey, KnowsWhatItHolds)
{
    const auto accounts = nlohmann::json::parse(test::data("accounts.json"));
    const std::string text = accounts["viewing_keys"][0]["text"];
    const auto key = ViewingKey::parse(text, Network::Main);
    // The checks below reach through both the key and its transparent part, so the test must stop
    // here if either is absent.
    ASSERT_TRUE(key && key->transparent);
    EXPECT_TRUE(key->sapling && key->orchard);
    EXPECT_EQ(base::hex(key->transparent->key), accounts["transparent_key"]["key"].get<std::string>());
    EXPECT_EQ(base::hex(key->transparent->chain_code), accounts["transparent_key"]["chain_code"].get<std::string>());

    // Tries the lengths 0, 7, 14 and so on, all shorter than the whole text, so that a cut key is
    // refused wherever the cut falls.
    for (std::size_t length = 0; length < text.size(); length += 7)
        EXPECT_FALSE(ViewingKey::parse(text.substr(0, length), Network::Main));
}

} // namespace
