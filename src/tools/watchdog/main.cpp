// One look at the panel's service, every minute. The third failed look in a row acts: an update
// that isn't finished yet is taken back, otherwise the service is restarted.
#include <fcntl.h>
#include <unistd.h>

#include <cmath>
#include <cstdlib>

#include "../companion.h"
#include "log.h"
#include "platform/files.h"
#include "platform/json.h"
#include "platform/text.h"
#include "rollback.h"
#include "service.h"

namespace zarn {
namespace {

constexpr int GRACE_FAILS = 3;

// In memory: holds the state while the panel's disk can't be written, or no count would reach three.
constexpr const char* SPARE_STATE = "/run/zarn-watchdog.json";

// In place, for which even a full disk has room, and without a word when it fails: the service
// still has to be looked after.
bool save(const std::string& file, const json& value) {
    try {
        write_all(open_file(file, O_WRONLY | O_CREAT | O_TRUNC, 0666).get(), dump_json(value));
        return true;
    } catch (const OsError&) {
        return false;
    }
}

// What can't be counted counts as 0: one bad file must not end every later look.
json one_more(const json& fails) {
    if (auto whole = fails.if_int64(); whole && *whole < INT64_MAX) return *whole + 1;
    if (auto real = fails.if_double(); real && std::isfinite(*real)) return *real + 1;
    return fails == json(true) ? 2 : 1;
}

int check() {
    const char* chosen = std::getenv("QUENLO_DIR");
    const std::string data = chosen ? chosen : "/etc/quenlo";
    const std::string state_file = join_path(data, "watchdog_state.json");
    const std::string marker_file = join_path(data, "update_pending.json");

    json state = read_json(SPARE_STATE);
    if (!state.is_object()) state = read_json(state_file);
    if (!state.is_object()) state = json_object();
    json& fails = state.get_object()["fails"];
    const auto count = [&](const json& number) {
        fails = number;
        if (save(state_file, state))
            ::unlink(SPARE_STATE);
        else
            save(SPARE_STATE, state);
    };

    if (healthy()) {
        if (truthy(fails)) count(0);
        return 0;
    }
    count(one_more(fails));
    if (real_of(fails) < GRACE_FAILS) return 0;

    logline(format("service unhealthy for %d checks; acting", fails));
    const json marker = read_json(marker_file);
    if (!truthy(marker) || !rollback(marker, marker_file)) restart();
    count(0);
    return 0;
}

}  // namespace
}  // namespace zarn

int main(int argc, char** argv) {
    return zarn::run_companion("zarn-watchdog", argc, argv, [](auto&) { return zarn::check(); });
}
