#include "platform/threads.h"

#include <pthread.h>

#include <thread>

#include "platform/log.h"

namespace zarn {

void start_thread(const std::string& name, std::function<void()> work) {
    std::thread([name, work = std::move(work)] {
        pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
        try {
            work();
        } catch (...) {
            log_exception("thread %s ended", name);
        }
    }).detach();
}

}  // namespace zarn
