#include "platform/text.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "platform/errors.h"

namespace zarn {
namespace {

const std::string BAD = "\xef\xbf\xbd";  // U+FFFD

TEST(Text, ReplacesWhatIsNoUtf8) {
    struct Case {
        std::string what, bytes, valid;
    };
    for (const auto& [what, bytes, valid] : std::vector<Case>{
             {"valid", "aăș€😀\xf4\x8f\xbf\xbf", "aăș€😀\xf4\x8f\xbf\xbf"},
             {"single byte",
              "a\xff"
              "b",
              "a" + BAD + "b"},
             {"cut characters", "\xe2\x82 \xf0\x9f\x98", BAD + " " + BAD},
             {"cut by the next", "\xe2\x82\xc3\xa9", BAD + "é"},
             {"overlong", "\xc0\xaf\xe0\x80\xaf", BAD + BAD + BAD + BAD + BAD},
             {"surrogate", "\xed\xa0\x80", BAD + BAD + BAD},
             {"too large", "\xf4\x90\x80\x80", BAD + BAD + BAD + BAD},
             {"continuations", "\x80\xbf", BAD + BAD},
         }) {
        EXPECT_EQ(valid_utf8(bytes), valid) << what;
        EXPECT_EQ(length(bytes), length(valid)) << what;
    }
    EXPECT_EQ(cut("aă€😀b", 3), "aă€");
    EXPECT_EQ(cut("ab", 3), "ab");
}

TEST(Text, TrimsAndSplitsAtUnicodeBlanks) {
    EXPECT_EQ(trim("\u00a0\u2003\u3000\t a b \x1f\u0085\r\n"), "a b");
    EXPECT_EQ(trim("\u200b"), "\u200b");
    EXPECT_EQ(trim(" \xff "), "\xff");
    EXPECT_EQ(trim("  "), "");
    EXPECT_EQ(split_words(" a \u2003 bc\n"), (std::vector<std::string>{"a", "bc"}));
    EXPECT_EQ(split("a,,b,", ","), (std::vector<std::string>{"a", "", "b", ""}));
    EXPECT_EQ(replace_all("aaa", "aa", "b"), "ba");
    EXPECT_EQ(replace_all("aaa", "", "b"), "aaa");
}

TEST(Text, FoldsLettersOfEveryAlphabet) {
    EXPECT_EQ(lower("ÀȘĂ ΣΔ ЖЯ X\xff"), "àșă σδ жя x\xff");
    EXPECT_EQ(nfkd("é ﬁ ²"), "e\u0301 fi 2");
}

TEST(Text, ReadsNumbers) {
    constexpr auto most = std::numeric_limits<int64_t>::max();
    constexpr auto least = std::numeric_limits<int64_t>::min();
    const std::vector<std::pair<std::string, std::optional<int64_t>>> whole = {
        {"8000", 8000},
        {" +5\n", 5},
        {"-007", -7},
        {"99999999999999999999", most},
        {"-99999999999999999999", least},
        {"", {}},
        {"-", {}},
        {"+-5", {}},
        {"5.0", {}},
        {"0x10", {}},
        {"5 5", {}},
        {"1e1", {}}};
    for (const auto& [text, number] : whole) EXPECT_EQ(parse_int(text), number) << text;

    constexpr double infinity = std::numeric_limits<double>::infinity();
    const std::vector<std::pair<std::string, std::optional<double>>> real = {
        {"1e1", 10},         {" -2.5 ", -2.5},
        {"+.5", .5},         {"5.", 5},
        {"inf", infinity},   {"-Infinity", -infinity},
        {"1e999", infinity}, {"-1e999", -infinity},
        {"1e-999", 0},       {"", {}},
        {"-", {}},           {"--1", {}},
        {"0x10", {}},        {"1,5", {}},
        {"5 MB", {}}};
    for (const auto& [text, number] : real) EXPECT_EQ(parse_real(text), number) << text;
    EXPECT_TRUE(std::isnan(parse_real("NaN").value()));
}

TEST(Text, EncodesAndDecodes) {
    EXPECT_EQ(escape_html("<a href=\"x\">'&'</a>"),
              "&lt;a href=&#34;x&#34;&gt;&#39;&amp;&#39;&lt;/a&gt;");
    EXPECT_EQ(percent_encode("a/b c+ă~\xff"), "a%2Fb%20c%2B%C4%83~%FF");
    EXPECT_EQ(percent_encode("a/b", "/"), "a/b");
    EXPECT_EQ(percent_encode(std::string_view("\0", 1)), "%00");
    EXPECT_EQ(percent_decode("a%2fb%20c+%zz%4"), "a/b c+%zz%4");
    EXPECT_EQ(percent_decode("a+b%2B", true), "a b+");
    EXPECT_EQ(hex("\x01\xfe"), "01fe");

    std::string bytes;
    for (int size = 0; size < 70; bytes += char(size++ * 37)) {
        EXPECT_EQ(unbase64(base64(bytes)), bytes);
        EXPECT_EQ(unbase64url(base64url(bytes)), bytes);
    }
    EXPECT_EQ(base64("\xfb\xff"), "+/8=");
    EXPECT_EQ(base64url("\xfb\xff"), "-_8");
    EXPECT_EQ(unbase64url("-_8="), "\xfb\xff");
    for (auto text : {"A", "AAAAA", "a b=", "+/8"})
        EXPECT_EQ(unbase64url(text), std::nullopt) << text;
}

TEST(Text, FillsNamesInOnePass) {
    EXPECT_EQ(fill("{n} of {max}: {n}", {{"n", "{max}"}, {"max", "5"}}), "{max} of 5: {max}");
    EXPECT_EQ(fill("{a} { {b} } {", {{"b", "x"}}), "{a} { x } {");
}

TEST(Text, FormatsAnyValueAndNeverThrows) {
    const json list = {1, "a"};
    const std::vector<std::pair<std::string, std::string>> cases = {
        {format("%s %s %s %s", "a", 5, 2.0, true), "a 5 2.0 True"},
        {format("%s %s", list, json()), "[1, \"a\"] None"},
        {format("%s", ValueError("no")), "no"},
        {format("%r %r %r", "it's", "a\n\x1b\\", 5), R"("it's" 'a\n\x1b\\' 5)"},
        {format("%d%% %05d %-4d| %x", 7, -42, 3, 255), "7% -0042 3   | ff"},
        {format("%d", 7.9), "7"},
        {format("%d", std::string("abc").size()), "3"},
        {format("%d", UINT64_MAX), "18446744073709551615"},
        {format("%.1f %.0f %g", 1.25, 2.5, 0.5), "1.2 2 0.5"},
        {format("%.3s|%4s|%-4s|", "ăbcd", "é", "é"), "ăbc|   é|é   |"},
        {format("%d %f", "text", json()), "text None"},
        {format("%s %s", "one"), "one %s"},
        {format("%s", "one", "two"), "one"},
        {format("%s%s", "%s", 'c'), "%sc"},
        {format("%s", list.at(1).as_string()), "a"},
        {format("100%"), "100%"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(text, expected);
}

}  // namespace
}  // namespace zarn
