#include "core/settings.h"

#include "core/db.h"
#include "core/settings_tables.h"

namespace zarn {

Settings CONFIG;

Settings::Snapshot Settings::snapshot() const {
    std::lock_guard lock(current_lock_);
    return current_;
}

void Settings::replace(Snapshot next) {
    std::lock_guard lock(current_lock_);
    current_.swap(next);  // the old state is freed after the lock, by whoever lets go of it last
}

json Settings::get(std::string_view key, json fallback) const {
    auto all = snapshot();
    auto found = all->if_contains(key);
    return found ? *found : fallback;
}

std::string Settings::text(std::string_view key, std::string_view fallback) const {
    return text_of(member(*snapshot(), key), fallback);
}

int64_t Settings::integer(std::string_view key, int64_t fallback) const {
    return int_of(member(*snapshot(), key), fallback);
}

bool Settings::on(std::string_view key, bool if_absent) const {
    auto all = snapshot();
    auto found = all->if_contains(key);
    return found ? truthy(*found) : if_absent;
}

bool Settings::has(std::string_view key) const {
    return snapshot()->contains(key);
}

void Settings::set(std::string_view key, json value) {
    update([&](json_object& all) { all[key] = std::move(value); });
}

void Settings::remove(std::string_view key) {
    update([&](json_object& all) { remove_member(all, key); });
}

void save_config() {
    static std::mutex saving;
    {
        std::lock_guard lock(saving);
        auto all = CONFIG.snapshot();  // after the lock: an older state never follows a newer one
        db([&](Db& d) { write_settings(d, *all); });
    }
    harden_db_perms();
}

void load_settings() {
    json_object all = db([](Db& d) { return read_settings(d); });
    require_first_settings(all);
    bool old_administrator = !truthy(member(all, "web_users"));
    if (old_administrator) {
        std::string name = text_of(all["admin_user"]);
        all["web_users"] = {{name, {{"hash", all["admin_hash"]}, {"role", "admin"}}}};
    }
    CONFIG.update([&](json_object& current) { current = std::move(all); });
    if (old_administrator) save_config();
}

bool demo_mode() {
    return CONFIG.on("demo_mode");
}

}  // namespace zarn
