#include "scheduler/sandbox.h"

#include <algorithm>

#include "core/constants.h"
#include "platform/addresses.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/log.h"
#include "platform/process.h"
#include "platform/text.h"
#include "scheduler/running.h"

namespace zarn::scheduler {
namespace {

constexpr int JOB_TASKS_MAX = 64;
constexpr int JOB_NET_FILES_MAX = 200;  // that a process with network access has open
// Where things appear inside the sandbox.
constexpr const char* JOB_LIBS_MNT = "/joblibs";
constexpr const char* JOB_MNT_SCRIPT = "/script";
constexpr const char* JOB_MNT_OUT = "/output";
constexpr const char* JOB_MNT_WORK = "/work";
constexpr const char* JOB_MNT_STATE = "/state";
constexpr const char* JOB_MNT_KEPT = "/kept";
constexpr const char* DBUS_SYSTEM_SOCK = "/run/dbus/system_bus_socket";

std::string job_libs_dir() {
    return join_path(INSTALL_DIR, "deploy/joblibs");
}

std::string job_user(int slot) {
    return slot ? JOB_USER + std::to_string(slot + 1) : JOB_USER;
}

// The list of name servers for jobs. A resolver on this host is out of their reach, as any service
// that listens everywhere would answer at its address too: they ask the servers that it asks.
std::string name_servers() {
    const std::string own = real_path("/etc/resolv.conf");
    const std::string behind = "/run/systemd/resolve/resolv.conf";
    const bool is_local =
        is_file(own) && read_file(own).find("nameserver 127.") != std::string::npos;
    return is_local && is_file(behind) ? behind : own;
}

class Properties {
  public:
    template <class... Values>
    void add(std::string_view pattern, const Values&... values) {
        words.push_back("--property=" + format(pattern, values...));
    }
    std::vector<std::string> words;
};

void add_limits(Properties& unit, const Limits& limits) {
    unit.add("MemoryMax=%dM", limits.mem_mb);
    unit.add("MemorySwapMax=0");
    unit.add("CPUQuota=%d%%", limits.cpu_pct);
    unit.add("TasksMax=%d", JOB_TASKS_MAX);
    unit.add("TimeoutStartSec=%d", limits.timeout_s);
    unit.add("RuntimeMaxSec=%d", limits.timeout_s);
    unit.add("TimeoutStopSec=10");
    // For the service manager it is a success when somebody stops a unit. Half a file would then be
    // delivered, in the place of yesterday's whole one. Not "${EXIT_CODE}": that is lost when the
    // manager reads its units anew, which every upgrade of the host makes it do.
    unit.add("ExecStopPost=/bin/grep -qzx EXIT_CODE=exited /proc/self/environ");
}

void add_fences(Properties& unit) {
    for (const char* fence :
         {"NoNewPrivileges=yes", "CapabilityBoundingSet=", "AmbientCapabilities=",
          "RestrictSUIDSGID=yes", "RestrictRealtime=yes", "RestrictNamespaces=yes",
          "LockPersonality=yes", "SystemCallArchitectures=native",
          "SystemCallFilter=@system-service", "ProtectSystem=strict", "ProtectHome=yes",
          "ProtectProc=invisible", "ProtectKernelTunables=yes", "ProtectKernelModules=yes",
          "ProtectKernelLogs=yes", "ProtectControlGroups=yes", "ProtectClock=yes",
          "ProtectHostname=yes", "PrivateDevices=yes"})
        unit.add(fence);
    // Memory that one leaves behind would stay for ever, for the next with that account.
    unit.add("PrivateUsers=yes");
    unit.add("PrivateIPC=yes");
    // A ring could ask for what the filters refuse.
    unit.add("SystemCallFilter=~io_uring_setup:EPERM");
    // What a script takes of these is root's, too, in spite of its account: with none left, the host's services
    // get neither timers nor news of changed files. Programs look for changes themselves then.
    unit.add("LimitSIGPENDING=1000");
    unit.add("SystemCallFilter=~inotify_init:ENOSYS inotify_init1:ENOSYS");
    // Whoever takes all terminals keeps the host's administrator out.
    unit.add("InaccessiblePaths=/dev/pts");
}

// Later mounts lie on top of earlier ones only where they are deeper: the order doesn't matter.
void add_mounts(Properties& unit, const RunFolders& folders) {
    for (const std::string& hidden : {DATA_DIR, INSTALL_DIR, std::string(USERLIST_FILE)})
        unit.add("InaccessiblePaths=-%s", hidden);
    for (const char* names : {"passwd-", "group-", "subuid", "subuid-", "subgid", "subgid-"})
        unit.add("InaccessiblePaths=-/etc/%s", names);
    unit.add("TemporaryFileSystem=%s:ro", STORAGE_ROOT);
    if (const std::string work = real_path(JOBS_TMP); !is_within(work, STORAGE_ROOT))
        unit.add("TemporaryFileSystem=%s:ro", work);
    unit.add("TemporaryFileSystem=/run:ro");  // sockets of the host's services tell of other jobs
    unit.add("BindReadOnlyPaths=-%s:%s", name_servers(), real_path("/etc/resolv.conf"));
    unit.add("TemporaryFileSystem=/dev/shm:mode=1777");

    unit.add("BindReadOnlyPaths=-%s:%s", job_libs_dir(), JOB_LIBS_MNT);
    unit.add("BindReadOnlyPaths=%s/passwd:/etc/passwd", folders.script);
    unit.add("BindReadOnlyPaths=%s/group:/etc/group", folders.script);
    unit.add("BindReadOnlyPaths=%s:%s", folders.script, JOB_MNT_SCRIPT);
    unit.add("BindPaths=%s:%s", folders.out, JOB_MNT_OUT);
    unit.add("BindPaths=%s:%s", folders.state, JOB_MNT_STATE);
    // The script works on a copy, which it makes itself: with its own rights, and within its limits.
    unit.add("BindReadOnlyPaths=%s:%s", folders.kept, JOB_MNT_KEPT);
    unit.add(
        "ExecStartPre=/bin/sh -c \"cp -a %s/. %s/ || "
        "! echo The script did not begin: STATE_DIR could not be copied >&2\"",
        JOB_MNT_KEPT, JOB_MNT_STATE);
    // Everything that a run writes lies where its limits count.
    for (const char* place : {JOB_MNT_WORK, "/tmp", "/var/tmp"})
        unit.add("BindPaths=%s:%s", folders.tmp, place);
    unit.add("WorkingDirectory=%s", JOB_MNT_OUT);
    unit.add("UMask=0007");
}

// The internet, but not the box itself: a script must not come back in through the panel or FTP.
void add_network(Properties& unit, const Job& job) {
    if (!job_may_use_net(job)) return unit.add("PrivateNetwork=yes");
    unit.add("SupplementaryGroups=%s", JOB_NET_GROUP);
    // Without a network of its own, one job could hand another its open folders, and change what root or a later
    // run finds there. Only the internet's sockets are left, and pairs within a run.
    unit.add("RestrictAddressFamilies=AF_INET AF_INET6 AF_NETLINK");
    std::vector<std::string> denied{"127.0.0.0/8", "::1/128", "link-local", "multicast"};
    for (const std::string& own : ipv4_addrs()) denied.push_back(own + "/32");
    for (const std::string& own : global_ipv6_addrs()) denied.push_back(own + "/128");
    for (const std::string& address : denied) unit.add("IPAddressDeny=%s", address);
    // Each open socket can hold a port that the box needs to ask for a name: all scripts together get fewer
    // than there are.
    static_assert(SCHED_MAX_CONCURRENT * JOB_TASKS_MAX * JOB_NET_FILES_MAX < 28000);
    unit.add("LimitNOFILE=%d", JOB_NET_FILES_MAX);
    // The box's ports are its services': whoever listens at one stops FTP for everybody, or takes the
    // panel's place.
    unit.add("SystemCallFilter=~bind:EPERM listen:EPERM");
}

std::vector<std::pair<std::string, std::string>> environment_of(const Job& job) {
    return {{"OUTPUT_DIR", JOB_MNT_OUT},
            {"TEMP_DIR", JOB_MNT_WORK},
            {"STATE_DIR", JOB_MNT_STATE},
            {"HOME", JOB_MNT_WORK},
            {"JOB_NAME", job.name},
            {"JOB_ID", job.id},
            {"RUN_TIME", local_time(now(), "%Y-%m-%dT%H:%M:%S").value_or("")},
            {"PATH", "/usr/local/bin:/usr/bin:/bin"},
            {"PYTHONPATH", JOB_LIBS_MNT},
            {"PYTHONDONTWRITEBYTECODE", "1"}};
}

}  // namespace

bool system_bus_up() {
    return exists(DBUS_SYSTEM_SOCK);
}

bool sandbox_available() {
    return !find_program("systemd-run").empty() && system_bus_up();
}

void ensure_job_users() {
    for (int slot = 0; slot < SCHED_MAX_CONCURRENT; slot++) {
        const std::string name = job_user(slot);
        if (storage::host_user(name)) continue;
        const auto made = storage::account_tool(
            {"useradd", "--system", "-M", "-d", "/nonexistent", "-s", NOLOGIN, name});
        if (!made.ok() && !storage::host_user(name))  // or somebody else made it at the same time
            log_warning("scheduler: could not create %s: %s", name, trim(made.err));
    }
}

std::vector<std::pair<std::string, std::string>> job_libs_list() {
    constexpr std::string_view METADATA = ".dist-info";
    std::vector<std::string> names;
    try {
        for (const Entry& entry : list_folder(job_libs_dir())) names.push_back(entry.name);
    } catch (const OsError&) {
        return {};  // none are installed
    }
    std::ranges::sort(names);
    std::vector<std::pair<std::string, std::string>> libs;
    for (const std::string& name : names) {
        if (!name.ends_with(METADATA)) continue;
        const std::string whole = name.substr(0, name.size() - METADATA.size());
        const size_t dash = whole.rfind('-');
        if (dash == whole.npos)
            libs.emplace_back(replace_all(whole, "_", "-"), "");
        else
            libs.emplace_back(replace_all(whole.substr(0, dash), "_", "-"), whole.substr(dash + 1));
    }
    return libs;
}

storage::HostUser job_run_account(int slot) {
    const std::string name = job_user(slot);
    const auto user = storage::host_user(name);
    if (!user) throw ValueError(format("the account %s does not exist", name));
    return *user;
}

std::string script_name(const Job& job) {
    return job.interp == "sh" ? "job.sh" : "job.py";
}

void write_min_passwd(const Folder& scripts, const storage::HostUser& account) {
    scripts.replace("passwd",
                    format("root:x:0:0:root:/root:%s\n%s:x:%d:%d::%s:%s\n", NOLOGIN, account.name,
                           account.id, account.group, JOB_MNT_WORK, NOLOGIN));
    scripts.replace("group", format("root:x:0:\n%s:x:%d:\n", account.name, account.group));
}

std::vector<std::string> sandbox_argv(const std::string& unit, const Job& job,
                                      const storage::HostUser& account, const RunFolders& folders,
                                      const Limits& limits) {
    Properties properties;
    properties.add("User=%s", account.name);
    properties.add("Group=%d", account.group);
    add_fences(properties);
    add_limits(properties, limits);
    add_mounts(properties, folders);
    add_network(properties, job);

    std::vector<std::string> command{"systemd-run",         "--quiet",       "--wait", "--pipe",
                                     "--service-type=exec", "--unit=" + unit};
    command.insert(command.end(), properties.words.begin(), properties.words.end());
    for (const auto& [name, value] : environment_of(job))
        command.push_back("--setenv=" + name + "=" + value);
    command.emplace_back(job.interp == "sh" ? "/bin/sh" : "/usr/bin/python3");
    command.push_back(join_path(JOB_MNT_SCRIPT, script_name(job)));
    return command;
}

}  // namespace zarn::scheduler
