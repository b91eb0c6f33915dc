#include "web/lockout.h"

#include <algorithm>
#include <array>
#include <functional>
#include <mutex>
#include <unordered_map>

#include "core/constants.h"
#include "platform/clock.h"

namespace zarn::web {
namespace {

struct Record {
    int count = 0;
    double window_start = 0;
    double locked_until = 0;
};

struct Fails {
    std::mutex lock;
    std::unordered_map<std::string, Record> records;
    // Attempts wait for each other by the hash of their key: strangers rarely meet, and the table
    // needs no clearing.
    std::array<std::mutex, 256> attempts;
};

Fails& fails() {
    static Fails& table = *new Fails;
    return table;
}

int seconds_locked(const Fails& table, const std::string& key, double time) {
    auto found = table.records.find(key);
    if (found == table.records.end() || found->second.locked_until <= time) return 0;
    return int(found->second.locked_until - time);
}

void count_failure(Fails& table, const std::string& key, double time) {
    constexpr size_t PRUNE_ABOVE = 4096;
    if (table.records.size() > PRUNE_ABOVE)
        std::erase_if(table.records, [&](auto& item) {
            return item.second.locked_until < time && time - item.second.window_start > LOGIN_WINDOW;
        });
    auto& record = table.records[key];
    if (time - record.window_start > LOGIN_WINDOW) record = {0, time, 0};
    if (++record.count < LOGIN_MAX_TRIES) return;
    record.locked_until = time + LOGIN_LOCKOUT;
    record.count = 0;
}

}  // namespace

int login_locked_for(const std::string& key) {
    double time = now();
    std::lock_guard lock(fails().lock);
    return seconds_locked(fails(), key, time);
}

void login_record_fail(const std::string& key) {
    double time = now();
    std::lock_guard lock(fails().lock);
    count_failure(fails(), key, time);
}

void login_record_ok(const std::string& key) {
    std::lock_guard lock(fails().lock);
    fails().records.erase(key);
}

int login_admit(const std::vector<std::string>& keys) {
    double time = now();
    std::lock_guard lock(fails().lock);
    int wait = 0;
    for (auto& key : keys) wait = std::max(wait, seconds_locked(fails(), key, time));
    if (wait > 0) return wait;
    for (auto& key : keys) count_failure(fails(), key, time);
    return 0;
}

AttemptLock::AttemptLock(const std::string& key) : slot_(std::hash<std::string>()(key) % fails().attempts.size()) {
    fails().attempts[slot_].lock();
}

AttemptLock::~AttemptLock() { fails().attempts[slot_].unlock(); }

}  // namespace zarn::web
