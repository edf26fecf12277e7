/*
 * Carries requests to the native host and its answers back, and replays conversations from the
 * documentation against it. The base class numbers and wraps the requests, then relies on post()
 * and receive() of a derived class; Direct implements these over the input and output of a started
 * program. converse() takes a page line by line, completes each question from earlier answers and
 * compares what comes back. The remaining functions prepare input for tests: the words for a
 * pairing and the requests of web sites.
 */
#include "tests/keldo_cli/extension.h"

#include "tests/phone/sign.h"
#include "tests/support.h"

#include <iterator>
#include <map>
#include <sstream>

#include <gtest/gtest.h>

namespace test
{

std::string Extension::send(std::string_view method, const Value& params)
{
    // Ids are the strings "1", "2" and so on, counted separately for each Extension.
    auto id = std::to_string(++sent_);
    post({{"v", 1}, {"id", id}, {"method", method}, {"params", params}});
    return id;
}

Value Extension::ask(std::string_view method, const Value& params)
{
    // receive() takes whichever message comes next, so no other answer may be outstanding here;
    // the comparison of ids would fail.
    const auto id = send(method, params);
    const auto answer = receive();
    EXPECT_EQ(answer["id"], id);
    return answer["ok"] ? answer["result"] : answer["error"]["message"];
}

Value Extension::answer_to(const Value& message)
{
    post(message);
    return receive();
}

namespace
{

constexpr std::string_view any = "…";

// Members of nested objects land in the same flat map: {"result": {"code": 7}} sets both "result"
// and "code". A later value replaces an earlier one of the same name, and arrays are not searched.
void remember(const Value& answer, std::map<std::string, Value>& known)
{
    for (const auto& [name, value] : answer.items()) {
        known[name] = value;
        if (value.is_object())
            remember(value, known);
    }
}

void fill_in(Value& question, const std::map<std::string, Value>& known)
{
    for (const auto& [name, value] : question.items()) {
        // at() throws if neither an answer nor a block has supplied this name before.
        if (value == any)
            value = known.at(name);
        if (value.is_object())
            fill_in(value, known);
    }
}

// An answer with "…" in all places where that was expected.
Value cut(const Value& answer, const Value& expected)
{
    if (expected == any)
        return expected;
    // Arrays are returned whole, so a "…" inside one is compared literally.
    if (!answer.is_object() || !expected.is_object())
        return answer;
    auto out = Value::object();
    // With {"a": 1, "…": "…"} expected, the answer {"a": 1, "b": 2} is cut to {"a": 1, "…": "…"}
    // and matches. Without the "…" member, "b" would stay and the comparison would fail. A shown
    // member that the answer lacks isn't added, so that fails too.
    for (const auto& [name, value] : answer.items())
        if (expected.contains(name))
            out[name] = cut(value, expected[name]);
        else if (!expected.contains(any))
            out[name] = value;
    if (expected.contains(any))
        out[any] = any;
    return out;
}

std::string read_block(std::istream& lines)
{
    std::string block;
    for (std::string line; std::getline(lines, line) && line != "```";)
        block += line + '\n';
    return block;
}

} // namespace

void converse(std::string_view page, const std::function<Value(const Value&)>& ask)
{
    constexpr std::string_view question = "→ ", answer = "← ", document = "```json ";
    std::istringstream lines(test::data("../../../docs/" + std::string(page)));
    std::map<std::string, Value> known;
    Value answered;
    int count = 0;
    for (std::string line; std::getline(lines, line);) {
        if (line.starts_with(document)) {
            // The block is kept as text, not parsed, and a question receives it as a string.
            known[line.substr(document.size())] = read_block(lines);
        } else if (line.starts_with(question)) {
            auto message = Value::parse(line.substr(question.size()));
            fill_in(message, known);
            answered = ask(message);
            remember(answered, known);
        } else if (line.starts_with(answer)) {
            const auto expected = Value::parse(line.substr(answer.size()));
            // The last answer is kept, so several answer lines after one question are all compared
            // with it.
            EXPECT_EQ(cut(answered, expected), expected);
            ++count;
        }
    }
    // A page in which no answer line is recognized would otherwise pass without any comparison.
    EXPECT_GT(count, 0);
}

std::string framed(std::string_view text)
{
    // The size counts bytes, not characters, in four bytes with the lowest first: "{}" becomes 02
    // 00 00 00 7b 7d.
    const auto size = base::little_endian(static_cast<std::uint32_t>(text.size()));
    return std::string(base::text_of(size)) + std::string(text);
}

// An environment that isn't empty replaces the default one entirely, so it has to name the
// companion itself if the test needs one.
Direct::Direct(const Desk& desk, const Program::Environment& environment)
    : host_("keldo-cli", {"native-host", "--home", desk.home()},
            environment.empty() ? Program::Environment{{"KELDO_MAC_HELPER", desk.companion()}} : environment)
{
}

void Direct::post(const Value& message)
{
    host_.type(framed(message.dump()));
}

Value Direct::receive()
{
    // The size must be taken off the stream first, as it tells how many bytes belong to the
    // message.
    const auto size = base::read_little_endian<std::uint32_t>(base::bytes_of(host_.read(4)));
    return Value::parse(host_.read(size));
}

std::string right_words(Desk& desk, const Value& positions)
{
    std::istringstream shown(desk.phone().value("words: "));
    const std::vector<std::string> words{std::istream_iterator<std::string>(shown), {}};
    // Positions count from 1: for [3, 7] the words at indices 2 and 6 are taken. A position
    // outside the list throws.
    const auto word = [&](int i) { return words.at(positions.at(i).get<std::size_t>() - 1); };
    return word(0) + " " + word(1);
}

std::vector<Asked> asked()
{
    std::vector<Asked> all;
    for (auto row : Value::parse(data("browser.json"))) {
        // Both are copied out before they are erased from the row, because what remains of the row
        // becomes the request's parameters.
        const std::string name = row["name"], chain = row["chain"];
        row.erase("name");
        row.erase("chain");
        row["accountExportHex"] = base::hex(phone::account({chain, false})->to_cbor());
        row["origin"] = "https://shop.example:8443";
        all.push_back({name, chain, std::move(row)});
    }
    return all;
}

Asked asked(std::string_view name)
{
    const auto all = asked();
    return *std::ranges::find(all, name, &Asked::name);
}

} // namespace test
