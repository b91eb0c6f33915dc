// The settings store: every setting and every web user, in memory, written back to the database.
//
// Reading never waits: a snapshot is immutable and stays what it was. Changing copies the newest
// state, changes the copy and swaps it in, so read, decide and change inside one update(), which is
// short and calls neither update() nor save_config() again:
//
//     CONFIG.update([&](json_object& all) { all["smtp_host"] = host; });
//     save_config();
//
// What people are told counts only once it is on the disk: update_and_save() does both or neither.
//
// core/register.h names every setting, with what holds while nobody has set it. Web users stand
// beside them under `web_users`, by name: accounts/users.h reads them.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "core/register.h"
#include "platform/json.h"

namespace zarn {

class Settings {
  public:
    using Snapshot = std::shared_ptr<const json_object>;
    Snapshot snapshot() const;

    json get(Setting setting) const;          // as it is stored; null where it isn't
    std::string text(Setting setting) const;  // "" for what is no text
    bool on(Setting setting) const;           // the truth of the value
    // Also one that was stored as text, and the usual one for 0 and for what is no number.
    double number(Setting setting) const;
    double bounded(Setting setting) const;  // the same within its bounds
    bool has(Setting setting) const;

    // Returns what `change` returns. An exception leaves the store as it was.
    template <class Change>
    auto update(Change&& change) {
        return change_with(change, &Settings::replace);
    }
    // The same, and saves. Where that fails, the store stays as it was, too.
    template <class Change>
    auto update_and_save(Change&& change) {
        return change_with(change, &Settings::save);
    }
    void set(Setting setting, json value);
    void remove(Setting setting);

  private:
    template <class Change>
    auto change_with(Change& change, void (Settings::*store)(Snapshot)) {
        std::lock_guard lock(changing_);
        auto next = std::make_shared<json_object>(*snapshot());
        if constexpr (std::is_void_v<decltype(change(*next))>) {
            change(*next);
            (this->*store)(std::move(next));
        } else {
            auto result = change(*next);
            (this->*store)(std::move(next));
            return result;
        }
    }
    void replace(Snapshot next);
    void save(Snapshot next);

    std::mutex changing_;
    mutable std::mutex current_lock_;
    Snapshot current_ = std::make_shared<json_object>();
};

extern Settings CONFIG;

// Writes the newest state in one transaction, only the rows that differ. A failed save throws and
// keeps the change in memory for the next one. Callers may hold a lock of their own area.
void save_config();

// Changes these settings and saves them, or leaves them as they were. A null removes one.
struct SettingValue {
    Setting setting;
    json value;
};
void set_and_save(const std::vector<SettingValue>& wanted);

// --- First thing in the program, in this order, once the database is there ---

// An empty database takes over "config.json" and its neighbours, which are then retired.
void migrate_json_to_db();
// Fills CONFIG from the tables and turns an old single administrator into a web user. Throws a
// ValueError that names the setting without which there is no start: `secret_key`, or `admin_user`
// and `admin_hash` where there are no web users.
void load_settings();

// The panel is a public demonstration: passwords can't be changed.
bool demo_mode();

}  // namespace zarn
