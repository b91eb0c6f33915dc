#include "scheduler/units.h"

#include <cctype>

#include "core/constants.h"
#include "platform/log.h"
#include "platform/process.h"
#include "platform/text.h"

namespace zarn::scheduler {
namespace {

using std::chrono::seconds;

// The output, or "" when the service manager can't be asked.
std::string systemctl(std::vector<std::string> words) {
    words.insert(words.begin(), "systemctl");
    try {
        return trim(run(words, {.timeout = seconds(20)}).out);
    } catch (const OsError&) {
        return "";
    } catch (const TimeoutError& error) {
        log_warning("scheduler: %s", error);
        return "";
    }
}

}  // namespace

std::string unit_name(const std::string& job_id, double started) {
    constexpr size_t LONGEST = 16;
    std::string id;
    for (const char c : job_id)
        if (std::isalnum(static_cast<unsigned char>(c)) && id.size() < LONGEST) id += c;
    return format("%s-%s-%d", JOB_USER, id, int64_t(started));
}

void unit_stop(const std::string& unit) {
    // At once, and not first by a signal that a script can ignore.
    systemctl({"kill", "--signal=SIGKILL", unit});
    systemctl({"stop", unit});
}

std::string unit_result(const std::string& unit) {
    const std::string result = systemctl({"show", unit, "-p", "Result", "--value"});
    systemctl({"reset-failed", unit});
    return result;
}

std::vector<std::string> running_units() {
    std::vector<std::string> units;
    const std::string pattern = std::string(JOB_USER) + "-*.service";
    for (const auto& line :
         split(systemctl({"list-units", "--all", "--plain", "--no-legend", pattern}), "\n"))
        if (const auto words = split_words(line); !words.empty()) units.push_back(words[0]);
    return units;
}

}  // namespace zarn::scheduler
