#include "core/settings.h"

#include <fcntl.h>
#include <sys/file.h>

#include <cmath>

#include "core/db.h"
#include "core/settings_tables.h"
#include "platform/files.h"
#include "platform/text.h"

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

void Settings::save(Snapshot next, Unsaved unsaved) {
    if (unsaved == Unsaved::counts) replace(next);
    db([&](Db& d) { write_settings(d, *next); });
    replace(std::move(next));
    harden_db_perms();
}

json Settings::get(Setting setting) const {
    return member(*snapshot(), setting->key);
}

std::string Settings::text(Setting setting) const {
    return text_of(get(setting));
}

bool Settings::on(Setting setting) const {
    const auto all = snapshot();
    const json* value = all->if_contains(setting->key);
    return value ? truthy(*value) : setting->usual != 0;
}

double Settings::number(Setting setting) const {
    const json value = get(setting);
    if (!truthy(value)) return setting->usual;
    const double number = value.is_string()
                              ? parse_real(value.get_string()).value_or(setting->usual)
                              : real_of(value, setting->usual);
    return std::isfinite(number) ? number : setting->usual;
}

double Settings::bounded(Setting setting) const {
    return setting->within(number(setting));
}

bool Settings::has(Setting setting) const {
    return snapshot()->contains(setting->key);
}

void Settings::set(Setting setting, json value) {
    update([&](json_object& all) { all[setting->key] = std::move(value); });
}

void Settings::remove(Setting setting) {
    update([&](json_object& all) { remove_member(all, setting->key); });
}

void save_config(const std::vector<SettingValue>& values, Unsaved unsaved) {
    const auto change = [&](json_object& all) {
        for (const auto& [setting, value] : values) {
            remove_member(all, setting->key);
            if (!value.is_null()) all[setting->key] = value;
        }
    };
    save_config(change, unsaved);
}

// The disk of the settings may be away, or somebody has deleted them. A database made now would pass for
// them, also when the package is installed anew: nobody would ever get a password.
bool hold_settings() {
    const auto database = stat_of(DB_FILE);
    if ((!database || database->st_size == 0) && !exists(CONFIG_FILE))
        throw ValueError("there are no settings in " + DATA_DIR);
    static const Fd data = open_file(DATA_DIR, O_RDONLY | O_DIRECTORY);
    if (::flock(data.get(), LOCK_EX | LOCK_NB) == 0) return true;
    if (errno != EWOULDBLOCK) throw_errno(DATA_DIR);
    return false;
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
    if (old_administrator) save_config({});
}

bool demo_mode() {
    return CONFIG.on("demo_mode");
}

}  // namespace zarn
