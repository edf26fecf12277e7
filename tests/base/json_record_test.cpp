/*
 * Tests how records described by tables of fields are read from JSON and written back. The example
 * types cover the kinds of member: numbers, enums, optionals, free values, lists, maps, variants
 * and flattened records. Each has a static record that ties JSON names to members, and overloads
 * of json_names and json_choice supply the names for enums and variants. The tests then check
 * round trips, the exact wording and place of refusals, and the equality of free values.
 */
#include "base/json_record.h"

#include <gtest/gtest.h>

using namespace base;

namespace example
{

enum class Colour : std::uint8_t { Red, Green };
std::span<const std::string_view> json_names(Colour)
{
    // The names stand in the order of the enumerators. They are static because the returned span
    // only points to them and outlives the call.
    static constexpr std::string_view names[] = {"red", "green"};
    return names;
}

struct Part {
    std::string name;
    std::uint8_t size = 0;
    static const json::Record record;
};

struct Whole {
    std::uint16_t version = 0;
    Colour colour{};
    std::optional<Part> first;
    json::Boxed free;
    std::vector<Part> rest;
    static const json::Record record;
};

constexpr json::Field part_fields[] = {json::field<&Part::name>("name"), json::field<&Part::size>("size")};
const json::Record Part::record{"Part", part_fields};

// The order here is the order in which fields are written and in which the array spelling gives
// them. The false lets rest be missing when read; it is still written, as an empty list.
constexpr json::Field whole_fields[] = {
    json::field<&Whole::version>("version"),  json::field<&Whole::colour>("colour"),
    json::field<&Whole::first>("first"),      json::field<&Whole::free>("free"),
    json::field<&Whole::rest>("rest", false),
};
const json::Record Whole::record{"Whole", whole_fields};

struct Circle {
    std::uint32_t radius = 0;
    static const json::Record record;
};
struct Nothing {
    static const json::Record record;
};
constexpr json::Field circle_fields[] = {json::field<&Circle::radius>("radius")};
const json::Record Circle::record{"Circle", circle_fields};
const json::Record Nothing::record{"Nothing", {}};

// In the order of the variant's alternatives, as the names are matched to them by place.
constexpr std::string_view shape_names[] = {"nothing", "circle"};

using Shape = std::variant<Nothing, Circle>;
// The pointer only selects the overload and isn't read. The name of the alternative stands inside
// the object, under kind, beside the fields of the record.
json::Choice json_choice(const Shape*)
{
    return {"kind", shape_names};
}

using Keyed = std::variant<Circle, Nothing>;
// No field is named for the tag here, so the alternative's name is a key around the record:
// {"Circle":{"radius":1}}.
json::Choice json_choice(const Keyed*)
{
    static constexpr std::string_view names[] = {"Circle", "Nothing"};
    return {{}, names};
}

struct Drawing {
    std::map<std::string, Shape> shapes;
    std::optional<std::string> note;
    Part part;
    std::optional<Keyed> keyed;
    static const json::Record record;
};
// An omittable field without a value is left out when written, whereas Whole's first is written as
// null. The flattened part has no key of its own: its name and size stand among the fields of the
// drawing.
constexpr json::Field drawing_fields[] = {
    json::field<&Drawing::shapes>("shapes"),
    json::omittable<&Drawing::note>("note"),
    json::flattened<&Drawing::part>(),
    json::omittable<&Drawing::keyed>("keyed"),
};
const json::Record Drawing::record{"Drawing", drawing_fields};

} // namespace example

