// How a file leaves the storage: to its user, and to whoever holds a link.
#include "files/download_links.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "core/settings.h"
#include "platform/crypto.h"
#include "platform/files.h"
#include "platform/text.h"
#include "storage/path_tokens.h"
#include "support/panel.h"
#include "support/trouble.h"

namespace zarn::files {
namespace {

using testing::Client;
using testing::Panel;
using testing::Reply;

// Nothing, zero and words fall back to 24 hours, and numbers in a string count. The lifetime is
// never below an hour here, so 0.5 and -3 both give 3600 seconds, yet the display keeps the number
// as it was stored.
TEST(DownloadLinks, LiveAsLongAsTheSettingSays) {
    for (auto& [stored, seconds, shown] :
         std::vector<std::tuple<json, int64_t, json>>{{nullptr, 86400, 24},
                                                      {0, 86400, 24},
                                                      {0.5, 3600, 0.5},
                                                      {1.5, 5400, 1.5},
                                                      {48.0, 172800, 48},
                                                      {-3, 3600, -3},
                                                      {"12", 43200, 12},
                                                      {"soon", 86400, 24},
                                                      {8760, 31536000, 8760}}) {
        CONFIG.set("dl_link_hours", stored);
        EXPECT_EQ(dl_link_ttl(), seconds) << dump_json(stored);
        // Compared as JSON text, which tells 48 from 48.0: whole hours are shown without a
        // fraction.
        EXPECT_EQ(dump_json(dl_hours_display()), dump_json(shown));
    }
    // CONFIG outlives this test, and a leftover value would reach others in the same process.
    CONFIG.remove("dl_link_hours");
}

// A panel with two tenants, of whom alice is signed in. carol's creation time lies far in the
// future, so a link sealed now is older than her account. bob has only a folder.
struct Links : ::testing::Test {
    Panel panel{{{"secret_key", "the secret of this test"},
                 {"dl_link_hours", 1.25},
                 {"web_users",
                  {{"alice", Panel::user("alice", "tenant")},
                   {"carol", {{"role", "tenant"}, {"created", 9e9}}}}}}};
    Client alice = panel.signed_in("alice");

