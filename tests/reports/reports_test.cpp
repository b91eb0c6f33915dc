// The figures of the reports, as the page, the table and the PDF show them.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/inotify.h>

#include <future>

#include "core/db.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/process.h"
#include "platform/text.h"
#include "support/panel.h"
#include "support/trouble.h"

namespace zarn::reports {
namespace {

using testing::Client;
using testing::Panel;

// The page's text without markup, one blank between words.
std::string text_of_page(const std::string& page) {
    std::string text;
    bool tag = false;
    const size_t from = page.find("<h1>");
    for (const char c : page.substr(from, page.find("<script", from) - from)) {
        if (c == '<') tag = true;
        if (!tag) text += c;
        if (c == '>') tag = false, text += ' ';
    }
    return join(split_words(text), " ");
}

std::string pdf_text(const std::string& pdf) {
    return run({"pdftotext", "-layout", "-", "-"}, {.input = pdf}).out;
}

struct Reports : ::testing::Test {
    static json_object seen(const std::string& name, const json_object& more) {
        json_object user = Panel::user(name, "tenant");
        for (const auto& [key, value] : more) user[key] = value;
        return user;
    }
    const Panel panel{{{"web_users",
                        {{"alice", seen("alice", {{"email", "=HYPERLINK(\"x\")"},
                                                  {"last_login", 1},
                                                  {"last_ip", "192.0.2.1"},
                                                  {"last_device", "+Chrome, \"new\""}})},
                         {"bob", seen("bob", {{"last_login", 0}})}}}}};
    Client admin = panel.signed_in("admin");

    void sign_in(double ts, const char* ip, const char* device) const {
        Db d(panel.data + "/app.db");
        d.run("INSERT INTO login_log(ts, user, ip, device) VALUES(?, 'gone', ?, ?)", ts, ip,
              device);
        d.commit();
    }
};

TEST_F(Reports, AreForAdministrators) {
    Client guest = panel.client(), alice = panel.signed_in("alice");
    for (const char* path : {"/reports", "/reports/pdf", "/reports/users.csv"}) {
        EXPECT_EQ(alice.get(path).status, 403) << path;
        EXPECT_EQ(guest.get(path).location(), "/login?next=" + std::string(path)) << path;
    }
}

TEST_F(Reports, CountWhatEachAccountHolds) {
    for (const char* name : {"few", "many"})
        admin.post("/users/add", {{"username", name},
                                  {"password", "a good password"},
                                  {"folder_select", "__new__"},
                                  {"new_folder", std::string("alice/") + name}});
    for (const char* file : {"few/1", "many/1", "many/deep/2", "many/.hidden"}) {
        const std::string path = panel.storage + "/alice/" + file;
        make_folders(parent_path(path));
        replace_file(path, std::string(1024, 'x'));
    }
    replace_file(panel.storage + "/elsewhere", "");

    const std::string page = text_of_page(admin.get("/reports").body);
    EXPECT_NE(page.find("3 Users 2 FTP accounts 5 Total files 2 Never signed in"), page.npos)
        << page;
    EXPECT_NE(page.find("Files per FTP account many 3 few 1 "), page.npos) << page;
    const std::string pdf = pdf_text(admin.get("/reports/pdf").body);
    for (const char* row : {"many alice 3 16.0 KB", "few alice 1 4.0 KB", "bob tenant — — —"})
        EXPECT_NE(join(split_words(pdf), " ").find(row), pdf.npos) << row << "\n" << pdf;
    for (const char* name : {"few", "many"}) run({"userdel", "-f", name});
}

// The first one after a start, when nobody has counted yet: that takes minutes.
TEST_F(Reports, GoThroughTheStorageOnce) {
    const std::string deep = panel.storage + "/alice/a/b";
    make_folders(deep);
    for (int i = 0; i < 5000; i++) open_file(format("%s/alice/%d.txt", panel.storage, i), O_CREAT);
    const Fd looks(::inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
    ASSERT_GE(::inotify_add_watch(looks.get(), deep.c_str(), IN_OPEN | IN_CLOSE_NOWRITE), 0);
    EXPECT_TRUE(admin.get("/reports").has("5000"));
    char events[4096];
    const ssize_t size = ::read(looks.get(), events, sizeof events);
    EXPECT_EQ(size, ssize_t(2 * sizeof(inotify_event))) << "opened and closed";
}

TEST_F(Reports, SayWhatNobodyKnowsYet) {
    make_folders(panel.storage + "/alice/many");
    const testing::DeadServer counting(panel.storage + "/alice/many");
    auto page = std::async(std::launch::async, [&] {
        return text_of_page(panel.signed_in("admin").get("/reports").body);
    });
    ASSERT_EQ(page.wait_for(std::chrono::seconds(20)), std::future_status::ready);
    EXPECT_NE(page.get().find("— Total files"), std::string::npos);
}

TEST_F(Reports, CountSignInsByDayAndBrowser) {
    while (local_time(now(), "%d") != local_time(now() + 60, "%d")) sleep(1);  // or today ends
    const double today = now();
    for (int i = 0; i < 3; i++) sign_in(today, "192.0.2.7", "Firefox · Linux");
    sign_in(today - 20 * 86400, "192.0.2.7", "Firefox · Windows");
    sign_in(today, "", " · Linux");
    sign_in(today, "127.0.0.1", "Opera · Linux");
    for (int i = 0; i < 600; i++) sign_in(today, "::1", "Opera · Linux");  // fill the history

    const std::string page = text_of_page(admin.get("/reports").body);
    const std::string day = local_time(today, "%d %b").value_or("");
    EXPECT_NE(page.find(" 4 " + local_time(today - 13 * 86400, "%d %b").value_or("")), page.npos)
        << page;
    EXPECT_NE(page.find(day + " Logins by browser Firefox 4 Unknown 1 Files"), page.npos) << page;
    EXPECT_NE(page.find("No logins recorded yet."), page.npos) << page;
}

TEST_F(Reports, TheTableRunsNothingInASpreadsheet) {
    const auto reply = admin.get("/reports/users.csv");
    EXPECT_EQ(reply.headers.get("Content-Disposition"),
              "attachment; filename=zarnstorage-users.csv");
    const auto lines = split(reply.body, "\r\n");
    ASSERT_EQ(lines.size(), 5u) << reply.body;
    EXPECT_EQ(lines[0], "username,role,email,last_login,last_ip,last_device,password");
    EXPECT_EQ(lines[2], "alice,tenant,\"'=HYPERLINK(\"\"x\"\")\"," +
                            local_time(1, "%Y-%m-%d %H:%M").value_or("") +
                            ",192.0.2.1,\"'+Chrome, \"\"new\"\"\",(hashed — not exportable)");
    EXPECT_EQ(lines[3], "bob,tenant,bob@example.com,,,,(hashed — not exportable)");
}

}  // namespace
}  // namespace zarn::reports
