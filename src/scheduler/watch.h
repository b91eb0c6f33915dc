// What a run may use up while it runs, beyond what the service manager can limit.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "scheduler/jobs.h"

namespace zarn::scheduler {

constexpr int64_t JOB_STATE_MAX = 33554432;

struct Watched {
    Job job;
    std::string run_folder, state_folder;
    std::string out_log, err_log;
    std::optional<uint64_t> room;  // left in the owner's quota when the run began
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

// The last `limit` bytes of a log as text, from the start of a line, with a note of what is
// missing.
std::string tail_text(const std::string& path, int64_t limit);

}  // namespace zarn::scheduler
