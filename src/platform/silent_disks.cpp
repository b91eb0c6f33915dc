#include "platform/silent_disks.h"

#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

#include "platform/clock.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/text.h"
#include "platform/threads.h"

namespace zarn {
namespace {

// The system itself gives a drive that long to empty its cache.
constexpr double PATIENCE = 60;

struct Disk {
    bool asked = false;             // a thread waits for its answer
    std::optional<double> waiting;  // since then
    std::optional<int64_t> done;
};
struct Disks {
    std::mutex lock;
    std::map<std::string, std::shared_ptr<Disk>> all;  // by mount point
    std::vector<std::string> silent;
    std::atomic<bool> any_silent = false;
};
Disks& disks() {
    static Disks& disks = *new Disks;
    return disks;
}

// How much a drive has done while more waits for it; nothing when it rests, or there is no drive.
std::optional<int64_t> work_done(dev_t device) {
    try {
        const auto figures = split_words(
            read_file(format("/sys/dev/block/%d:%d/stat", major(device), minor(device))));
        constexpr size_t READS = 0, WRITES = 4, WAITING = 8, DISCARDS = 11, FLUSHES = 15;
        if (figures.size() <= WAITING || figures[WAITING] == "0") return {};
        int64_t done = 0;
        for (const size_t kind : {READS, WRITES, DISCARDS, FLUSHES})  // older systems count fewer
            if (kind < figures.size()) done += parse_int(figures[kind]).value_or(0);
        return done;
    } catch (const OsError&) {
        return {};
    }
}

void look_at(const std::string& point, Disk& disk) {
    struct stat status {};
    ::stat(point.c_str(), &status);  // an error is an answer too
    // The top of a disk is in memory, while all that is read from it may hang.
    const auto done = work_done(status.st_dev);
    std::lock_guard lock(disks().lock);
    disk.asked = false;
    if (!done || done != disk.done) disk.waiting.reset();
    disk.done = done;
}

}  // namespace

bool is_on_silent_disk(std::string_view path) {
    if (!disks().any_silent) return false;
    std::lock_guard lock(disks().lock);
    return std::ranges::any_of(disks().silent,
                               [&](const std::string& disk) { return is_within(path, disk); });
}

std::vector<std::string> silent_disks() {
    std::lock_guard lock(disks().lock);
    return disks().silent;
}

bool look_at_disks(const std::vector<std::string>& points) {
    std::vector<std::string> silent, fallen;
    std::unique_lock lock(disks().lock);
    std::erase_if(disks().all, [&](const auto& item) {
        return std::ranges::find(points, item.first) == points.end();
    });
    for (const std::string& point : points) {
        auto& disk = disks().all[point];
        if (!disk) disk = std::make_shared<Disk>();
        if (disk->waiting && *disk->waiting < steady_now() - PATIENCE) silent.push_back(point);
        if (disk->asked) continue;
        start_thread("disk-look", [point, disk] { look_at(point, *disk); });
        disk->asked = true;
        if (!disk->waiting) disk->waiting = steady_now();
    }
    for (const std::string& point : silent)
        if (std::ranges::find(disks().silent, point) == disks().silent.end())
            fallen.push_back(point);
    disks().any_silent = !silent.empty();
    disks().silent = std::move(silent);
    lock.unlock();
    if (!fallen.empty()) log_warning("%s doesn't answer: it counts as missing", join(fallen, ", "));
    return !fallen.empty();
}

void wait_for_disks(const std::vector<std::string>& points) {
    const auto waits = [] {
        std::lock_guard lock(disks().lock);
        return std::ranges::any_of(disks().all, [](const auto& disk) {
            return disk.second->asked &&
                   std::ranges::find(disks().silent, disk.first) == disks().silent.end();
        });
    };
    for (;;) {
        look_at_disks(points);
        for (int i = 0; i < 100; i++) {
            if (!waits()) return;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
    }
}

}  // namespace zarn
