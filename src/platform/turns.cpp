#include "platform/turns.h"

#include <algorithm>

#include "platform/clock.h"

namespace zarn {

Turn::Turn(Turns& turns, const std::string& key) : turns_(turns) {
    const double come = steady_now();
    std::unique_lock lock(turns.lock);
    const auto busy = [&] {
        const auto [begin, end] = turns.begun.equal_range(key);
        return std::count_if(begin, end, [&](const auto& turn) {
            return turn.second + turns.held_up > steady_now();
        });
    };
    while (busy() >= turns.most) {
        if (steady_now() - come >= turns.patience) return;
        turns.ended.wait_for(lock, std::chrono::seconds(1));  // nobody tells of one that is held up
    }
    own_ = turns.begun.emplace(key, steady_now());
}

Turn::~Turn() {
    if (!own_) return;
    const std::lock_guard lock(turns_.lock);
    turns_.begun.erase(*own_);
    turns_.ended.notify_all();
}

}  // namespace zarn
