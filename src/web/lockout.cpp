#include "web/lockout.h"

#include <algorithm>
#include <array>
#include <condition_variable>
#include <functional>

#include "platform/clock.h"
#include "platform/http.h"
#include "web/login_log.h"

namespace zarn::web {
namespace {

constexpr int LOGIN_MAX_TRIES = 8;
constexpr int LOGIN_WINDOW = 300;
constexpr int LOGIN_LOCKOUT = 300;

FailureTable& sign_ins() {
    static FailureTable& table = *new FailureTable(LOGIN_MAX_TRIES, LOGIN_WINDOW, LOGIN_LOCKOUT);
    return table;
}

// Attempts wait for each other by the hash of their key: strangers rarely meet, and the table needs
// no clearing.
std::array<std::mutex, 256>& attempts() {
    static auto& locks = *new std::array<std::mutex, 256>;
    return locks;
}

struct Turns {
    std::mutex lock;
    std::condition_variable ended;
    std::multimap<std::string, double> begun;  // by user or network
};
Turns& turns() {
    static Turns& all = *new Turns;
    return all;
}

}  // namespace

int FailureTable::seconds_locked(const std::string& key, double time) const {
    auto found = records_.find(key);
    if (found == records_.end() || found->second.locked_until <= time) return 0;
    return int(found->second.locked_until - time);
}

void FailureTable::count_failure(const std::string& key, double time) {
    constexpr size_t PRUNE_ABOVE = 4096;
    if (records_.size() > PRUNE_ABOVE)
        std::erase_if(records_, [&](auto& item) {
            return item.second.locked_until < time && time - item.second.window_start > window_;
        });
    auto& record = records_.try_emplace(key, Record{0, time, 0}).first->second;
    if (time - record.window_start > window_) record = {0, time, 0};
    if (++record.count < tries_) return;
    record.locked_until = time + lockout_;
    record.count = 0;
}

int FailureTable::locked_for(const std::string& key) {
    double time = steady_now();
    std::lock_guard lock(lock_);
    return seconds_locked(key, time);
}

void FailureTable::record_fail(const std::string& key) {
    double time = steady_now();
    std::lock_guard lock(lock_);
    count_failure(key, time);
}

void FailureTable::record_ok(const std::string& key) {
    std::lock_guard lock(lock_);
    records_.erase(key);
}

int FailureTable::admit(const std::vector<std::string>& keys) {
    double time = steady_now();
    std::lock_guard lock(lock_);
    int wait = 0;
    for (auto& key : keys) wait = std::max(wait, seconds_locked(key, time));
    if (wait > 0) return wait;
    for (auto& key : keys) count_failure(key, time);
    return 0;
}

int login_locked_for(const std::string& key) {
    return sign_ins().locked_for(key);
}
void login_record_fail(const std::string& key) {
    sign_ins().record_fail(key);
}
void login_record_ok(const std::string& key) {
    sign_ins().record_ok(key);
}
int login_admit(const std::vector<std::string>& keys) {
    return sign_ins().admit(keys);
}

Claim::Claim(const std::string& door, const std::string& name)
    : network_(door + "ip:" + client_network()),
      pair_(door + "pair:" + client_network() + " " + name) {}

int Claim::locked_for() const {
    return std::max(login_locked_for(network_), login_locked_for(pair_));
}
void Claim::failed() const {
    login_record_fail(network_);
    login_record_fail(pair_);
}
void Claim::succeeded() const {
    login_record_ok(network_);
    login_record_ok(pair_);
}

Place::Place(Table& table, std::string key) : table_(table), key_(std::move(key)) {
    std::lock_guard lock(table_.lock);
    int& taken = table_.taken[key_];
    found_ = taken < table_.most;
    taken += found_;
}

Place::~Place() {
    if (!found_) return;
    std::lock_guard lock(table_.lock);
    if (--table_.taken[key_] == 0) table_.taken.erase(key_);
}

Turn::Turn() {
    constexpr int MOST = 2, HELD_UP = 20;  // seconds
    const std::string user = session().text("user"), key = user.empty() ? client_network() : user;
    std::unique_lock lock(turns().lock);
    const auto busy = [&] {
        const auto [begin, end] = turns().begun.equal_range(key);
        return std::count_if(
            begin, end, [&](const auto& turn) { return turn.second > steady_now() - HELD_UP; });
    };
    while (busy() >= MOST) turns().ended.wait_for(lock, std::chrono::seconds(1));
    own_ = turns().begun.emplace(key, steady_now());
}

Turn::~Turn() {
    const std::lock_guard lock(turns().lock);
    turns().begun.erase(own_);
    turns().ended.notify_all();
}

AttemptLock::AttemptLock(const std::string& key)
    : slot_(std::hash<std::string>()(key) % attempts().size()) {
    attempts()[slot_].lock();
}

AttemptLock::~AttemptLock() {
    attempts()[slot_].unlock();
}

}  // namespace zarn::web
