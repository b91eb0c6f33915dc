#include "core/settings_tables.h"

#include <array>

#include "platform/errors.h"

namespace zarn {
namespace {

// The members of a web user's record with a column of their own. All others are in `extra`, as one
// JSON object.
constexpr std::array USER_COLS{"hash",          "role",       "email",   "quota_gb",
                               "ftp_suspended", "last_login", "last_ip", "last_device"};

constexpr const char* SAVE_USER = R"(
INSERT INTO users(username, hash, role, email, quota_gb, ftp_suspended, last_login, last_ip,
    last_device, extra)
VALUES(:username, :hash, :role, :email, :quota_gb, :ftp_suspended, :last_login, :last_ip,
    :last_device, :extra)
ON CONFLICT(username) DO UPDATE SET hash=excluded.hash, role=excluded.role, email=excluded.email,
    quota_gb=excluded.quota_gb, ftp_suspended=excluded.ftp_suspended,
    last_login=excluded.last_login, last_ip=excluded.last_ip, last_device=excluded.last_device,
    extra=excluded.extra
WHERE (hash, role, email, quota_gb, ftp_suspended, last_login, last_ip, last_device, extra) IS NOT
    (excluded.hash, excluded.role, excluded.email, excluded.quota_gb, excluded.ftp_suspended,
    excluded.last_login, excluded.last_ip, excluded.last_device, excluded.extra))";

constexpr const char* SAVE_SETTING = R"(
INSERT INTO settings(key, value) VALUES(?, ?)
ON CONFLICT(key) DO UPDATE SET value=excluded.value WHERE value IS NOT excluded.value)";

json parse_or_raw(const SqlValue& value) {
    try {
        return parse_json(value.text());
    } catch (const ValueError&) {
        return value.as_json();
    }
}

json_object user_from(const Row& row) {
    json extra = parse_or_raw(row["extra"]);
    json_object user = extra.is_object() ? std::move(extra.get_object()) : json_object();
    for (std::string_view name : USER_COLS) {
        const SqlValue& value = row[name];
        if (value.is_null()) continue;
        user[name] = name == "ftp_suspended" ? json(value.real() != 0) : value.as_json();
    }
    return user;
}

void write_user(Db& d, std::string_view name, const json_object& user) {
    json_object extra = user, row{{"username", name}};
    for (std::string_view column : USER_COLS) {
        const json& value = member(user, column);
        row[column] = column == "ftp_suspended" && !value.is_null() ? json(truthy(value)) : value;
        remove_member(extra, column);
    }
    row["extra"] = extra.empty() ? json() : json(dump_json(extra));
    d.run_named(SAVE_USER, row);
}

}  // namespace

json_object read_settings(Db& d) {
    json_object all, users;
    for (auto& row : d.all("SELECT key, value FROM settings"))
        all[row["key"].text()] = parse_or_raw(row["value"]);
    for (auto& row : d.all("SELECT * FROM users")) users[row["username"].text()] = user_from(row);
    all["web_users"] = std::move(users);
    return all;
}

void write_settings(Db& d, const json_object& all) {
    json_object no_users;
    auto found = all.if_contains("web_users");
    const json_object* users = found ? found->if_object() : &no_users;
    // Writing on would delete every user.
    if (!users) throw ValueError("the setting web_users is no object");

    for (auto& [key, value] : all)
        if (key != "web_users") d.run(SAVE_SETTING, std::string_view(key), dump_json(value));
    for (auto& row : d.all("SELECT key FROM settings"))
        if (auto key = row["key"].text(); key == "web_users" || !all.contains(key))
            d.run("DELETE FROM settings WHERE key=?", key);

    for (auto& [name, user] : *users) {
        if (!user.is_object()) throw ValueError("no record of a web user: " + std::string(name));
        write_user(d, name, user.get_object());
    }
    for (auto& row : d.all("SELECT username FROM users"))
        if (auto name = row["username"].text(); !users->contains(name))
            d.run("DELETE FROM users WHERE username=?", name);
}

void require_first_settings(const json_object& all) {
    auto require = [&](const char* key) {
        if (text_of(member(all, key)).empty())
            throw ValueError(std::string("the setting ") + key + " is missing or no text");
    };
    if (!truthy(member(all, "web_users"))) {
        require("admin_user");
        require("admin_hash");
    }
    // It signs every session and token: an empty one would be a key that all the world knows.
    require("secret_key");
}

}  // namespace zarn
