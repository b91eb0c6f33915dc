// How the files that a run made reach the storage of its owner.
#pragma once

#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

#include "platform/room.h"
#include "scheduler/jobs.h"

namespace zarn::scheduler {

// The owner's storage has no room. A run that can't begin for that is skipped, and no failure.
struct QuotaExceeded : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// When it is missing and there is room for it. ValueError for a place that the owner may not use.
void make_output_folder(const Job& job, const std::optional<Room>& room);

struct Delivered {
    int files = 0;
    std::vector<std::string> first;  // the names of some: all could fill the memory
};
// Moves every regular file below `produced` there, with its folders. Nothing is moved unless there is room
// for all of them.
Delivered publish_outputs(const Job& job, const std::string& produced);

}  // namespace zarn::scheduler
