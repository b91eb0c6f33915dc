#include "scheduler/watch.h"

#include <dirent.h>
#include <sys/statvfs.h>

#include <algorithm>
#include <climits>
#include <functional>
#include <thread>

#include "core/constants.h"
#include "core/show.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/text.h"
#include "platform/threads.h"
#include "platform/tree.h"
#include "scheduler/running.h"

namespace zarn::scheduler {
namespace {

constexpr uint64_t JOB_OUT_MAX = 33554432;
constexpr Room JOB_STATE_MAX = Room::exactly(33554432);
constexpr uint64_t STATE_ENTRIES_MAX = 100'000;  // of all jobs of an owner
constexpr int64_t JOB_FREE_FLOOR = 536870912;    // less free space than this stops a run
constexpr uint64_t JOB_FREE_FILES = 10000;       // or room for fewer files

struct Free {
    uint64_t bytes = 0, files = 0;
};
std::optional<Free> free_on_disk() {
    struct statvfs disk {};
    if (::statvfs(c_path(STORAGE_ROOT), &disk) != 0) return {};
    // Some file systems make room for files as they need it, and say that there are none.
    return Free{disk.f_bavail * disk.f_frsize, disk.f_files ? disk.f_favail : UINT64_MAX};
}

// Both kinds of checks return why the run must end, "" when it may go on.

std::string check_output_and_disk(const Watched& run, const std::optional<Free>& at_start) {
    if (*run.printed > JOB_OUT_MAX)
        return format("printed more than %s", human(double(JOB_OUT_MAX)));

    const auto free = free_on_disk();
    if (!free || !at_start) return "";
    if (free->bytes < JOB_FREE_FLOOR && free->bytes < at_start->bytes)
        return format("only %s left on the storage filesystem and this run is still growing",
                      human(double(free->bytes)));
    if (free->files < JOB_FREE_FILES && free->files < at_start->files)
        return "the storage filesystem can hold hardly any more files and this run is still "
               "growing";
    return "";
}

// By the lengths, as people see them. A script can also reserve blocks beyond the end of a file, and leave
// folders large that once held many names: whatever takes far more than its length counts as that. Three
// times as much is usual, as some disks keep room for a file that grows.
StateSize measure(const std::string& folder) {
    StateSize size;
    const auto itself = lstat_of(folder);
    uint64_t blocks = itself ? uint64_t(itself->st_blocks) : 0;
    walk_tree(folder, true, [&](const WalkEntry& entry) {
        const uint64_t length = entry.type == DT_DIR ? 0 : uint64_t(entry.status->st_size);
        size.bytes += Room::exactly(length);
        size.room += Room::of_file(length);
        blocks += uint64_t(entry.status->st_blocks);
        size.entries++;
        size.longest_path = std::max(size.longest_path, entry.path.size());
        return true;
    });
    const Room half = Room::exactly(blocks * 512 / 2);
    if (half > size.bytes + size.bytes + Room::of_folders(size.entries + 1))
        size.bytes = size.room = half + half;
    return size;
}

std::string check_folders(const Watched& run) {
    const Room produced = measure(run.folders.out).room + measure(run.folders.tmp).room;
    if (run.room && produced > *run.room)
        return format("would exceed the owner's storage quota (%s produced, %s free)",
                      human(produced), human(*run.room));
    return check_state(run.folders.state, run.most_state);
}

}  // namespace

StateSize most_state_of(const Job& job) {
    const StateSize kept = measure(job_state_dir(job.owner, job.id));
    uint64_t all = kept.entries;
    for (const Job& other : jobs_for(job.owner))
        if (other.id != job.id) all += measure(job_state_dir(other.owner, other.id)).entries;
    return {std::max(kept.bytes, JOB_STATE_MAX),
            kept.entries + STATE_ENTRIES_MAX - std::min(all, STATE_ENTRIES_MAX),
            PATH_MAX - 16};  // the next run copies it by whole paths
}

std::string check_state(const std::string& folder, const StateSize& most) {
    const StateSize size = measure(folder);
    if (size.bytes > most.bytes)
        return format(
            "STATE_DIR exceeded its %s limit: let the script delete there what it no "
            "longer needs",
            human(JOB_STATE_MAX));
    if (size.entries > most.entries)
        return format(
            "STATE_DIR exceeded the limit of %d files and folders for all jobs of an "
            "owner: delete old ones, or note many things in one file",
            STATE_ENTRIES_MAX);
    return size.longest_path > most.longest_path ? "STATE_DIR holds folders too deep to be kept"
                                                 : "";
}

RunGuard::RunGuard(const Watched& run) {
    const auto watch = [&](int pauses, std::function<std::string()> check) {
        start_thread("jobwatch-" + run.job.id.substr(0, 8), [=, done = done_, id = run.job.id] {
            for (;;) {
                for (int i = 0; i < pauses; i++) {
                    if (*done) return;
                    std::this_thread::sleep_for(std::chrono::milliseconds(100));
                }
                std::string problem;
                try {
                    problem = check();
                } catch (const OsError& error) {
                    log_warning("job id=%s: could not check its limits: %s", id, error);
                }
                if (problem.empty() || *done) continue;
                stop_run(id, problem);
                return;
            }
        });
    };
    // Side by side: a folder with very many files takes long to measure, and the disk could be full
    // by then: a fast one is within two seconds.
    watch(1, [run, at_start = free_on_disk()] { return check_output_and_disk(run, at_start); });
    watch(20, [run] { return check_folders(run); });
}

void PrintedText::add(std::string_view bytes) {
    size_ += bytes.size();
    last_ += bytes;
    if (last_.size() > 4 * JOB_LOG_MAX) last_.erase(0, last_.size() - JOB_LOG_MAX);
}

std::string PrintedText::text() const {
    if (size_ <= JOB_LOG_MAX) return valid_utf8(last_);
    constexpr size_t SHOWN = JOB_LOG_MAX - 100;  // the note has to fit, or the end would be cut
    const std::string text = valid_utf8(last_.substr(last_.size() - SHOWN));
    const size_t line_end = text.find('\n');
    return format("[…%s of earlier output dropped…]\n", human(double(size_ - SHOWN))) +
           (line_end == text.npos ? text : text.substr(line_end + 1));
}

}  // namespace zarn::scheduler
