#include "platform/turns.h"

#include <algorithm>

#include "platform/clock.h"

namespace zarn {

Turn::Turn(Turns& turns, const std::string& key) : turns_(turns) {
    const double come = steady_now();
    std::unique_lock lock(turns.lock);
    const auto own = turns.begun.emplace(key, Turns::FOREVER);
    const auto others_come_first = [&] {  // whoever began stands before those who wait
        int going_on = 0;
        return std::any_of(turns.begun.lower_bound(key), own, [&](const auto& turn) {
            going_on += turn.second + turns.held_up > steady_now();
            return going_on == turns.most;
        });
    };
    while (others_come_first()) {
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