    void SetUp() override {
        make_folders(panel.storage + "/alice/docs");
        for (const char* folder : {"/bob", "/carol"}) make_folders(panel.storage + folder);
        // Each file contains its own path, so the body of a download tells which file was served.
        for (const char* path : {"alice/docs/ș.txt", "alice/\xFF.txt", "bob/secret", "carol/file"})
            replace_file(join_path(panel.storage, path), path);
    }
    Reply link(std::string_view path) {
        return alice.post("/link", {{"path", storage::path_token(path)}});
    }
};

TEST_F(Links, OpenOneFileToAnybodyAndNothingElse) {
    const json made = link("docs/ș.txt").as_json();
    // The setting of 1.25 hours is shown with one decimal, and the tie goes to the even digit.
    EXPECT_EQ(dump_json(member(made, "hours")), "1.2");
    EXPECT_EQ(text_of(member(made, "name")), "ș.txt");
    std::string url = text_of(member(made, "url"));
    const std::string path = url.substr(url.find("/dl/"));

    // A new client that never signed in stands for whoever was sent the link.
    const Reply file = panel.client().get(path);
    EXPECT_EQ(file.status, 200);
    EXPECT_EQ(file.body, "alice/docs/ș.txt");
    // The plain name replaces what isn't ASCII by an underscore. The second form carries the real
    // name, with ș as its two UTF-8 bytes C8 99.
    EXPECT_EQ(file.headers.get("Content-Disposition"),
              "attachment; filename=\"_.txt\"; filename*=UTF-8''%C8%99.txt");

    std::string bent = path;
    // The replacement always differs from what was there, so the link is certainly altered.
    bent[40] = bent[40] == 'a' ? 'b' : 'a';
    // Made in 1985 with this panel's key.
    const std::string old =
        "gAAAAAAdwJ6wAAECAwQFBgcICQoLDA0OD1BAbPPIc4cWkh5zkuz7rE177HmLhHBgBsn7FPzl9teCzEEDfrX5QYjO91"
        "p5GE_uGw==";
    EXPECT_EQ(panel.client().get(bent).status, 404);
    // A genuine link that has run out gets 410, while an altered or meaningless one gets 404.
    EXPECT_EQ(panel.client().get("/dl/" + old).status, 410);
    EXPECT_EQ(panel.client().get("/dl/%C8%99").status, 404);

    // Links from before they said whose they were: the time tells, and those that are out stay good.
    const auto earlier = [&](const std::string& file) {
        // The secret has to be the one in the fixture's settings, or the panel could not open what
        // is sealed here.
        const std::string key = sha256("zarn-dl:the secret of this test");
        return panel.client().get("/dl/" + fernet_seal(key, panel.storage + file)).status;
    };
    EXPECT_EQ(earlier("/alice/docs/ș.txt"), 200);
    EXPECT_EQ(earlier("/carol/file"), 404) << "she came later";
    testing::set_clock_ahead(365 * 86400);
    EXPECT_EQ(earlier("/alice/docs/ș.txt"), 410) << "it would live for more than a year";
    // The link in path is used again below and lives for only 75 minutes, so the clock has to go
    // back first.
    testing::set_clock_ahead(0);

    // A disk that was mounted by hand is gone with the whole home.
    const std::string home = panel.storage + "/alice", away = panel.storage + "/away";
    ASSERT_EQ(rename(home.c_str(), away.c_str()), 0);
    const Reply missing = panel.client().get(path);
    EXPECT_EQ(missing.status, 503);
    EXPECT_TRUE(missing.has("whoever sent you the link")) << missing.body;
    // The signed-in owner gets the same status as the holder of the link, not a 404 that would
    // suggest a lost file.
    EXPECT_EQ(alice.get("/download/docs/%C8%99.txt").status, 503);
    ASSERT_EQ(rename(away.c_str(), home.c_str()), 0);

    // What lies there now decides.
    const std::string real = panel.storage + "/alice/docs/ș.txt";
    remove_file(real);
    EXPECT_EQ(panel.client().get(path).status, 404);
    make_folders(panel.storage + "/alice.vault");
    replace_file(panel.storage + "/alice.vault/x", "sealed");
    // Each target is out of bounds for another reason: outside the storage, inside a vault, and in
    // the folder of somebody else.
    for (const std::string& other : {std::string("/etc/passwd"), panel.storage + "/alice.vault/x",
                                     panel.storage + "/bob/secret"}) {
        ASSERT_EQ(symlink(other.c_str(), real.c_str()), 0);
        EXPECT_EQ(panel.client().get(path).status, 404) << other;
        // The place must be free again, or the next symlink fails because the name exists.
        remove_file(real);
    }

    // The link stands for the path and not for the content, so a new file in the same place is
    // served by the old link.
    replace_file(real, "kept");
    EXPECT_EQ(panel.client().get(path).status, 200);
    panel.signed_in("admin").post("/tenants/delete", {{"username", "alice"}, {"purge", "0"}});
    EXPECT_EQ(panel.client().get(path).status, 404) << "she has no say there any more";
}

TEST_F(Links, AreRefusedForWhatIsNoFileOfTheUser) {
    // The empty path is alice's own folder. The file \xFF.txt does exist, but a name that isn't
    // valid UTF-8 gets no link.
    for (auto& [path, status, error] :
         std::vector<std::tuple<std::string, int, std::string>>{{"", 404, "not a file"},
                                                                {"docs", 404, "not a file"},
                                                                {"nothing", 404, "not a file"},
                                                                {"../bob/secret", 400, "bad path"},
                                                                {"\xFF.txt", 400, "bad path"}}) {
        const Reply reply = link(path);
        EXPECT_EQ(reply.status, status) << path;
        EXPECT_EQ(reply.body, "{\"ok\": false, \"error\": \"" + error + "\"}");
    }
    // Text that is no token at all is refused as a bad request.
    EXPECT_EQ(alice.post("/link", {{"path", "abcde"}}).status, 400);
}

TEST_F(Links, UsersDownloadTheirOwnFiles) {
    const std::string raw = storage::path_token("\xFF.txt");
    // A token in t takes precedence over the path, so docs with a good token gives the file. An
    // empty t counts as none, but a bad one gives 404 even where the path alone would work.
    for (auto& [url, status] : std::vector<std::pair<std::string, int>>{
             {"/download/docs/%C8%99.txt", 200},
             {"/download/?t=" + raw, 200},
             {"/download/docs?t=" + raw, 200},
             {"/download/docs/%C8%99.txt?t=", 200},
             {"/download/docs/%C8%99.txt?t=abcde", 404},
             {"/download/", 404},
             {"/download/docs", 404},
             {"/download/../bob/secret", 404},
             {"/download/?t=" + storage::path_token("../bob/secret"), 404}})
        EXPECT_EQ(alice.get(url).status, status) << url;
    // Without a session there is a redirect instead of the file.
    EXPECT_EQ(panel.client().get("/download/docs/%C8%99.txt").status, 302);
}

}  // namespace
}  // namespace zarn::files
