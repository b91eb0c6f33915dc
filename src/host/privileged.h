// Commands that change the host itself. Where the service manager runs, each is a short-lived unit
// of its own, outside the panel's limits; elsewhere it runs as any other program.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/process.h"

namespace zarn::host {

// After the time-out comes a TimeoutError and the command is ended. Of a unit only the exit status
// comes back: what the command itself writes is in the host's journal.
RunResult run_priv(const std::vector<std::string>& command,
                   std::chrono::seconds timeout = std::chrono::seconds(30));

// Why a program of the host didn't do its work: it refused, is missing or hung. Nothing when it did.
std::optional<std::string> failure_of(const std::vector<std::string>& command,
                                      const RunOptions& options);

// For disks: with standard input, and with the command's own output.
RunResult disk_priv(const std::vector<std::string>& command, const std::string& input = "",
                    std::chrono::seconds timeout = std::chrono::seconds(120));

// Sets kernel parameters of the running system, {{"net.ipv4.tcp_timestamps", "0"}}; a dot inside an
// interface's name is written as "/". When one can't be set, the others are, and it throws a
// ValueError with the reason.
void sysctl_set(const std::vector<std::pair<std::string, std::string>>& values);

}  // namespace zarn::host
