// The half of the module that the FTP service asks once a password was right. It keeps the session in its
// account's home: from now on this process has a view of the host of its own, in which the home is
// mounted where the service goes (local_root in its settings). The kernel leads nobody up from a folder
// that was moved out of such a mount, while a root alone is left there through "..". The view ends with
// the session.
//
// Rights are the server's alone: what a client set would close a shared home to the others who store
// there, or open it. Backup programs ask for them with each file and fail when they are refused, so the
// session is told "done", as with a disk that knows no rights.
#include <fcntl.h>
#include <linux/audit.h>
#include <linux/filter.h>
#include <linux/openat2.h>
#include <linux/seccomp.h>
#include <pwd.h>
#include <sched.h>
#include <security/pam_ext.h>
#include <security/pam_modules.h>
#include <security/pam_modutil.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <syslog.h>
#include <unistd.h>

#include <cerrno>
#include <cstddef>
#include <filesystem>
#include <fstream>
#include <list>
#include <system_error>

#include "password.h"
#include "storage/root_links.h"

namespace {

using std::filesystem::path;

// Root's alone and empty, so that the service lets nobody in who isn't kept in a home.
constexpr const char* PLACE = "/usr/local/lib/security/ftp-home";

void check(int result) {
    if (result != 0) throw std::system_error(errno, std::generic_category());
}

void bind(const path& folder, unsigned long how = 0) {
    check(mount(folder.c_str(), PLACE, nullptr, MS_BIND | how, nullptr));
}

bool is_mount(const path& folder) {
    struct statx status {};
    return statx(AT_FDCWD, folder.c_str(), AT_SYMLINK_NOFOLLOW, 0, &status) == 0 &&
           status.stx_attributes & STATX_ATTR_MOUNT_ROOT;
}

// Where a home is by now: the storage, or a tenant's part of it, can be a link to another disk.
path place_of(const path& home) {
    path place = "/";
    std::list<path> ahead(home.begin(), home.end());
    for (int links = 0; !ahead.empty();) {
        const path next = (place / ahead.front()).lexically_normal();
        ahead.pop_front();
        if (!zarn::storage::is_roots_link(next)) {
            place = next;
            continue;
        }
        if (++links > 40) throw std::system_error(ELOOP, std::generic_category());
        const path target = std::filesystem::read_symlink(next);
        ahead.insert(ahead.begin(), target.begin(), target.end());
    }
    return place;
}

// With the account's own rights, and through no other link.
void go_home(pam_handle_t* pam, const passwd& account) {
    const path home = place_of(account.pw_dir);
    gid_t groups[PAM_MODUTIL_NGROUPS];
    pam_modutil_privs root{groups, PAM_MODUTIL_NGROUPS, 0, gid_t(-1), uid_t(-1), 0};
    check(pam_modutil_drop_priv(pam, &root, &account));
    open_how how{.flags = O_PATH | O_DIRECTORY | O_CLOEXEC, .resolve = RESOLVE_NO_SYMLINKS};
    const int folder = int(syscall(SYS_openat2, AT_FDCWD, home.c_str(), &how, sizeof how));
    const int result = folder < 0 ? -1 : fchdir(folder), error = errno;
    close(folder);
    check(pam_modutil_regain_priv(pam, &root));
    errno = error;
    check(result);
}

// When the service has no memory left, the largest session ends, and not the process that lets in all
// others: it counts as 2% larger than it is. The service itself sees no "/proc".
void go_before_the_service() {
    if (mount("proc", PLACE, "proc", 0, nullptr) != 0) return;  // some containers refuse it
    std::ofstream(path(PLACE) / "self/oom_score_adj") << 20;
    check(umount(PLACE));
}

void keep_at_home(pam_handle_t* pam, const passwd& account) {
    check(unshare(CLONE_NEWNS));
    // Disks that are attached or detached from now on come and go here, too.
    check(mount(nullptr, "/", nullptr, MS_REC | MS_SLAVE, nullptr));
    go_before_the_service();
    go_home(pam, account);
    path disk = std::filesystem::current_path();
    while (disk.has_relative_path() && !is_mount(disk)) disk = disk.parent_path();
    if (disk.has_relative_path()) {
        // The home comes to stand in a copy of the place where its disk is mounted. That is where the
        // kernel looks whether the disk is in use, before it lets somebody unmount it.
        bind(disk.parent_path());
        bind(PLACE / disk.filename());
    }
    bind(".", MS_REC);
    // A backup that root restored there may hold the device of a whole disk, and it is the account's.
    mount_attr closed{.attr_set = MOUNT_ATTR_NODEV};
    // The host of a container can be older, and lets it use no disk anyway.
    if (mount_setattr(AT_FDCWD, PLACE, AT_RECURSIVE, &closed, sizeof closed) != 0 &&
        errno != ENOSYS)
        check(-1);
}

void leave_rights_alone() {
#ifdef SYS_chmod
    constexpr unsigned MACHINE = AUDIT_ARCH_X86_64, CHMOD = SYS_chmod;
#else
    constexpr unsigned MACHINE = AUDIT_ARCH_AARCH64, CHMOD = SYS_fchmodat;
#endif
    // No new file is open to more than that. A closer limit counts, be it the service's or a client's.
    constexpr unsigned CLOSED = 027;
    umask(CLOSED);
    sock_filter rules[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, arch)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, MACHINE, 0, 6),
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, CHMOD, 5, 0),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_umask, 0, 3),
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args)),
        BPF_STMT(BPF_ALU | BPF_AND | BPF_K, CLOSED),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, CLOSED, 0, 1),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO),  // with error 0: done
    };
    const sock_fprog program{std::size(rules), rules};
    check(prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program));
}

// Whose session this will be. Whoever is refused stays nobody's: he may keep his line open for long.
void show_as(uid_t user) {
    check(setresuid(uid_t(-1), uid_t(-1), user));
}

}  // namespace

extern "C" int pam_sm_acct_mgmt(pam_handle_t* pam, int, int, const char**) {
    const char* name = nullptr;
    if (pam_get_user(pam, &name, nullptr) != PAM_SUCCESS) return PAM_USER_UNKNOWN;
    const passwd* account = pam_modutil_getpwnam(pam, name);
    if (!account) return PAM_USER_UNKNOWN;
    try {
        // From here on whoever ends the account's sessions finds this one. What he has changed before that
        // is seen now.
        show_as(account->pw_uid);
        if (!still_counts(name)) return show_as(0), PAM_AUTH_ERR;
        keep_at_home(pam, *account);
        leave_rights_alone();
        return PAM_SUCCESS;
    } catch (const std::exception& error) {
        pam_syslog(pam, LOG_ERR, "%s can't be kept in %s: %s", name, account->pw_dir, error.what());
        show_as(0);
        return PAM_PERM_DENIED;
    }
}
