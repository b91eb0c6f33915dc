/*
 * Tests the database layer against real SQLite files: schema and upgrades, units of work that
 * commit or roll back as a whole, binding of values, pruning and compaction. Most tests work
 * through db(), which passes a connection to a function and returns that function's result.
 * Several tests mount small, full or read-only file systems over DATA_DIR, so they need root, and
 * they unmount them at the end. The fixture starts each test with an empty folder and a fresh
 * schema.
 */
#include "core/db.h"

#include <gtest/gtest.h>
#include <sys/mount.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "platform/clock.h"
#include "platform/errors.h"
#include "platform/files.h"
#include "platform/process.h"
#include "platform/text.h"

namespace zarn {
namespace {

namespace fs = std::filesystem;

class Database : public ::testing::Test {
  protected:
    Database() {
        fs::remove_all(DATA_DIR);
        init_db();
    }
    // Goes through a db() call of its own, so within another unit it sees only what has been
    // committed.
    static int64_t count(const std::string& table) {
        return db(
            [&](Db& d) { return d.one("SELECT count(*) FROM " + table)->values[0].integer(); });
    }
    // Puts a space behind each name, the last one too, which is why the expected strings end in a
    // space.
    static std::string columns(const std::string& table) {
        std::string names;
        for (auto& row : db([&](Db& d) { return d.all("PRAGMA table_info(" + table + ")"); }))
            names += row["name"].text() + " ";
        return names;
    }
};

// As small disks have them, by default. Whoever makes room needs the settings.
TEST_F(Database, CanBeReadOnAFullDiskOfSmallBlocks) {
    const std::string disk = DATA_DIR + "/disk";
    const auto sh = [&](const std::string& script) {
        // The path arrives as $0, so the scripts need no quoting of their own for it. With -e a
        // script stops at its first failing command, and ok() thus speaks for all its steps.
        return run({"sh", "-ec", script, disk}).ok();
    };
    // Blocks of 1 KB let the free space be set in steps of a few KB, which the larger default
    // blocks would not.
    ASSERT_TRUE(sh(R"(truncate -s 8M "$0.image"; mkdir "$0"
        /dev/shm/host/real/mkfs.ext4 -q -b 1024 "$0.image"; mount -o loop "$0.image" "$0")"));
    // WAL mode is recorded in the file itself, so each later opening uses it again and wants its
    // companion files, for which there may be no room.
    Db(disk + "/a.db").script("PRAGMA journal_mode=WAL; CREATE TABLE a(b)");
    // Each round leaves about this much room: a gap of that size is reserved, the rest is filled,
    // and then the gap is removed. The rounds go through 0, 3, 6 and so on up to 39 KB, so that
    // running out of space can strike at different points of opening the database.
    for (int left = 0; left < 40; left += 3) {  // in KB
        // Without the sync, ext4 may put off allocating the blocks, and the gap would not yet be
        // reserved when the filling starts.
        ASSERT_TRUE(sh(format("head -c %dK /dev/zero >\"$0/gap\"; sync -f \"$0\"", left)));
        // Both commands are meant to end with a full disk, hence EXPECT_FALSE. The second one
        // appends in steps of 1 KB to use up what the larger writes of cat may have left.
        EXPECT_FALSE(sh(R"(cat /dev/zero >"$0/fill" || dd if=/dev/zero bs=1k >>"$0/fill")"));
        ASSERT_TRUE(sh(R"(sync -f "$0"; rm "$0/gap"; sync -f "$0")"));
        EXPECT_TRUE(Db(disk + "/a.db").all("SELECT * FROM a").empty()) << left;
        ASSERT_TRUE(sh(R"(rm "$0/fill"; sync -f "$0")"));
    }
    ASSERT_TRUE(sh(R"(umount "$0")"));
}

TEST_F(Database, IsMadeWholeAndPrivate) {
    auto names = [](const char* type) {
        std::vector<std::string> names;
        for (auto& row : db([&](Db& d) {
                 return d.all(
                     "SELECT name FROM sqlite_master WHERE type = ? AND name NOT LIKE 'sqlite%'"
                     " ORDER BY name",
                     type);
             }))
            names.push_back(row[0].text());
        return join(names, " ");
    };
    EXPECT_EQ(names("table"),
              "cast_tokens folder_moves ftp_accounts job_runs jobs left_homes login_log pw_creds"
              " pw_devices pw_vaults settings upload_link_files upload_links users");
    EXPECT_EQ(names("index"),
              "idx_job_runs idx_pw_creds_owner idx_pw_devices_user idx_upload_link_files_link"
              " idx_upload_links_emitter");
    EXPECT_EQ(columns("pw_creds"), "pwm_user owner hash epoch created totp ");
    EXPECT_EQ(fs::status(DATA_DIR).permissions(), fs::perms(0700));
    EXPECT_EQ(fs::status(DB_FILE).permissions(), fs::perms(0600));

    auto version = [] {
        return db([](Db& d) { return d.one("PRAGMA schema_version")->values[0].integer(); });
    };
    // SQLite raises schema_version with each change of the schema, so an equal number after the
    // second init_db shows that it altered no table or index.
    const int64_t before = version();
    ASSERT_EQ(::chown(DATA_DIR.c_str(), 1000, 1000), 0);
    init_db();
    EXPECT_EQ(version(), before);
    EXPECT_EQ(stat_of(DATA_DIR)->st_uid, 0u) << "a copy came back with its keeper's number";
}

TEST_F(Database, BringsOldTablesUpToDate) {
    // Puts tables in place that lack later columns. init_db has to add these without losing rows:
    // j1 keeps its owner and has NULL in notify_fail.
    db([](Db& d) {
        d.script(
            "DROP TABLE jobs; CREATE TABLE jobs (id TEXT PRIMARY KEY, owner TEXT);"
            "DROP TABLE pw_devices; CREATE TABLE pw_devices (id TEXT, username TEXT)");
        d.run("INSERT INTO jobs VALUES ('j1', 'alice')");
    });
    init_db();
    EXPECT_EQ(columns("jobs"), "id owner replace_same notify_fail ");
    EXPECT_EQ(columns("pw_devices"), "id username epoch ");
    auto job = db([](Db& d) { return d.one("SELECT * FROM jobs"); });
    EXPECT_EQ((*job)["owner"].text(), "alice");
    EXPECT_TRUE((*job)["notify_fail"].is_null());
}

TEST_F(Database, AUnitHappensWholeOrNotAtAll) {
    const char* insert = "INSERT INTO login_log(user) VALUES(?)";
    EXPECT_THROW(db([&](Db& d) {
                     d.run(insert, "lost");
                     // A statement that writes but begins with WITH. It has to be part of the
                     // transaction as well, or this row would survive the exception below.
                     d.run(
                         "WITH x(name) AS (SELECT 'lost too') INSERT INTO login_log(user) SELECT "
                         "name FROM x");
                     throw OsError(EIO);
                 }),
                 OsError);
    EXPECT_EQ(count("login_log"), 0);
    // An error from SQLite itself must undo the earlier statement just as an exception thrown by
    // the function does.
    EXPECT_THROW(db([&](Db& d) {
                     d.run(insert, "lost");
                     d.run("INSERT INTO nowhere VALUES(1)");
                 }),
                 DbError);
    EXPECT_EQ(count("login_log"), 0);

    // A unit may begin its transaction itself; db() still commits it at the end. The result is
    // that of the last run, the number of changed rows: 2.
    EXPECT_EQ(db([&](Db& d) {
                  d.run("BEGIN IMMEDIATE");
                  d.run(insert, "a");
                  d.run(insert, "b");
                  EXPECT_EQ(count("login_log"), 0);  // another connection sees nothing yet
                  return d.run("UPDATE login_log SET ip = 'x'");
              }),
              2);
    EXPECT_EQ(count("login_log"), 2);
}

// A read that opened a transaction would make the write behind it fail at once.
TEST_F(Database, AReadDoesntStandInTheWayOfAWrite) {
    db([](Db& d) {
        d.one("SELECT * FROM login_log");
        // Commits between the read and the write of the outer unit. Had the read left a
        // transaction open, its view would now be out of date, and SQLite would refuse the write
        // without waiting.
        db([](Db& other) { other.run("INSERT INTO login_log(user) VALUES('other')"); });
        d.run("INSERT INTO login_log(user) VALUES('this')");
    });
    EXPECT_EQ(count("login_log"), 2);
}

TEST_F(Database, WritersWaitForEachOther) {
    std::vector<std::thread> writers;
    for (int i = 0; i < 8; i++)
        writers.emplace_back([] {
            for (int n = 0; n < 25; n++)
                db([](Db& d) {
                    // Takes the write lock before the maximum is read. Otherwise two threads could
                    // read the same maximum, say 7, both insert 8, and the end would fall short of
                    // 8 * 25 = 200.
                    d.run("BEGIN IMMEDIATE");
                    auto highest = d.one("SELECT coalesce(max(ts), 0) FROM login_log");
                    d.run("INSERT INTO login_log(ts) VALUES(?)", highest->values[0].real() + 1);
                });
        });
    for (auto& writer : writers) writer.join();
    auto highest = db([](Db& d) { return d.one("SELECT max(ts) FROM login_log"); });
    EXPECT_EQ(highest->values[0].real(), 200);
}

// Somebody has to find it in the middle of a night.
TEST_F(Database, NamesItsFileWhenThatIsDamaged) {
    fs::remove_all(DATA_DIR);
    fs::create_directory(DATA_DIR);
    // Long enough to be a database but without the header that SQLite looks for, so the first
    // access fails.
    std::ofstream(DB_FILE) << std::string(9000, '?');
    try {
        init_db();
        FAIL() << "it was taken for a database";
    } catch (const DbError& error) {
        EXPECT_NE(std::string(error.what()).find(DB_FILE), std::string::npos) << error.what();
    }
    fs::remove(DB_FILE);
}

// Not even for the file in which connections meet.
TEST_F(Database, CanBeReadWhenTheDiskHasNoRoom) {
    // The new file system hides the database made by the fixture, so init_db has to make another
    // one in it.
    ASSERT_EQ(::mount("none", DATA_DIR.c_str(), "tmpfs", 0, "size=2m"), 0);
    init_db();
    db([](Db& d) { d.run("INSERT INTO login_log(user) VALUES('alice')"); });
    // The source never ends; copying stops when the 2 MB are used up.
    std::ofstream(DATA_DIR + "/backup") << std::ifstream("/dev/zero").rdbuf();

    // Starting on a full disk must work too, although nothing can be written.
    init_db();
    std::vector<std::thread> readers;
    for (int i = 0; i < 8; i++)
        readers.emplace_back([] {
            for (int n = 0; n < 25; n++) EXPECT_EQ(count("login_log"), 1);
        });
    for (auto& reader : readers) reader.join();
    // Even a deletion needs room, as it is first written to the log. The row must stay, and the
    // same statement succeeds once the backup is gone.
    EXPECT_THROW(db([](Db& d) { d.run("DELETE FROM login_log"); }), DbError);

    fs::remove(DATA_DIR + "/backup");
    db([](Db& d) { d.run("DELETE FROM login_log"); });
    EXPECT_EQ(count("login_log"), 0);
    // The fixture of the next test removes DATA_DIR, which can't be done while something is
    // mounted there.
    EXPECT_EQ(::umount(DATA_DIR.c_str()), 0);
}

// As a host makes it after errors of the disk.
TEST_F(Database, CanBeReadOnADiskThatCantBeWritten) {
    const char* const disk = DATA_DIR.c_str();
    ASSERT_EQ(::mount("none", disk, "tmpfs", 0, ""), 0);
    init_db();
    db([](Db& d) { d.run("INSERT INTO login_log(user) VALUES('alice')"); });
    // Linux refuses this while a file there is open for writing, so it also shows that db() leaves
    // no such connection behind.
    ASSERT_EQ(::mount("none", disk, nullptr, MS_REMOUNT | MS_RDONLY, nullptr), 0);
    init_db();
    EXPECT_EQ(count("login_log"), 1);
    EXPECT_THROW(db([](Db& d) { d.run("DELETE FROM login_log"); }), DbError);

    ASSERT_EQ(::mount("none", disk, nullptr, MS_REMOUNT, nullptr), 0);
    db([](Db& d) { d.run("DELETE FROM login_log"); });
    EXPECT_EQ(count("login_log"), 0);
    EXPECT_EQ(::umount(disk), 0);
}

TEST_F(Database, CanBeReadOnADiskThatItsErrorsHaveClosed) {
    // The image lies beside DATA_DIR, not in it, because the mount hides what the folder contains.
    // Only disk is a reference; image is a string of its own.
    const std::string &disk = DATA_DIR, image = disk + ".image";
    std::ofstream(image).close();
    fs::resize_file(image, 16 << 20);
    ASSERT_TRUE(run({"/dev/shm/host/real/mkfs.ext4", "-q", image}).ok());
    ASSERT_TRUE(run({"mount", "-o", "loop,errors=remount-ro", image, disk}).ok());
    init_db();
    db([](Db& d) { d.run("INSERT INTO login_log(user) VALUES('alice')"); });
    // Makes ext4 act as after a fatal error: its journal is aborted and nothing more can be
    // written, while reading goes on.
    ASSERT_TRUE(run({"mount", "-o", "remount,abort", disk}).ok());
    init_db();
    EXPECT_EQ(count("login_log"), 1);
    EXPECT_THROW(db([](Db& d) { d.run("DELETE FROM login_log"); }), DbError);
    EXPECT_EQ(::umount(disk.c_str()), 0);
    fs::remove(image);
}

TEST_F(Database, ValuesComeBackAsTheyWere) {
    // The length is given because the text holds a zero byte, at which a plain C string would end.
    // The quote and the byte 0xff, which is not valid UTF-8, test that nothing is escaped or
    // converted.
    const std::string bytes("a\0b'\xff", 5);
    db([&](Db& d) {
        auto row = d.one(
            "SELECT ? AS none, ? AS whole, ? AS part, ? AS words, ? AS raw, ? AS empty,"
            " ? AS yes, ? AS absent, typeof(?) AS type",
            nullptr, INT64_MIN, 0.1, bytes, Blob{bytes}, Blob{}, json(true), std::optional<int>(),
            Blob{});
        ASSERT_TRUE(row);
        EXPECT_TRUE((*row)["none"].is_null());
        EXPECT_EQ((*row)["none"].text("none"), "none");
        EXPECT_EQ((*row)["whole"].integer(), INT64_MIN);
        EXPECT_EQ((*row)["part"].real(), 0.1);
        EXPECT_EQ((*row)["part"].text(), "0.1");
        EXPECT_EQ((*row)["words"].text(), bytes);
        EXPECT_EQ((*row)["raw"].text(), bytes);
        // SQLite binds a blob with a null pointer as NULL, so an empty Blob needs care to remain a
        // value of length zero.
        EXPECT_FALSE((*row)["empty"].is_null());
        EXPECT_EQ((*row)["yes"].integer(), 1);
        // Columns can also be reached by their position, counted from 0; 7 is "absent".
        EXPECT_TRUE((*row)[7].is_null());
        EXPECT_EQ((*row)["type"].text(), "blob");
        EXPECT_THROW((*row)["missing"], ValueError);

        // The members keep the order of the SELECT, b before a, and aren't sorted.
        auto object = d.one("SELECT 1 AS b, 'x' AS a, NULL AS c")->as_object();
        EXPECT_EQ(dump_json(object), R"({"b": 1, "a": "x", "c": null})");
        EXPECT_FALSE(d.one("SELECT 1 WHERE 0"));
    });
}

TEST_F(Database, RefusesStatementsThatSayLessThanTheySeem) {
    db([](Db& d) {
        // SQLite compiles just the first statement of a text, so the second would be dropped in
        // silence.
        EXPECT_THROW(d.run("DELETE FROM jobs; DELETE FROM users"), ValueError);
        EXPECT_THROW(d.run(" "), ValueError);
        // SQLite takes a parameter without a value as NULL. The comparison with owner would then
        // match no row, and the deletion would seem to have worked.
        EXPECT_THROW(d.run("DELETE FROM jobs WHERE id = ? AND owner = ?", "one"), ValueError);
        EXPECT_THROW(d.run("DELETE FROM jobs WHERE id = ?", json(json_array())), ValueError);
        EXPECT_THROW(d.run_named("DELETE FROM jobs WHERE id = :id", {{"owner", "x"}}), ValueError);
        // Names may come in any order, and those the statement doesn't use are ignored. A
        // parameter left without a value, as above, is an error.
        EXPECT_EQ(d.run_named("INSERT INTO jobs(id, owner) VALUES(:id, :owner)",
                              {{"owner", "alice"}, {"id", "1"}, {"more", "ignored"}}),
                  1);
        EXPECT_EQ(d.one("SELECT owner FROM jobs WHERE id = '1'")->values[0].text(), "alice");
    });
    EXPECT_THROW(Db("/no/such/folder/app.db"), DbError);
}

TEST_F(Database, ForgetsOldSignIns) {
    const double time = now(), day = 86400;
    // Adds the given number of rows in one statement, all with the same time, by counting from 1
    // in a recursive query.
    auto fill = [&](int events, double ts) {
        db([&](Db& d) {
            d.run(
                "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?)"
                " INSERT INTO login_log(ts) SELECT ? FROM n",
                events, ts);
        });
    };
    fill(2000, time - 91 * day);
    fill(3000, time - 89 * day);
    db([&](Db& d) {
        d.run("INSERT INTO login_log(ts) VALUES(NULL)");
        d.run("INSERT INTO cast_tokens(token, exp) VALUES('old', ?), ('new', ?), ('endless', NULL)",
              time - 1, time + 1000);
    });
    prune_login_log();
    // The 2000 rows of 91 days ago are gone; the 3000 of 89 days ago and the one without a time
    // remain. Of the tokens only the expired one goes, as NULL means no end.
    EXPECT_EQ(count("login_log"), 3001);
    EXPECT_EQ(count("cast_tokens"), 2);
    fill(1099, time);
    prune_login_log();
    EXPECT_EQ(count("login_log"), LOGIN_LOG_MAX);
    // The rows had the ids 1 to 6100. Of the 4100 left before this pruning the oldest 100, ids
    // 2001 to 2100, had to go.
    EXPECT_EQ(db([](Db& d) { return d.one("SELECT min(id) FROM login_log")->values[0].integer(); }),
              2101);
}

TEST_F(Database, KeepsSignInsWhileTheClockIsFarAhead) {
    const double time = now(), year = 365 * 86400.0;
    const auto sign_in = [](double ts) {
        db([&](Db& d) { d.run("INSERT INTO login_log(ts) VALUES(?)", ts); });
    };
    for (int i = 0; i < 30; i++) sign_in(time - year);  // so it was, seen from there
    for (int i = 0; i < 5; i++) sign_in(time);
    prune_login_log();
    // With just 5 recent entries beside them, the 30 old ones are kept, since it may be the clock
    // that is wrong. Once there are 25 recent ones, the old ones go.
    EXPECT_EQ(count("login_log"), 35);
    for (int i = 0; i < 20; i++) sign_in(time);
    prune_login_log();
    EXPECT_EQ(count("login_log"), 25);
}

TEST_F(Database, MaintenanceGivesSpaceBack) {
    Db open(DB_FILE);  // keeps the write-ahead log from going by itself
    // SQLite opens its files at the first access, so without this read the connection would not
    // yet hold on to the log.
    open.one("SELECT 1 FROM users");
    db([](Db& d) {
        d.run("INSERT INTO pw_vaults(username, blob) VALUES('a', zeroblob(5000000))");
    });
    db([](Db& d) { d.run("DELETE FROM pw_vaults"); });
    EXPECT_GT(fs::file_size(DB_FILE + "-wal"), 5000000U);
    db_maintenance();
    EXPECT_EQ(fs::file_size(DB_FILE + "-wal"), 0U);
    // Emptying the log leaves the file as large as before: the deleted pages are free but still
    // part of it.
    EXPECT_GT(fs::file_size(DB_FILE), 5000000U);
    db_maintenance(true);
    // In WAL mode the compacted pages go through the log as well, so a plain call follows to bring
    // them into the file before its size is measured.
    db_maintenance();
    EXPECT_LT(fs::file_size(DB_FILE), 1000000U);
}

}  // namespace
}  // namespace zarn
