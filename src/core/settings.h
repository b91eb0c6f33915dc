// The settings store: every setting and every web user, in memory, written back to the database.
//
// CONFIG is there to read. That never waits: a snapshot is immutable and stays what it was.
// save_config() changes, and what it changes counts once it is on the disk:
//
//     save_config({{"public_url", json(address)}});
//     save_config([&](json_object& all) { all["scheduler_suspended"] = true; });
//
// core/register.h names every setting, with what holds while nobody has set it. Web users stand
// beside them under `web_users`, by name: accounts/users.h reads them.
#pragma once

#include <concepts>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "core/register.h"
#include "platform/json.h"

namespace zarn {

// What becomes of a change that can't be saved. Whoever makes it gets the exception either way.
enum class Unsaved {
    undone,
    counts,  // until the next start at least: for what people need to get in and mend a full disk
};

// Changes a copy of all settings, saves it and lets it count; or throws, and all stays as it was.
// Returns what `change` returns. Read, decide and change inside of it, or two lose each other's
// work. It is short and saves nothing itself. Callers may hold a lock of their own area.
template <std::invocable<json_object&> Change>
auto save_config(Change&& change, Unsaved unsaved = Unsaved::undone);

// The same for these values. A null removes a setting.
struct SettingValue {
    Setting setting;
    json value;
};
void save_config(const std::vector<SettingValue>& values, Unsaved unsaved = Unsaved::undone);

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

    // In memory alone, for the start and for tests. Everybody else has save_config().
    template <class Change>
    void update(Change&& change) {
        change_and(change, [&](Snapshot next) { replace(std::move(next)); });
    }
    void set(Setting setting, json value);
    void remove(Setting setting);

  private:
    template <std::invocable<json_object&> Change>
    friend auto save_config(Change&& change, Unsaved unsaved);

    template <class Change, class Store>
    auto change_and(Change& change, Store store) {
        std::lock_guard lock(changing_);
        auto next = std::make_shared<json_object>(*snapshot());
        if constexpr (std::is_void_v<decltype(change(*next))>) {
            change(*next);
            store(std::move(next));
        } else {
            auto result = change(*next);
            store(std::move(next));
            return result;
        }
    }
    void replace(Snapshot next);
    void save(Snapshot next, Unsaved unsaved);

    std::mutex changing_;
    mutable std::mutex current_lock_;
    Snapshot current_ = std::make_shared<json_object>();
};

extern Settings CONFIG;

template <std::invocable<json_object&> Change>
auto save_config(Change&& change, Unsaved unsaved) {
    return CONFIG.change_and(
        change, [&](Settings::Snapshot next) { CONFIG.save(std::move(next), unsaved); });
}

// --- First thing in the program, in this order, once the database is there ---

// Whether this program has the settings to itself from now on, as whoever changes them must. Throws a
// ValueError where there are none.
bool hold_settings();
// An empty database takes over "config.json" and its neighbours, which are then retired.
void migrate_json_to_db();
// Fills CONFIG from the tables and turns an old single administrator into a web user. Throws a
// ValueError that names the setting without which there is no start: `secret_key`, or `admin_user`
// and `admin_hash` where there are no web users.
void load_settings();

// The panel is a public demonstration: passwords can't be changed.
bool demo_mode();

}  // namespace zarn
