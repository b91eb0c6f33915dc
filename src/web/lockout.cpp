#include "web/lockout.h"

#include <algorithm>

#include "platform/clock.h"
#include "platform/crypto.h"
#include "platform/http.h"
#include "web/login_log.h"

namespace zarn::web {
namespace {

constexpr int LOGIN_MAX_TRIES = 8;
constexpr int LOGIN_WINDOW = 300;
constexpr int LOGIN_LOCKOUT = 300;

}  // namespace

FailureTable& sign_ins() {
    static FailureTable& table = *new FailureTable(LOGIN_MAX_TRIES, LOGIN_WINDOW, LOGIN_LOCKOUT);
    return table;
}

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

void FailureTable::record_fail(const std::string& key, const std::optional<std::string>& password) {
    static const std::string& salt = *new std::string(random_bytes(32));
    const std::string wrong = password ? hmac_sha256(salt, *password) : "";
    double time = steady_now();
    std::lock_guard lock(lock_);
    const auto found = records_.find(key);
    if (!wrong.empty() && found != records_.end() && found->second.last == wrong) return;
    count_failure(key, time);
    records_[key].last = wrong;
}

void FailureTable::record_ok(const std::string& key) {
    std::lock_guard lock(lock_);
    records_.erase(key);
}

void FailureTable::forget_all() {
    std::lock_guard lock(lock_);
    records_.clear();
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

Claim::Claim(const std::string& door, const std::string& name, const std::string& known)
    : network_(door + "ip:" + client_network()),
      pair_(door + "pair:" + client_network() + " " + name),
      known_(known.empty() ? "" : door + "known:" + known) {}

int Claim::locked_for() const {
    if (!known_.empty()) return sign_ins().locked_for(known_);
    return std::max(sign_ins().locked_for(network_), sign_ins().locked_for(pair_));
}
void Claim::failed() const {
    sign_ins().record_fail(network_);
    sign_ins().record_fail(pair_);
    if (!known_.empty()) sign_ins().record_fail(known_);
}
void Claim::succeeded() const {
    sign_ins().record_ok(network_);
    sign_ins().record_ok(pair_);
    if (!known_.empty()) sign_ins().record_ok(known_);
}

Turn Claim::one_at_a_time() const {
    static auto& attempts = *new Turns;
    return Turn(attempts, known_.empty() ? network_ : known_);
}

}  // namespace zarn::web
