// Background threads end with the process; whatever escapes one is logged with its name.
#pragma once

#include <chrono>
#include <functional>
#include <string>

namespace zarn {

void start_thread(const std::string& name, std::function<void()> work);

// Does it now and after each pause, for as long as the program runs, whatever goes wrong.
void start_watch(const std::string& name, std::chrono::seconds pause, void (*look)());

// Waits for the work, but no longer than that: then it goes on behind.
void start_and_wait(const std::string& name, std::function<void()> work,
                    std::chrono::seconds at_most);

}  // namespace zarn
