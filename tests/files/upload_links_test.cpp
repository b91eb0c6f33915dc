// Links with which guests leave files in a folder: what they take, what they refuse, whose they
// are.
#include "files/upload_links.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <thread>

#include "core/constants.h"
#include "core/db.h"
#include "platform/clock.h"
#include "platform/crypto.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/process.h"
#include "platform/text.h"
#include "storage/path_tokens.h"
#include "support/panel.h"
#include "support/servers.h"
#include "support/trouble.h"

namespace zarn::files {
namespace {

using testing::Client;
using testing::Panel;
using testing::Reply;

struct UploadLinks : ::testing::Test {
    Panel panel{
        {{"upload_links_enabled", true},
         {"web_users",
          {{"alice", Panel::user("alice", "tenant")}, {"bob", Panel::user("bob", "tenant")}}}}};
    Client alice = panel.signed_in("alice"), bob = panel.signed_in("bob"), guest = panel.client();

    void SetUp() override {
        DB_FILE = panel.data + "/app.db";
        make_folders(at("alice/in"));
        make_folders(at("bob"));
    }
    std::string at(const std::string& path) const { return join_path(panel.storage, path); }
    std::vector<std::string> names_in(const std::string& folder) const {
        std::vector<std::string> names;
        for (const Entry& entry : list_folder(at(folder))) names.push_back(entry.name);
        std::ranges::sort(names);
        return names;
    }

