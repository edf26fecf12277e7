/*
 * Checks encode_text against recorded symbols and at the limits of what a QR code can hold. The
 * first test builds a repeatable text for each recorded case and compares version, size, mask and
 * a hash of the modules. The second looks only at which version is chosen, with lengths on both
 * sides of a limit.
 */
#include "base/hash.h"
#include "base/hex.h"
#include "keldo_cli/qrcode.h"
#include "tests/support.h"

#include <string>

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using namespace keldo_cli::qrcode;

namespace
{

std::string alphanumeric(std::size_t length)
{
    constexpr std::string_view characters = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ $%*+-./:";
    std::string text;
    // The index takes growing steps through the 45 characters: i = 0, 1, 2, 3 gives 0, 8, 18, 30,
    // so the text begins "08IU". The recorded hashes hold only for this exact sequence.
    for (std::size_t i = 0; i < length; ++i)
        text += characters[(i * i + 7 * i) % characters.size()];
    return text;
}

TEST(QrCode, DrawsTheSymbolsThatOthersDraw)
{
    const auto cases = nlohmann::json::parse(test::data("qr_symbols.json"));
    for (const auto& known : cases) {
        const std::string level = known[0];
        const std::size_t length = known[2];
        SCOPED_TRACE(fmt::format("version {} {}", known[1].get<int>(), level));
        // The place of the letter in LMQH becomes the enumerator, Q giving 2, so the enumeration
        // has to keep that order.
        const auto code = QrCode::encode_text(alphanumeric(length), ErrorCorrection(std::string("LMQH").find(level)));
        ASSERT_TRUE(code);
        EXPECT_EQ(code->version, known[1]);
        EXPECT_EQ(code->size, 17 + 4 * code->version);
        EXPECT_EQ(code->mask, known[3]);
        EXPECT_EQ(base::hex(base::sha256(code->modules)), known[4].get<std::string>());
    }
}

TEST(QrCode, TakesTheSmallestVersionThatHoldsTheText)
{
    struct Case {
        std::string name, text;
        int version; // 0 when none does
    };
    // At level L version 1 holds 25 alphanumerics but only 17 bytes, so 24 capitals and one small
    // letter need version 2.
    const Case cases[] = {
        {"nothing", "", 1},
        {"25 capitals", std::string(25, 'A'), 1},
        {"26 capitals", std::string(26, 'A'), 2},
        {"17 bytes", std::string(17, 'a'), 1},
        {"18 bytes", std::string(18, 'a'), 2},
        {"capitals with one small letter", std::string(24, 'A') + 'a', 2},
        {"4296 capitals", std::string(4296, 'A'), 40},
        {"4297 capitals", std::string(4297, 'A'), 0},
        {"2953 bytes", std::string(2953, '\xff'), 40},
        {"2954 bytes", std::string(2954, '\xff'), 0},
        {"a length that no count field holds", std::string(70000, 'A'), 0},
    };
    for (const auto& [name, text, version] : cases) {
        SCOPED_TRACE(name);
        const auto code = QrCode::encode_text(text, ErrorCorrection::L);
        EXPECT_EQ(code ? code->version : 0, version);
    }
}

} // namespace
