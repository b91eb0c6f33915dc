// A module of PAM, which the FTP service asks once a password was right. It keeps the session in its
// account's home: from now on this process has a view of the host of its own, in which the home is a
// mount. The kernel leads nobody up from a folder that was moved out of such a mount, while a root alone
// is left there through "..". The view ends with the session.
#include <fcntl.h>
#include <pwd.h>
#include <sched.h>
#include <security/pam_ext.h>
#include <security/pam_modules.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <syslog.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <string>
#include <system_error>
#include <utility>

namespace {

int check(int result) {
    if (result < 0) throw std::system_error(errno, std::generic_category());
    return result;
}

// The session must not inherit any: it could leave its home through one.
class Fd {
  public:
    explicit Fd(int fd = -1) : fd_(fd) {}
    Fd(Fd&& other) : fd_(std::exchange(other.fd_, -1)) {}
    Fd& operator=(Fd&& other) {
        std::swap(fd_, other.fd_);
        return *this;
    }
    ~Fd() {
        if (fd_ >= 0) close(fd_);
    }
    operator int() const { return fd_; }
    bool is_open() const { return fd_ >= 0; }

  private:
    int fd_;
};

Fd open_at(int folder, const std::string& name) {
    return Fd(openat(folder, name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
}

Fd mount_of(int folder, unsigned which = 0) {
    return Fd(
        check(open_tree(folder, "", AT_EMPTY_PATH | OPEN_TREE_CLONE | OPEN_TREE_CLOEXEC | which)));
}

void put(int mount, int place) {
    check(move_mount(mount, "", place, "", MOVE_MOUNT_F_EMPTY_PATH | MOVE_MOUNT_T_EMPTY_PATH));
}

// Takes the first name off a path; "" at its end.
std::string take_name(std::string& path) {
    std::string name = ".";
    while (name == ".") {
        path.erase(0, path.find_first_not_of('/'));
        name = path.substr(0, path.find('/'));
        path.erase(0, name.size());
    }
    return name;
}

bool is_shared(int folder) {
    struct stat status {};
    check(fstat(folder, &status));
    return status.st_uid != 0 || status.st_mode & (S_IWGRP | S_IWOTH);
}

uint64_t mount_id(int folder) {
    struct statx status {};
    check(statx(folder, "", AT_EMPTY_PATH, STATX_MNT_ID, &status));
    return status.stx_mnt_id;
}

struct Home {
    Fd folder = Fd();  // none where it is missing
    // The first folder on the way to it in which others than root can rename, and the way from there.
    Fd shared = Fd();
    std::string rest = {};
    // Where its disk is mounted. None for the disk of the host's root.
    Fd above = Fd();
    std::string disk = {};
};

Home find_home(std::string path) {
    Home home;
    Fd at = open_at(AT_FDCWD, "/");
    int links = 0;
    for (std::string name; !(name = take_name(path)).empty();) {
        if (!home.shared.is_open() && is_shared(at)) {
            home.shared = open_at(at, ".");
            home.rest = name + path;
        }
        Fd next = open_at(at, name);
        if (!next.is_open() && (errno == ENOENT || errno == ENOTDIR)) return home;
        check(next);
        char target[PATH_MAX];
        if (const ssize_t size = readlinkat(next, "", target, sizeof target); size > 0) {
            if (++links > 40) throw std::system_error(ELOOP, std::generic_category());
            path = std::string(target, size_t(size)) + path;
            if (path[0] != '/') continue;
            at = open_at(AT_FDCWD, "/");
            home.above = Fd();
            continue;
        }
        std::swap(at, next);
        if (mount_id(at) == mount_id(next)) continue;
        home.above = name == ".." ? Fd() : std::move(next);
        home.disk = name;
    }
    home.folder = std::move(at);
    return home;
}

// Somebody could put another folder in the home's place before the service goes there. It finds the way
// to it in an empty folder of this session alone.
Fd own_way(const Home& home) {
    const Fd kind(check(fsopen("tmpfs", FSOPEN_CLOEXEC)));
    check(fsconfig(kind, FSCONFIG_SET_STRING, "mode", "755", 0));
    check(fsconfig(kind, FSCONFIG_CMD_CREATE, nullptr, nullptr, 0));
    const Fd way(check(fsmount(kind, FSMOUNT_CLOEXEC, 0)));
    Fd at = open_at(way, ".");
    std::string rest = home.folder.is_open() ? home.rest : "";
    for (std::string name; !(name = take_name(rest)).empty(); at = open_at(at, name)) {
        check(mkdirat(at, name.c_str(), 0755));
        check(fchmodat(at, name.c_str(), 0755, 0));  // whatever the service's mask is
    }
    put(way, home.shared);
    return at;
}

void keep_in(const char* path) {
    check(unshare(CLONE_NEWNS));
    // Disks that are attached or detached from now on come and go here, too.
    check(mount(nullptr, "/", nullptr, MS_REC | MS_SLAVE, nullptr));
    const Home home = find_home(path);
    if (!home.folder.is_open()) {  // the service says so
        if (home.shared.is_open()) own_way(home);
        return;
    }
    const Fd own = mount_of(home.folder, AT_RECURSIVE);
    const Fd place = home.shared.is_open() ? own_way(home) : open_at(home.folder, ".");
    if (home.above.is_open()) {
        // The home's mount stands in a copy of the place where its disk is mounted. That is where the
        // kernel looks whether the disk is in use, before it lets somebody unmount it.
        const Fd around = mount_of(home.above);
        put(around, place);
        put(mount_of(open_at(around, home.disk)), place);
    }
    put(own, place);
}

}  // namespace

extern "C" int pam_sm_acct_mgmt(pam_handle_t* pam, int, int, const char**) {
    const char* name = nullptr;
    if (pam_get_user(pam, &name, nullptr) != PAM_SUCCESS) return PAM_USER_UNKNOWN;
    const passwd* account = getpwnam(name);
    if (!account) return PAM_USER_UNKNOWN;
    try {
        keep_in(account->pw_dir);
        return PAM_SUCCESS;
    } catch (const std::exception& error) {
        pam_syslog(pam, LOG_ERR, "%s can't be kept in %s: %s", name, account->pw_dir, error.what());
        return PAM_PERM_DENIED;
    }
}
