#include "files/upload_links.h"

#include <cmath>
#include <mutex>
#include <set>

#include "accounts/passwords.h"
#include "core/db.h"
#include "core/settings.h"
#include "core/show.h"
#include "platform/clock.h"
#include "platform/crypto.h"
#include "platform/folder.h"
#include "platform/text.h"
#include "storage/paths.h"

namespace zarn::files {
namespace {

constexpr int FILES_SHOWN = 5000;

const std::string LEADS_INTO = " WHERE substr(target_dir || '/', 1, length(?1)) = ?1";

std::string uplink_id(const std::string& secret) {
    return hex(sha256(secret));
}

UploadLink link_of(const Row& row) {
    return {.id = row["id"].text(),
            .secret = row["secret"].text(),
            .emitter = row["emitter"].text(),
            .target_dir = row["target_dir"].text(),
            .label = row["label"].text(),
            .created = row["created"].real(),
            .expires = row["expires"].real(),
            .limit = Room::exactly(uint64_t(row["max_bytes"].integer())),
            .used = Room::exactly(uint64_t(row["used_bytes"].integer())),
            .max_files = row["max_files"].integer(),
            .used_files = row["used_files"].integer(),
            .revoked = row["revoked"].integer() != 0,
            .pw_hash = row["pw_hash"].text()};
}

std::optional<UploadLink> first_link(const std::optional<Row>& row) {
    if (!row) return {};
    return link_of(*row);
}

double lifetime(const std::string& hours) {
    constexpr Setting HOURS = "upload_link_hours";
    return HOURS->within(parse_real(hours).value_or(HOURS->usual));
}

std::string hash_of(const std::string& password) {
    const std::string clean = trim(password);
    return clean.empty() ? "" : accounts::generate_password_hash(clean);
}

template <class Value>
std::optional<Value> or_null(const Value& value) {
    if (value == Value()) return {};
    return value;
}

// Links live for so many hours. When the clock is set, the times of those that were made by it go with
// it: none ends early, and none that has ended comes back. The clock of an earlier start may have been
// right.
struct {
    std::mutex lock;
    std::set<std::string> ids;
    double clock_set_by = 0;
} made_since_start;

void follow_clock() {
    std::lock_guard guard(made_since_start.lock);
    const double set_by = clock_set_by(), step = set_by - made_since_start.clock_set_by;
    if (std::abs(step) < 1) return;
    db([&](Db& d) {
        for (const std::string& id : made_since_start.ids)
            d.run(
                "UPDATE upload_links SET created = created + ?, expires = expires + ? WHERE id = ?",
                step, step, id);
    });
    made_since_start.clock_set_by = set_by;
}

}  // namespace

bool upload_links_enabled() {
    return CONFIG.on("upload_links_enabled");
}

json upload_link_hours_default() {
    return shown_number(CONFIG.bounded("upload_link_hours"));
}

std::string UploadLink::status() const {
    if (revoked) return "revoked";
    if (now() >= expires) return "expired";
    return refusal().empty() ? "active" : "full";
}

std::string UploadLink::refusal(Room file) const {
    if (revoked) return "revoked";
    if (now() >= expires) return "expired";
    if (max_files && used_files >= max_files) return "toomany";
    if (limit && used + file > limit) return "toobig";
    return "";
}

std::string new_upload_link(const NewUploadLink& link) {
    follow_clock();
    const std::string secret = random_token(24), hash = hash_of(link.password);
    const double created = now();
    const bool made = db([&](Db& d) {
        d.run("BEGIN IMMEDIATE");  // of two requests at once, one counts the other's link
        const auto links =
            d.one("SELECT count(*) FROM upload_links WHERE emitter = ?", link.emitter);
        if ((*links)[0].integer() >= UPLINKS_PER_USER) return false;
        d.run(
            "INSERT INTO upload_links(id, secret, emitter, target_dir, label, created, expires, "
            "max_bytes, max_files, used_bytes, used_files, revoked, pw_hash) "
            "VALUES(?,?,?,?,?,?,?,?,?,0,0,0,?)",
            uplink_id(secret), secret, link.emitter, link.target_dir, or_null(link.label), created,
            created + lifetime(link.hours) * 3600, or_null(link.max_bytes), or_null(link.max_files),
            or_null(hash));
        return true;
    });
    if (!made) return "";
    std::lock_guard guard(made_since_start.lock);
    made_since_start.ids.insert(uplink_id(secret));
    return secret;
}

std::optional<UploadLink> upload_link_by_secret(const std::string& secret) {
    follow_clock();
    return first_link(db([&](Db& d) {
        return d.one("SELECT * FROM upload_links WHERE id = ?", uplink_id(secret));
    }));
}

std::optional<UploadLink> upload_link_by_id(const std::string& id, const std::string& emitter) {
    follow_clock();
    return first_link(db([&](Db& d) {
        return d.one("SELECT * FROM upload_links WHERE id = ? AND emitter = ?", id, emitter);
    }));
}

std::vector<UploadLink> list_upload_links(const std::string& emitter) {
    follow_clock();
    std::vector<UploadLink> links;
    for (const Row& row : db([&](Db& d) {
             return d.all(
                 "SELECT * FROM upload_links WHERE emitter = ? ORDER BY created DESC LIMIT ?",
                 emitter, UPLINKS_PER_USER);
         }))
        links.push_back(link_of(row));
    return links;
}

std::vector<ReceivedFile> list_received_files(const std::string& emitter) {
    std::vector<ReceivedFile> files;
    for (const Row& row : db([&](Db& d) {
             return d.all(
                 "SELECT * FROM upload_link_files WHERE link_id IN "
                 "(SELECT id FROM upload_links WHERE emitter = ?) "
                 "ORDER BY ts DESC, id DESC LIMIT ?",
                 emitter, FILES_SHOWN);
         }))
        files.push_back({row["link_id"].text(), row["filename"].text(), row["size"].integer(),
                         row["ip"].text(), row["ts"].real()});
    return files;
}

storage::Reservation room_behind(const UploadLink& link) {
    return storage::Reservation("upload link " + link.id, [link](auto) -> std::optional<Room> {
        if (!link.limit) return {};
        const auto now = upload_link_by_id(link.id, link.emitter);
        return link.limit - (now ? now->used : link.used);
    });
}

std::string admit_upload(const ReceivedFile& file) {
    follow_clock();
    return db([&](Db& d) -> std::string {
        d.run("BEGIN IMMEDIATE");
        const auto link =
            first_link(d.one("SELECT * FROM upload_links WHERE id = ?", file.link_id));
        if (!link) return "invalid";  // deleted meanwhile
        const Room room = Room::of_file(uint64_t(file.size));
        if (const std::string refusal = link->refusal(room); !refusal.empty()) return refusal;
        d.run("INSERT INTO upload_link_files(link_id, filename, size, ip, ts) VALUES(?,?,?,?,?)",
              link->id, file.filename, file.size, file.ip, now());
        d.run(  // what the page will never show again
            "DELETE FROM upload_link_files WHERE link_id = ?1 AND id <= (SELECT id FROM "
            "upload_link_files WHERE link_id = ?1 ORDER BY id DESC LIMIT 1 OFFSET ?2)",
            link->id, FILES_SHOWN);
        d.run(
            "UPDATE upload_links SET used_bytes = used_bytes + ?, used_files = used_files + 1 "
            "WHERE id = ?",
            room.bytes(), link->id);
        return "";
    });
}

void set_upload_link_password(const std::string& emitter, const std::string& id,
                              const std::string& password) {
    const std::string hash = hash_of(password);
    db([&](Db& d) {
        d.run("UPDATE upload_links SET pw_hash = ? WHERE id = ? AND emitter = ?", or_null(hash), id,
              emitter);
    });
}

void revoke_upload_link(const std::string& emitter, const std::string& id) {
    db([&](Db& d) {
        d.run("UPDATE upload_links SET revoked = 1 WHERE id = ? AND emitter = ?", id, emitter);
    });
}

int delete_upload_links(const std::string& emitter, const std::vector<std::string>& ids) {
    std::set<std::string> deleted;
    db([&](Db& d) {
        for (const std::string& id : ids) {
            if (!d.run("DELETE FROM upload_links WHERE id = ? AND emitter = ?", id, emitter))
                continue;
            d.run("DELETE FROM upload_link_files WHERE link_id = ?", id);
            deleted.insert(id);
        }
    });
    std::lock_guard guard(made_since_start.lock);
    for (const std::string& id : deleted) made_since_start.ids.erase(id);
    return int(deleted.size());
}

int delete_all_of(const std::string& user) {
    std::vector<std::string> ids;
    for (const Row& row :
         db([&](Db& d) { return d.all("SELECT id FROM upload_links WHERE emitter = ?", user); }))
        ids.push_back(row["id"].text());
    return delete_upload_links(user, ids);
}

void move_links(const std::string& from, const std::string& to) {
    const auto rows = db([&](Db& d) {
        return d.all("SELECT id, emitter, target_dir FROM upload_links" + LEADS_INTO, from + "/");
    });
    if (rows.empty()) return;
    Folder(parent_path(to)).flush();  // a power cut must not take the move back
    for (const Row& row : rows) {
        const std::string place = to + row["target_dir"].text().substr(from.size());
        if (!is_within(place, storage::owner_jail(row["emitter"].text()))) continue;
        db([&](Db& d) {
            d.run("UPDATE upload_links SET target_dir = ? WHERE id = ?", place, row["id"].text());
        });
    }
}

void revoke_links_into(const std::string& folder) {
    db([&](Db& d) { d.run("UPDATE upload_links SET revoked = 1" + LEADS_INTO, folder + "/"); });
}

}  // namespace zarn::files
