// Files on their way into the storage: where they land, whose they are, and what is refused.
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <thread>

#include "core/constants.h"
#include "core/db.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/process.h"
#include "platform/text.h"
#include "storage/path_tokens.h"
#include "support/panel.h"
#include "support/servers.h"

namespace zarn::files {
namespace {

using testing::Client;
using testing::FileUpload;
using testing::Panel;
using testing::Reply;

struct Uploads : ::testing::Test {
    Panel panel{{{"upload_links_enabled", true},
                 {"web_users", {{"alice", Panel::user("alice", "tenant")}}}}};
    Client admin = panel.signed_in("admin");

    void SetUp() override { make_folders(panel.storage + "/alice/in"); }
    Reply upload(const std::string& base, const std::string& relpath,
                 const std::string& name = "part.txt") {
        return admin.upload("/upload?xhr=1&base=" + storage::path_token(base) +
                                "&relpath=" + percent_encode(relpath),
                            {{name, "text of " + relpath}});
    }
    std::string at(const std::string& path) const { return join_path(panel.storage, path); }
};

TEST_F(Uploads, LandWhereTheirPathSays) {
    ASSERT_EQ(symlink("x", at("alice/in/link").c_str()), 0);
    const auto letters = [](size_t number) {  // of two bytes each
        return replace_all(std::string(number, 'x'), "x", "ж");
    };
    const struct {
        std::string base, relpath, name, lands;
    } cases[] = {
        {"alice/in", "", "My Report (final).pdf", "alice/in/My_Report_final.pdf"},
        {"alice/in", "", "My Report (final).pdf", "alice/in/My_Report_final (1).pdf"},
        {"alice/in", "a/b c/Ünï.txt", "x", "alice/in/a/b_c/Uni.txt"},
        {"alice/in", "..\\x\\.\\y.txt", "x", "alice/in/x/y.txt"},
        {"alice/in", "", "Договор.docx", "alice/in/Договор.docx"},
        {"alice/in", "", letters(200) + ".docx", "alice/in/" + letters(125) + ".docx"},
        {"alice/in", "写真/Фото/.日本語", "x", "alice/in/写真/Фото/日本語"},
        {"alice/in", "link/new/z.txt", "x", "alice/in/x/new/z.txt"},
        {"alice/in", "../..", "own.txt", "alice/in/own.txt"},
        {"", "x/datastore7/a.txt", "x", "x/datastore7/a.txt"},
        {"", "datastore7.txt", "x", "datastore7.txt"},
    };
    for (const auto& c : cases) {
        const Reply reply = upload(c.base, c.relpath, c.name);
        EXPECT_EQ(reply.status, 200) << reply.body;
        const std::string said = text_of(member(reply.as_json(), "msg"));
        EXPECT_NE(said.find(base_name(c.lands)), said.npos) << said;
        EXPECT_EQ(read_file(at(c.lands)), "text of " + c.relpath);
    }
    EXPECT_EQ(admin.upload("/upload?xhr=1&base=abcde", {{"top.txt", "x"}}).status, 200);
    EXPECT_TRUE(is_file(at("top.txt")));
}

TEST_F(Uploads, LandInAStorageThatIsALink) {
    panel.kill();
    ASSERT_EQ(rename(panel.storage.c_str(), (panel.storage + "-disk").c_str()), 0);
    ASSERT_EQ(symlink((panel.storage + "-disk").c_str(), panel.storage.c_str()), 0);
    panel.start();
    EXPECT_EQ(upload("alice/in", "a.txt").status, 200);
    EXPECT_EQ(read_file(at("alice/in/a.txt")), "text of a.txt");
    EXPECT_TRUE(admin.get("/browse/alice/in").has("a.txt"));
    EXPECT_TRUE(admin.get("/").has("alice"));
}

// They would lie on the system's disk, under the folder where the other one belongs.
TEST_F(Uploads, WaitForTheirDisk) {
    make_folders(at("datastore1/in"));
    replace_file("/etc/fstab", format("UUID=0 %s ext4 nofail 0 0\n", at("datastore1")));
    for (const char* folder : {"datastore1", "datastore1/in"}) {
        const Reply reply = upload(folder, "a.txt");
        EXPECT_EQ(reply.status, 500);
        EXPECT_TRUE(reply.has("Its disk is missing")) << reply.body;
        EXPECT_FALSE(exists(at(folder) + "/a.txt"));
    }
    // What it holds isn't gone. This is also what whoever sends while it fails hears.
    const std::string photos = storage::path_token("datastore1/photos");
    EXPECT_TRUE(admin.upload("/upload", {{"a.txt", "x"}}, {{"base", photos}, {"xhr", "1"}})
                    .has("Its disk is missing"));
    EXPECT_TRUE(admin.post("/upload_url", {{"base", photos}, {"url", "http://1.1.1.1/a"}})
                    .has("Its disk is missing"));
    EXPECT_EQ(admin.said(admin.post("/move", {{"dest", photos}})),
              "The disk with the destination folder is missing.");
    EXPECT_TRUE(admin.refused);
    EXPECT_TRUE(admin.get("/browse?q=photo").has("Nothing found so far"));
    replace_file("/etc/fstab", "");
    EXPECT_EQ(upload("datastore1", "a.txt").status, 200);
}

// Whoever had a stolen session goes on sending for hours.
TEST_F(Uploads, EndWithTheirSession) {
    Client owner = panel.signed_in("admin");
    const std::string body =
        "--x\r\nContent-Disposition: form-data; name=\"file\"; "
        "filename=\"a.txt\"\r\n\r\nx\r\n--x--\r\n";
    testing::Connection line = testing::connect_to(panel.port);
    line.write(
        format("POST /upload?base= HTTP/1.1\r\nHost: box\r\nCookie: session=%s\r\n"
               "X-CSRF-Token: %s\r\nContent-Type: multipart/form-data; boundary=x\r\n"
               "Content-Length: %d\r\n\r\n%s",
               admin.cookie("session"), admin.csrf(), body.size(), body.substr(0, 50)));
    EXPECT_EQ(owner.said(owner.post("/settings", {{"form", "password"},
                                                  {"current", Panel::password_of("admin")},
                                                  {"new1", "a better password"},
                                                  {"new2", "a better password"}})),
              "Password updated.");
    line.write(body.substr(50));
    EXPECT_EQ(line.line(), "HTTP/1.1 401 Unauthorized");
    EXPECT_FALSE(exists(at("a.txt")));
}

TEST_F(Uploads, AreRefusedWithAReason) {
    const auto deep = [](size_t folders) {
        return replace_all(std::string(folders, 'a'), "a", "a/") + "x";
    };
    replace_file(at("alice/in/file"), "x");
    ASSERT_EQ(symlink("/etc", at("alice/in/out").c_str()), 0);
    ASSERT_EQ(symlink("/etc/passwd", at("alice/in/passwd").c_str()), 0);
    const struct {
        std::string base, relpath, name, text;
    } cases[] = {
        {"alice/in", "", "...", "Invalid file name."},
        {"alice/in/file", "", "x", "Target folder does not exist."},
        {"../..", "", "x", "Invalid target folder."},
        {"", "datastore7/a.txt", "x", "That name is reserved for storage datastores."},
        {"alice/in", "file/a.txt", "x", "Could not create folder: File exists\""},
        {"alice/in", "out/a.txt", "x", ""},
        {"alice/in", "", "passwd", ""},
        {"", "alice.vault/a.txt", "x", ""},
        {"", "", "alice.vault", ""},
        {"", deep(10'000), "x", "Invalid target folder."},
        {"", deep(7'900), "x", "Could not create folder: File name too long"},
    };
    for (const auto& c : cases) {
        const Reply reply = upload(c.base, c.relpath, c.name);
        EXPECT_EQ(reply.status, 400) << c.text;
        EXPECT_TRUE(reply.has(c.text)) << reply.body;
    }
    EXPECT_EQ(admin.upload("/upload?xhr=1&base=", {}).body,
              "{\"ok\": false, \"msg\": \"No file selected.\"}");
    EXPECT_FALSE(exists(at("alice/in/photos")));
    EXPECT_FALSE(exists(at("alice.vault")));
    EXPECT_FALSE(exists(at("a")));
}

// However many come at once, and whether they say how long they are or not.
TEST_F(Uploads, ThatArriveTogetherKeepWithinTheQuota) {
    panel.kill();
    DB_FILE = panel.data + "/app.db";
    db([](Db& d) {
        d.run("UPDATE users SET quota_gb = ? WHERE username = 'alice'",
              3.5 * (1 << 20) / double(GB));
    });
    panel.start();
    const Client alice = panel.signed_in("alice");
    std::atomic<int> stored = 0;
    std::vector<std::thread> senders;
    for (int i = 0; i < 12; i++)
        senders.emplace_back([&, client = alice]() mutable {
            const Reply reply = client.upload("/upload?xhr=1&base=" + storage::path_token("in"),
                                              {{"a.bin", std::string(1 << 20, 'x')}});
            stored += reply.status == 200;
            EXPECT_TRUE(reply.status == 200 || reply.has("Storage quota exceeded")) << reply.body;
        });
    for (auto& sender : senders) sender.join();
    EXPECT_EQ(stored, 3);
    EXPECT_EQ(list_folder(at("alice/in")).size(), 3u);

    // The folder stands in the body, so nothing was judged before it came.
    Client client = alice;
    const Reply refused = client.upload("/upload", {{"b.bin", std::string(1 << 20, 'x')}},
                                        {{"base", storage::path_token("in")}, {"xhr", "1"}});
    EXPECT_TRUE(refused.status == 400 && refused.has("Storage quota exceeded")) << refused.body;
    EXPECT_EQ(client
                  .upload("/upload", {{"b.bin", "x"}},
                          {{"base", storage::path_token("in")}, {"xhr", "1"}})
                  .status,
              200);
    // Nor do the folders around a file pass it.
    std::string deep;
    for (int i = 0; i < 130; i++) deep += "d/";
    const Reply dropped =
        client.upload("/upload?xhr=1&base=&relpath=" + deep + "a.txt", {{"a", ""}});
    EXPECT_TRUE(dropped.has("Storage quota exceeded")) << dropped.body;
    EXPECT_FALSE(exists(at("alice/d")));
}

TEST_F(Uploads, AreTakenInNowhereElse) {
    for (const char* page : {"/settings", "/link", "/users/add"})
        EXPECT_EQ(admin.upload(page, {{"a.bin", std::string(100'000, 'x')}}).status, 400) << page;
    // One file at a time: a second one would be lost without a word.
    EXPECT_EQ(admin
                  .upload("/upload?base=" + storage::path_token("alice/in"),
                          {{"a.txt", "x"}, {"b.txt", "y"}})
                  .status,
              400);
    EXPECT_TRUE(list_folder(at("alice/in")).empty());
}

TEST_F(Uploads, LeaveNothingOnAFullDiskAndSaySo) {
    ASSERT_TRUE(run({"mount", "-t", "tmpfs", "-o", "size=64k", "disk", at("alice/in")}).ok());
    const Reply reply = admin.upload("/upload?xhr=1&base=" + storage::path_token("alice/in"),
                                     {{"large.bin", std::string(100'000, 'x')}});
    EXPECT_EQ(reply.status, 500);
    EXPECT_EQ(reply.body, "{\"ok\": false, \"msg\": \"The disk is full\"}");
    EXPECT_TRUE(list_folder(at("alice/in")).empty());
    run({"umount", at("alice/in")});
}

// The system's own disk is a small one, often.
TEST_F(Uploads, NeedRoomOnlyOnTheirOwnDisk) {
    make_folders(at("datastore1"));
    ASSERT_TRUE(run({"mount", "-t", "tmpfs", "disk", at("datastore1")}).ok());
    ASSERT_TRUE(run({"mount", "-t", "tmpfs", "-o", "size=64k", "disk", at(".zarn-tmp")}).ok());
    const std::string folder = storage::path_token("datastore1");
    const std::vector<FileUpload> large{{"large.bin", std::string(100'000, 'x')}};
    EXPECT_EQ(admin.upload("/upload?xhr=1&base=" + folder, large).status, 200);
    const std::string link =
        text_of(member(admin.post("/uplink", {{"dir", folder}}).as_json(), "url"));
    EXPECT_EQ(panel.client().upload(link.substr(link.find("/up/")), large).status, 200);
    run({"umount", at("datastore1"), at(".zarn-tmp")});
}

TEST_F(Uploads, SayWhenTheirFolderIsRenamedMeanwhile) {
    std::atomic<bool> over = false;
    std::thread renaming([&] {
        while (!over) {
            ::rename(at("alice/in").c_str(), at("alice/out").c_str());
            ::rename(at("alice/out").c_str(), at("alice/in").c_str());
        }
    });
    for (int i = 0; i < 100; i++) {
        const Reply reply =
            admin.upload("/upload?xhr=1&base=" + storage::path_token("alice/in"), {{"a.txt", "x"}});
        EXPECT_TRUE(reply.status == 200 || reply.has("Target folder does not exist."))
            << reply.body;
    }
    over = true;
    renaming.join();
}

TEST_F(Uploads, TwentyOfOneNameAreTwentyFiles) {
    std::vector<std::thread> clients;
    for (int i = 0; i < 20; i++)
        clients.emplace_back([this, i, client = admin]() mutable {
            client.upload("/upload?xhr=1&base=" + storage::path_token("alice/in"),
                          {{"a.txt", std::to_string(i)}});
        });
    for (auto& client : clients) client.join();
    std::vector<std::string> texts;
    for (const Entry& entry : list_folder(at("alice/in")))
        texts.push_back(read_file(at("alice/in/" + entry.name)));
    std::ranges::sort(texts);
    EXPECT_EQ(texts.size(), 20u);
    EXPECT_TRUE(std::ranges::unique(texts).empty());
}

TEST_F(Uploads, BelongToTheAccountOfTheirFolder) {
    ASSERT_TRUE(run({"groupadd", "-f", "tg-alice"}).ok());
    ASSERT_TRUE(run({"useradd", "-M", "-d", at("alice/in"), "-g", "tg-alice", "scanner"}).ok());
    replace_file("/etc/vsftpd.userlist", "scanner\n");
    const Reply reply = upload("alice/in", "2026/scan.pdf");
    EXPECT_TRUE(reply.has("Uploaded 'scan.pdf' &mdash; owned by FTP account 'scanner'."))
        << reply.body;
    const std::string text =
        run({"stat", "-c", "%U %G %a", at("alice/in/2026"), at("alice/in/2026/scan.pdf")}).out;
    EXPECT_EQ(text, "scanner tg-alice 750\nscanner tg-alice 640\n");

    // A form without script gets a message and its folder back.
    const Reply page =
        admin.upload("/upload?base=" + storage::path_token("alice/in"), {{"b.txt", "x"}});
    EXPECT_EQ(page.location(), "/browse/alice/in");
    run({"userdel", "scanner"});
    remove_file("/etc/vsftpd.userlist");
}

}  // namespace
}  // namespace zarn::files
