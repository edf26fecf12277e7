/*
 * Pins down what json::parse accepts, how dump writes it back and the exact words of its refusals.
 * Tables of texts drive the first two tests under the default rules, which take whole numbers only
 * and refuse a repeated key; the third test passes the other Numbers and Repeats choices. The last
 * one parses a very large object against a time limit. Messages are compared in full, so a
 * reworded reason or a column counted differently fails here.
 */
#include "base/json.h"

#include <chrono>
#include <string>

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using namespace base;
using json::Numbers;
using json::Repeats;

namespace
{

// Gives a list within a list, levels deep: nested(3) is [[[]]].
std::string nested(int levels)
{
    return std::string(levels, '[') + std::string(levels, ']');
}

TEST(Json, ReadsWhatItWritesInTheSameOrder)
{
    struct Case {
        std::string text, written;
    };
    // An empty written means that the text must come back unchanged. The second case holds the
    // largest and the smallest whole number that 64 bits can take. 127 open lists are the deepest
    // allowed; the last case opens 253 in all but never more than 127 at once, so closing a list
    // must give its level back.
    const Case cases[] = {
        {R"({"b":1,"a":{"b":-1,"a":[null,true,false]}})", {}},
        {R"([18446744073709551615,-9223372036854775808,0])", {}},
        {" {\r\n\t\"a\" : [ ] , \"b\" : { } } \n", R"({"a":[],"b":{}})"},
        {R"(["\u0041\u00e9\ud83d\ude00\/\b\f\n\r\t\"\\\u0000\u007f"])",
         "[\"A\u00e9\U0001f600/\\b\\f\\n\\r\\t\\\"\\\\\\u0000\x7f\"]"},
        {R"([{"k":1},{"k":2}])", {}},
        {nested(127), {}},
        {"[" + nested(126) + "," + nested(126) + "]", {}},
    };
    for (const auto& [text, written] : cases) {
        SCOPED_TRACE(text);
        const auto value = json::parse(text);
        // A failed ASSERT leaves the whole test, which keeps the next line from using a value that
        // isn't there.
        ASSERT_TRUE(value) << value.error();
        EXPECT_EQ(value->dump(), written.empty() ? text : written);
    }
}

