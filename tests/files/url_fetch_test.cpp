// Files that the panel fetches itself, from servers that only look public: the private host's own
// network has their address.
#include "files/url_fetch.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <future>

#include "core/constants.h"
#include "core/db.h"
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
using testing::Connection;
using testing::Panel;
using testing::Reply;

constexpr const char* PUBLIC = "93.184.216.34";

std::atomic<int> slow_ones = 0;  // being sent
std::atomic<bool> hurry = false;

void serve(Connection& client) {
    const std::string path = split_words(client.line()).at(1);
    while (!client.line().empty()) {
    }
    const auto answer = [&](const std::string& head, const std::string& body) {
        client.write("HTTP/1.1 " + head + "\r\n\r\n" + body);
    };
    if (path.starts_with("/type/"))  // "/type/image/webp"
        answer("200 OK\r\nContent-Type: " + path.substr(6) + "; charset=x", "text");
    else if (path.starts_with("/to/"))  // "/to/PERCENT-ENCODED-URL"
        answer("302 Found\r\nLocation: " + percent_decode(path.substr(4)), "");
    else if (path == "/missing")
        answer("404 Nothing Here", "");
    else if (path == "/declared.iso")
        answer("200 OK\r\nContent-Length: 314572801", "");
    else if (path == "/endless.iso") {
        answer("200 OK", "");
        for (const std::string piece(1 << 20, 'x');;) client.write(piece);
    } else if (path == "/empty") {
        answer("200 OK", "");
    } else if (path == "/slow") {
        slow_ones++;
        answer("200 OK", "");
        try {
            while (client.write("."), !hurry)
                std::this_thread::sleep_for(std::chrono::milliseconds(50));
            slow_ones--;
        } catch (...) {
            slow_ones--;
            throw;
        }
    } else {
        answer("200 OK", "text of " + path);
    }
}

struct UrlFetch : ::testing::Test {
    static void SetUpTestSuite() {
        ASSERT_TRUE(run({"ip", "addr", "replace", format("%s/32", PUBLIC), "dev", "lo"}).ok());
    }
    testing::TestServer server{serve, PUBLIC};
    std::string base = format("http://%s:%d", PUBLIC, server.port());
    Panel panel{{{"web_users", {{"alice", Panel::user("alice", "tenant")}}}}};
    Client alice = panel.signed_in("alice");

    void SetUp() override { make_folders(panel.storage + "/alice/in"); }
    json fetched(const std::string& url, const std::string& folder = "in") {
        const Reply reply =
            alice.post("/upload_url", {{"base", storage::path_token(folder)}, {"url", url}});
        const json answer = reply.as_json();
        EXPECT_EQ(reply.status, truthy(member(answer, "ok")) ? 200 : 400) << url;
        return answer;
    }
    std::string error(const std::string& url, const std::string& folder = "in") {
        return text_of(member(fetched(url, folder), "error"), "none");
    }
    std::string name(const std::string& url) { return text_of(member(fetched(url), "name")); }
};

TEST_F(UrlFetch, StoresWhatItFetchesUnderAName) {
    EXPECT_EQ(name(base + "/a/my%20photo.jpg?size=1.exe#x"), "my_photo.jpg");
    EXPECT_EQ(name("HTTP" + base.substr(4) + "/my%20photo.jpg"), "my_photo (1).jpg");
    EXPECT_EQ(read_file(panel.storage + "/alice/in/my_photo (1).jpg"), "text of /my%20photo.jpg");
    EXPECT_EQ(name(base + "/" + percent_encode("Фото.jpg")), "Фото.jpg");
    const std::string redirected = name(base + "/to/" + percent_encode(base + "/b.png"));
    EXPECT_EQ(read_file(panel.storage + "/alice/in/" + redirected), "text of /b.png");

    const struct {
        std::string path, extension;
    } cases[] = {{"/type/image/jpeg", ".jpg"},
                 {"/type/image/avif", ".avif"},
                 {"/type/image/webp", ".webp"},
                 {"/type/x/y", ".bin"},
                 {"/type/nonsense", ".txt"},
                 {"/README", ".txt"},
                 {"/", ".txt"}};
    for (const auto& c : cases) {
        const std::string given = name(base + c.path);
        EXPECT_EQ(given.size(), 13 + c.extension.size()) << given;
        EXPECT_TRUE(given.starts_with("file_") && given.ends_with(c.extension)) << given;
    }
}

TEST_F(UrlFetch, RefusesWithAReason) {
    const std::string inner = format("http://127.0.0.1:%d/healthz", panel.port);
    const std::string no_web = "Only http/https image links are supported.",
                      not_allowed = "That address is not allowed.",
                      dangerous = "That file type isn't allowed for security reasons.",
                      large = "File is too large (max 300 MB).";
    const struct {
        std::string url, error;
    } cases[] = {
        {"", no_web},
        {"ftp://example.com/a.png", no_web},
        {"http://", no_web},
        {"http:///x", no_web},
        {"http://[::1/a.png", no_web},
        {inner, not_allowed},
        {"https://LOCALHOST/a.png", not_allowed},
        {"http://[::ffff:192.168.1.1]/a.png", not_allowed},
        {"http://no-such-host.invalid/a.png", not_allowed},
        {"http://poză.invalid/a.png", not_allowed},
        {base + "/a%2EEXE", dangerous},
        {base + "/type/text/javascript", dangerous},
        {base + "/missing", "Could not fetch: HTTP Error 404: Nothing Here"},
        {base + "/to/" + percent_encode(inner),
         "Could not fetch: host resolves to a disallowed address"},
        {base + "/to/file%3A%2F%2F%2Fetc%2Fpasswd", "Could not fetch: disallowed redirect scheme"},
        {base + "/declared.iso", large},
        {base + "/endless.iso", large}};
    for (const auto& c : cases) EXPECT_EQ(error(c.url), c.error) << c.url;
    EXPECT_EQ(error(base + "/a.png", "../bob"), "Invalid folder.");
    EXPECT_EQ(error(base + "/a.png", "none"), "Target folder does not exist.");
    EXPECT_TRUE(list_folder(panel.storage + "/alice/in").empty());
}

