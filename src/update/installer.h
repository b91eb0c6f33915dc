// Installs the newest release and restarts the panel. One run at a time, on a thread of its own;
// the update page follows its progress.
#pragma once

#include <string>

namespace zarn::update {

struct Progress {
    std::string state = "idle";  // downloading, verifying, applying, restarting, error
    std::string step, error;     // as shown
    int pct = 0;
    std::string target;  // the version that is being installed
};
Progress update_progress();

// Returns at once when a run is under way. Failures end up in the progress and in the log.
void do_self_update();
void start_self_update();  // in the background

}  // namespace zarn::update