TEST(Json, RefusesWithTheReasonAndItsPlace)
{
    struct Case {
        std::string text, refusal;
    };
    // The same refusal covers -0 and whole numbers beyond 64 bits, such as 2^64, but 1e999 is
    // already refused as out of range.
    const std::string real = "floating-point JSON forbidden; use decimal strings";
    const Case cases[] = {
        {"", "EOF while parsing a value at line 1 column 0"},
        {" \n", "EOF while parsing a value at line 2 column 0"},
        {"[1,", "EOF while parsing a value at line 1 column 3"},
        {"-", "EOF while parsing a value at line 1 column 1"},
        {"tru", "EOF while parsing a value at line 1 column 3"},
        {"[", "EOF while parsing a list at line 1 column 1"},
        {"[1", "EOF while parsing a list at line 1 column 2"},
        {R"({"a")", "EOF while parsing an object at line 1 column 4"},
        {R"({"a":1)", "EOF while parsing an object at line 1 column 6"},
        {R"(["a)", "EOF while parsing a string at line 1 column 3"},
        {R"(["\u00)", "EOF while parsing a string at line 1 column 6"},
        {"[\n x]", "expected value at line 2 column 2"},
        {"nulx", "expected ident at line 1 column 4"},
        {R"({"a" 1})", "expected `:` at line 1 column 6"},
        {"[1 2]", "expected `,` or `]` at line 1 column 4"},
        {R"({"a":1;})", "expected `,` or `}` at line 1 column 7"},
        {"{1:2}", "key must be a string at line 1 column 2"},
        {"[1,]", "trailing comma at line 1 column 4"},
        {R"({"a":1,})", "trailing comma at line 1 column 8"},
        {"[01]", "invalid number at line 1 column 3"},
        {"[-x]", "invalid number at line 1 column 3"},
        {"[1.]", "invalid number at line 1 column 4"},
        {"[1e+]", "invalid number at line 1 column 5"},
        {"[1e999]", "number out of range at line 1 column 6"},
        {R"(["\x"])", "invalid escape at line 1 column 4"},
        {R"(["\udc00"])", "invalid unicode code point at line 1 column 8"},
        {"[\"\xc3(\"]", "invalid unicode code point at line 1 column 4"},
        {R"(["\ud800x"])", "lone leading surrogate in hex escape at line 1 column 8"},
        {R"(["\ud800\u0041"])", "lone leading surrogate in hex escape at line 1 column 14"},
        {R"(["\u00g0"])", "unexpected end of hex escape at line 1 column 7"},
        {"[\"\t\"]", "control character (\\u0000-\\u001F) found while parsing a string at line 1 column 3"},
        {"\n" + nested(128), "recursion limit exceeded at line 2 column 128"},
        {"{} x", "trailing characters at line 1 column 4"},
        {R"({"a":1,"a":1})", "duplicate JSON key at line 1 column 12"},
        {R"([{"a":1,"\u0061" : 23 }])", "duplicate JSON key at line 1 column 21"},
        {R"({"n":1.5})", real + " at line 1 column 8"},
        {R"({"n":1.0})", real + " at line 1 column 8"},
        {R"({"n":1e3})", real + " at line 1 column 8"},
        {R"({"n":-0})", real + " at line 1 column 7"},
        {"18446744073709551616", real + " at line 1 column 20"},
        {"-9223372036854775809", real + " at line 1 column 20"},
    };
    for (const auto& [text, refusal] : cases) {
        SCOPED_TRACE(text);
        const auto value = json::parse(text);
        ASSERT_FALSE(value);
        EXPECT_EQ(value.error(), refusal);
    }
}

TEST(Json, ReadsAnyNumberAndTakesTheLaterValueWhenAsked)
{
    // The repeated key keeps its first place and takes the later value. 1e-999 is too small for a
    // double and becomes 0.0, and 2^64 no longer fits a whole number and becomes a double.
    const auto value =
        json::parse(R"({"a":1,"b":-0,"a":[0.5,1e-999,18446744073709551616]})", Numbers::Any, Repeats::Replace);
    ASSERT_TRUE(value) << value.error();
    EXPECT_EQ(value->dump(), R"({"a":[0.5,0.0,1.8446744073709552e+19],"b":-0.0})");
    // A number too large for a double is refused even here, since JSON has no way to write
    // infinity.
    EXPECT_FALSE(json::parse("1e999", Numbers::Any));
    // RefusedKey names the key in its escaped form and stops at the colon, before the value is
    // read.
    EXPECT_EQ(json::parse(R"({"\"":1,"\"":1})", Numbers::Any, Repeats::RefusedKey).error(),
              R"(duplicate key "\"" at line 1 column 13)");
}

TEST(Json, FindsARepeatedKeyAmongMany)
{
    // The object stays open and ends in a comma, so that each parse below can add its own last
    // member and the closing brace.
    std::string text = "{";
    for (int i = 0; i < 100'000; ++i)
        text += fmt::format("\"key {}\":{},", i, i);
    // Four parses are timed, not the building of the text. Comparing each key with all those
    // before it would take about five billion comparisons for one parse.
    const auto start = std::chrono::steady_clock::now();
    const auto value = json::parse(text + "\"last\":0}");
    ASSERT_TRUE(value) << value.error();
    EXPECT_EQ(value->size(), 100'001);
    // The repeated key comes last, after all the others were stored. The text is passed as an
    // argument because fmt would take its opening brace for a placeholder.
    for (const auto* key : {"key 3", "key 17", "key 99999"})
        EXPECT_FALSE(json::parse(fmt::format("{}\"{}\":0}}", text, key))) << key;
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30)) << "the work must grow with the text";
}

} // namespace
