/*
 * Holds the catalogue of interface texts to its rules: both languages complete, the same
 * placeholders in each, a fixed fallback, and an update text that names the real host.
 */
#include "core/texts.h"

#include <gtest/gtest.h>

#include <set>

#include "core/constants.h"
#include "core/embedded.h"
#include "platform/json.h"
#include "platform/text.h"

using namespace zarn;

namespace {

// The names in braces; a brace that belongs to no name is reported as "?".
std::multiset<std::string> placeholders(const std::string& text) {
    std::multiset<std::string> names;
    // After a name, the search goes on behind its closing brace. "{name} of {" gives "name" and
    // "?", while "{}" gives "?" twice.
    for (size_t at = 0; (at = text.find_first_of("{}", at)) != text.npos; ++at) {
        size_t end = text.find_first_not_of("abcdefghijklmnopqrstuvwxyz", at + 1);
        bool named = text[at] == '{' && end != text.npos && end > at + 1 && text[end] == '}';
        names.insert(named ? text.substr(at + 1, end - at - 1) : "?");
        if (named) at = end;
    }
    return names;
}

TEST(Catalogue, HasEveryTextInBothLanguages) {
    const json catalogue = parse_json(embedded("core/catalogue.json"));
    // An empty catalogue would pass the loop below without a single check.
    EXPECT_GT(catalogue.as_object().size(), 900u);
    for (auto& [name, entry] : catalogue.as_object()) {
        std::string key = name, en = text_of(member(entry, "en")),
                    ro = text_of(member(entry, "ro"));
        EXPECT_FALSE(en.empty() || ro.empty()) << key;
        // Multisets also compare how often a name occurs, so a placeholder used twice in one
        // language must be used twice in the other.
        EXPECT_EQ(placeholders(en), placeholders(ro)) << key;
        EXPECT_FALSE(placeholders(en).contains("?")) << key;
    }
}

TEST(Catalogue, FallsBackToEnglishAndToNothingElse) {
    EXPECT_EQ(t_in("nav_files", "ro"), "Fișiere");
    EXPECT_EQ(t_in("nav_files", "de"), "Files");
    EXPECT_THROW(t_in("err_418_t", "ro"), std::logic_error);
    EXPECT_TRUE(has_text("err_404_t"));
    EXPECT_FALSE(has_text("err_418_t"));
}

TEST(Catalogue, NamesTheServerThatUpdatesComeFrom) {
    const std::string host = split(UPDATE_MANIFEST_DEFAULT, "/")[2];
    for (auto language : {"en", "ro"}) {
        const std::string text = t_in("upd_check_desc", language);
        EXPECT_NE(text.find(" " + host + " "), text.npos) << text;
    }
}

}  // namespace
