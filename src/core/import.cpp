// Before the database there were three JSON files in the data directory. A first start takes them
// over in one transaction and then puts them aside. The settings of a new installation come this
// way too.
#include <cstdio>

#include "core/db.h"
#include "core/settings.h"
#include "core/settings_tables.h"
#include "platform/files.h"

namespace zarn {
namespace {

json_object first_settings() {
    json all = parse_json(read_file(CONFIG_FILE));
    if (!all.is_object()) throw ValueError(CONFIG_FILE + " is no JSON object");
    require_first_settings(all.get_object());
    return std::move(all.get_object());
}

SqlValue field(const json& record, std::string_view name) {
    const json& value = member(record, name);
    return value.is_structured() ? SqlValue(dump_json(value)) : SqlValue(value);
}

void import_login_log(Db& d, const json& events) {
    auto list = events.if_array();
    if (!list) return;
    for (size_t i = list->size() - std::min(list->size(), size_t(LOGIN_LOG_MAX)); i < list->size();
         i++) {
        const json& event = (*list)[i];
        if (event.is_object())
            d.run("INSERT INTO login_log(ts, user, ip, device, ua, kind) VALUES(?,?,?,?,?,?)",
                  field(event, "ts"), field(event, "user"), field(event, "ip"),
                  field(event, "device"), field(event, "ua"), field(event, "kind"));
    }
}

void import_cast_tokens(Db& d, const json& tokens) {
    if (!tokens.is_object()) return;
    for (auto& [token, grant] : tokens.get_object())
        if (grant.is_object())
            d.run(
                "INSERT OR REPLACE INTO cast_tokens(token, path, owner, kind, exp, ip)"
                " VALUES(?,?,?,?,?,?)",
                std::string_view(token), field(grant, "path"), field(grant, "owner"),
                field(grant, "kind"), field(grant, "exp"), field(grant, "ip"));
}

}  // namespace

void migrate_json_to_db() {
    bool seeded = db([](Db& d) {
        return d.one("SELECT 1 FROM settings LIMIT 1") || d.one("SELECT 1 FROM users LIMIT 1");
    });
    if (seeded || !exists(CONFIG_FILE)) return;

    json_object settings = first_settings();
    // History and tokens are worth having, but no reason not to start.
    json events = read_json(LOGIN_LOG_FILE), tokens = read_json(CAST_TOKENS_FILE);
    db([&](Db& d) {
        write_settings(d, settings);
        import_login_log(d, events);
        import_cast_tokens(d, tokens);
    });
    harden_db_perms();
    for (auto& path : {CONFIG_FILE, LOGIN_LOG_FILE, CAST_TOKENS_FILE})
        std::rename(path.c_str(), (path + ".pre-sqlite.bak").c_str());
}

}  // namespace zarn
