/*
 * Feeds JSON text to parse_json and compares what dump_json writes back, character for character,
 * so the stored form is fixed down to spaces and digits. Texts that are not JSON, or that pass a
 * limit on depth or number of values, must end in a ValueError. The later tests parse a small
 * document and then read, judge or remove its members through the helper functions.
 */
#include "platform/json.h"

#include <gtest/gtest.h>

#include "platform/errors.h"

namespace zarn {
namespace {

TEST(Json, IsStoredInOneForm) {
    struct Case {
        std::string text, stored;
    };
    for (const auto& [text, stored] : std::vector<Case>{
             {" [1,2 , 3]\n", "[1, 2, 3]"},
             {R"({"b":1,"a":{"x":[]},"c":{}})", R"({"b": 1, "a": {"x": []}, "c": {}})"},
             {R"({"a":1,"b":2,"a":{"last":"wins"}})", R"({"a": {"last": "wins"}, "b": 2})"},
             {"[3, 3.0, true, false, null]", "[3, 3.0, true, false, null]"},
             {"[NaN, Infinity, -Infinity]", "[NaN, Infinity, -Infinity]"},
             {R"(["NaN", "a \" Infinity"])", R"(["NaN", "a \" Infinity"])"},
             {"[9223372036854775807, -9223372036854775808]",
              "[9223372036854775807, -9223372036854775808]"},
             {"[-0, -0.0, 1e2, 1E+2, 5e-324]", "[0, -0.0, 100.0, 100.0, 5e-324]"},
             {"[1e400, -1e400, 1e-400]", "[Infinity, -Infinity, 0.0]"},
             {"[0.1, 1234567890.123456, 0.30000000000000004]",
              "[0.1, 1234567890.123456, 0.30000000000000004]"},
             {"[0.0001, 0.00001, 9999999999999998.0, 1e16, 1.5e300]",
              "[0.0001, 1e-05, 9999999999999998.0, 1e+16, 1.5e+300]"},
             {"\"/ \\/ \\u0041 \\t\\n\\r\\b\\f \\\\ \x7f\"", R"("/ / A \t\n\r\b\f \\ \u007f")"},
             {"\"ăȘ€😀\"", R"("\u0103\u0218\u20ac\ud83d\ude00")"},
             {R"("\uD83D\uDE00")", R"("\ud83d\ude00")"},
             {R"(["\ud83d", "\ude00x", "\ud83d\u0041"])", R"(["\ufffd", "\ufffdx", "\ufffdA"])"},
             {"\"\xff\xc3\"", R"("\ufffd\ufffd")"},
         }) {
        EXPECT_EQ(dump_json(parse_json(text)), stored) << text;
        // The stored form must be its own stored form, or a value would change each time it is
        // read and written.
        EXPECT_EQ(dump_json(parse_json(stored)), stored);
    }
}

TEST(Json, RefusesWhatIsNone) {
    for (std::string text : {"",
                             " ",
                             "abc",
                             "nul",
                             "[1,]",
                             "[1 2]",
                             "{\"a\"}",
                             "{\"a\":}",
                             "{a:1}",
                             "{\"a\":1,}",
                             "[1",
                             "{\"a\":1",
                             "\"open",
                             "\"\\",
                             "\"\\u12",
                             "\"\\x\"",
                             "\"line\nbreak\"",
                             "'a'",
                             "01",
                             "1.",
                             ".5",
                             "-",
                             "+1",
                             "1e",
                             "0x10",
                             "[1] 2",
                             "NaNx",
                             "--1"})
        EXPECT_THROW(parse_json(text), ValueError) << text;
    // The length 7 is given because a string made from the bare literal would end at the zero
    // byte.
    EXPECT_THROW(parse_json(std::string("[\"a\0b\"]", 7)), ValueError);

    // Depth 100 must pass and 102 must not; 101 is left open. Ten million brackets show that the
    // limit acts during parsing, before nested calls could use up the stack.
    auto nested = [](size_t depth) { return std::string(depth, '[') + std::string(depth, ']'); };
    EXPECT_NO_THROW(parse_json(nested(100)));
    EXPECT_THROW(parse_json(nested(102)), ValueError);
    EXPECT_THROW(parse_json(std::string(10'000'000, '[')), ValueError);

    // The second argument limits the number of values: the object, the list, 1, 2 and "" make
    // five, and keys don't count.
    EXPECT_NO_THROW(parse_json(R"({"a": [1, 2], "b": ""})", 5));
    EXPECT_THROW(parse_json(R"({"a": [1, 2], "b": ""})", 4), ValueError);
}

TEST(Json, TellsTruthAsStoredSettingsMeanIt) {
    for (auto text : {"null", "false", "0", "0.0", "\"\"", "[]", "{}"})
        EXPECT_FALSE(truthy(parse_json(text))) << text;
    for (auto text : {"true", "-1", "0.5", "\"0\"", "\"false\"", "[0]", "{\"a\": null}", "NaN"})
        EXPECT_TRUE(truthy(parse_json(text))) << text;
}

TEST(Json, ReadsMembersOfAnyType) {
    const json value = parse_json(R"({"n": 5, "r": 5.0, "half": 5.5, "t": "5", "b": true})");
    EXPECT_EQ(int_of(member(value, "n")), 5);
    EXPECT_EQ(int_of(member(value, "r")), 5);
    EXPECT_EQ(int_of(json(std::string("12345").size())), 5);
    // The fallback 7 comes back for a fraction, a text, a truth value and a missing member alike.
    // The two numbers below are too large for a signed 64-bit integer.
    for (auto name : {"half", "t", "b", "missing"}) EXPECT_EQ(int_of(member(value, name), 7), 7);
    EXPECT_EQ(int_of(json(UINT64_MAX), 7), 7);
    EXPECT_EQ(int_of(json(1e300), 7), 7);
    EXPECT_EQ(real_of(member(value, "n")), 5.0);
    EXPECT_EQ(text_of(member(value, "n"), "none"), "none");
    EXPECT_TRUE(member(json("text"), "n").is_null());
}

TEST(Json, KeepsTheOrderWhenAMemberGoes) {
    json value = parse_json(R"({"a": 1, "b": 2, "c": 3, "d": 4})");
    EXPECT_TRUE(remove_member(value.as_object(), "b"));
    EXPECT_FALSE(remove_member(value.as_object(), "b"));
    // Filling the gap with the last member would give a, d, c.
    EXPECT_EQ(dump_json(value), R"({"a": 1, "c": 3, "d": 4})");
}

}  // namespace
}  // namespace zarn
