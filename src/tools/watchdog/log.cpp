#include "log.h"

#include <fcntl.h>

#include "platform/clock.h"
#include "platform/files.h"

namespace zarn {

void logline(const std::string& message) {
    const std::string time = local_time(now(), "%Y-%m-%d %H:%M:%S").value_or("");
    try {
        const Fd log = open_file("/var/log/zarn-watchdog.log", O_WRONLY | O_APPEND | O_CREAT, 0666);
        write_all(log.get(), time + "  " + message + "\n");
    } catch (const OsError&) {
    }
}

}  // namespace zarn
