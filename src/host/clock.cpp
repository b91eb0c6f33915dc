#include "host/clock.h"

#include <dirent.h>

#include <algorithm>
#include <functional>
#include <future>

#include "core/settings.h"
#include "core/texts.h"
#include "host/privileged.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/fixed_texts.h"
#include "platform/log.h"
#include "platform/process.h"
#include "platform/sntp.h"
#include "platform/text.h"
#include "platform/tree.h"

namespace zarn::host {
namespace {

constexpr const char* ZONEINFO_DIR = "/usr/share/zoneinfo";
constexpr TextSet TZ_AREAS{"Africa",    "America", "Antarctica", "Arctic",  "Asia", "Atlantic",
                           "Australia", "Europe",  "Indian",     "Pacific", "Etc"};

constexpr const char* NTP_HEADER = "# Managed by ZarnStorage — edit under Settings > Time & date.";
const std::string FORMER_CONF = std::string(NTP_CONF) + ".bak";  // from before the panel's
constexpr const char* LOCALTIME = "/etc/localtime";
constexpr const char* TIMEZONE = "/etc/timezone";
using std::chrono::seconds;

std::map<std::string, std::vector<std::string>> read_zones() {
    std::map<std::string, std::vector<std::string>> areas;
    for (std::string_view area : TZ_AREAS) {
        const std::string folder = join_path(ZONEINFO_DIR, area);
        if (!is_folder(folder)) continue;
        std::vector<std::string> locations;
        walk_tree(real_path(folder), false, [&](const WalkEntry& entry) {
            const std::string name(entry.path);
            if (entry.type != DT_DIR && is_file(join_path(folder, name))) locations.push_back(name);
            return true;
        });
        std::ranges::sort(locations);
        if (!locations.empty()) areas[std::string(area)] = std::move(locations);
    }
    return areas;
}

bool valid_timezone(const std::string& name) {
    const size_t slash = name.find('/');
    return slash != name.npos && name.find("..") == name.npos && name.find('\0') == name.npos &&
           TZ_AREAS.contains(name.substr(0, slash)) && is_file(join_path(ZONEINFO_DIR, name));
}

// The setting says what the host does, also when one of them can't be changed.
void change_host(Setting setting, const json& value, const std::function<void()>& work) {
    const json former = CONFIG.get(setting);
    save_config({{setting, value}});
    try {
        work();
    } catch (...) {
        save_config({{setting, former}});
        throw;
    }
}

// False when it refuses, or hangs.
bool timedatectl_sets(const std::string& zone) {
    try {
        return run({"timedatectl", "set-timezone", zone}, {.timeout = seconds(10)}).ok();
    } catch (const TimeoutError& error) {
        log_warning("time zone: %s", error);
        return false;
    }
}

}  // namespace

const std::map<std::string, std::vector<std::string>>& tz_list() {
    static const auto& zones = *new auto(read_zones());
    return zones;
}

std::string current_timezone() {
    const std::string zones = std::string(ZONEINFO_DIR) + "/", file = real_path(LOCALTIME);
    if (file.starts_with(zones)) return file.substr(zones.size());
    const std::string named = is_file(TIMEZONE) ? trim(read_file(TIMEZONE)) : "";
    if (valid_timezone(named)) return named;
    const std::string stored = CONFIG.text("timezone");
    return stored.empty() ? "UTC" : stored;
}

void set_system_timezone(const std::string& name) {
    if (!valid_timezone(name)) throw ValueError(t("tz_invalid"));
    change_host("timezone", json(name), [&] {
        try {
            if (timedatectl_sets(name)) return;
            replace_link(LOCALTIME, join_path(ZONEINFO_DIR, name));
            replace_file(TIMEZONE, name + "\n");
        } catch (const std::runtime_error& error) {
            throw ValueError(format("%s (%s)", t("tz_invalid"), error));
        }
    });
}

void apply_time_zone_at_boot() {
    const std::string stored = CONFIG.text("timezone");
    if (stored.empty() || real_path(LOCALTIME) == real_path(join_path(ZONEINFO_DIR, stored)))
        return;
    log_warning("time zone: applying %s of the settings", stored);
    set_system_timezone(stored);
}

NtpStatus ntp_status() {
    NtpStatus status{.time = local_time(now(), "%Y-%m-%d %H:%M:%S").value_or("")};
    try {
        status.active =
            run({"systemctl", "is-active", "--quiet", "openntpd"}, {.timeout = seconds(3)}).ok();
        if (!status.active) return status;
        const auto report = run({"ntpctl", "-s", "status"}, {.timeout = seconds(3)});
        const std::string text = trim(report.out);
        if (report.ok()) status.detail = text.substr(0, text.find('\n'));
        status.synced = status.detail.find("clock synced") != std::string::npos;
    } catch (const std::exception& error) {
        log_warning("ntp: %s", error);
    }
    return status;
}

std::vector<std::string> current_ntp_servers() {
    return configured_servers(NTP_CONF);
}

std::vector<std::string> silent_ntp_servers(const std::vector<std::string>& hosts) {
    std::vector<std::future<bool>> answers;  // side by side: each may take seconds to stay silent
    for (const std::string& host : hosts)
        answers.push_back(std::async(std::launch::async, [host] {
            return ntp_time(host, {.timeout = seconds(3), .only_reachable = true}).has_value();
        }));
    std::vector<std::string> silent;
    for (size_t i = 0; i < hosts.size(); i++)
        if (!answers[i].get()) silent.push_back(hosts[i]);
    return silent;
}

void set_ntp_servers(const std::vector<std::string>& hosts) {
    std::string text =
        format("%s\n# One NTP source per line ('servers' expands DNS pools).\n", NTP_HEADER);
    for (const std::string& host : hosts) text += "servers " + host + "\n";
    change_host("ntp_servers", json_array(hosts.begin(), hosts.end()), [&] {
        try {
            make_folders(parent_path(NTP_CONF));
            if (exists(NTP_CONF)) replace_file(FORMER_CONF, read_file(NTP_CONF));
            replace_file(NTP_CONF, text);
        } catch (const OsError& error) {
            throw ValueError(format("Could not write %s: %s", NTP_CONF, error));
        }
    });
    // They count from here on, at the latest from the next start.
    if (const auto why = failure_of({"systemctl", "restart", "openntpd"}, {.timeout = seconds(30)}))
        throw ValueError("Saved, but openntpd restart failed: " + *why);
}

void apply_ntp_servers_at_boot() {
    const auto hosts = texts_in(CONFIG.get("ntp_servers"));
    if (hosts.empty()) return;
    const bool ours = exists(NTP_CONF) && read_file(NTP_CONF).starts_with(NTP_HEADER);
    if (!ours && exists(FORMER_CONF)) return;  // the host's administrator has written his own since
    if (hosts == current_ntp_servers()) return;
    log_warning("ntp: applying the time servers of the settings");
    set_ntp_servers(hosts);
}

void ntp_force_sync() {
    if (const auto why =
            failure_of({"systemctl", "start", "zarn-ntp-sync.service"}, {.timeout = seconds(30)})) {
        log_warning("ntp: %s", *why);
        throw ValueError(t("ntp_sync_fail"));
    }
}

}  // namespace zarn::host
