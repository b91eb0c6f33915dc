// The host's clock: its time zone, and the servers that openntpd keeps it right with.
#pragma once

#include <map>
#include <string>
#include <vector>

namespace zarn::host {

// The locations of each area, "Argentina/Buenos_Aires" below "America". Read once.
const std::map<std::string, std::vector<std::string>>& tz_list();
std::string current_timezone();  // "Europe/Bucharest"; "UTC" when the host doesn't say
// The panel follows it at once. A ValueError for a name that is none, or when the host doesn't.
void set_system_timezone(const std::string& name);

void apply_time_zone_at_boot();

constexpr const char* NTP_CONF = "/etc/openntpd/ntpd.conf";

struct NtpStatus {
    bool active = false;  // openntpd runs
    bool synced = false;
    std::string detail;  // in its own words
    std::string time;    // what the clock shows
};
NtpStatus ntp_status();

std::vector<std::string> current_ntp_servers();                                      // never empty
std::vector<std::string> silent_ntp_servers(const std::vector<std::string>& hosts);  // asks them
// Has openntpd use them, now and from now on; a ValueError when it doesn't yet, or not at all.
void set_ntp_servers(const std::vector<std::string>& hosts);
// At the start: settings that were put back, or come from another host, hold there, too. A file that its
// administrator has written himself stays.
void apply_ntp_servers_at_boot();
void ntp_force_sync();  // sets the clock now, or throws a ValueError

}  // namespace zarn::host
