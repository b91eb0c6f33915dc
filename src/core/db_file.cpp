// The database file: its tables, its modes and its upkeep.
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>

#include "core/db.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/threads.h"

namespace zarn {
namespace {

// Tables are only ever added, columns only at their ends: an older program must be able to go on
// with the same file after an update was rolled back.
constexpr const char* SCHEMA = R"(
CREATE TABLE IF NOT EXISTS settings (key TEXT PRIMARY KEY, value TEXT);
CREATE TABLE IF NOT EXISTS users (
    username TEXT PRIMARY KEY, hash TEXT, role TEXT, email TEXT, quota_gb INTEGER,
    ftp_suspended INTEGER, last_login REAL, last_ip TEXT, last_device TEXT, extra TEXT);
CREATE TABLE IF NOT EXISTS login_log (
    id INTEGER PRIMARY KEY AUTOINCREMENT, ts REAL, user TEXT, ip TEXT, device TEXT, ua TEXT,
    kind TEXT);
CREATE TABLE IF NOT EXISTS cast_tokens (
    token TEXT PRIMARY KEY, path TEXT, owner TEXT, kind TEXT, exp REAL, ip TEXT);
CREATE TABLE IF NOT EXISTS jobs (
    id TEXT PRIMARY KEY, owner TEXT, name TEXT, enabled INTEGER, kind TEXT, script TEXT,
    interp TEXT, sched_type TEXT, sched_time TEXT, sched_dow INTEGER, sched_dom INTEGER,
    sched_date TEXT, cron TEXT, output TEXT, timeout_s INTEGER, max_mem_mb INTEGER,
    allow_net INTEGER, created REAL, last_run REAL, next_run REAL, last_status TEXT);
CREATE TABLE IF NOT EXISTS job_runs (
    id INTEGER PRIMARY KEY AUTOINCREMENT, job_id TEXT, started REAL, finished REAL, duration REAL,
    status TEXT, exit_code INTEGER, stdout TEXT, stderr TEXT, note TEXT);
CREATE INDEX IF NOT EXISTS idx_job_runs ON job_runs(job_id, id DESC);
CREATE TABLE IF NOT EXISTS pw_vaults (
    username TEXT PRIMARY KEY, blob BLOB, revision INTEGER, updated REAL);
CREATE TABLE IF NOT EXISTS pw_devices (
    id TEXT PRIMARY KEY, username TEXT, token_hash TEXT, label TEXT, created REAL, last_seen REAL,
    last_ip TEXT);
CREATE INDEX IF NOT EXISTS idx_pw_devices_user ON pw_devices(username);
CREATE TABLE IF NOT EXISTS pw_creds (
    pwm_user TEXT PRIMARY KEY, owner TEXT, hash TEXT, epoch INTEGER, created REAL);
CREATE INDEX IF NOT EXISTS idx_pw_creds_owner ON pw_creds(owner);
CREATE TABLE IF NOT EXISTS upload_links (
    id TEXT PRIMARY KEY, secret TEXT, emitter TEXT NOT NULL, target_dir TEXT NOT NULL, label TEXT,
    created REAL NOT NULL, expires REAL NOT NULL, max_bytes INTEGER, max_files INTEGER,
    used_bytes INTEGER NOT NULL DEFAULT 0, used_files INTEGER NOT NULL DEFAULT 0,
    revoked INTEGER NOT NULL DEFAULT 0);
CREATE INDEX IF NOT EXISTS idx_upload_links_emitter ON upload_links(emitter);
CREATE TABLE IF NOT EXISTS upload_link_files (
    id INTEGER PRIMARY KEY AUTOINCREMENT, link_id TEXT NOT NULL, filename TEXT NOT NULL,
    size INTEGER NOT NULL, ip TEXT, ts REAL NOT NULL);
CREATE INDEX IF NOT EXISTS idx_upload_link_files_link ON upload_link_files(link_id);
CREATE TABLE IF NOT EXISTS folder_moves (
    id INTEGER PRIMARY KEY AUTOINCREMENT, source TEXT NOT NULL, target TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS left_homes (user INTEGER NOT NULL, home TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS ftp_accounts (host TEXT PRIMARY KEY, accounts TEXT NOT NULL);
)";

// Columns that came after their tables, for every database, new or old.
struct LateColumn {
    const char *table, *name, *type;
};
constexpr LateColumn LATE_COLUMNS[] = {
    {"jobs", "replace_same", "INTEGER"}, {"jobs", "notify_fail", "INTEGER"},
    {"pw_devices", "epoch", "INTEGER"},  {"pw_creds", "totp", "TEXT"},
    {"upload_links", "pw_hash", "TEXT"}, {"folder_moves", "mark", "TEXT"}};

}  // namespace

void init_db() {
    make_folders(real_path(DATA_DIR));
    db([](Db& d) {
        d.run("PRAGMA journal_mode=WAL");
        d.script(SCHEMA);
        for (auto& late : LATE_COLUMNS) {
            auto columns = d.all(format("PRAGMA table_info(%s)", late.table));
            if (std::ranges::none_of(columns,
                                     [&](Row& row) { return row["name"].text() == late.name; }))
                d.run(format("ALTER TABLE %s ADD COLUMN %s %s", late.table, late.name, late.type));
        }
    });
    harden_db_perms();
}

// By path only: opening the file here and closing it again would drop the locks that SQLite holds
// on it for the whole process.
void harden_db_perms() {
    // A copy that was put back may belong to whoever kept it. Here his number can be a customer's.
    [[maybe_unused]] const int given = chown(DATA_DIR.c_str(), 0, 0);
    chmod(DATA_DIR.c_str(), 0700);
    for (auto suffix : {"", "-wal", "-shm"}) chmod((DB_FILE + suffix).c_str(), 0600);
}

void prune_login_log() {
    double time = now();
    auto [aged, surplus, expired] = db([&](Db& d) {
        // Some newer ones must be there: a clock that is far ahead for an hour empties nothing.
        int64_t by_age = d.run(
            "DELETE FROM login_log WHERE ts < ?1 AND "
            "(SELECT COUNT(*) FROM login_log WHERE ts >= ?1) >= 20",
            time - LOGIN_LOG_MAX_DAYS * 86400.0);
        int64_t by_count = d.run(
            "DELETE FROM login_log WHERE id NOT IN (SELECT id FROM login_log ORDER BY id DESC "
            "LIMIT ?)",
            LOGIN_LOG_MAX);
        return std::array{by_age, by_count, d.run("DELETE FROM cast_tokens WHERE exp < ?", time)};
    });
    if (aged || surplus || expired)
        log_info("db prune: login_log -%d aged/-%d over-cap, cast_tokens -%d expired", aged,
                 surplus, expired);
}

void db_maintenance(bool vacuum) {
    prune_login_log();
    // Both are chances to save space: one that finds the database busy is missed, and another
    // comes.
    try {
        db([](Db& d) { d.run("PRAGMA wal_checkpoint(TRUNCATE)"); });
    } catch (const DbError&) {
    }
    try {
        if (vacuum) db([](Db& d) { d.run("VACUUM"); });
    } catch (const DbError&) {
    }
    harden_db_perms();
}

void start_db_maintenance() {
    start_watch("db-maintenance", std::chrono::hours(1), [] {
        static int runs = 0;
        db_maintenance(++runs % 24 == 0);
    });
}

}  // namespace zarn