namespace
{

using example::Whole;

TEST(JsonRecord, ReadsEverySpellingAndWritesOne)
{
    struct Case {
        std::string_view read, written;
    };
    // What the shorter spellings below must come to: a missing first is written as null and a
    // missing rest as an empty list.
    const std::string_view empty = R"({"version":1,"colour":"green","first":null,"free":null,"rest":[]})";
    const std::string_view full =
        R"({"version":1,"colour":"red","first":{"name":"\n/é\u001b","size":255},"free":{"b":[1.5],"a":-1},)"
        R"("rest":[{"name":"","size":0}]})";
    // Besides the usual object, fields may come in another order, an enum may be an object with
    // null under its name, and a record may be an array by position, which may stop before rest.
    // The keys of a free value keep their order, b before a.
    const Case cases[] = {
        {empty, empty},
        {full, full},
        {R"( { "free" : null, "colour" : "green", "version" : 1 } )", empty},
        {R"({"version":1,"colour":{"green":null},"free":null})", empty},
        {R"([1,"green",null,null])", empty},
        {R"([1,"red",["\n/é\u001b",255],{"b":[1.5],"a":-1},[["",0]]])", full},
    };
    for (const auto& [read, written] : cases) {
        SCOPED_TRACE(read);
        const auto whole = json::from_text<Whole>(read);
        ASSERT_TRUE(whole) << whole.error();
        EXPECT_EQ(json::write(*whole).dump(), written);
    }
}

TEST(JsonRecord, RefusesTheFirstFaultAndNamesItsPlace)
{
    struct Case {
        std::string_view text, refusal;
    };
    // Columns count from 1 and point to where the fault is noticed: 65536 fills columns 12 to 16,
    // and 16 is named. A missing field shows only at the closing brace. An unknown field is placed
    // at its value, column 12, but a repeated one already at the colon, column 11. A raw control
    // character fails as bad JSON, while an escaped one gets as far as the field's name and is
    // shown as U+FFFD.
    const Case cases[] = {
        {"1", "invalid type: integer `1`, expected struct Whole at line 1 column 1"},
        {R"({"free":0,"colour":"red"})", "missing field `version` at line 1 column 25"},
        {R"({"version":65536})", "invalid value: integer `65536`, expected u16 at line 1 column 16"},
        {R"({"version":-1})", "invalid value: integer `-1`, expected u16 at line 1 column 13"},
        {R"({"version":1.0})", "invalid type: floating point `1.0`, expected u16 at line 1 column 14"},
        {R"({"version":true})", "invalid type: boolean `true`, expected u16 at line 1 column 15"},
        {R"({"Version":1})", "unknown field `Version`, expected one of `version`, `colour`, `first`, `free`, `rest` "
                             "at line 1 column 12"},
        {"{\"version\":1,\n \"version\":1}", "duplicate field `version` at line 2 column 11"},
        {R"({"colour":"Red"})", "unknown variant `Red`, expected `red` or `green` at line 1 column 15"},
        {R"({"colour":0})", "invalid type: integer `0`, expected string or map at line 1 column 11"},
        {R"({"colour":{}})", "invalid value: map, expected map with a single key at line 1 column 12"},
        {R"({"colour":{"red":1}})", "invalid type: integer `1`, expected unit at line 1 column 19"},
        {R"({"rest":null})", "invalid type: null, expected a sequence at line 1 column 12"},
        {"{\"free\":[1,{}],\n\"rest\":[{\"size\":1,\"name\":\"a\"},\n{\"name\":[]}]}",
         "invalid type: sequence, expected a string at line 3 column 10"},
        {"{\"first\":{\"\x1b[2J\":1}}", "control character (\\u0000-\\u001F) found while parsing a string at line 1 "
                                        "column 12"},
        {R"({"first":{"\u001b[2J":1}})", "unknown field `\uFFFD[2J`, expected `name` or `size` at line 1 column 23"},
        {"[1]", "invalid length 1, expected struct Whole with 5 elements at line 1 column 3"},
        {R"([1,"red",null,null,[],0])", "invalid length 6, expected fewer elements in array at line 1 column 24"},
    };
    for (const auto& [text, refusal] : cases) {
        SCOPED_TRACE(text);
        const auto whole = json::from_text<Whole>(text);
        ASSERT_FALSE(whole);
        EXPECT_EQ(whole.error(), refusal);
    }
    // A value that is already parsed has no line or column, so the message ends without a place.
    EXPECT_EQ(json::from_value<Whole>(json::Value::object()).error(), "missing field `version`");
}

TEST(JsonRecord, ComparesFreeValuesWhateverTheOrderOfTheirKeys)
{
    // Numbers::Any lets fractions such as 1.0 through, which a comparison below needs.
    const auto boxed = [](std::string_view text) { return json::Boxed(*json::parse(text, json::Numbers::Any)); };
    EXPECT_EQ(boxed(R"({"a":1,"b":{"c":2,"d":[3]}})"), boxed(R"({"b":{"d":[3],"c":2},"a":1})"));
    EXPECT_NE(boxed("[1,2]"), boxed("[2,1]"));
    EXPECT_NE(boxed("1"), boxed("1.0"));
    // The left keys are all found on the right with equal values, so a comparison that looked only
    // from the left would miss the extra b.
    EXPECT_NE(boxed(R"({"a":1})"), boxed(R"({"a":1,"b":1})"));
}

TEST(JsonRecord, ReadsMapsVariantsAndFlattenedRecords)
{
    // The texts are in the form that is written, so each must come back unchanged; the first also
    // shows that a missing note and keyed stay out.
    const std::string_view texts[] = {
        R"({"shapes":{"a":{"kind":"circle","radius":3},"b":{"kind":"nothing"}},"name":"x","size":1})",
        R"({"shapes":{},"note":"n","name":"x","size":1,"keyed":{"Circle":{"radius":1}}})",
    };
    for (const auto text : texts) {
        const auto drawing = json::from_text<example::Drawing>(text);
        ASSERT_TRUE(drawing) << drawing.error();
        EXPECT_EQ(json::write(*drawing).dump(), text);
    }

    struct Case {
        std::string_view text, refusal;
    };
    // Once kind has chosen the record, the other keys must belong to it, so radius is refused
    // beside nothing. The list of expected names has name and size of the flattened part in its
    // place, between note and keyed.
    const Case cases[] = {
        {R"({"shapes":{"a":{"radius":3}},"name":"x","size":1})", "missing field `kind` at line 1 column 27"},
        {R"({"shapes":{"a":{"kind":"x"}},"name":"x","size":1})",
         "unknown variant `x`, expected `nothing` or `circle` at line 1 column 26"},
        {R"({"shapes":{"a":{"kind":"nothing","radius":3}},"name":"x","size":1})",
         "unknown field `radius`, there are no fields at line 1 column 43"},
        {R"({"shapes":{},"name":"x"})", "missing field `size` at line 1 column 24"},
        {R"({"shapes":{},"name":"x","size":1,"other":1})",
         "unknown field `other`, expected one of `shapes`, `note`, `name`, `size`, `keyed` at line 1 column 42"},
        {R"({"shapes":{},"name":"x","size":1,"keyed":{"Circle":{"radius":-1}}})",
         "invalid value: integer `-1`, expected u32 at line 1 column 63"},
    };
    for (const auto& [text, refusal] : cases) {
        const auto drawing = json::from_text<example::Drawing>(text);
        // A text that is wrongly accepted yields a word that matches no refusal, so the check
        // fails without asking a good result for its error.
        EXPECT_EQ(drawing ? "accepted" : drawing.error(), refusal) << text;
    }
}

} // namespace
