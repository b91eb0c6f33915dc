#include "platform/log.h"

#include <cxxabi.h>
#include <fcntl.h>

#include <atomic>
#include <cstdlib>
#include <mutex>

#include "platform/clock.h"
#include "platform/files.h"
#include "platform/throw_sites.h"

namespace zarn {
namespace {

struct Log {
    std::mutex lock;
    LogSetup setup;
    Fd file;
};

// Never destroyed: background threads log until the process is gone.
Log& the_log() {
    static Log& log = *new Log;
    return log;
}
std::atomic<bool> enabled = true;

void open_file(Log& log) {
    log.file = Fd(::open(log.setup.file.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0644));
}

void rotate(Log& log) {
    auto old = [&](int n) { return n ? log.setup.file + "." + std::to_string(n) : log.setup.file; };
    for (int n = log.setup.old_files; n > 0; n--) ::rename(old(n - 1).c_str(), old(n).c_str());
    open_file(log);
}

bool write_line(int fd, std::string_view line) try {
    write_all(fd, line);
    return true;
} catch (const OsError&) {
    return false;
}

}  // namespace

void open_log(const LogSetup& setup) {
    Log& log = the_log();
    std::lock_guard lock(log.lock);
    log.setup = setup;
    if (!setup.file.empty()) open_file(log);
    if (!log.file) log.setup.file.clear();
}

void set_logging(bool on) {
    enabled = on;
}
bool logging_on() {
    return enabled;
}

void write_log(const char* level, const std::string& message, const std::string& detail) {
    if (!enabled) return;
    double time = now();
    Log& log = the_log();
    std::string line = local_time(time, "%Y-%m-%d %H:%M:%S").value_or("") +
                       format(",%03d ", int((time - double(int64_t(time))) * 1000)) +
                       log.setup.name + " " + level + " " + one_line(message) + "\n";
    if (!detail.empty()) line += "  " + one_line(detail) + "\n";
    std::lock_guard lock(log.lock);
    write_line(2, line);
    if (log.setup.file.empty()) return;
    if (!log.file) open_file(log);  // it couldn't be opened again after the last rotation
    struct stat status {};          // asked each time: somebody may have emptied the file
    fstat(log.file.get(), &status);
    if (!status.st_nlink) open_file(log);  // or deleted it
    if (uint64_t(status.st_size) + line.size() >= log.setup.max_bytes) rotate(log);
    if (!log.file || !write_line(log.file.get(), line))
        write_line(2, "the log file can't be written\n");
}

std::string (*tell_place_of)(const void* exception) = nullptr;

std::string describe_exception() {
    try {
        throw;
    } catch (const std::exception& error) {
        int status = 0;
        char* name = abi::__cxa_demangle(typeid(error).name(), nullptr, nullptr, &status);
        std::string text =
            (status == 0 ? name : typeid(error).name()) + std::string(": ") + error.what();
        std::free(name);
        const std::string place =
            tell_place_of ? tell_place_of(dynamic_cast<const void*>(&error)) : "";
        return place.empty() ? text : text + " in " + place;
    } catch (...) {
        return "an exception of unknown type";
    }
}

}  // namespace zarn
