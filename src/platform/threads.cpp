#include "platform/threads.h"

#include <pthread.h>

#include <future>
#include <memory>
#include <thread>

#include "platform/log.h"

namespace zarn {

void start_thread(const std::string& name, std::function<void()> work) {
    std::thread thread([name, work = std::move(work)] {
        try {
            work();
        } catch (...) {
            log_exception("thread %s ended", name);
        }
    });
    pthread_setname_np(thread.native_handle(), name.substr(0, 15).c_str());
    thread.detach();
}

void start_watch(const std::string& name, std::chrono::seconds pause, void (*look)()) {
    start_thread(name, [=] {
        for (;; std::this_thread::sleep_for(pause)) try {
                look();
            } catch (...) {
                log_exception("%s failed", name);
            }
    });
}

void start_and_wait(const std::string& name, std::function<void()> work,
                    std::chrono::seconds at_most) {
    auto end = std::make_shared<std::promise<void>>();  // broken when the work throws
    std::future<void> ended = end->get_future();
    start_thread(name, [end = std::move(end), work = std::move(work)]() mutable {
        const auto last = std::move(end);
        work();
        last->set_value();
    });
    ended.wait_for(at_most);
}

}  // namespace zarn
