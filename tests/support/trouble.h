// What a test can't wait for: time that passes, and a system that refuses.
#pragma once

namespace zarn::testing {

// Sets this program's clocks ahead; back again with a negative number.
void pass_time(int seconds);
// What the clock on the wall is ahead of the right time, or behind it.
void set_clock_ahead(int seconds);

// From now on a system call fails on this thread and in programs that it starts. Calls whose first
// argument is `spared` still work.
void refuse_call(long number, int error, int spared = -1);

}  // namespace zarn::testing
