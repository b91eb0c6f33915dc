// The list of streams, and the relay that serves them. The sources only look public: the private
// host's own network has their address.
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>

#include "core/settings.h"
#include "media/relay.h"
#include "media/stream_urls.h"
#include "platform/clock.h"
#include "platform/process.h"
#include "platform/text.h"
#include "support/panel.h"
#include "support/servers.h"
#include "support/trouble.h"

namespace zarn::media {
namespace {

using testing::Client;
using testing::Connection;
using testing::Panel;
using testing::Reply;

constexpr const char* PUBLIC = "93.184.216.35";

TEST(StreamUrls, AreKnownByTheirEnding) {
    for (const auto& [url, kind, mime] :
         std::vector<std::tuple<std::string, std::string, std::string>>{
             {"http://h/Live.M3U8?x=a.ts", "hls", "application/vnd.apple.mpegurl"},
             {"http://h/a.ts#b.m3u8", "ts", "video/mp2t"},
             {"http://h.ts", "ts", "video/mp2t"},
             {"http://h/a.mpd", "direct", "application/dash+xml"},
             {"http://h/a.webm", "direct", "video/webm"},
             {"http://h/live", "direct", "video/mp4"}}) {
        EXPECT_EQ(stream_kind(url).kind, kind) << url;
        EXPECT_EQ(stream_kind(url).mime, mime) << url;
    }
}

TEST(StreamUrls, LeadBackToTheLinksOwnServer) {
    CONFIG.set("secret_key", "one");
    const std::string link = "http://h:80/live/index.m3u8", segment = "http://h:80/live/1.ts";
    const auto target = [&](const std::string& reference) {
        Request request({.target = "/streaming/relay/0?r=" + percent_encode(reference)});
        RequestScope scope(request);
        return relay_target(link).value_or("none");
    };
    const std::string reference = stream_ref(segment);
    EXPECT_EQ(target(""), link);
    EXPECT_EQ(target(reference), segment);
    for (const char* foreign : {"http://h/live/1.ts", "https://h:80/live/1.ts",
                                "http://u@h:80/1.ts", "ftp://h:80/1.ts", "http://other:80/1.ts"})
        EXPECT_EQ(target(stream_ref(foreign)), "none") << foreign;
    EXPECT_EQ(target(reference + "x"), "none");
    EXPECT_EQ(target("\xC8\x99"), "none");
    for (const auto& [ahead, opened] :
         {std::pair(-20000, segment), {20000, segment}, {22000, std::string("none")}}) {
        testing::set_clock_ahead(ahead);
        EXPECT_EQ(target(reference), opened) << ahead;
    }
    testing::set_clock_ahead(0);
    CONFIG.set("secret_key", "two");
    EXPECT_EQ(target(reference), "none");
}

TEST(Relay, RewritesEveryAddressOfAPlaylist) {
    const auto rewritten = [](std::string_view text) {
        return rewritten_playlist(text, "http://h/live/index.m3u8?key=1",
                                  [](const std::string& url) { return "<" + url + ">"; });
    };
    EXPECT_EQ(rewritten("#EXTM3U\r\n  \r\n seg 1.ts \r\n#EXTINF:4,"),
              "#EXTM3U\n  \n<http://h/live/seg%201.ts>\n#EXTINF:4,\n");
    EXPECT_EQ(rewritten("#EXT-X-KEY:METHOD=AES-128,URI=\"../k.bin\",IV=0x1,URI=\"\",X-URI=\"/x\""),
              "#EXT-X-KEY:METHOD=AES-128,URI=\"<http://h/k.bin>\",IV=0x1,URI=\"\",X-URI=\"<http://"
              "h/x>\"\n");
    EXPECT_EQ(rewritten("https://other/a.ts?b=c\n?page=2\n#X URI=\"data:,key\"\n#Y URI=\"open"),
              "<https://other/a.ts?b=c>\n<http://h/live/index.m3u8?page=2>\n#X "
              "URI=\"data:,key\"\n#Y URI=\"open\n");
    EXPECT_EQ(rewritten(""), "\n");
    // What libcurl refuses, a browser may still fetch by itself, and tell who watches.
    EXPECT_EQ(rewritten("http://other:99999/\n#X URI=\"//a b/\""),
              "<http://other:99999/>\n#X URI=\"<//a b/>\"\n");

    // Short addresses become long ones: a hostile source must not fill the memory with them.
    for (const std::string piece : {"a\n", "#URI=\"a\""}) {
        std::string text;
        while (text.size() < 200'000) text += piece;
        size_t made = 0;
        const auto longer = [&](const std::string&) {
            made += 1000;
            return std::string(1000, 'x');
        };
        EXPECT_THROW(rewritten_playlist(text, "http://h/", longer), HttpError) << piece;
        EXPECT_LT(made, 10u << 20) << piece;
    }
}

struct Streaming : ::testing::Test {
    static void SetUpTestSuite() {
        ASSERT_TRUE(run({"ip", "addr", "replace", format("%s/32", PUBLIC), "dev", "lo"}).ok());
    }
    std::atomic<uint64_t> sent = 0;
    std::atomic<int> closed = 0;

    void serve(Connection& client) {
        const std::string path = split_words(client.line()).at(1);
        std::string range;
        for (std::string line; !(line = client.line()).empty();)
            if (line.starts_with("Range: ")) range = line.substr(7);
        const auto answer = [&](const std::string& head, const std::string& body) {
            client.write("HTTP/1.1 " + head + "\r\n\r\n" + body);
        };
        if (path == "/live/index.m3u8")
            answer("200 OK", "#EXTM3U\n1.ts\n");
        else if (path == "/live/1.ts")
            answer(
                "206 Partial Content\r\nContent-Type: text/plain\r\nContent-Length: 4\r\n"
                "Content-Range: bytes 0-3/9",
                range.empty() ? "none" : "part");
        else if (path == "/radio.mp3")  // sound, a title of 16 bytes, sound, no title, sound
            answer("200 OK\r\nContent-Type: audio/mpeg\r\nicy-metaint: 4",
                   "aaaa\1StreamTitle='x';bbbb" + std::string(1, '\0') + "cc");
        else if (path == "/page.html")
            answer("200 OK\r\nContent-Type: text/html", "<script>alert(1)</script>");
        else if (path == "/silent.ts")
            client.line();
        else if (path == "/slow.m3u8" || path == "/slow-head.ts") {
            client.write(path == "/slow.m3u8" ? "HTTP/1.1 200 OK\r\n\r\n"
                                              : "HTTP/1.1 200 OK\r\nX: ");
            for (;; sleep(1)) client.write("#");
        } else if (path == "/endless.ts") {
            answer("200 OK\r\nContent-Type: video/mp2t", "");
            try {
                for (const std::string piece(64 << 10, 'x');; sent += piece.size())
                    client.write(piece);
            } catch (...) {
                closed++;
            }
        } else
            answer("404 Not Found", "");
    }
    testing::TestServer source{[this](Connection& client) { serve(client); }, PUBLIC};
    std::string base = format("http://%s:%d", PUBLIC, source.port());
    Panel panel{
        {{"streaming_enabled", true}, {"web_users", {{"alice", Panel::user("alice", "tenant")}}}}};
    Client admin = panel.signed_in("admin");

    std::string add(const std::string& name, const std::string& url) {
        return admin.said(admin.submit(admin.get("/streaming"), "/streaming/add",
                                       {{"name", name}, {"url", url}}));
    }
    std::string links() {
        std::string text;
        const json_object settings = panel.settings();
        for (const json& link : settings.at("stream_links").as_array())
            text += text_of(member(link, "name")) + " ";
        return text;
    }
};

TEST_F(Streaming, KeepsAListForAdministrators) {
    const std::string bad = "Enter a name and a valid http(s) URL.",
                      exists = "That URL is already in the list.";
    EXPECT_EQ(add(" one ", "http://h/1"), "Link added.");
    EXPECT_FALSE(admin.refused);
    EXPECT_EQ(add("two", "http://h/2"), "Link added.");
    EXPECT_EQ(add(std::string(70, 'n'), "http://h/" + std::string(491, 'x')), "Link added.");
    EXPECT_EQ(links(), "one two " + std::string(60, 'n') + " ");
    for (const std::string& url :
         std::vector<std::string>{"ftp://h/", "HTTP://h/", "https://", "http://h/a b",
                                  "http://h/\u00A0x", "http://h/" + std::string(492, 'x')})
        EXPECT_EQ(add("x", url), bad) << url;
    EXPECT_EQ(add("  ", "http://h/3"), bad);
    EXPECT_EQ(add("x", "http://h/1"), exists);
    EXPECT_TRUE(admin.refused);

    const auto edit = [&](const std::string& idx, const std::string& url) {
        return admin.said(
            admin.post("/streaming/edit", {{"idx", idx}, {"name", "new"}, {"url", url}}));
    };
    EXPECT_EQ(edit("1", "http://h/2"), "Link saved.");
    EXPECT_EQ(edit("1", "http://h/1"), exists);
    EXPECT_EQ(edit("", "http://h/1"), "status 400");
    EXPECT_EQ(edit("3", "http://h/1"), "status 404");
    EXPECT_EQ(edit("-1", "http://h/1"), "status 404");
    // The second click, or another window, finds the next link in that place.
    const Reply page = admin.get("/streaming");
    const auto change_first = [&](const char* action) {
        return admin.said(admin.submit(page, action, {{"idx", "0"}}));
    };
    EXPECT_EQ(change_first("/streaming/edit"), "Link saved.");
    EXPECT_EQ(change_first("/streaming/del"), "Link deleted.");
    EXPECT_EQ(change_first("/streaming/del"), "status 404");
    EXPECT_EQ(change_first("/streaming/edit"), "status 404");
    EXPECT_EQ(links(), "new " + std::string(60, 'n') + " ");

    Client alice = panel.signed_in("alice");
    for (const char* path :
         {"/streaming", "/streaming/play/0", "/streaming/relay/0", "/streaming/check/0"})
        EXPECT_EQ(alice.get(path).status, 403) << path;
    EXPECT_EQ(admin.get("/streaming/play/2").status, 404);
    EXPECT_EQ(admin.said(admin.post("/settings", {{"form", "streaming_feat"}})),
              "URL streaming disabled.");
    EXPECT_EQ(admin.get("/streaming").status, 404);
}

// Whoever deletes a link must not change what others watch, test or cast.
TEST_F(Streaming, PlaysWhatThePageShowed) {
    for (const char* path : {"/page.html", "/live/index.m3u8", "/radio.mp3"})
        add(path, base + path);
    const auto address_in = [](const Reply& page, const std::string& start) {
        const size_t at = std::min(page.body.find(start), page.body.size());
        return page.body.substr(at, page.body.find('"', at) - at);
    };
    const Reply list = admin.get("/streaming");
    const std::string play = address_in(list, "/streaming/play/1"),
                      check = address_in(list, "/streaming/check/1");
    const Reply player = admin.get(play);
    const std::string relay = address_in(player, "/streaming/hlsr/1"),
                      cast = address_in(player, "/streaming/cast/mint/1"),
                      segment = trim(admin.get(relay).body.substr(8));

    const Values first{{"idx", "0"}};
    admin.post("/streaming/del", first);
    EXPECT_TRUE(admin.get(play).has("/live/index.m3u8"));
    EXPECT_EQ(admin.get(segment).body, "none");
    admin.post("/streaming/del", first);
    for (const std::string& path : {play, check, relay, segment})
        EXPECT_EQ(admin.get(path).status, 404) << path;
    EXPECT_EQ(admin.post(cast).status, 404);
}

TEST_F(Streaming, LosesNoLinkWhenTwoAreAddedAtOnce) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 16; i++)
        threads.emplace_back([this, i, own = admin]() mutable {
            own.post("/streaming/add", {{"name", "x"}, {"url", format("http://h/%d", i)}});
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(links().size(), 32u);
}

TEST_F(Streaming, RelaysPlaylistsSegmentsAndRefusals) {
    for (const char* path : {"/live/index.m3u8", "/page.html", "/none.ts", "/silent.ts"})
        add("x", base + path);
    add("inner", format("http://me:secret@127.0.0.1:%d/healthz?key=secret", panel.port));
    add("radio", base + "/radio.mp3");

    const Reply playlist = admin.get("/streaming/hlsr/0");
    EXPECT_EQ(playlist.headers.get("Content-Type"), "application/vnd.apple.mpegurl");
    ASSERT_TRUE(playlist.body.starts_with("#EXTM3U\n/streaming/hlsr/0?link=")) << playlist.body;
    const std::string segment = trim(playlist.body.substr(8));
    const Reply part = admin.get(segment, {{"Range", "bytes=0-3"}});
    EXPECT_EQ(part.status, 206);
    EXPECT_EQ(part.body, "part");
    EXPECT_EQ(part.headers.get("Content-Range"), "bytes 0-3/9");
    EXPECT_EQ(part.headers.get("Content-Type"), "video/mp2t");
    EXPECT_EQ(admin.get(replace_all(segment, "hlsr/0", "relay/1")).status, 206);  // the same server

    EXPECT_EQ(admin.get("/streaming/relay/5").body, "aaaabbbbcc");
    const Reply page = admin.get("/streaming/relay/1");  // foreign, but in the panel's name
    EXPECT_NE(page.headers.get("Content-Security-Policy").find("sandbox"), std::string::npos);

    for (const char* path : {"/streaming/relay/2", "/streaming/relay/4"})
        EXPECT_EQ(admin.get(path).status, 502) << path;
    const std::string log = panel.log();
    EXPECT_NE(log.find(format("refused url='http://127.0.0.1:%d/healthz': host resolves to a "
                              "disallowed address",
                              panel.port)),
              std::string::npos)
        << log;
    EXPECT_EQ(log.find("secret"), std::string::npos);

    const auto check = [&](int idx) { return admin.get(format("/streaming/check/%d", idx)).body; };
    EXPECT_EQ(check(0), R"({"ok": true, "status": 200})");
    EXPECT_EQ(check(2), R"({"ok": false, "status": 404})");
    EXPECT_EQ(check(3), R"({"ok": false, "status": 0, "error": "timed out"})");

    // A TV gets addresses that work without a session, for itself alone.
    const json mint = admin.post("/streaming/cast/mint/0").as_json();
    const std::string url = text_of(member(mint, "media")), path = url.substr(url.find('/', 8));
    Client tv = panel.client(), other = panel.client();
    other.address = "192.0.2.9";
    const std::string list = tv.get(path).body;
    ASSERT_TRUE(list.starts_with("#EXTM3U\n" + url + "?r=")) << list;
    EXPECT_EQ(tv.get(trim(list.substr(8 + panel.url.size()))).status, 206);
    EXPECT_EQ(other.get(path).status, 403);
}

// They would hold a thread long after their viewer has gone.
TEST_F(Streaming, LeavesSourcesThatNeverGetOn) {
    add("list", base + "/slow.m3u8");
    add("head", base + "/slow-head.ts");
    const double begun = steady_now();
    std::vector<std::thread> viewers;
    for (int i = 0; i < 2; i++)
        viewers.emplace_back([&, i, browser = admin]() mutable {
            EXPECT_EQ(browser.get(format("/streaming/relay/%d", i)).status, 502) << i;
        });
    for (std::thread& viewer : viewers) viewer.join();
    EXPECT_LT(steady_now() - begun, 25);
}

// A viewer that reads as it likes.
struct Viewer {
    Viewer(const Panel& panel, const std::string& path, const std::string& cookie)
        : fd(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
        sockaddr_in address{.sin_family = AF_INET,
                            .sin_port = htons(uint16_t(panel.port)),
                            .sin_addr = {htonl(INADDR_LOOPBACK)}};
        EXPECT_EQ(connect(fd, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
        const std::string request =
            "GET " + path + " HTTP/1.1\r\nHost: x\r\nCookie: session=" + cookie + "\r\n\r\n";
        EXPECT_EQ(write(fd, request.data(), request.size()), ssize_t(request.size()));
    }
    ~Viewer() { close(fd); }
    uint64_t watch(uint64_t bytes) const {
        char piece[64 << 10];
        uint64_t got = 0;
        for (ssize_t size; got < bytes && (size = read(fd, piece, sizeof piece)) > 0;)
            got += uint64_t(size);
        return got;
    }
    const int fd;
};

TEST_F(Streaming, WaitsForAPausedViewerAndLeavesWithHim) {
    add("x", base + "/endless.ts");
    {
        const Viewer viewer(panel, "/streaming/relay/0", admin.cookie("session"));
        EXPECT_GE(viewer.watch(1 << 20), 1u << 20);
        sleep(8);  // longer than a source may be silent
        const uint64_t before = sent;
        sleep(1);
        EXPECT_EQ(sent, before);  // it waits at the source, not in memory
        EXPECT_LT(sent, 32u << 20);
        EXPECT_GE(viewer.watch(64 << 20), 64u << 20);
        EXPECT_EQ(closed, 0);
    }
    const double left = steady_now();
    while (!closed && steady_now() < left + 5) usleep(10'000);
    EXPECT_LT(steady_now() - left, 1);
}

}  // namespace
}  // namespace zarn::media
