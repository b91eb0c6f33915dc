#include "storage/usage.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <exception>
#include <limits>
#include <map>
#include <mutex>
#include <optional>
#include <thread>
#include <unordered_map>

#include "core/constants.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/silent_disks.h"
#include "platform/threads.h"
#include "platform/tree.h"
#include "storage/paths.h"
#include "storage/vault_names.h"

namespace zarn::storage {
namespace {

// --- What was found ---

struct Known {
    TreeSize found;
    double started = std::numeric_limits<double>::lowest();  // the count that found it
    double took = 0;                                         // its share of that count
    TreeSize stored;         // what the panel has stored since it started, without what it removed
    TreeSize before, after;  // the same when that count began and when it ended
    double changed = 0;      // what was found earlier is wrong
    double asked = 0;        // by anybody, last
    int counting = 0;        // those who are at it
    double since = 0;        // when the last of them began

    bool is_good(double oldest) const { return started >= std::max(oldest, changed); }
    // Never below nothing: files that came by FTP can be deleted here before anybody has counted them.
    static uint64_t sum(uint64_t found, uint64_t change) {
        return uint64_t(std::max<int64_t>(0, int64_t(found + change)));
    }
    Usage usage() const {
        return {{sum(found.bytes, stored.bytes - after.bytes),
                 sum(found.files, stored.files - after.files),
                 std::max(Room(), found.room + stored.room - after.room)},
                std::max(Room(), after.room - before.room),
                started != std::numeric_limits<double>::lowest()};
    }
};

struct Count;

struct Table {
    std::mutex lock;
    std::condition_variable counted;
    int round = 0;  // another one when a disk falls silent: who counts since before may be stuck
    std::map<std::string, Known> folders;  // by real path
    std::vector<std::shared_ptr<Count>> going_on;

    template <class Each>
    void each_below(const std::string& path, Each each) {
        const std::string start = path + "/";
        for (auto at = folders.lower_bound(start);
             at != folders.end() && at->first.starts_with(start); ++at)
            each(*at);
    }
    template <class Each>
    void each_around(std::string path, Each each) {  // the folder itself and those above it
        for (; path.size() > 1; path = parent_path(path))
            if (const auto known = folders.find(path); known != folders.end()) each(known->second);
    }
};

Table& table() {
    static Table& table = *new Table;
    return table;
}

// How long an answer stays young that cost so many seconds: so long that counting takes a twentieth
// of the time, and where people would notice it until the quota sweeper has passed again. A busy
// host takes long for a few files too; whoever has just changed one of them sees it all the same.
double lifetime(double cost, uint64_t files) {
    constexpr uint64_t FEW = 500;
    constexpr double NOTICED = 0.25, MOST_FOR_FEW = 2, BETWEEN_TWO_PIECES = 0.005;  // of an upload
    if (files < FEW && cost < MOST_FOR_FEW) return std::min(20 * cost, BETWEEN_TWO_PIECES);
    const double until_the_next_pass = cost > NOTICED ? 1.25 * QUOTA_SWEEP_SECS : 0;
    return std::max(20 * cost, until_the_next_pass);
}

// --- Counting ---

// What a vault holds twice while it gets another passphrase.
TreeSize copies_in(const std::string& folder) {
    const std::string name = base_name(folder);
    if (parent_path(folder) != STORAGE_ROOT || !is_vault_name(name)) return {};
    return copies_size(name.substr(0, name.rfind(VAULT_SUFFIX)));
}

// One way through a folder, on a thread of its own: whoever waits for it can leave.
struct Count {
    std::vector<std::string> folders;  // the outer one first
    std::vector<Known*> known;         // of the same round only: later they may be gone
    int round = 0;
    double started = steady_now();
    std::vector<TreeSize> before = {};
    std::exception_ptr error = {};
    bool ended = false;

    std::atomic<uint64_t> seen = 0;
    std::optional<uint64_t> seen_before = {};  // at the last look
    int slow_looks = 0;  // in a row: where a disk fails, each entry can take a minute

    // Pages do with what was known. What is decided against somebody waits for a drive that only has to
    // wake up, or is busy.
    bool is_stuck(Patience patience) const { return slow_looks >= (patience ? 1 : 6); }

    void run() {
        std::vector<TreeSize> found;
        try {
            const TreeSize copies = copies_in(folders[0]);  // first: the change may end meanwhile
            found = measure_folders(folders, &seen);
            found[0].bytes -= std::min(found[0].bytes, copies.bytes);
            found[0].room -= std::min(found[0].room, copies.room);
        } catch (...) {
            error = std::current_exception();
        }
        Table& table = storage::table();
        std::lock_guard lock(table.lock);
        if (table.round == round) note(found, steady_now() - started);
        ended = true;
        std::erase_if(table.going_on, [&](const auto& count) { return count.get() == this; });
        table.counted.notify_all();
    }