    // The path of the new link's page.
    std::string make(Values fields = {}) {
        if (!fields.has("dir")) fields.add("dir", storage::path_token("in"));
        const Reply reply = alice.post("/uplink", fields);
        EXPECT_EQ(reply.status, 200) << reply.body;
        const std::string url = text_of(member(reply.as_json(), "url"));
        return url.substr(url.find("/up/"));
    }
    std::string id_of(const std::string& link) const { return hex(sha256(link.substr(4))); }
    Row row_of(const std::string& link) const {
        return db([&](Db& d) {
            return d.one("SELECT * FROM upload_links WHERE id = ?", id_of(link)).value();
        });
    }
    void change(const std::string& link, const char* column, const SqlValue& value) const {
        db([&](Db& d) {
            d.run(format("UPDATE upload_links SET %s = ? WHERE id = ?", column), value,
                  id_of(link));
        });
    }
    void leave_alice_little() {  // 50 KB of her quota
        replace_file(at("alice/large"), "");
        ASSERT_EQ(truncate(at("alice/large").c_str(), DEFAULT_QUOTA_GB * GB - 50'000), 0);
        panel.kill();
        db([](Db& d) {
            d.run("UPDATE users SET quota_gb = ? WHERE username = 'alice'", DEFAULT_QUOTA_GB);
        });
        panel.start();
    }
    // "200 ok", "401 pw"
    std::string send(const std::string& link, const std::string& name, const std::string& text,
                     const Headers& headers = {}) {
        return told(guest.upload(link, {{name, text}}, {}, headers));
    }
    static std::string told(const Reply& reply) {
        return format("%d %s", reply.status, text_of(member(reply.as_json(), "msg")));
    }
};

TEST_F(UploadLinks, LiveTheirHoursHoweverTheClockIsSet) {
    const auto link = [](const char* hours) {
        return new_upload_link({.emitter = "alice", .target_dir = "x", .hours = hours});
    };
    const auto status = [](const std::string& secret) {
        return upload_link_by_secret(secret)->status();
    };
    const std::string brief = link("1"), longer = link("48"), older = make();
    const double end = row_of(older)["expires"].real();
    testing::pass_time(3700);
    EXPECT_EQ(status(brief), "expired");
    for (const int ahead : {-7200, 0, 365 * 86400, 0}) {
        testing::set_clock_ahead(ahead);
        EXPECT_EQ(status(brief), "expired") << ahead;
        EXPECT_EQ(status(longer), "active") << ahead;
        EXPECT_EQ(row_of(older)["expires"].real(), end) << "another program's clock was right";
    }
    testing::pass_time(-3700);
}

TEST_F(UploadLinks, LiveAndTakeWhatTheirMakerSays) {
    const struct {
        std::string hours;
        double seconds;
    } lives[] = {{"", 86400},     {"1.5", 5400},   {"0.5", 3600},  {"100", 172800},
                 {"soon", 86400}, {"nan", 172800}, {"-inf", 3600}, {"12", 43200}};
    for (const auto& life : lives) {
        const Row row = row_of(make({{"hours", life.hours}}));
        EXPECT_NEAR(row["expires"].real() - row["created"].real(), life.seconds, 1e-3)
            << life.hours;
    }
    const struct {
        std::string typed;
        json bytes, files;
    } limits[] = {{"5", 5242880, 5},        {" 7 ", 7340032, 7},       {"0", nullptr, nullptr},
                  {"-2", nullptr, nullptr}, {"1.5", nullptr, nullptr}, {"", nullptr, nullptr}};
    for (const auto& limit : limits) {
        const Row row = row_of(make({{"max_mb", limit.typed}, {"max_files", limit.typed}}));
        EXPECT_EQ(row["max_bytes"].as_json(), limit.bytes) << limit.typed;
        EXPECT_EQ(row["max_files"].as_json(), limit.files) << limit.typed;
    }
    const Row row = row_of(make({{"label", " " + std::string(90, 'x')}}));
    EXPECT_EQ(row["label"].text(), std::string(80, 'x'));
    EXPECT_EQ(row["target_dir"].text(), at("alice/in"));
    EXPECT_TRUE(row["pw_hash"].is_null());
}

TEST_F(UploadLinks, AreMadeOnlyForFoldersOfTheirMaker) {
    replace_file(at("alice/file"), "x");
    const struct {
        Values fields;
        int status;
        std::string error;
    } cases[] = {{{{"dir", storage::path_token("../bob")}}, 400, "bad folder"},
                 {{{"dir", "abcde"}}, 400, "bad folder"},
                 {{{"dir", storage::path_token("file")}}, 404, "not a folder"},
                 {{{"pw", "short"}}, 400, "Password must be at least 8 characters."},
                 {{{"pw", "parolă lungă"}}, 400, "Use only standard letters"}};
    for (const auto& c : cases) {
        const Reply reply = alice.post("/uplink", c.fields);
        EXPECT_EQ(reply.status, c.status) << c.error;
        EXPECT_TRUE(reply.has(c.error)) << reply.body;
    }
    EXPECT_EQ(db([](Db& d) { return d.all("SELECT 1 FROM upload_links").size(); }), 0u);
}

TEST_F(UploadLinks, TakeFilesUnderCleanFreeNames) {
    const std::string link = make();
    ASSERT_EQ(symlink("/etc/passwd", at("alice/in/passwd").c_str()), 0);
    const struct {
        std::string name, told;
    } cases[] = {{"a b.txt", "200 ok"},         {"a b.txt", "200 ok"},
                 {"../../etc/x.txt", "200 ok"}, {"setup.exe.txt", "200 ok"},
                 {"Report.EXE", "400 blocked"}, {"...", "400 Bad file name."},
                 {"passwd", "400 invalid"},     {"Договор.docx", "200 ok"}};
    for (const auto& c : cases) EXPECT_EQ(send(link, c.name, c.name), c.told) << c.name;
    EXPECT_EQ(told(guest.upload(link, {}, {{"file", "text"}})), "400 No file.");
    EXPECT_EQ(names_in("alice/in"),
              (std::vector<std::string>{"a_b (1).txt", "a_b.txt", "etc_x.txt", "passwd",
                                        "setup.exe.txt", "Договор.docx"}));
    EXPECT_EQ(read_file(at("alice/in/a_b (1).txt")), "a b.txt");
    EXPECT_NE(
        panel.log().find("upload-link " + id_of(link).substr(0, 12) + ": a_b (1).txt (7 B) from"),
        std::string::npos);
    EXPECT_TRUE(alice.get("/uploads").has("a_b (1).txt"));
    EXPECT_FALSE(bob.get("/uploads").has("a_b (1).txt"));
}

// The body of a refused upload is never received, and its sender still hears why.
TEST_F(UploadLinks, RefuseBeforeTheBodyArrives) {
    const std::string full = make({{"max_files", "1"}}), small = make({{"max_mb", "1"}}),
                      revoked = make(), expired = make(), filled = make({{"max_mb", "1"}});
    EXPECT_EQ(send(full, "a.txt", "x"), "200 ok");
    alice.post("/uplink/revoke", {{"id", id_of(revoked)}});
    change(expired, "expires", now() - 1);
    change(filled, "used_bytes", 1048576);
    const std::string large(3'000'000, 'x');
    const struct {
        std::string link, told, check, reason;
    } cases[] = {{full, "400 toomany", "400 inactive", "reached its limit"},
                 {filled, "400 toobig", "400 inactive", "reached its limit"},
                 {revoked, "400 revoked", "400 inactive", "has been revoked"},
                 {expired, "400 expired", "400 inactive", "has expired"},
                 {small, "413 toobig", "200 ", "Up to 1.0 MB in total."},
                 {"/up/unknown", "404 invalid", "404 invalid", "is not valid"}};
    for (const auto& c : cases) {
        EXPECT_EQ(send(c.link, "a.bin", large), c.told);
        EXPECT_EQ(told(guest.post(c.link + "/check")), c.check);
        const Reply page = guest.get(c.link);
        EXPECT_TRUE(page.has(c.reason)) << page.body;
        EXPECT_EQ(page.status, c.link == "/up/unknown" ? 404 : 200);
    }
    EXPECT_EQ(told(guest.send("POST", small)), "411 length required");
    EXPECT_EQ(send(small, "b.bin", std::string(1048577, 'x')),
              "400 toobig");  // known only afterwards
    EXPECT_EQ(send(small, "b.bin", std::string(1048576, 'x')), "200 ok");
    EXPECT_EQ(names_in("alice/in"), (std::vector<std::string>{"a.txt", "b.bin"}));
}

TEST_F(UploadLinks, KeepTheirLimitsWhenFilesArriveTogether) {
    const std::string link = make({{"max_files", "3"}});
    std::vector<std::string> answers(12);
    std::vector<std::thread> guests;
    for (auto& answer : answers)
        guests.emplace_back([&, client = guest]() mutable {
            answer = told(client.upload(link, {{"a.txt", "x"}}));
        });
    for (auto& thread : guests) thread.join();
    EXPECT_EQ(std::ranges::count(answers, "200 ok"), 3);
    EXPECT_EQ(std::ranges::count(answers, "400 toomany"), 9);
    EXPECT_EQ(names_in("alice/in").size(), 3u);
    EXPECT_EQ(row_of(link)["used_files"].integer(), 3);
}

// What guests have sent lies on the disk before the link could count it.
TEST_F(UploadLinks, TakeInNoMoreThanTheirLimitFromAllTogether) {
    const std::string link = make({{"max_mb", "10"}});
    const std::string head = "--b\r\nContent-Disposition: form-data; name=file; filename=a\r\n\r\n",
                      most = std::string(9 << 20, 'x');
    // One guest stops before the end of his file; the others find no room beside him.
    testing::Connection first = testing::connect_to(panel.port);
    first.write("POST " + link + " HTTP/1.1\r\nHost: x\r\n" +
                "Content-Type: multipart/form-data; boundary=b\r\nContent-Length: " +
                std::to_string(head.size() + most.size() + 9) + "\r\n\r\n" + head + most);
    const std::string it_came =  // but for what waits in a buffer
        "stat -Lc %s /proc/[0-9]*/fd/* | grep -qx '9[1-4].....'";
    for (const double end = steady_now() + 60; steady_now() < end;)
        if (run({"sh", "-c", it_came}).ok()) break;
    EXPECT_EQ(send(link, "b.bin", std::string(2 << 20, 'x')), "400 toobig");
    first.write("\r\n--b--\r\n");
    EXPECT_EQ(first.line(), "HTTP/1.1 200 OK");
}

// A large file takes hours, and its folder gets another name meanwhile, perhaps a new one the old name.
TEST_F(UploadLinks, PutAFileIntoTheirFolderWhereverItIsByThen) {
    const std::string link = make(),
                      body =
                          "--b\r\nContent-Disposition: form-data; name=file; filename=a\r\n\r\n" +
                          std::string(1 << 20, 'x') + "\r\n--b--\r\n";
    testing::Connection line = testing::connect_to(panel.port);
    line.write(
        format("POST %s HTTP/1.1\r\nHost: x\r\nContent-Type: multipart/form-data; "
               "boundary=b\r\nContent-Length: %d\r\nExpect: 100-continue\r\n\r\n",
               link, body.size()));
    EXPECT_EQ(line.line(), "HTTP/1.1 100 Continue");
    alice.post("/folders/rename", {{"path", storage::path_token("in")}, {"newname", "old"}});
    make_folders(at("alice/in"));
    line.write(body);
    line.line();
    EXPECT_EQ(line.line(), "HTTP/1.1 200 OK");
    EXPECT_EQ(names_in("alice/old"), std::vector<std::string>{"a"});
    EXPECT_TRUE(names_in("alice/in").empty());
}

TEST_F(UploadLinks, ReachNoFurtherThanTheirMaker) {
    const std::string link = make();
    ASSERT_EQ(rename(at("alice/in").c_str(), at("alice/old").c_str()), 0);
    EXPECT_EQ(send(link, "a.txt", "x"), "404 invalid");
    ASSERT_EQ(symlink(at("bob").c_str(), at("alice/in").c_str()), 0);
    EXPECT_EQ(send(link, "a.txt", "x"), "404 invalid");
    EXPECT_TRUE(names_in("bob").empty());
}

TEST_F(UploadLinks, CountAgainstTheQuotaOfTheirMaker) {
    const std::string link = make();
    leave_alice_little();
    EXPECT_EQ(send(link, "a.txt", std::string(60'000, 'x')), "400 quota");
    EXPECT_EQ(send(link, "a.txt", std::string(200000, 'x')), "413 quota");
    int stored = 0;
    while (send(link, "a.txt", std::string(500, 'x')) == "200 ok") stored++;
    EXPECT_EQ(stored, 11);  // each takes 4 KB, as the folder does
    EXPECT_FALSE(alice.get("/").has("Your FTP access is suspended"));
}

// Past it his own backups would be refused, too.
TEST_F(UploadLinks, CountAgainstTheQuotaOfWhoseHomeTheyLeadTo) {
    leave_alice_little();
    alice = panel.signed_in("admin");
    const std::string link = make({{"dir", storage::path_token("alice/in")}});
    EXPECT_EQ(send(link, "a.txt", std::string(60'000, 'x')), "400 quota");
    EXPECT_EQ(send(link, "a.txt", std::string(200'000, 'x')), "413 quota");
    const std::string large(60'000, 'x');
    const auto place = [](const char* folder, const char* way = "") {
        return "/upload?xhr=1&base=" + storage::path_token(folder) + "&relpath=" + way;
    };
    for (const std::string& to : {place("alice/in"), place("", "alice/in/a.txt")}) {
        const Reply refused = alice.upload(to, {{"a.txt", large}});
        EXPECT_TRUE(refused.has("would put the tenant who owns this folder over the limit"))
            << refused.body;
    }
    EXPECT_EQ(alice.upload(place(""), {{"a.txt", large}}).status, 200);
    EXPECT_TRUE(names_in("alice/in").empty());
}

// A link for little lets nobody fill the quota of its maker with empty files.
TEST_F(UploadLinks, CountSmallFilesAsTheQuotaDoes) {
    const std::string link = make({{"max_mb", "1"}});
    change(link, "used_bytes", 1048576 - 2 * 4096);
    for (const char* told : {"200 ok", "200 ok", "400 toobig"})
        EXPECT_EQ(send(link, "a.txt", "x"), told);
    EXPECT_TRUE(guest.get(link).has("reached its limit"));
}

TEST_F(UploadLinks, LockOutWhoGuessesTheirPassword) {
    const std::string link = make({{"pw", " correct horse "}}),
                      other = make({{"pw", "battery staple"}});
    const Headers right{{"X-Upload-Password", "correct horse "}}, wrong{{"X-Upload-Password", "x"}};
    EXPECT_EQ(send(link, "a.txt", "x"), "401 pw");
    EXPECT_EQ(told(guest.post(link + "/check", {}, right)), "200 ");
    EXPECT_EQ(send(link, "a.txt", "x", right), "200 ok");

    // A page from before a change of the password brings the old one with each of its files.
    for (int i = 0; i < 12; i++) EXPECT_EQ(send(link, "a.txt", "x", wrong), "401 pw");
    EXPECT_EQ(told(guest.post(link + "/check", {}, right)), "200 ");
    const auto guess = [](int i) { return Headers{{"X-Upload-Password", format("guess %d", i)}}; };
    for (int i = 0; i < 10; i++)
        EXPECT_EQ(told(guest.post(link + "/check", {}, guess(i))), "401 pw");
    const Reply locked = guest.post(link + "/check", {}, right);
    EXPECT_EQ(told(locked), "429 locked");
    EXPECT_NEAR(double(int_of(member(locked.as_json(), "retry_after"))), 297, 3);
    EXPECT_EQ(send(link, "a.txt", "x", right), "429 locked");
    std::atomic<int> guesses = 0;
    {
        std::vector<std::jthread> burst;
        for (int i = 0; i < 6; i++)
            burst.emplace_back([&, i, client = guest]() mutable {
                for (int n = 0; n < 4; n++)
                    guesses +=
                        told(client.post(other + "/check", {}, guess(i * 4 + n))) == "401 pw";
            });
    }
    EXPECT_EQ(guesses, 10);
    Client neighbour = guest;
    neighbour.address = "192.0.2.7";
    EXPECT_EQ(told(neighbour.post(link + "/check", {}, right)), "200 ");

    EXPECT_EQ(alice.post("/uplink/setpass", {{"id", id_of(link)}, {"pw", ""}}).status, 200);
    EXPECT_EQ(send(link, "a.txt", "x"), "200 ok");
}

TEST_F(UploadLinks, LeaveRoomForOtherGuests) {
    const std::string link = make({{"pw", "correct horse"}}),
                      other = make({{"pw", "battery staple"}});
    std::atomic<bool> done = false;
    std::vector<std::jthread> crowd;
    for (int i = 0; i < 24; i++)
        crowd.emplace_back([&, client = guest]() mutable {
            while (!done)
                client.post(link + "/check", {}, {{"X-Upload-Password", "correct horse"}});
        });
    Client neighbour = guest;
    neighbour.address = "192.0.2.7";
    for (int i = 0; i < 20; i++)
        EXPECT_EQ(
            told(neighbour.post(other + "/check", {}, {{"X-Upload-Password", "battery staple"}})),
            "200 ");
    done = true;
}

// Guests bring whole archives of pictures: a page with all names would fill the memory.
TEST_F(UploadLinks, ShowTheNewestFilesOnly) {
    const std::string link = make();
    db([&](Db& d) {
        d.run(
            "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 6000) "
            "INSERT INTO upload_link_files(link_id, filename, size, ip, ts) "
            "SELECT ?, 'file' || i, 1, '', i FROM n",
            id_of(link));
    });
    change(link, "used_files", int64_t(6000));
    const Reply page = alice.get("/uploads");
    EXPECT_TRUE(page.has("(6000)") && page.has("The newest 5000 are shown."));
    EXPECT_TRUE(page.has("\"file6000\"") && page.has("\"file1001\"") && !page.has("\"file1000\""));
    EXPECT_EQ(send(link, "a.txt", "x"), "200 ok");
    EXPECT_EQ(db([](Db& d) { return d.all("SELECT 1 FROM upload_link_files").size(); }), 5000u);
}

// A page with any number of them would, too.
TEST_F(UploadLinks, AreAThousandForEachUser) {
    const std::string first = make();
    const auto make_more = [&](int links) {
        db([&](Db& d) {
            d.run(
                "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?) "
                "INSERT INTO upload_links(id, secret, emitter, target_dir, label, created, "
                "expires) "
                "SELECT ?1 || '-' || i, '', 'alice', '', 'no. ' || i, i, 0 FROM n",
                links);
        });
    };
    make_more(998);
    make();
    const Reply refused = alice.post("/uplink", {{"dir", storage::path_token("in")}});
    EXPECT_EQ(refused.status, 400);
    EXPECT_TRUE(refused.has("You can have at most 1000 upload links. Delete old ones first."));
    EXPECT_EQ(bob.post("/uplink", {{"dir", ""}}).status, 200);
    EXPECT_EQ(send(first, "a.txt", "x"), "200 ok");

    make_more(999);  // from before there was a limit
    const Reply page = alice.get("/uploads");
    EXPECT_TRUE(page.has(first) && page.has("no. 999<") && !page.has("no. 1<"));
    EXPECT_TRUE(alice.follow(alice.post("/uplink/delete", {{"all", "1"}}))
                    .has("Deleted 1999 upload links."));
    make();
}

// Passwords are hashed in one queue, for links too.
TEST_F(UploadLinks, LetOthersSignInWhileTheyGetPasswords) {
    constexpr int MANY = 40;
    std::atomic<int> made = 0;
    std::vector<std::jthread> tabs;
    for (int i = 0; i < MANY; i++)
        tabs.emplace_back([&, browser = alice]() mutable {
            browser.post("/uplink", {{"dir", storage::path_token("in")}, {"pw", "correct horse"}});
            made++;
        });
    while (made == 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    const int before = made;
    Client browser = panel.client();
    const Reply reply =
        browser.post("/login", {{"username", "bob"}, {"password", Panel::password_of("bob")}});
    EXPECT_EQ(reply.status, 302);
    EXPECT_LT(made - before, MANY / 2);
}

TEST_F(UploadLinks, ObeyTheirMakerAlone) {
    const std::vector<std::string> links = {make(), make(), make()};
    const std::string first = id_of(links[0]), second = id_of(links[1]);
    EXPECT_EQ(send(links[0], "a.txt", "x"), "200 ok");
    bob.post("/uplink/revoke", {{"id", first}});
    bob.post("/uplink/delete", {{"ids", first}, {"ids", second}});
    EXPECT_EQ(bob.post("/uplink/setpass", {{"id", first}, {"pw", "a new password"}}).status, 404);
    EXPECT_EQ(send(links[0], "a.txt", "x"), "200 ok");

    const Reply deleted =
        alice.post("/uplink/delete", {{"ids", first}, {"ids", first}, {"ids", "no"}});
    EXPECT_TRUE(alice.follow(deleted).has("Deleted 1 upload link."));
    EXPECT_EQ(db([](Db& d) { return d.all("SELECT 1 FROM upload_link_files").size(); }), 0u);
    EXPECT_TRUE(
        alice.follow(alice.post("/uplink/delete", {{"all", "1"}})).has("Deleted 2 upload links."));
    EXPECT_EQ(send(links[1], "a.txt", "x"), "404 invalid");
    EXPECT_EQ(names_in("alice/in").size(), 2u);
}

}  // namespace
}  // namespace zarn::files
