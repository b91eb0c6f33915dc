/*
 * Tests the settings store: CONFIG holds the settings in memory, save_config writes them to the
 * database and load_settings reads them back. Users are one object, web_users, in memory but rows
 * of a table of their own on disk, so many tests compare both sides. Further tests cover failed
 * saves, saves from several threads, and migrate_json_to_db, which takes over the JSON files into
 * an empty database. Nothing reaches the tables before a save, which is why tests call
 * save_config({}) before they look there or load.
 */
#include "core/settings.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "core/db.h"
#include "platform/errors.h"
#include "platform/text.h"

namespace zarn {
namespace {

namespace fs = std::filesystem;

// Enough for load_settings to succeed: a key, and an administrator from whom the first user can be
// made.
const json_object FIRST = {
    {"secret_key", "s3cret"}, {"admin_user", "root"}, {"admin_hash", "hash"}};

class SettingsStore : public ::testing::Test {
  protected:
    SettingsStore() {
        fs::remove_all(DATA_DIR);
        init_db();
        // CONFIG outlives the single test, so its whole content is replaced. This changes memory
        // alone; the tables stay empty until a test saves.
        CONFIG.update([](json_object& all) { all = FIRST; });
    }
    static void write(const std::string& path, const std::string& text) {
        std::ofstream(path) << text;
    }
    // All of a table as text, one line a row, to compare at a glance.
    static std::string table(const std::string& select) {
        // Each value is followed by a bar and each row by a line break, so a row of 1 and NULL
        // reads "1|NULL|\n".
        std::string text;
        for (auto& row : db([&](Db& d) { return d.all(select); })) {
            for (auto& value : row.values) text += value.text("NULL") + "|";
            text += "\n";
        }
        return text;
    }
    // What isn't in the register: the store keeps whatever older releases left.
    static json stored(std::string_view key) { return member(*CONFIG.snapshot(), key); }
    static void store(std::string_view key, json value) {
        CONFIG.update([&](json_object& all) { all[key] = std::move(value); });
    }
    static json user(std::string_view name) { return member(CONFIG.get("web_users"), name); }
    static void set_user(std::string_view name, json record) {
        CONFIG.update([&](json_object& all) {
            auto& users = all["web_users"];
            // FIRST has no web_users, and the access above has then just added a null, which must
            // become an object before a name can be set in it.
            if (!users.is_object()) users = json_object();
            users.get_object()[name] = std::move(record);
        });
    }
};

TEST_F(SettingsStore, EveryValueComesBack) {
    const json values =
        parse_json(R"({"text": "ă\"", "no": false, "zero": 0, "real": 2.0, "nothing": null,
                                       "list": [1, {"b": 1, "a": NaN}], "empty": {}})");
    CONFIG.update([&](json_object& all) {
        for (auto& [key, value] : values.as_object()) all[key] = value;
    });
    save_config({});
    // Characters beyond ASCII are stored as escapes.
    EXPECT_EQ(table("SELECT value FROM settings WHERE key = 'text'"), "\"\\u0103\\\"\"|\n");
    load_settings();
    // Compared as text, because NaN is not equal to itself and because 2.0 must not come back as
    // 2.
    for (auto& [key, value] : values.as_object())
        EXPECT_EQ(dump_json(stored(key)), dump_json(value)) << key;
    // A setting that is null is stored as such and is not the same as one that is missing.
    EXPECT_TRUE(CONFIG.snapshot()->contains("nothing"));

