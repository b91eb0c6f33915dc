#include "host/privileged.h"

#include <fcntl.h>

#include "platform/crypto.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/text.h"

namespace zarn::host {
namespace {

using Command = std::vector<std::string>;

// The program alone isn't enough: it needs the manager it talks to.
bool has_service_manager() {
    return exists("/run/systemd/system") && !find_program("systemd-run").empty();
}

RunResult run_unit(const std::string& kind, const Command& options, const Command& command,
                   const RunOptions& run_options) {
    if (!has_service_manager()) return run(command, run_options);
    const std::string unit = kind + hex(random_bytes(4));
    Command whole{"systemd-run", "--quiet"};
    whole.insert(whole.end(), options.begin(), options.end());
    whole.push_back("--unit=" + unit);
    whole.insert(whole.end(), command.begin(), command.end());
    try {
        return run(whole, run_options);
    } catch (const TimeoutError&) {
        // Only the waiting has ended. A command that goes on could meet the next one on its disk.
        try {
            run({"systemctl", "kill", "--signal=KILL", unit},
                {.timeout = std::chrono::seconds(10)});
        } catch (const std::exception& error) {
            log_warning("%s could not be ended: %s", unit, error);
        }
        throw;
    }
}

// "net.ipv4.ip_forward" is net/ipv4/ip_forward; "eth0/5" in between is the interface eth0.5.
std::string parameter_file(std::string key) {
    for (char& c : key) c = c == '.' ? '/' : c == '/' ? '.' : c;
    return "/proc/sys/" + key;
}

}  // namespace

RunResult run_priv(const Command& command, std::chrono::seconds timeout) {
    return run_unit("zarn-priv-", {"--wait", "--collect", "--service-type=oneshot"}, command,
                    {.timeout = timeout});
}

std::optional<std::string> failure_of(const Command& command, const RunOptions& options) try {
    const RunResult result = run(command, options);
    if (result.ok()) return {};
    const std::string said = trim(result.err);
    return said.empty() ? "unknown error" : said;
} catch (const std::runtime_error& error) {
    return error.what();
}

RunResult disk_priv(const Command& command, const std::string& input,
                    std::chrono::seconds timeout) {
    return run_unit("zarn-disk-", {"--pipe", "--wait", "--collect"}, command,
                    {.input = input, .timeout = timeout});
}

void sysctl_set(const std::vector<std::pair<std::string, std::string>>& values) {
    if (has_service_manager()) {
        Command command{"/sbin/sysctl", "-e", "-w"};
        for (const auto& [key, value] : values) command.push_back(key + "=" + value);
        try {
            if (run_priv(command).ok()) return;
        } catch (const std::exception& error) {
            log_warning("sysctl: %s", error);
        }
    }
    std::string failure;
    for (const auto& [key, value] : values) {
        try {
            write_all(open_file(parameter_file(key), O_WRONLY).get(), value);
        } catch (const OsError& error) {
            failure = error.what();
        }
    }
    if (!failure.empty()) throw ValueError(failure);
}

}  // namespace zarn::host
