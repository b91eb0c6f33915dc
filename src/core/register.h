// The register of all settings that the panel keeps beside its users: what a key is for, what holds
// while nobody has set it, and between which bounds a number is kept.
//
// Whoever reads one names it as `CONFIG.on("fw_enabled")`; a name that isn't in here doesn't compile.
#pragma once

#include <string_view>

namespace zarn {

struct SettingInfo {
    std::string_view key;
    double usual, least, most;  // a switch goes from 0 to 1; texts and records have only zeros
    std::string_view use;

    constexpr double within(double number) const {  // "nan", too
        return number < least ? least : number < most ? number : most;
    }
};

// clang-format off
inline constexpr SettingInfo SETTINGS[] = {
    {"web_users",               0,    0,    0, "the users by name, see accounts/users.h"},
    {"secret_key",              0,    0,    0, "signs sessions, links and tokens"},
    {"admin_user",              0,    0,    0, "the one administrator from before there were users"},
    {"admin_hash",              0,    0,    0, "his password"},
    {"demo_mode",               0,    0,    1, "a public demonstration: passwords stay as they are"},
    {"repairs_done",            0,    0,    0, "names of the boot repairs that ran"},
    {"logging_enabled",         1,    0,    1, "the panel writes its log"},

    {"session_timeout_enabled", 1,    0,    1, "idle users are signed out"},
    {"session_timeout_min",    30,    1, 1440, "after so many minutes"},

    {"smtp",                    0,    0,    0, "mail server: host, port, security, user, from, pass"},
    {"cast_app_id",             0,    0,    0, "receiver on the TV"},
    {"streaming_enabled",       0,    0,    1, "the page of streams"},
    {"stream_links",            0,    0,    0, "the streams of each user"},

    {"dl_link_hours",          24,    1, 8760, "download links open so long"},
    {"upload_links_enabled",    0,    0,    1, "guests may upload through links"},
    {"upload_link_hours",      24,    1,   48, "these open so long, if their maker doesn't say"},
    {"public_dl_enabled",       0,    0,    1, "guests' links have a port of their own"},
    {"public_dl_port",       8444,    1, 65535, "that port"},
    {"public_url",              0,    0,    0, "where people reach the panel"},

    {"quota_grace_days",        0,    0,   90, "FTP stays open so long where vaults began to count"},
    {"quota_vault_notice",      0,    0,    0, "tenants over their quota since then"},
    {"quota_mail_at",           0,    0,    0, "when each tenant was last told of a full quota"},
    {"tenants_deleted",         0,    0,    0, "their ids, see admin/tenant_marks.h"},
    {"vaults_retired",          0,    0,    0, "vaults of users who are gone"},

    {"scheduler_enabled",       0,    0,    1, "users may schedule scripts"},
    {"scheduler_suspended",     0,    0,    1, "no script starts for now"},
    {"jobs_net_blocked",        0,    0,    1, "no script reaches the network"},
    {"job_timeout_s",         300,    5, 3600, "seconds that a script may run"},
    {"job_mem_mb",            256,   32, 4096, "memory of a script"},
    {"job_cpu_pct",            50,    5,  100, "its share of one processor"},
    {"job_runs_keep",           5,    1,  200, "recorded runs of each job"},

    {"allow_plain_ftp",         0,    0,    1, "FTP without TLS is allowed"},
    {"timezone",                0,    0,    0, "of the host"},
    {"ntp_servers",             0,    0,    0, "of the host"},
    {"ipv6_enabled",            0,    0,    1, "the host uses IPv6"},
    {"fw_enabled",              0,    0,    1, "only listed addresses reach the host"},
    {"fw_allow",                0,    0,    0, "that list"},
    {"fw_host",                 0,    0,    0, "the machine on which it was confirmed"},
    {"le_domain",               0,    0,    0, "the name in the certificate that renews itself"},
    {"le_email",                0,    0,    0, "whom its issuer writes to"},
    {"tls_cert_path",           0,    0,    0, "certificate, where it isn't the usual file"},
    {"tls_key_path",            0,    0,    0, "its key"},

    {"update_checked_at",       0,    0,    0, "when releases were last asked for"},
    {"update_ok_at",            0,    0,    0, "when that last went well"},
    {"update_fail_count",       0,    0,  1e9, "failures since then"},
    {"update_latest",           0,    0,    0, "the newest release: its version,"},
    {"update_notes",            0,    0,    0, "what is new in it,"},
    {"update_url",              0,    0,    0, "its package,"},
    {"update_sha256",           0,    0,    0, "the sum of that,"},
    {"update_mandatory",        0,    0,    1, "and whether administrators have to install it"},
    {"update_tried",            0,    0,    0, "the last one that didn't come into place here"},
    {"update_applied_max",      0,    0,    0, "the newest version that ever ran here"},
};
// clang-format on

// One line of the register, by its key.
class Setting {
  public:
    consteval Setting(const char* key) : info_(find(key)) {}
    constexpr const SettingInfo* operator->() const { return &info_; }

  private:
    static consteval const SettingInfo& find(std::string_view key) {
        for (const SettingInfo& info : SETTINGS)
            if (info.key == key) return info;
        throw "no such setting";
    }
    const SettingInfo& info_;
};

}  // namespace zarn