    CONFIG.set("fw_allow", values.at("list"));
    CONFIG.remove("fw_allow");
    save_config({});
    load_settings();
    EXPECT_FALSE(CONFIG.has("fw_allow"));
}

TEST_F(SettingsStore, WhatNobodySetHasItsUsualValue) {
    EXPECT_TRUE(CONFIG.on("logging_enabled"));
    EXPECT_FALSE(CONFIG.on("scheduler_enabled"));
    CONFIG.set("logging_enabled", 0);
    EXPECT_FALSE(CONFIG.on("logging_enabled"));
    // Stored; as it was meant; within its bounds of 1 to 48, 24 being usual.
    for (const auto& [value, number, bounded] :
         std::vector<std::tuple<json, double, double>>{{nullptr, 24, 24},
                                                       {0, 24, 24},
                                                       {"", 24, 24},
                                                       {"soon", 24, 24},
                                                       {"nan", 24, 24},
                                                       {1.5, 1.5, 1.5},
                                                       {"12", 12, 12},
                                                       {-3, -3, 1},
                                                       {"99", 99, 48},
                                                       {{1}, 24, 24}}) {
        // Some of these traced: -3 is a number and stays -3, but bounded raises it to 1; the text
        // "99" is read as 99 and lowered to 48; "nan" counts as no number, so the usual 24
        // applies.
        CONFIG.set("upload_link_hours", value);
        EXPECT_EQ(CONFIG.number("upload_link_hours"), number) << value;
        EXPECT_EQ(CONFIG.bounded("upload_link_hours"), bounded) << value;
    }
}

TEST_F(SettingsStore, UsersLieInColumns) {
    struct Case {
        const char *record, *row, *loaded;
    };
    for (
        auto& [record, row, loaded] : std::vector<Case>{
            {R"({"hash": "h", "role": "admin"})", "h|admin|NULL|NULL|NULL|NULL|NULL|NULL|NULL|\n",
             R"({"hash": "h", "role": "admin"})"},
            {R"({"lang": "ro", "email": null, "quota_gb": 5, "vault": {"a": 1}, "none": null})",
             "NULL|NULL|NULL|5|NULL|NULL|NULL|NULL|{\"lang\": \"ro\", \"vault\": {\"a\": 1}, "
             "\"none\": null}|\n",
             R"({"lang": "ro", "vault": {"a": 1}, "none": null, "quota_gb": 5})"},
            {R"({"ftp_suspended": "yes", "last_login": 1700000000, "last_ip": "::1", "last_device": "TV"})",
             "NULL|NULL|NULL|NULL|1|1700000000.0|::1|TV|NULL|\n",
             R"({"ftp_suspended": true, "last_login": 1700000000.0, "last_ip": "::1", "last_device": "TV"})"},
            {R"({"ftp_suspended": false})", "NULL|NULL|NULL|NULL|0|NULL|NULL|NULL|NULL|\n",
             R"({"ftp_suspended": false})"},
        }) {
        // Members that have a column go there and the others together into extra, as JSON. In the
        // second case quota_gb therefore comes back behind the others, and the null email is lost,
        // while the null "none" survives within extra. In the third, "yes" becomes 1 and is loaded
        // as true, and the whole number in last_login becomes a real.
        set_user("alice", parse_json(record));
        save_config({});
        EXPECT_EQ(table("SELECT hash, role, email, quota_gb, ftp_suspended, last_login, last_ip,"
                        " last_device, extra FROM users"),
                  row);
        load_settings();
        EXPECT_EQ(dump_json(user("alice")), loaded);
    }
}

TEST_F(SettingsStore, OddRowsAreReadAndMended) {
    // Stores the key and the administrator, without which load_settings would throw.
    save_config({});
    db([](Db& d) {
        d.run(
            "INSERT INTO settings VALUES('bare', 'abc'), ('null', NULL), ('web_users', '{\"x\": "
            "{}}')");
        // One kind of oddity each: for a the column wins over the role in extra; b has no role in
        // its column, so that of extra is used; the extra of c is not JSON and that of d is not an
        // object, so both are ignored.
        d.run(
            "INSERT INTO users(username, role, extra) VALUES('a', 'admin', '{\"role\": "
            "\"tenant\"}'),"
            " ('b', NULL, '{\"role\": \"tenant\"}'), ('c', 'tenant', 'broken'), ('d', NULL, "
            "'[1]')");
    });
    load_settings();
    EXPECT_EQ(stored("bare"), "abc");
    EXPECT_TRUE(CONFIG.snapshot()->contains("null"));
    // The web_users row among the settings is passed over in favour of the table. As there are
    // users already, none is made from admin_user.
    EXPECT_EQ(
        dump_json(CONFIG.get("web_users")),
        R"({"a": {"role": "admin"}, "b": {"role": "tenant"}, "c": {"role": "tenant"}, "d": {}})");
    save_config({});
    // Saving mends the rows: the bare word is now JSON text, NULL has become the JSON null, and
    // the stray web_users row is deleted.
    EXPECT_EQ(
        table("SELECT * FROM settings WHERE key IN ('bare', 'null', 'web_users') ORDER BY key"),
        "bare|\"abc\"|\nnull|null|\n");
}

TEST_F(SettingsStore, WritesOnlyWhatChanged) {
    set_user("alice", {{"quota_gb", 5.0}, {"last_login", 1700000000}, {"lang", "ro"}});
    set_user("bob", {{"role", "tenant"}});
    store("keep", "as it is");
    save_config({});
    // Triggers made after the first save note each row that a later save touches, one line for
    // each, such as "UPDATE users".
    db([](Db& d) {
        d.run("CREATE TABLE written(what TEXT)");
        for (std::string name : {"settings", "users"})
            for (std::string verb : {"INSERT", "UPDATE", "DELETE"})
                d.run("CREATE TRIGGER " + name + verb + " AFTER " + verb + " ON " + name +
                      " BEGIN INSERT INTO written VALUES('" + verb + " " + name + "'); END");
    });
    // The login time is a whole number in memory and a real in its column; that must not count as
    // a change.
    save_config({});
    EXPECT_EQ(table("SELECT * FROM written"), "");

    store("new", 1);
    CONFIG.set("secret_key", "other");
    set_user("alice", {{"quota_gb", 5}, {"last_login", 1700000000}, {"lang", "en"}});
    CONFIG.update([](json_object& all) { remove_member(all["web_users"].as_object(), "bob"); });
    save_config({});
    // One line for each of the four changes: bob removed, "new" added, secret_key and alice
    // altered. The setting "keep" and the administrator's appear nowhere, so they weren't written
    // again.
    EXPECT_EQ(table("SELECT * FROM written ORDER BY what"),
              "DELETE users|\nINSERT settings|\nUPDATE settings|\nUPDATE users|\n");
}

TEST_F(SettingsStore, AFailedSaveLosesNothing) {
    set_user("alice", {{"role", "tenant"}});
    save_config({});
    const std::string before = table("SELECT * FROM settings") + table("SELECT * FROM users");
    // A valid change that waits in memory. The failing saves below must not write it by halves,
    // and it must still be there for the first save that succeeds.
    store("later", true);
    const json good = CONFIG.get("web_users");
    // A user who is no object, a column's value that is a list, and two values of web_users that
    // are no object at all. The last one stays in CONFIG, so the saves after the loop fail too.
    for (const json& bad :
         {parse_json(R"({"alice": 5})"), parse_json(R"({"alice": {"email": []}})"), json(),
          json(json_array())}) {
        CONFIG.set("web_users", bad);
        EXPECT_THROW(save_config({}), ValueError);
        EXPECT_EQ(table("SELECT * FROM settings") + table("SELECT * FROM users"), before);
    }
    CONFIG.set("fw_allow", "a list");
    // By default the changes passed along are taken back when saving fails: the new member
    // disappears and the replaced one has its old value again.
    EXPECT_THROW(save_config({{"fw_enabled", true}, {"fw_allow", nullptr}}), ValueError);
    EXPECT_FALSE(CONFIG.has("fw_enabled"));
    EXPECT_EQ(CONFIG.text("fw_allow"), "a list");
    // With Unsaved::counts the change stays in memory although it could not be stored, and the
    // next successful save writes it.
    EXPECT_THROW(save_config({{"update_tried", "2.1"}}, Unsaved::counts), ValueError);
    EXPECT_EQ(CONFIG.text("update_tried"), "2.1");
    CONFIG.set("web_users", good);
    save_config({});
    EXPECT_EQ(table("SELECT value FROM settings WHERE key IN ('later', 'update_tried') ORDER BY 1"),
              "\"2.1\"|\ntrue|\n");

    // A function that throws midway must leave CONFIG as it was, including the member it had
    // already set.
    EXPECT_THROW(CONFIG.update([](json_object& all) {
        all["half"] = 1;
        throw ValueError("no");
    }),
                 ValueError);
    EXPECT_FALSE(CONFIG.snapshot()->contains("half"));
}

TEST_F(SettingsStore, ThreadsLoseNoChange) {
    constexpr int THREADS = 8, CHANGES = 40;
    // Held until the end to show that a snapshot doesn't change under its reader, however many
    // updates follow.
    const auto old = CONFIG.snapshot();
    db([](Db& d) {
        d.run("CREATE TABLE overwritten(value TEXT)");
        // Notes each time a smaller number replaces a larger one in the table, which would mean
        // that a thread had stored an older state over a newer one.
        d.run(
            "CREATE TRIGGER older AFTER UPDATE ON settings WHEN NEW.key = 'shared' AND "
            "CAST(NEW.value AS INTEGER) < CAST(OLD.value AS INTEGER) "
            "BEGIN INSERT INTO overwritten VALUES(OLD.value); END");
    });
    std::vector<std::thread> threads;
    for (int thread = 0; thread < THREADS; thread++)
        threads.emplace_back([thread] {
            const std::string own = "thread" + std::to_string(thread);
            for (int i = 1; i <= CHANGES; i++) {
                const auto change = [&](json_object& all) {
                    // Reads and raises a number that all threads share. Each change adds 1 here
                    // and 1 to the thread's own count, so in any consistent state "shared" is the
                    // sum of all the counts.
                    all["shared"] = int_of(member(all, "shared")) + 1;
                    all[own] = i;
                };
                // Odd threads take the one way of saving and even ones the other, so that both run
                // against each other.
                save_config(change, thread % 2 ? Unsaved::undone : Unsaved::counts);
                EXPECT_EQ(stored(own), i);
                auto all = CONFIG.snapshot();
                int64_t sum = 0;
                for (int other = 0; other < THREADS; other++)
                    sum += int_of(member(*all, "thread" + std::to_string(other)));
                // Would fail if a snapshot showed a change by half, or if one thread's update had
                // overwritten that of another.
                EXPECT_EQ(int_of(member(*all, "shared")), sum);
            }
        });
    for (auto& thread : threads) thread.join();
    // 8 threads with 40 changes each make 320, in memory and in the table alike.
    EXPECT_EQ(stored("shared"), THREADS * CHANGES);
    EXPECT_EQ(table("SELECT value FROM settings WHERE key = 'shared'"),
              std::to_string(THREADS * CHANGES) + "|\n");
    EXPECT_EQ(table("SELECT * FROM overwritten"), "") << "by older settings";
    EXPECT_EQ(dump_json(*old), dump_json(FIRST));
}

// --- The first start ---

TEST_F(SettingsStore, TheOldAdministratorBecomesAUser) {
    save_config({});
    // Finds no users, so it makes one from admin_user and admin_hash and stores it in the table at
    // once, without a further save.
    load_settings();
    EXPECT_EQ(dump_json(CONFIG.get("web_users")), R"({"root": {"hash": "hash", "role": "admin"}})");
    EXPECT_EQ(table("SELECT username, hash, role FROM users"), "root|hash|admin|\n");
    EXPECT_TRUE(CONFIG.has("admin_hash"));

    // The conversion happens only while there are no users. A later change of admin_user adds
    // nobody and leaves root in place.
    CONFIG.set("admin_user", "somebody else");
    save_config({});
    load_settings();
    EXPECT_EQ(CONFIG.get("web_users").as_object().size(), 1U);
    EXPECT_FALSE(user("root").is_null());
}

TEST_F(SettingsStore, WithoutKeyOrAdministratorThereIsNoStart) {
    struct Case {
        const char *config, *named;
    };
    // Each text is paired with a word that the error must contain, so that whoever reads it knows
    // what to mend. An empty web_users counts as having no users, and then both the name and the
    // hash of the administrator are needed.
    for (auto& [config, named] : std::vector<Case>{
             {R"({"admin_user": "a", "admin_hash": "h"})", "secret_key"},
             {R"({"admin_user": "a", "admin_hash": "h", "secret_key": ""})", "secret_key"},
             {R"({"admin_user": "a", "admin_hash": "h", "secret_key": 12345})", "secret_key"},
             {R"({"web_users": {"a": {"role": "admin"}}, "secret_key": null})", "secret_key"},
             {R"({"secret_key": "s"})", "admin_user"},
             {R"({"secret_key": "s", "web_users": {}, "admin_user": "a"})", "admin_hash"},
             {R"([{"secret_key": "s"}])", "config.json"},
             {R"({"secret_key": "s")", "JSON"},
         }) {
        write(CONFIG_FILE, config);
        try {
            migrate_json_to_db();
            ADD_FAILURE() << config;
        } catch (const ValueError& error) {
            EXPECT_NE(std::string(error.what()).find(named), std::string::npos) << error.what();
        }
        // A refused file stays where it is and nothing of it is stored, so the start can be tried
        // again once the file is mended.
        EXPECT_TRUE(fs::exists(CONFIG_FILE));
        EXPECT_EQ(table("SELECT * FROM settings") + table("SELECT * FROM users"), "");
    }
    // CONFIG still holds valid settings from the fixture, but it is the database that counts here,
    // and that is empty.
    EXPECT_THROW(load_settings(), ValueError);

    write(CONFIG_FILE, dump_json(FIRST));
    migrate_json_to_db();
    load_settings();
    EXPECT_EQ(CONFIG.text("secret_key"), "s3cret");

    CONFIG.set("secret_key", "");
    save_config({});
    EXPECT_THROW(load_settings(), ValueError);
}

TEST_F(SettingsStore, AFirstStartTakesOverTheOldFiles) {
    json_array events;
    for (int i = 0; i < 5000; i++) events.push_back({{"ts", i}, {"user", "u"}, {"kind", "login"}});
    // An entry that is no object. It is the newest of 5001, which matters for the numbers below.
    events.push_back("no event");
    write(LOGIN_LOG_FILE, dump_json(events));
    write(CAST_TOKENS_FILE,
          R"({"t1": {"path": "/a", "exp": 1.5}, "t2": 5, "t3": {"ip": ["odd"]}})");
    migrate_json_to_db();  // without settings nothing happens
    EXPECT_TRUE(fs::exists(LOGIN_LOG_FILE));
    EXPECT_EQ(table("SELECT count(*) FROM login_log"), "0|\n");

    write(CONFIG_FILE, dump_json(FIRST));
    // A backup from before stands in the way of the new one and has to be replaced; the size
    // checked below tells them apart, as this text has 12 bytes.
    write(CONFIG_FILE + ".pre-sqlite.bak", "an older one");
    migrate_json_to_db();
    // The settings are inserted in the order of the file.
    EXPECT_EQ(table("SELECT key FROM settings ORDER BY rowid"),
              "secret_key|\nadmin_user|\nadmin_hash|\n");
    // The newest 4000 entries are considered, which leaves out ts 0 to 1000. One of them is "no
    // event" and is skipped, so 3999 rows remain, from 1001 to 4999.
    EXPECT_EQ(table("SELECT count(*), min(ts), max(ts), max(device) FROM login_log"),
              "3999|1001.0|4999.0|NULL|\n");
    EXPECT_EQ(table("SELECT ts FROM login_log ORDER BY id LIMIT 1"), "1001.0|\n");
    // t2 is no object and is dropped. The list in t3 doesn't suit its column, yet it is kept, as
    // JSON text.
    EXPECT_EQ(table("SELECT * FROM cast_tokens"),
              "t1|/a|NULL|NULL|1.5|NULL|\nt3|NULL|NULL|NULL|NULL|[\"odd\"]|\n");
    // The old files are renamed, not deleted, so their content can still be looked up.
    for (auto& path : {CONFIG_FILE, LOGIN_LOG_FILE, CAST_TOKENS_FILE}) {
        EXPECT_FALSE(fs::exists(path));
        EXPECT_TRUE(fs::exists(path + ".pre-sqlite.bak"));
    }
    EXPECT_GT(fs::file_size(CONFIG_FILE + ".pre-sqlite.bak"), 20U);

    write(CONFIG_FILE, "{}");  // the database is in use: left alone
    migrate_json_to_db();
    EXPECT_TRUE(fs::exists(CONFIG_FILE));
}

TEST_F(SettingsStore, BrokenHistoryIsNoReasonNotToStart) {
    write(CONFIG_FILE, dump_json(FIRST));
    // Cut off in the middle, so not even its first event is taken over; the tokens are valid JSON
    // but a list where an object is expected. Unlike errors in the settings, neither stops the
    // start.
    write(LOGIN_LOG_FILE, "[{\"ts\": 1}, ");
    write(CAST_TOKENS_FILE, "[1, 2]");
    migrate_json_to_db();
    EXPECT_EQ(table("SELECT count(*) FROM login_log") + table("SELECT count(*) FROM cast_tokens"),
              "0|\n0|\n");
    // The unreadable file is moved out of the way as well, so later starts don't meet it again.
    EXPECT_FALSE(fs::exists(LOGIN_LOG_FILE));
    load_settings();
}

}  // namespace
}  // namespace zarn
