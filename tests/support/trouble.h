// What a test can't wait for: time that passes, a system that refuses, a power cut.
#pragma once

#include <functional>
#include <string>

#include "platform/files.h"

namespace zarn::testing {

// Sets this program's clocks ahead; back again with a negative number.
void pass_time(int seconds);
// What the clock on the wall is ahead of the right time, or behind it.
void set_clock_ahead(int seconds);

// From now on a system call fails on this thread and in programs that it starts. Calls whose first
// argument is `spared` still work.
void refuse_call(long number, int error, int spared = -1);

// From now on nobody can write below a folder, until umount2(folder, MNT_DETACH).
void make_read_only(const std::string& folder);

// Does that in a process which ends before its system call of that number, as a power cut would end
// it. False when it came to its end before.
bool cut_short(int call, const std::function<void()>& work);

// Covers a folder with a file system that never answers.
class DeadServer {
  public:
    explicit DeadServer(std::string folder);
    ~DeadServer();
    DeadServer(const DeadServer&) = delete;

  private:
    const std::string folder_;
    const Fd connection_;  // its end frees those who wait
};
void watch_disks_for(int seconds);  // as the panel does, while that much time passes

}  // namespace zarn::testing
