// What people see of a folder, and what a search below it finds.
#include "files/listing.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include "core/constants.h"
#include "core/settings.h"
#include "files/search.h"
#include "media/subtitles.h"
#include "platform/files.h"
#include "platform/text.h"
#include "routes.h"
#include "storage/datastores.h"
#include "storage/folders.h"
#include "storage/path_tokens.h"
#include "support/panel.h"

namespace zarn::files {
namespace {

using testing::TempFolder;

// An administrator looking at a storage of its own.
struct Listing : ::testing::Test {
    Listing() {
        STORAGE_ROOT = real_path(storage.path);
        install(panel("secret"));
        CONFIG.set("web_users", {{"admin", {{"role", "admin"}}}, {"alice", {{"role", "tenant"}}}});
        request.session.set("user", "admin");
        request.session.set("role", "admin");
    }
    void make(const std::string& path, std::string_view text = "x") {
        const std::string whole = join_path(STORAGE_ROOT, path);
        make_folders(path.ends_with('/') ? whole : parent_path(whole));
        if (!path.ends_with('/')) replace_file(whole, text);
    }

    TempFolder storage;
    Request request{{}};
    RequestScope scope{request};
};

std::string names(const json_array& entries) {
    std::vector<std::string> all;
    for (const json& entry : entries) all.push_back(text_of(member(entry, "name")));
    return join(all, "|");
}

const json& row(const json_array& entries, std::string_view name) {
    for (const json& entry : entries)
        if (text_of(member(entry, "name")) == name) return entry;
    throw ValueError("no row " + std::string(name));
}

TEST_F(Listing, ShowsFoldersFirstAndNeitherLinksNorWhatIsPrivate) {
    for (const char* path :
         {"gamma.txt", "Beta/", "alpha.txt", "alpha/", "Ștefan", "ștampila", "\xFF.txt", "\xC3",
          "lost+found/", ".zarn-tmp/", "alice.vault/", "other.vault", "z/lost+found/"})
        make(path);
    ASSERT_EQ(symlink("alpha.txt", (storage / "link.txt").c_str()), 0);
    ASSERT_EQ(symlink("alpha", (storage / "link").c_str()), 0);
    EXPECT_EQ(names(list_entries(STORAGE_ROOT)),
              "alpha|Beta|z|alpha.txt|gamma.txt|other.vault|ștampila|Ștefan|\uFFFD|\uFFFD.txt");
    EXPECT_EQ(names(list_entries(STORAGE_ROOT + "/z")), "");
    EXPECT_EQ(names(list_entries(STORAGE_ROOT + "/nothing")), "");
}

TEST_F(Listing, LocksFoldersThatOthersDependOn) {
    for (const char* path :
         {"datastore3/", "datastore3/datastore4/", "alice/", "office/", "datastore9"})
        make(path);
    const json_array entries = list_entries(STORAGE_ROOT);
    for (auto& [name, locked, datastore] :
         std::vector<std::tuple<std::string, bool, bool>>{{"datastore3", true, true},
                                                          {"alice", true, false},
                                                          {"office", false, false},
                                                          {"datastore9", false, false}}) {
        EXPECT_EQ(truthy(member(row(entries, name), "locked")), locked) << name;
        EXPECT_EQ(truthy(member(row(entries, name), "datastore")), datastore) << name;
    }
    EXPECT_EQ(count_selectable(entries), 2);
    EXPECT_FALSE(
        truthy(member(row(list_entries(STORAGE_ROOT + "/datastore3"), "datastore4"), "locked")));
}

TEST_F(Listing, PairsFilmsWithTheirSubtitles) {
    for (const char* name : {"movie.mkv", "movie.srt", "movie.en.srt", "movie.English (SDH).vtt",
                             "movie2.srt", "Movie.srt", "movie.srt.txt"})
        make(name);
    ASSERT_EQ(symlink("movie.en.srt", (storage / "movie.ro.srt").c_str()), 0);
    const TempFolder elsewhere;  // the player would refuse what lies there
    replace_file(elsewhere / "x.srt", "x");
    ASSERT_EQ(symlink((elsewhere / "x.srt").c_str(), (storage / "movie.fr.srt").c_str()), 0);
    const json_array entries = list_entries(STORAGE_ROOT);
    const json& film = member(row(entries, "movie.mkv"), "vid");
    EXPECT_EQ(text_of(member(film, "mime")), "video/x-matroska");
    std::string subtitles;
    for (const json& one : member(film, "subs").as_array())
        subtitles += text_of(member(one, "label")) + "=" + text_of(member(one, "lang")) + " ";
    EXPECT_EQ(subtitles, "en=en English (SDH)=en ro=ro Subtitle=und 2=und ");
    EXPECT_EQ(names(entries).find("movie.ro.srt"), std::string::npos);
}

// Its disk was pulled, or its server is away: looking at the folder itself is an error already.
TEST_F(Listing, ShowsWhatLiesBesideADiskThatFails) {
    for (const char* path : {"broken/", "other/", "a.txt"}) make(path);
    const std::string broken = STORAGE_ROOT + "/broken";
    {
        const Fd server = open_file("/dev/fuse", O_RDWR);
        const std::string options =
            format("fd=%d,rootmode=40000,user_id=0,group_id=0", server.get());
        ASSERT_EQ(mount("gone", broken.c_str(), "fuse", 0, options.c_str()), 0);
    }
    EXPECT_THROW(lstat_of(broken), OsError);
    EXPECT_EQ(names(list_entries(STORAGE_ROOT)), "broken|other|a.txt");
    EXPECT_THROW(list_entries(broken), OsError) << "it isn't empty";
    EXPECT_THROW(storage::require_disk(broken), OsError);
    EXPECT_EQ(names(storage::dest_folders()), "Home (top level)|other");
    EXPECT_EQ(names(search_files(STORAGE_ROOT, "a").entries), "a.txt");
    umount2(broken.c_str(), MNT_DETACH);
}

// Every film here goes with every subtitle: half a million pairs, and a page to fill the memory.
TEST_F(Listing, NamesMadeForItDontBlowUpThePage) {
    for (int i = 0; i < 2000; i++) make(format("%s%d.srt", std::string(200, 'a'), i));
    for (size_t i = 1; i < 200; i++) make(std::string(i, 'a') + ".mkv");
    size_t pairs = 0;
    for (const json& entry : list_entries(STORAGE_ROOT))
        if (const auto subtitles = member(member(entry, "vid"), "subs").if_array())
            pairs += subtitles->size();
    EXPECT_EQ(pairs, 10'000u);

    // The player's page names the path of each, and offers those of other films, too.
    std::string deep;
    for (int i = 0; i < 15; i++) deep += std::string(250, 'd') + "/";
    for (int i = 0; i < 2000; i++) make(format("%s%d.srt", deep, i));
    const std::string film = join_path(STORAGE_ROOT, deep + "film.mkv");
    EXPECT_LT(media::subtitles_beside(film, true).size(), 1300u);
}

TEST_F(Listing, SearchesNamesBelowAFolder) {
    std::string deep = "a/1/2/3/4/5/6/7/8/";
    for (const std::string& path :
         {std::string("a/Annual-REPORT.pdf"), std::string("a/reports/old Report"),
          std::string("a/reports/other"), deep + "report in reach", deep + "9/report too deep",
          std::string("alice.vault/report"), std::string("gone.vault/report"),
          std::string("a/lost+found/report")})
        make(path);
    ASSERT_EQ(symlink("reports", (storage / "a/report link").c_str()), 0);
    SearchResult found = search_files(STORAGE_ROOT + "/a", "rePORT");
    EXPECT_EQ(found.entries.size(), 3u) << names(found.entries);
    EXPECT_FALSE(found.truncated);
    EXPECT_EQ(text_of(member(row(found.entries, "Annual-REPORT.pdf"), "loc")), "");
    const json& inner = row(found.entries, "old Report");
    EXPECT_EQ(text_of(member(inner, "loc")), "reports");
    EXPECT_EQ(text_of(member(inner, "loc_href")), "/browse/a/reports");
    EXPECT_EQ(storage::detok(text_of(member(inner, "tok"))), "a/reports/old Report");
    EXPECT_EQ(search_files(STORAGE_ROOT, "report").entries.size(), 2u);  // one level less deep
}

TEST_F(Listing, SearchFindsWhatPeopleCalledIt) {
    const std::string photo = "Poză de la mare.jpg", apart = "Poza\u0306 de la mare.jpg";
    for (const std::string& name : {photo, std::string("Фото 2024.jpg"),
                                    std::string("(1) Ștefan & Ioana.txt"), std::string("_x.ini")}) {
        make("sent/" + storage::upload_name(name));
        make("backup/" + name);
    }
    make("mac/" + apart);
    for (auto& [text, count] :
         std::vector<std::pair<std::string, size_t>>{{"Poză", 3},
                                                     {"de la mare", 3},
                                                     {photo, 3},
                                                     {"poza", 3},
                                                     {"Фото", 2},
                                                     {"фото 2024", 2},
                                                     {"(1) Ștefan & Ioana.txt", 2},
                                                     {"& Ioana", 2},
                                                     {"_x", 2},
                                                     {".jpg", 5},
                                                     {"_d", 3},
                                                     {"&&", 0}})
        EXPECT_EQ(search_files(STORAGE_ROOT, text).entries.size(), count) << text;
}

TEST_F(Listing, SearchStopsAtItsLimits) {
    const auto fill = [&](const std::string& folder, int from, int to, const char* name) {
        make(folder + "/");
        for (int i = from; i < to; i++)
            ASSERT_EQ(
                mknod((storage / format("%s/%s%d", folder, name, i)).c_str(), S_IFREG | 0600, 0),
                0);
    };
    fill("hits", 0, 500, "match");
    EXPECT_FALSE(search_files(STORAGE_ROOT + "/hits", "match").truncated);
    fill("hits", 500, 501, "match");
    const SearchResult many = search_files(STORAGE_ROOT + "/hits", "match");
    EXPECT_TRUE(many.truncated);
    EXPECT_EQ(many.entries.size(), 500u);

    fill("above/crowd", 0, 59999, "x");
    EXPECT_FALSE(search_files(STORAGE_ROOT + "/above", "match").truncated);
    fill("above/crowd", 59999, 60001, "x");
    EXPECT_TRUE(search_files(STORAGE_ROOT + "/above", "match").truncated);

    // Its own page leaves most of it out and names the search instead.
    make("above/crowd/Z/");
    size_t left_out = 0;
    const json_array shown = list_entries(STORAGE_ROOT + "/above/crowd", &left_out);
    EXPECT_EQ(shown.size(), 20'000u);
    EXPECT_EQ(left_out, 40'002u);
    EXPECT_EQ(text_of(member(shown[0], "name")), "Z");
    EXPECT_EQ(text_of(member(shown[1], "name")), "x0");
    EXPECT_EQ(search_files(STORAGE_ROOT + "/above/crowd", "X").entries.size(), 500u);

    // Each row names its path several times: of these, some would fill the panel's memory.
    std::string deep;
    for (int i = 0; i < 15; i++) deep += std::string(250, 'd') + "/";
    make(deep);
    deep.pop_back();
    fill(deep, 0, 2000, "x");
    left_out = 0;
    const size_t rows = list_entries(join_path(STORAGE_ROOT, deep), &left_out).size();
    EXPECT_EQ(rows + left_out, 2000u);
    EXPECT_LT(rows, 700u);
    for (int i = 0; i < 60001; i += 6000)
        EXPECT_EQ(search_files(STORAGE_ROOT + "/above/crowd", format("x%d", i)).entries.empty(),
                  false);
}

}  // namespace
}  // namespace zarn::files
