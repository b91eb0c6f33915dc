/*
 * Measures how busy the host is and returns it as one JSON object. Two readings of the kernel's
 * processor counters, a quarter of a second apart, give each core's share of work; memory, load
 * averages and the local time are read once, after them. The parsers work on plain text and keep
 * no state. A kernel file that can't be read counts as empty text and leads to empty or zero
 * figures, whereas a processor line that is too short throws.
 */
#include "reports/system_stats.h"

#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <thread>

#include "core/show.h"
#include "host/clock.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/text.h"

namespace zarn::reports {
namespace {

std::string kernel_file(const char* path) {
    try {
        return read_file(path);
    } catch (const OsError&) {
        return "";  // the page then shows no figures of its kind
    }
}

// Halves go to the even neighbour in the default rounding mode: 0.125 at two decimals becomes
// 0.12.
double rounded(double number, int decimals) {
    const double scale = std::pow(10, decimals);
    return std::nearbyint(number * scale) / scale;
}

}  // namespace

std::map<int, CoreTimes> read_cpu_stat(std::string_view text) {
    std::map<int, CoreTimes> cores;
    for (const std::string& line : split(text, "\n")) {
        // The line "cpu" without a number sums up all cores and is skipped, as its fourth
        // character is a space. The size is checked before that character is read.
        if (!line.starts_with("cpu") || line.size() < 4 || line[3] < '0' || line[3] > '9') continue;
        const auto words = split_words(line);
        // Word 4 is the idle time; without it no share could be worked out.
        if (words.size() < 5) throw ValueError("unknown form of processor times: " + line);
        CoreTimes times;
        // Word 0 is the core's name. For "cpu0 100 0 50 800 50" the total is 1000 and the idle
        // time 850. A word that isn't a number counts as 0.
        for (size_t i = 1; i < words.size(); i++) {
            const int64_t ticks = parse_int(words[i]).value_or(0);
            times.total += ticks;
            if (i == 4 || i == 5) times.idle += ticks;  // waiting for a disk is no work either
        }
        cores[int(parse_int(words[0].substr(3)).value_or(0))] = times;
    }
    return cores;
}

// The result follows the cores of the first reading in rising order, so a position isn't always a
// core's number: cores 0 and 2 land at 0 and 1. A core that appears only in the second reading is
// left out.
std::vector<double> cpu_per_core(const std::map<int, CoreTimes>& before,
                                 const std::map<int, CoreTimes>& after) {
    std::vector<double> busy;
    for (const auto& [number, first] : before) {
        const auto second = after.find(number);
        // A core that has gone by the second reading is compared with itself, which gives a total
        // of 0 and so 0 per cent.
        const CoreTimes& last = second == after.end() ? first : second->second;
        const int64_t total = last.total - first.total, idle = last.idle - first.idle;
        // If the total grew by 25 ticks and the idle time by 20, the core was busy for 20.0 per
        // cent. No growth would mean a division by zero, hence the first case. The clamp is for
        // idle counters that run backwards, which the kernel's disk waiting time can do.
        busy.push_back(
            total <= 0
                ? 0
                : rounded(std::clamp(100.0 * double(total - idle) / double(total), 0.0, 100.0), 1));
    }
    return busy;
}

json_object mem_info(std::string_view text) {
    std::map<std::string, int64_t> bytes;
    for (const std::string& line : split(text, "\n")) {
        const size_t colon = line.find(':');
        const auto words = split_words(colon == line.npos ? "" : line.substr(colon + 1));
        // The kernel gives these figures in units of 1024 bytes. Lines without a colon or a value
        // are passed over.
        if (!words.empty()) bytes[line.substr(0, colon)] = parse_int(words[0]).value_or(0) * 1024;
    }
    const int64_t total = bytes["MemTotal"];
    // Asks with contains() first, because [] would create the entry with 0. MemFree leaves out the
    // cache that could be given back, so with it more memory seems used.
    const int64_t available =
        bytes.contains("MemAvailable") ? bytes["MemAvailable"] : bytes["MemFree"];
    // Never below 0, even if more is reported available than there is. With 8 GiB in total and 6
    // available, 2 are used, or 25.0 per cent.
    const int64_t used = std::max<int64_t>(0, total - available);
    return {{"total", total},
            {"avail", available},
            {"used", used},
            {"pct", total ? rounded(100.0 * double(used) / double(total), 1) : 0.0},
            {"total_h", human(double(total))},
            {"used_h", human(double(used))},
            {"avail_h", human(double(available))}};
}

json_object system_stats() {
    const auto before = read_cpu_stat(kernel_file("/proc/stat"));
    std::this_thread::sleep_for(std::chrono::milliseconds(250));
    const auto cores = cpu_per_core(before, read_cpu_stat(kernel_file("/proc/stat")));

    double load[3] = {};
    // On failure or with fewer than three values all are set to 0, so that no half-filled set is
    // shown.
    if (getloadavg(load, 3) != 3) std::fill_n(load, 3, 0.0);
    // sysconf() gives -1 when it doesn't know; the floor of 1 keeps the division for load_pct
    // sound.
    const auto processors =
        cores.empty() ? std::max<int64_t>(1, sysconf(_SC_NPROCESSORS_ONLN)) : int64_t(cores.size());
    // load_pct is the one-minute load for each processor, capped at 100: a load of 3 on 4
    // processors gives 75.0, a load of 6 gives 100.
    return {{"mem", mem_info(kernel_file("/proc/meminfo"))},
            {"cores", json_array(cores.begin(), cores.end())},
            {"ncpu", processors},
            {"load", {rounded(load[0], 2), rounded(load[1], 2), rounded(load[2], 2)}},
            {"load_pct", rounded(std::min(100.0, 100.0 * load[0] / double(processors)), 1)},
            {"time", local_time(now(), "%Y-%m-%d %H:%M:%S").value_or("")},
            {"tz", host::current_timezone()}};
}

}  // namespace zarn::reports
