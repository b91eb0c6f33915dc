// Who may watch, and what a browser is told about it.
#include <gtest/gtest.h>
#include <unistd.h>

#include "core/settings.h"
#include "media/kinds.h"
#include "media/serve.h"
#include "media/tokens.h"
#include "platform/crypto.h"
#include "platform/files.h"
#include "storage/path_tokens.h"
#include "support/panel.h"
#include "support/trouble.h"

namespace zarn::media {
namespace {

using testing::Client;
using testing::Panel;
using testing::pass_time;
using testing::Reply;
using testing::set_clock_ahead;

TEST(Media, KindsFollowFromTheLastEnding) {
    for (auto& [name, kind, castable] :
         std::vector<std::tuple<std::string, std::string, bool>>{{"Clip.MP4", "video", true},
                                                                 {"song.ogg", "video", false},
                                                                 {"song.oga", "audio", false},
                                                                 {"list.m3u8", "file", true},
                                                                 {"scan.PDF", "pdf", false},
                                                                 {"photo.svg", "image", false},
                                                                 {"a.mp4/notes", "file", false},
                                                                 {".mp4", "file", false},
                                                                 {".hidden.mp4", "video", true},
                                                                 {"movie.mp4 ", "file", false}}) {
        EXPECT_EQ(file_kind(name), kind) << name;
        EXPECT_EQ(is_castable(name), castable) << name;
        EXPECT_EQ(is_video(name), kind == "video") << name;
    }
}

TEST(Media, SubtitlesBecomeWebVtt) {
    EXPECT_EQ(srt_to_vtt("1\r\n00:01:02,5 --> 00:01:03,250\r\nOne, two\r1:00:00,5 00:00:00,x"),
              "WEBVTT\n\n1\n00:01:02.5 --> 00:01:03.250\nOne, two\n1:00:00,5 00:00:00,x");
    EXPECT_EQ(srt_to_vtt(",1"), "WEBVTT\n\n,1");
}

TEST(Media, TokensKeepAnyPathAndBelongToOneKey) {
    CONFIG.set("secret_key", "one");
    const std::string token = make_media_token("/storage/\xFF.mp4", "alice"), id = media_id("/a");
    const auto opened = read_media_token(token);
    ASSERT_TRUE(opened);
    EXPECT_EQ(opened->path, "/storage/\xFF.mp4");
    EXPECT_EQ(opened->owner, "alice");
    const auto odd = read_media_token(sign_value("one", "zarn-media", json_array{"a", "b", "c"}));
    EXPECT_TRUE(odd && odd->owner.empty());
    set_clock_ahead(-3600);  // the film on an open page goes on
    EXPECT_TRUE(read_media_token(token));
    set_clock_ahead(0);
    pass_time(21602);
    EXPECT_FALSE(read_media_token(token));
    pass_time(-21602);
    CONFIG.set("secret_key", "two");
    EXPECT_FALSE(read_media_token(token));
    EXPECT_EQ(id.size(), 16u);
    EXPECT_NE(media_id("/a"), id);
}

TEST(Media, IsServedToItsOwnUserAlone) {
    Panel panel({{"secret_key", "the secret of this test"},
                 {"web_users", {{"alice", Panel::user("alice", "tenant")}}}});
    CONFIG.set("secret_key", "the secret of this test");
    make_folders(panel.storage + "/alice");
    for (const char* name :
         {"film.MKV", "scan.pdf", "photo.png", "notes.txt", "sub.srt", "raw\xFF.mp4"})
        replace_file(join_path(panel.storage + "/alice", name), "0123456789");
    replace_file(panel.storage + "/alice/huge.srt", "");
    ASSERT_EQ(truncate((panel.storage + "/alice/huge.srt").c_str(), 5 << 20), 0);
    ASSERT_EQ(symlink("/etc/passwd", (panel.storage + "/alice/out.mp4").c_str()), 0);
    Client alice = panel.signed_in("alice"), admin = panel.signed_in("admin"),
           nobody = panel.client();
    const auto url = [&](const char* route, const std::string& name,
                         const std::string& owner = "alice") {
        return std::string(route) + make_media_token(panel.storage + "/alice/" + name, owner);
    };

    const Reply part = alice.get(url("/media/", "raw\xFF.mp4"), {{"Range", "bytes=2-4"}});
    EXPECT_EQ(part.status, 206);
    EXPECT_EQ(part.body, "234");
    const struct {
        Client& who;
        std::string url;
        int status;
        std::string disposition, policy, log;
    } cases[] = {
        {alice, url("/media/", "film.MKV"), 200, "inline", "", ""},
        {alice, url("/media/", "notes.txt"), 200, "attachment", "", ""},
        {alice, url("/preview/", "scan.pdf"), 200, "inline", "frame-ancestors 'self'", ""},
        {alice, url("/preview/", "photo.png"), 200, "inline", "sandbox", ""},
        {alice, url("/preview/", "film.MKV"), 404, "", "", ""},
        {alice, url("/media/", "gone.mp4"), 404, "", "", "media NOTFOUND"},
        {alice, url("/media/", "out.mp4"), 403, "", "",
         "media DENIED outside-owner-jail owner=alice path=/etc/passwd"},
        {alice, url("/media/", "film.MKV") + "x", 403, "", "", "media DENIED bad-token user=alice"},
        {admin, url("/media/", "film.MKV"), 403, "", "",
         "media DENIED owner-mismatch alice!=admin"},
        {alice, url("/subtitle/", "huge.srt"), 404, "", "", ""},  // it would fill the memory
        {nobody, url("/subtitle/", "sub.srt"), 403, "", "", "sub DENIED no-session-no-cast-token"},
    };
    for (const auto& c : cases) {
        const Reply reply = c.who.get(c.url);
        EXPECT_EQ(reply.status, c.status) << c.url;
        EXPECT_TRUE(reply.headers.get("Content-Disposition").starts_with(c.disposition)) << c.url;
        EXPECT_NE(reply.headers.get("Content-Security-Policy").find(c.policy), std::string::npos)
            << c.url;
        EXPECT_NE(panel.log().find(c.log), std::string::npos) << c.log;
    }
    EXPECT_EQ(alice.get(url("/preview/", "scan.pdf")).headers.get("X-Frame-Options"), "SAMEORIGIN");
    const Reply text = alice.get(url("/subtitle/", "sub.srt"));
    EXPECT_EQ(text.headers.get("Content-Type"), "text/vtt; charset=utf-8");
    EXPECT_EQ(text.body, "WEBVTT\n\n0123456789");

    // While the disk is away nobody is told that his film was deleted.
    const std::string home = panel.storage + "/alice", film = url("/media/", "film.MKV");
    const Values cast{{"subpath", storage::path_token("film.MKV")}};
    EXPECT_EQ(alice.get("/play/film.MKV").status, 200);
    ASSERT_EQ(rename(home.c_str(), (panel.data + "/away").c_str()), 0);
    for (const std::string& path : {film, std::string("/play/film.MKV")})
        EXPECT_EQ(alice.get(path).status, 503) << path;
    EXPECT_EQ(alice.post("/cast/mint", cast).status, 503);
}

}  // namespace
}  // namespace zarn::media
