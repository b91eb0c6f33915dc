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

constexpr Room JOB_STATE_MAX = Room::exactly(33554432);
std::string state_exceeded();  // for people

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
    Room most_state;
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
