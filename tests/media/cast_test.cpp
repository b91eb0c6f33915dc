// A film on a TV: who may fetch it, and where it goes on.
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "core/constants.h"
#include "core/db.h"
#include "media/cast.h"
#include "media/cast_records.h"
#include "media/cast_tokens.h"
#include "media/tokens.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/text.h"
#include "storage/path_tokens.h"
#include "support/panel.h"
#include "support/trouble.h"

namespace zarn::media {
namespace {

using testing::Client;
using testing::Panel;
using testing::Reply;

// Alice's films on a panel, and two TVs without a session.
struct Casting : ::testing::Test {
    Panel panel{{{"web_users", {{"alice", Panel::user("alice", "tenant")}}}}};
    Client alice = panel.signed_in("alice"), tv = panel.client(), other_tv = panel.client();

    void SetUp() override {
        make_folders(panel.storage + "/alice");
        for (const char* name : {"Film.mkv", "Film.srt", "Film.en.SRT", "Film.Romanian.vtt",
                                 "Film2.srt", "film.fr.srt", "Other.srt", "Next.mp4", "old.avi"})
            replace_file(path(name), "text");
        tv.address = "192.0.2.1";
        other_tv.address = "192.0.2.2";
    }
    std::string path(const std::string& name) { return panel.storage + "/alice/" + name; }
    Reply minted(const std::string& name) {
        return alice.post("/cast/mint", {{"subpath", storage::path_token(name)}});
    }
    // The film's path on the panel, as its mint gives it.
    std::string address(const Reply& mint, const char* of = "media") {
        const std::string url = text_of(member(mint.as_json(), of));
        return url.substr(url.find('/', 8));
    }
    double place(const std::string& name) {
        return real_of(member(minted(name).as_json(), "pos"), -1);
    }
    void beat(const json_object& report, const std::string& film, Client& from) {
        json_object all = report;
        all["tok"] = base_name(film);
        EXPECT_EQ(from.send("POST", "/cast/beat", dump_json(all)).status, 204);
    }
    json saved() { return parse_json(read_file(panel.data + "/cast_state.json")); }
    // Ages alice's record by a restart with an older file.
    void wait(double seconds) {
        json all = saved();
        json& ts = all.as_object()["alice"].as_object()["ts"];
        ts = ts.to_number<double>() - seconds;
        panel.kill();
        replace_file(panel.data + "/cast_state.json", dump_json(all));
        panel.start();
    }
};

TEST_F(Casting, MintsAddressesThatOneTvMayFetch) {
    replace_file(panel.storage + "/others.srt", "of others");
    ASSERT_EQ(symlink((panel.storage + "/others.srt").c_str(), path("Film.de.srt").c_str()), 0);
    const Reply mint = minted("Film.mkv");
    const std::string film = address(mint);
    const json answer = mint.as_json();
    std::string names;
    for (const json& subtitle : member(answer, "subs").as_array())
        names += text_of(member(subtitle, "label")) + "/" + text_of(member(subtitle, "lang")) + " ";
    EXPECT_EQ(names, "Romanian/ro en/en Subtitle/und 2/und ");
    EXPECT_EQ(text_of(member(mint.as_json(), "mime")), "video/x-matroska");
    EXPECT_EQ(text_of(member(mint.as_json(), "vid")).size(), 16u);

    EXPECT_EQ(tv.get(film).body, "text");
    EXPECT_EQ(tv.get(film, {{"Range", "bytes=1-2"}}).body, "ex");
    EXPECT_EQ(other_tv.get(film).status, 403);
    EXPECT_EQ(tv.get("/subtitle/" + base_name(film)).status, 403);  // it opens the film alone
    EXPECT_EQ(minted("Film.mkv").as_json(), mint.as_json());
    EXPECT_NE(address(minted("Next.mp4")), film);
    EXPECT_NE(address(minted("Film.mkv")), film);  // a new cast since

    // Whoever puts a link in the film's place can't lead the TV elsewhere.
    const std::string swapped = address(minted("Film.mkv"));
    replace_file(panel.storage + "/secret.mkv", "of others");
    unlink(path("Film.mkv").c_str());
    ASSERT_EQ(symlink((panel.storage + "/secret.mkv").c_str(), path("Film.mkv").c_str()), 0);
    EXPECT_EQ(tv.get(swapped).status, 404);
    for (const char* name : {"Film.mkv", "old.avi", "none.mp4", "../secret.mkv", ""})
        EXPECT_EQ(minted(name).status, 404) << name;
}

TEST(CastTokens, OpenTheirFileForFourHours) {
    init_db();
    const std::string token = issue_cast_tokens({{"/film", "alice", "media"}})[0];
    const auto opens = [&] { return consume_cast_token(token, "192.0.2.1", "media").has_value(); };
    testing::pass_time(14000);
    EXPECT_TRUE(opens());
    renew_cast_tokens({token});
    testing::pass_time(14000);
    for (const int ahead : {86400, -86400, 0}) {  // the film goes on when the clock is put right
        testing::set_clock_ahead(ahead);
        EXPECT_TRUE(opens()) << ahead;
    }
    testing::pass_time(401);
    testing::set_clock_ahead(-86400);
    EXPECT_FALSE(opens());
    testing::set_clock_ahead(0);
    testing::pass_time(-28401);
}

TEST(CastRecords, KeepTheirPlaceWhenTheClockIsSet) {
    cast_state_note("alice", {.vid = "film", .pos = 100, .dur = 7200});
    for (const int ahead : {-86400, -30, 30, 86400}) {
        testing::set_clock_ahead(ahead);
        EXPECT_NEAR(cast_resume_pos("alice", "film"), 100, 10) << ahead;
        EXPECT_TRUE(cast_record("alice")->is_live()) << ahead;
    }
    EXPECT_EQ(cast_resume_pos("alice", "another"), 0);
    // Nor is it lost on a box whose clock begins in the past after a power cut.
    testing::set_clock_ahead(-86400);
    load_cast_records();
    EXPECT_NEAR(cast_resume_pos("alice", "film"), 100, 10);
    testing::set_clock_ahead(0);
}

TEST_F(Casting, GoesOnAtAnotherTvAfterAStop) {
    const Reply mint = minted("Film.mkv");
    const json answer = mint.as_json();
    const std::string film = address(mint),
                      subtitle = text_of(member(member(answer, "subs").at(0), "abs"));
    const std::string subtitle_path = subtitle.substr(subtitle.find('/', 8));
    tv.get(film);
    tv.get(subtitle_path);
    beat({{"pos", 1200}, {"dur", "7200"}, {"sid", "s1"}}, film, tv);
    beat({{"pos", 5}, {"dur", 7200}}, film, other_tv);  // not its film
    EXPECT_NEAR(place("Film.mkv"), 1210, 10);           // it plays on while we ask
    EXPECT_EQ(other_tv.get(film).status, 403);
    EXPECT_TRUE(alice.get("/browse/").has("\"sid\": \"s1\""));

    alice.post("/cast/stop", {{"vid", "another film"}, {"pos", "5"}});
    EXPECT_FALSE(saved().at("alice").as_object().contains("stopped"));
    alice.post("/cast/stop", {{"pos", "1300"}});
    // Nearly four hours later.
    panel.kill();
    Db table{panel.data + "/" + base_name(DB_FILE)};
    table.run("UPDATE cast_tokens SET exp = ?", now() + 60);
    table.commit();
    panel.start();
    EXPECT_EQ(address(minted("Film.mkv")), film);
    EXPECT_GT(table.one("SELECT MIN(exp) FROM cast_tokens")->values[0].real(), now() + 14000);
    EXPECT_EQ(other_tv.get(film).status, 200);
    EXPECT_EQ(other_tv.get(subtitle_path).status, 200);
    EXPECT_EQ(tv.get(film).status, 403);
    EXPECT_EQ(place("Film.mkv"), 1300);

    // The same user stops another film in his browser.
    alice.post("/cast/reset", {{"vid", "another film"}, {"why", "user-stop"}});
    EXPECT_EQ(place("Film.mkv"), 1300);

    // Stopped and forgotten: the TV that still plays can't bring the place back.
    alice.post("/cast/reset", {{"why", "user-stop"}});
    beat({{"pos", 1400}, {"dur", 7200}}, film, other_tv);
    EXPECT_EQ(place("Film.mkv"), 0);
    EXPECT_NE(address(minted("Film.mkv")), film);
    EXPECT_NE(panel.log().find("file=Film.mkv reason=user-stop (next play starts at 0)"),
              std::string::npos);
}

TEST_F(Casting, SurvivesARestartWithItsTvAndItsPlace) {
    const std::string film = address(minted("Film.mkv"));
    EXPECT_EQ(place("Film.mkv"), 0);
    wait(20);
    EXPECT_EQ(place("Film.mkv"), 0);  // it never said where it is
    tv.get(film);
    beat({{"pos", 100}, {"dur", 7200}, {"user", "bob"}}, film, tv);  // what a TV heard is no proof
    EXPECT_EQ(text_of(member(saved().at("alice"), "name")), "Film.mkv");
    struct stat file {};
    ASSERT_EQ(::stat((panel.data + "/cast_state.json").c_str(), &file), 0);
    EXPECT_EQ(file.st_mode & 0777, 0600u);  // the film's token stands in there

    wait(30);
    EXPECT_NEAR(place("Film.mkv"), 140, 10);  // it has played on meanwhile
    alice.post("/cast/state", {{"vid", "x"}, {"pos", "inf"}, {"dur", "7200"}});
    alice.post("/cast/state", {{"vid", media_id("x")}, {"pos", "5"}});
    EXPECT_NEAR(place("Film.mkv"), 140, 10);
    beat({{"pos", 1e308}, {"dur", 1.5e308}}, film, tv);
    alice.post("/cast/stop", {{"pos", "1e308"}});
    EXPECT_FALSE(minted("Film.mkv").has("Infinity"));  // no browser reads that
    beat({{"pos", 7195}, {"dur", 7200}}, film, tv);
    EXPECT_EQ(place("Film.mkv"), 0);  // over
    beat({{"pos", 100}}, film, tv);
    wait(7 * 3600);
    EXPECT_EQ(place("Film.mkv"), 0);

    beat({{"pos", 100}, {"user", "bob"}, {"ev", "stop"}}, film, tv);
    EXPECT_NE(panel.log().find("user='alice(claims:bob)' cid='' ip=192.0.2.1 file='Film.mkv' STOP"),
              std::string::npos);
    EXPECT_TRUE(saved().as_object().empty());

    // Damaged entries harm nobody.
    panel.kill();
    replace_file(
        panel.data + "/cast_state.json",
        R"({"alice": 5, "bob": {"vid": "x", "pos": Infinity}, "eve": {"vid": "x", "ts": 1}})");
    panel.start();
    EXPECT_EQ(alice.get("/browse/").status, 200);
    minted("Film.mkv");
    EXPECT_EQ(saved().as_object().size(), 2u);
}

TEST_F(Casting, EndsWithItsUser) {
    const std::string film = address(minted("Film.mkv"));
    EXPECT_EQ(tv.get(film).status, 200);
    beat({{"pos", 100}, {"dur", 7200}}, film, tv);
    Client admin = panel.signed_in("admin");
    admin.post("/tenants/delete", {{"username", "alice"}});  // his files stay
    ASSERT_TRUE(is_file(path("Film.mkv")));
    EXPECT_EQ(tv.get(film).status, 403);
    EXPECT_TRUE(saved().as_object().empty());
}

// Each of them could keep the panel busy with writing down what he may fetch.
TEST_F(Casting, GivesNobodyTokensWithoutEnd) {
    for (int i = 0; i < 200; i++) replace_file(path(format("Film.%d.srt", i)), "");
    std::string first;
    for (int i = 0; i < 8; i++) {
        const std::string film = address(minted("Film.mkv"));
        if (first.empty()) first = film;
        EXPECT_EQ(tv.get(film).status, 200);
        minted("Next.mp4");
    }
    EXPECT_EQ(tv.get(first).status, 403);
    Db d{panel.data + "/" + base_name(DB_FILE)};
    EXPECT_LE(d.one("SELECT COUNT(*) FROM cast_tokens")->values[0].integer(), 1000);
}

TEST_F(Casting, LogsWhatPagesTrace) {
    alice.get("/cast/log?ev=tap&ev=other&why=%C8%99%22&long=" + std::string(300, 'x'));
    const std::string log = panel.log();
    EXPECT_NE(log.find("{\"ev\": \"tap\", \"why\": \"ș\\\"\", \"long\": \"" +
                       std::string(200, 'x') + "\"}"),
              std::string::npos)
        << log;
}

TEST_F(Casting, GivesTvsTheirPage) {
    const Reply page = panel.client().get("/cast/receiver");
    EXPECT_EQ(page.headers.get("Content-Type"), "text/html; charset=utf-8");
    EXPECT_TRUE(page.has(CAST_NS));
    EXPECT_EQ(alice.get("/cast/app-id").as_json(), json({{"appId", DEFAULT_CAST_APP_ID}}));
    Client admin = panel.signed_in("admin");
    EXPECT_EQ(admin.said(admin.post("/settings", {{"form", "cast"}, {"cast_app_id", " AB12 "}})),
              "Cast settings saved.");
    EXPECT_TRUE(admin.get("/settings").has(panel.url + "/cast/receiver"));
    EXPECT_EQ(alice.get("/cast/app-id").as_json(), json({{"appId", "AB12"}}));
}

}  // namespace
}  // namespace zarn::media
