#include "service.h"

#include <cstdio>

#include "http_status.h"
#include "log.h"
#include "platform/process.h"
#include "platform/text.h"

namespace zarn {
namespace {

using namespace std::chrono_literals;

constexpr const char* SERVICE = "quenlo";
constexpr int PROBE_TIMEOUT = 5;

// Not when the service manager hangs or can't be reached: then nobody knows, and the panel's answer
// decides.
bool is_stopped() {
    constexpr int NOT_ACTIVE = 3;
    try {
        const auto answer = run({"systemctl", "is-active", "--quiet", SERVICE}, {.timeout = 30s});
        return answer.status == NOT_ACTIVE;
    } catch (const std::exception&) {
        return false;
    }
}

bool responds() {
    try {
        return http_status("127.0.0.1:8000", "/healthz", PROBE_TIMEOUT) == 200;
    } catch (const std::exception&) {
        return false;
    }
}

}  // namespace

bool healthy() {
    return !is_stopped() && responds();
}

void restart() {
    try {
        const auto result = run({"systemctl", "restart", SERVICE}, {.timeout = 60s});
        std::fputs(result.err.c_str(), stderr);  // to the journal, where such things are looked for
    } catch (const std::exception& error) {
        logline(format("restart failed: %s", error));
    }
}

}  // namespace zarn
