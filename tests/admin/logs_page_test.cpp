/*
 * Checks the reading of a log's end and the administrators' page that shows and empties the logs.
 * The first test gives tail_log small files directly. The second goes through a running panel:
 * refused to a tenant, filled by ordinary requests, shown, then purged once in vain and once with
 * success.
 */
#include "admin/logs_page.h"

#include <gtest/gtest.h>

#include "platform/files.h"
#include "support/panel.h"

namespace zarn::admin {
namespace {

using testing::Client;
using testing::Panel;
using testing::TempFolder;

TEST(Logs, EndInWholeLines) {
    const TempFolder folder;
    const std::string log = folder / "log";
    EXPECT_EQ(tail_log(log), "");
    EXPECT_EQ(tail_log(folder.path), "");
    // With at most 10 bytes and 3 lines, "12345678\nab" has 11 bytes: the read begins at "2", so
    // that broken line is dropped and "ab" is left. A first line is dropped even when the cut
    // happens to fall at its start, but kept when no line break follows it.
    for (const auto& [text, end] : std::vector<std::pair<std::string, std::string>>{
             {"", ""},
             {"a\nb\n", "a\nb"},
             {"1234567\nab", "1234567\nab"},  // just what is read at most
             {"12345678\nab", "ab"},          // one more
             {"x\n1234567\nab", "ab"},        // cut at the start of a line
             {"no line ends here", " ends here"},
             {"a\n\nb\r\nc\rd", "b\nc\nd"},  // the last three lines
             {"\xff\u2028b", "\ufffd\nb"}}) {
        replace_file(log, text);
        EXPECT_EQ(tail_log(log, 10, 3), end) << text;
    }
}

TEST(Logs, AreForAdministratorsToReadAndEmpty) {
    const Panel panel({{"web_users", {{"alice", Panel::user("alice", "tenant")}}}});
    Client admin = panel.signed_in("admin"), alice = panel.signed_in("alice");
    EXPECT_EQ(alice.get("/logs").status, 403);
    EXPECT_EQ(alice.post("/logs/purge").status, 403);

    const std::string log = panel.data + "/logs/app.log";
    // The gap at .2 shows that neither the count nor the purge stops at the first missing number.
    for (const char* copy : {".1", ".3"}) replace_file(log + copy, "old");
    admin.post("/folders/create", {{"folder", "a"}});
    admin.post("/folders/rename", {{"path", "YQ"}, {"newname", "b"}});
    panel.client().post("/login", {{"username", "<b>stranger"}, {"password", "x"}});
    const auto page = admin.get("/logs");
    EXPECT_TRUE(page.has("&lt;b&gt;stranger") && !page.has("<b>stranger"));
    EXPECT_TRUE(page.has("folder rename user=admin"));
    EXPECT_TRUE(page.has("2 rotated backups"));

    make_folders(log + ".2");  // what can't be deleted isn't called deleted
    EXPECT_EQ(admin.said(admin.post("/logs/purge")),
              "The logs could not be deleted: Is a directory");
    EXPECT_TRUE(admin.refused);
    remove_tree(log + ".2");
    EXPECT_EQ(admin.said(admin.submit(admin.get("/logs"), "/logs/purge")),
              "Diagnostic logs purged.");
    EXPECT_FALSE(admin.refused);
    // The purge writes its own entry after emptying the log, so who did it can still be read.
    const std::string left = panel.log();
    EXPECT_EQ(left.find("folder rename"), left.npos) << left;
    EXPECT_NE(left.find("logs purged by admin"), left.npos);
    EXPECT_FALSE(exists(log + ".3"));
}

}  // namespace
}  // namespace zarn::admin
