#include "platform/turns.h"

#include <algorithm>

#include "platform/clock.h"

namespace zarn {

Turn::Turn(Turns& turns, const std::string& key) : turns_(turns) {
    const double come = steady_now();
    std::unique_lock lock(turns.lock);
    const auto own = turns.begun.emplace(key, Turns::FOREVER);
    const auto ahead = [&] {
        return std::count_if(turns.begun.lower_bound(key), own, [&](const auto& turn) {
            return turn.second + turns.held_up > steady_now();
        });
    };
    while (ahead() >= turns.most) {
        if (steady_now() - come >= turns.patience) {
            turns.begun.erase(own);
            return;
        }
        turns.ended.wait_for(lock, std::chrono::seconds(1));  // nobody tells of one that is held up
    }
    own->second = steady_now();
    own_ = own;
}

Turn::~Turn() {
    if (!own_) return;
    const std::lock_guard lock(turns_.lock);
    turns_.begun.erase(*own_);
    turns_.ended.notify_all();
}

}  // namespace zarn
