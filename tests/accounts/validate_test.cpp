#include "accounts/validate.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace zarn::accounts {
namespace {

TEST(Names, PatternsMatchWholeTexts) {
    const std::string label63(63, 'a');
    const std::string longest =
        label63 + "." + label63 + "." + label63 + "." + std::string(58, 'a');
    struct Case {
        const char* name;
        bool (*matches)(std::string_view);
        std::vector<std::string> good, bad;
    };
    for (const auto& [name, matches, good, bad] : std::vector<Case>{
             {"user name",
              valid_username,
              {"a", "_", "al-ice_9", std::string(32, 'a')},
              {"", "9a", "-a", "Alice", "a.b", "a\n", "ă", std::string(33, 'a')}},
             {"folder",
              valid_folder,
              {"a", "9", "My files", "a..b_-c", std::string(64, 'a')},
              {"", ".", "..", " a", "_a", "a/b", "a\n", std::string("a\0b", 3),
               std::string(65, 'a')}},
             {"job",
              valid_job_name,
              {"Nightly 1", std::string(48, 'a')},
              {"", "-a", std::string(49, 'a')}},
             {"address",
              is_email,
              {"a@b.c", "ă.b+c@d..e", "a@.b.c", "a-@b.c"},
              {"", "a", "@b.c", "-a@b.c", "a@b", "a@.b", "a@b.", "a@b@c.d", "a b@c.d", "a@b.c\n",
               "a\u00a0@b.c", "a'@b.c", "a\"@b.c", "a`@b.c", "<a@b.c>", "a=@b.c"}},
             {"host",
              is_hostname,
              {"a.bc", "x-1.Example.COM", longest + ".aa"},
              {"", "a", "a.b", "a.b1", "a..bc", ".a.bc", "a.bc.", "-a.bc", "a-.bc", "a_b.cd",
               "1.2.3.4", label63 + "a.bc", longest + ".aaa", "a.bc\n"}},
             {"datastore",
              is_datastore_name,
              {"datastore1", "datastore007"},
              {"datastore", "Datastore1", "datastore1a", "datastore-1", "datastore1\n",
               "adatastore1"}},
         }) {
        for (const auto& text : good) EXPECT_TRUE(matches(text)) << name << ": " << text;
        for (const auto& text : bad) EXPECT_FALSE(matches(text)) << name << ": " << text;
    }
}

}  // namespace
}  // namespace zarn::accounts
