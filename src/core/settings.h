// The settings store: every setting and every web user, in memory, written back to the database.
//
// Reading never waits: a snapshot is immutable and stays what it was. Changing copies the newest
// state, changes the copy and swaps it in, so read, decide and change inside one update(), which is
// short and calls neither update() nor save_config() again:
//
//     CONFIG.update([&](json_object& all) { all["smtp_host"] = host; });
//     save_config();
//
// The store has no defaults: whoever reads a key names its own. Web users stand under `web_users`,
// by name.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "platform/json.h"

namespace zarn {

class Settings {
  public:
    using Snapshot = std::shared_ptr<const json_object>;
    Snapshot snapshot() const;

    json get(std::string_view key, json fallback = nullptr) const;  // fallback only where absent
    std::string text(std::string_view key, std::string_view fallback = "") const;
    int64_t integer(std::string_view key, int64_t fallback = 0) const;
    bool on(std::string_view key, bool if_absent = false) const;  // the truth of the value
    bool has(std::string_view key) const;

    // Returns what `change` returns. An exception leaves the store as it was.
    template <class Change>
    auto update(Change&& change) {
        std::lock_guard lock(changing_);
        auto next = std::make_shared<json_object>(*snapshot());
        if constexpr (std::is_void_v<decltype(change(*next))>) {
            change(*next);
            replace(std::move(next));
        } else {
            auto result = change(*next);
            replace(std::move(next));
            return result;
        }
    }
    void set(std::string_view key, json value);
    void remove(std::string_view key);

  private:
    void replace(Snapshot next);

    std::mutex changing_;
    mutable std::mutex current_lock_;
    Snapshot current_ = std::make_shared<json_object>();
};

extern Settings CONFIG;

// Writes the newest state in one transaction, only the rows that differ. A failed save throws and
// keeps the change in memory for the next one. Callers may hold a lock of their own area.
void save_config();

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
