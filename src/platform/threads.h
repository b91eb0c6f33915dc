// Background threads end with the process; whatever escapes one is logged with its name.
#pragma once

#include <chrono>
#include <functional>
#include <string>

namespace zarn {

void start_thread(const std::string& name, std::function<void()> work);

// Waits for the work, but no longer than that: then it goes on behind.
void start_and_wait(const std::string& name, std::function<void()> work,
                    std::chrono::seconds at_most);

}  // namespace zarn