TEST_F(UrlFetch, NeedsRoomForEmptyFilesToo) {
    replace_file(panel.storage + "/alice/large", "");
    ASSERT_EQ(truncate((panel.storage + "/alice/large").c_str(), GB - 2 * 4096), 0);
    panel.kill();
    DB_FILE = panel.data + "/app.db";
    db([](Db& d) { d.run("UPDATE users SET quota_gb = 1 WHERE username = 'alice'"); });
    panel.start();
    EXPECT_EQ(error(base + "/empty"), "none");  // beside the folder
    EXPECT_TRUE(error(base + "/empty").starts_with("Storage quota exceeded"));
}

bool comes_true(const std::function<bool()>& condition) {
    for (int i = 0; i < 2000 && !condition(); i++)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return condition();
}

// Each of them holds one of the connections that everybody shares.
TEST_F(UrlFetch, AreFewAndEndWithTheirBrowsers) {
    const std::string body = "url=" + percent_encode(base + "/slow"), token = alice.csrf();
    std::vector<std::unique_ptr<Connection>> browsers;
    for (int i = 0; i < 6; i++) {
        browsers.emplace_back(new Connection(testing::connect_to(panel.port)));
        browsers.back()->write(
            format("POST /upload_url HTTP/1.1\r\nHost: localhost\r\nCookie: session=%s\r\n"
                   "X-CSRF-Token: %s\r\nContent-Type: application/x-www-form-urlencoded\r\n"
                   "Content-Length: %d\r\n\r\n%s",
                   alice.cookie("session"), token, body.size(), body));
    }
    EXPECT_TRUE(comes_true([] { return slow_ones == 6; }));
    EXPECT_EQ(error(base + "/one-more.png"),
              "Too many links are being fetched at once. Wait until one is done.");
    EXPECT_TRUE(panel.signed_in("admin")
                    .post("/upload_url", {{"url", base + "/another-user.png"}})
                    .has("another-user.png"));
    for (const auto& browser : browsers) browser->hang_up();
    EXPECT_TRUE(comes_true([] { return slow_ones == 0; }));
    EXPECT_EQ(name(base + "/one-more.png"), "one-more.png");
    EXPECT_EQ(list_folder(panel.storage + "/alice").size(), 1u);
}

TEST_F(UrlFetch, EndsWithItsSession) {
    Client owner = panel.signed_in("alice");
    auto slow = std::async(std::launch::async, [&] {
        return alice.post("/upload_url", {{"url", base + "/slow"}}).status;
    });
    EXPECT_TRUE(comes_true([] { return slow_ones == 1; }));
    EXPECT_EQ(owner.said(owner.post("/settings", {{"form", "password"},
                                                  {"current", Panel::password_of("alice")},
                                                  {"new1", "a better password"},
                                                  {"new2", "a better password"}})),
              "Password updated.");
    hurry = true;
    EXPECT_EQ(slow.get(), 401);
    hurry = false;
    EXPECT_EQ(list_folder(panel.storage + "/alice").size(), 1u);
}

// What comes too late would lie on the system's disk, hidden as soon as the other one is back.
TEST_F(UrlFetch, EndsWithItsDisk) {
    const std::string disk = panel.storage + "/datastore1";
    make_folders(disk);
    auto slow = std::async(std::launch::async, [&, admin = panel.signed_in("admin")]() mutable {
        return admin
            .post("/upload_url",
                  {{"base", storage::path_token("datastore1")}, {"url", base + "/slow"}})
            .body;
    });
    EXPECT_TRUE(comes_true([] { return slow_ones == 1; }));
    replace_file("/etc/fstab", format("UUID=0 %s ext4 nofail 0 0\n", disk));
    hurry = true;
    EXPECT_NE(slow.get().find("Its disk is missing"), std::string::npos);
    hurry = false;
    replace_file("/etc/fstab", "");
    EXPECT_TRUE(list_folder(disk).empty());
}

// A byte now and then would hold its connection for years.
TEST_F(UrlFetch, MustntBeTooSlow) {
    Request request({});
    const RequestScope scope(request);
    int passed = 0, pieces = 0;
    const auto wait = [&](auto) {
        testing::pass_time(passed ? 0 : 70);
        passed = 70;
        if (++pieces > 400) throw std::runtime_error("it goes on");
    };
    EXPECT_THROW(fetch_file(*web_address(base + "/slow"), wait), ValueError);
    testing::pass_time(-passed);
}

}  // namespace
}  // namespace zarn::files
