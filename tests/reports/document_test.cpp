#include "reports/document.h"

#include <gtest/gtest.h>

#include "platform/process.h"
#include "platform/text.h"

namespace zarn::reports {
namespace {

const Style PLAIN{{Face::helvetica, 10}, 20};

// The words of each page.
std::vector<std::string> pages(const std::vector<Block>& story) {
    Canvas canvas("A title — Română");
    set_document(canvas, {20, 20, 20}, story);
    const std::string pdf = canvas.bytes();
    EXPECT_NE(run({"pdfinfo", "-"}, {.input = pdf}).out.find("A title — Română"),
              std::string::npos);
    auto pages = split(run({"pdftotext", "-layout", "-", "-"}, {.input = pdf}).out, "\f");
    pages.pop_back();
    for (std::string& page : pages) page = join(split_words(page), " ");
    return pages;
}

TEST(Document, FlowsOverItsPages) {
    const Paragraph one{"one", PLAIN}, two{"two", PLAIN};
    const Table table{.columns = {100, 100},
                      .rows = {{"a", "1"}, {"b", "2"}, {"c", "3"}},
                      .inks = {{Face::helvetica, 10}}};
    Style heading = PLAIN;
    heading.company = 44;
    int page = 0;
    const struct {
        const char* what;
        std::vector<Block> story;
        std::vector<std::string> pages;
    } cases[] = {
        {"nothing", {}, {""}},
        {"a page has 789.9 points", {Space{749}, one, two}, {"one two"}},
        {"and no more", {Space{751}, one, two}, {"one", "two"}},
        {"a group stays together", {Space{751}, Together{{one, two}}}, {"", "one two"}},
        {"unless no page holds it", {Together{{one, Space{780}, two}}}, {"one", "two"}},
        {"tables split between rows", {Space{740}, table}, {"a 1 b 2", "c 3"}},
        {"a heading isn't left alone",
         {Space{740}, Paragraph{"Head", heading}, table},
         {"", "Head a 1 b 2 c 3"}},
        {"pages are counted", {one, PageBreak{}, Mark{&page}, two}, {"one", "two"}},
        {"the standard faces lose accents that they lack",
         {Paragraph{"<b>fișiere</b> &amp; &lt;été&gt; — <font face='Courier'>țară</font>…", PLAIN}},
         {"fisiere & <été> — tara…"}},
    };
    for (const auto& [what, story, expected] : cases) EXPECT_EQ(pages(story), expected) << what;
    EXPECT_EQ(page, 2);
}

// Two that lie over each other can't be read: an address of IPv6 is longer than others.
TEST(Document, KeepsEachTextInItsCell) {
    Canvas canvas("");
    const Table table{.columns = {100, 100},
                      .rows = {{"2001:db8:1234:5678:9abc:def0:1234:5678", "next"}},
                      .inks = {{Face::helvetica, 10}}};
    set_document(canvas, {20, 20, 20}, {table});
    const std::string words = run({"pdftotext", "-bbox", "-", "-"}, {.input = canvas.bytes()}).out;
    const auto edge = [&](const std::string& side, size_t from) {
        const size_t at = words.find(side + "=\"", from) + side.size() + 2;
        return parse_real(words.substr(at, words.find('"', at) - at)).value_or(0);
    };
    const size_t first = words.find("<word "), second = words.find("<word ", first + 1);
    ASSERT_NE(second, words.npos) << words;
    EXPECT_LT(edge("xMax", first), edge("xMin", second)) << words;
}

}  // namespace
}  // namespace zarn::reports
