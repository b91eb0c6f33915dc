// What a run may use up while it runs, beyond what the service manager can limit.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "platform/room.h"
#include "scheduler/jobs.h"
#include "scheduler/runs.h"
#include "scheduler/sandbox.h"

namespace zarn::scheduler {

// What lies in STATE_DIR, which a job keeps from run to run, or in another folder of its run.
struct StateSize {
    Room bytes;            // that it takes of the disk
    uint64_t entries = 0;  // files and folders: empty ones take the disk's places, too
    size_t longest_path = 0;
    Room room;  // that it would take of a quota
};
// What a run of that job may leave. All jobs of its owner share the entries. What is over a limit already
// may stay, and not grow.
StateSize most_state_of(const Job& job);
// Why a run has to end for what lies in that folder, "" when it may go on.
std::string check_state(const std::string& folder, const StateSize& most);

// The last of what a run prints.
class PrintedText {
  public:
    void add(std::string_view bytes);
    // From the start of a line, with a note of what is missing.
    std::string text() const;

  private:
    std::string last_;
    uint64_t size_ = 0;
};

struct Watched {
    Job job;
    RunFolders folders;
    std::shared_ptr<std::atomic<uint64_t>> printed;
    StateSize most_state;
    std::optional<Room> room;  // left in the owner's quota when the run began
};

// Stops the run as soon as it prints too much, fills its folders beyond their limits or takes the
// last of the disk. Ends with this object, or a moment later.
class RunGuard {
  public:
    explicit RunGuard(const Watched& run);
    ~RunGuard() { *done_ = true; }
    RunGuard(const RunGuard&) = delete;

  private:
    std::shared_ptr<std::atomic<bool>> done_ = std::make_shared<std::atomic<bool>>(false);
};

}  // namespace zarn::scheduler