  private:
    void note(const std::vector<TreeSize>& found, double took) {
        for (size_t i = 0; i < known.size(); i++) {
            known[i]->counting--;
            if (error || known[i]->started > started || is_on_silent_disk(folders[i])) continue;
            known[i]->found = found[i];
            known[i]->started = started;
            known[i]->took = took * double(found[i].files + 1) / double(found[0].files + 1);
            known[i]->before = before[i];
            known[i]->after = known[i]->stored;
        }
    }
};

// Goes through one folder that nobody else is in. The lock is open meanwhile. False when that didn't come
// to its end.
bool count(Table& table, std::unique_lock<std::mutex>& lock, const std::string& folder,
           Patience patience) {
    const auto count = std::make_shared<Count>();
    count->round = table.round;
    const auto add = [&](const std::string& path, Known& known) {
        count->folders.push_back(path);
        count->known.push_back(&known);
        count->before.push_back(known.stored);
    };
    add(folder, table.folders[folder]);
    table.each_below(folder, [&](auto& item) { add(item.first, item.second); });
    start_thread("count", [count] { count->run(); });
    table.going_on.push_back(count);
    for (Known* known : count->known) {
        known->counting++;  // which also keeps it in the table
        known->since = count->started;
    }
    table.counted.wait(lock, [&] {
        return count->ended || count->is_stuck(patience) || table.round != count->round;
    });
    if (count->ended && count->error) std::rethrow_exception(count->error);
    return count->ended && table.round == count->round;
}

// Whether somebody is in there who hardly gets ahead.
bool is_stuck(const Table& table, const std::string& folder, Patience patience) {
    return std::ranges::any_of(table.going_on, [&](const auto& count) {
        return count->is_stuck(patience) && count->round == table.round &&
               std::ranges::find(count->folders, folder) != count->folders.end();
    });
}

// Returns when nothing that is known of these folders is older, as far as their disks tell. An OsError
// where that has to be known. Outer folders come first in them.
void count_all(std::vector<std::string> folders, double oldest, Patience patience) {
    Table& table = storage::table();
    std::unique_lock lock(table.lock);
    while (!folders.empty()) {
        std::vector<std::string> others;  // somebody else is in there
        bool counted = false;
        for (const std::string& folder : folders) {
            const Known& known = table.folders[folder];
            // What was found on a silent disk earlier is still the best answer.
            if (known.is_good(oldest) || is_on_silent_disk(folder)) continue;
            if (known.counting) {
                if (!is_stuck(table, folder, patience))
                    others.push_back(folder);
                else if (!patience)
                    throw OsError(ENOMEDIUM, folder);
                continue;
            }
            if (!count(table, lock, folder, patience)) others.push_back(folder);
            counted = true;
        }
        folders = std::move(others);
        if (!folders.empty() && !counted) table.counted.wait(lock);
    }
}

}  // namespace

std::vector<Usage> usage_of(const std::vector<std::string>& folders, Patience patience) {
    const double asked = steady_now();
    const std::vector<std::string> real = real_paths(folders, leads_on);
    Table& table = storage::table();
    std::vector<std::string> old;
    double oldest = asked;
    {
        std::lock_guard lock(table.lock);
        std::map<std::string_view, Known*> wanted;  // outer folders first
        for (const std::string& path : real) wanted[path] = &table.folders[path];
        double cost = 0;
        uint64_t files = 0;
        for (auto& [path, known] : wanted) {
            known->asked = asked;
            if (wanted.contains(parent_path(path))) continue;
            cost += known->took;
            files += known->found.files;
        }
        if (patience) oldest -= lifetime(cost, files);
        for (auto& [path, known] : wanted) {
            const bool takes_long =
                patience && known->counting && known->since < asked - double(patience->count());
            if (!known->is_good(oldest) && !takes_long) old.emplace_back(path);
        }
    }
    const auto count = [=] {
        constexpr size_t MANY = 50, HELPERS = 3;
        std::vector<std::jthread> helpers;
        for (size_t i = 0; old.size() > MANY && i < HELPERS; i++)
            helpers.emplace_back([&] {
                try {
                    count_all(old, oldest, patience);
                } catch (...) {
                    // What stops one stops this thread too, and is told there.
                }
            });
        count_all(old, oldest, patience);
    };
    if (!patience)
        count();
    else if (!old.empty())
        start_and_wait("usage", count, *patience);
    std::vector<Usage> result;
    std::lock_guard lock(table.lock);
    for (const std::string& path : real) result.push_back(table.folders[path].usage());
    return result;
}

Usage usage_of(const std::string& folder, Patience patience) {
    return usage_of(std::vector{folder}, patience)[0];
}

std::vector<Usage> usage_of_users(const std::vector<std::string>& users, Patience patience) {
    std::vector<std::string> folders;
    std::vector<size_t> whose;
    const auto add = [&](size_t user, const std::string& folder) {
        folders.push_back(folder);
        whose.push_back(user);
    };
    for (size_t i = 0; i < users.size(); i++) {
        if (users[i].empty()) throw ValueError("no user, no storage");
        add(i, join_path(STORAGE_ROOT, users[i]));
        if (!is_former_vault(users[i])) add(i, vault_dir_for(users[i]));
    }
    const std::vector<Usage> parts = usage_of(folders, patience);
    std::vector<Usage> result(users.size());
    for (size_t i = 0; i < parts.size(); i++) {
        Usage& sum = result[whose[i]];
        sum += parts[i];
        sum.unsure += parts[i].unsure;
        sum.known &= parts[i].known;
    }
    return result;
}

Usage usage_of_user(const std::string& user, Patience patience) {
    return usage_of_users({user}, patience)[0];
}

void expect_questions(const std::vector<std::string>& folders) {
    constexpr double A_DAY = 86400;
    const double asked = steady_now();
    const std::vector<std::string> real = real_paths(folders, leads_on);
    Table& table = storage::table();
    std::lock_guard lock(table.lock);
    for (const std::string& path : real) table.folders[path].asked = asked;
    std::erase_if(table.folders, [&](const auto& item) {
        return item.second.counting == 0 && item.second.asked < asked - A_DAY;
    });
}

void count_stored(const std::string& folder, const TreeSize& stored) {
    Table& table = storage::table();
    std::lock_guard lock(table.lock);
    table.each_around(folder, [&](Known& known) { known.stored += stored; });
}

void count_removed(const std::string& path, const TreeSize& gone) {
    const double changed = steady_now();
    Table& table = storage::table();
    std::lock_guard lock(table.lock);
    table.each_around(parent_path(path), [&](Known& known) {
        known.stored.bytes -= gone.bytes;
        known.stored.files -= gone.files;
        known.stored.room -= gone.room;
    });
    if (const auto known = table.folders.find(path); known != table.folders.end())
        known->second.changed = changed;
    table.each_below(path, [&](auto& item) { item.second.changed = changed; });
}

void count_again(const std::string& path) {
    const double changed = steady_now();
    Table& table = storage::table();
    std::lock_guard lock(table.lock);
    table.each_around(path, [&](Known& known) { known.changed = changed; });
    table.each_below(path, [&](auto& item) { item.second.changed = changed; });
}

void count_moved(const std::string& from, const std::string& to, const TreeSize* size) {
    const double changed = steady_now();
    Table& table = storage::table();
    std::lock_guard lock(table.lock);
    for (const auto& [path, other] : {std::pair{from, to}, std::pair{to, from}}) {
        table.each_below(path, [&](auto& item) { item.second.changed = changed; });
        for (std::string at = path; !is_within(other, at); at = parent_path(at)) {
            const auto known = table.folders.find(at);
            if (known == table.folders.end()) continue;
            if (size && path == to && at != to)
                known->second.stored += *size;
            else
                known->second.changed = changed;
        }
    }
}

void look_at_counts() {
    constexpr uint64_t FEW = 20;
    Table& table = storage::table();
    std::lock_guard lock(table.lock);
    for (const auto& count : table.going_on) {
        const uint64_t seen = count->seen;
        const bool slow = count->seen_before && seen - *count->seen_before < FEW;
        count->slow_looks = slow ? count->slow_looks + 1 : 0;
        count->seen_before = seen;
    }
    table.counted.notify_all();
}

void leave_counts_behind() {
    Table& table = storage::table();
    std::lock_guard lock(table.lock);
    table.round++;
    for (auto& [folder, known] : table.folders) known.counting = 0;
    table.counted.notify_all();
}

// --- What is on its way ---

struct Reservation::Place {
    std::mutex lock;
    Room reserved, released;  // ever
};

Reservation::Reservation(const std::string& place, Remaining remaining)
    : remaining_(std::move(remaining)) {
    static std::mutex& lock = *new std::mutex;
    static auto& places = *new std::unordered_map<std::string, std::weak_ptr<Place>>;
    std::lock_guard guard(lock);
    std::erase_if(places, [](const auto& item) { return item.second.expired(); });
    auto& known = places[place];
    place_ = known.lock();
    if (!place_) known = place_ = std::make_shared<Place>();
}

Reservation::~Reservation() {
    if (!place_) return;  // it has moved
    std::lock_guard lock(place_->lock);
    place_->released += held_.value_or(Room());
}

bool Reservation::hold(Room room) {
    std::lock_guard lock(place_->lock);
    const Room held = held_.value_or(Room()), others = place_->reserved - held - look_.released;
    if (look_.remaining && others + room > *look_.remaining) return false;
    place_->reserved += room - held;
    held_ = room;
    return true;
}

bool Reservation::reserve(Room room) {
    constexpr double A_WHILE = 1;
    if (held_ && room <= *held_) return true;
    // A file that arrives piece by piece needn't have everything counted for each.
    if (held_ && steady_now() < look_.ended + A_WHILE && hold(room)) return true;
    // The last look is for those who were stored during a long count.
    for (const Patience patience :
         {Patience(A_MOMENT), Patience(AN_HOUR), Patience(), Patience(AN_HOUR)}) {
        // Whoever is stored from here on may be missing in the answer: he still counts as on his
        // way.
        {
            std::lock_guard lock(place_->lock);
            look_.released = place_->released;
        }
        look_.remaining = remaining_(patience);
        look_.ended = steady_now();
        if (hold(room)) return true;
    }
    return false;
}

}  // namespace zarn::storage
