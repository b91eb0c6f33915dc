#include "storage/ownership.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <functional>
#include <optional>

#include "core/constants.h"
#include "platform/log.h"
#include "platform/text.h"
#include "platform/tree.h"
#include "storage/datastores.h"
#include "storage/ftp_accounts.h"
#include "storage/groups.h"
#include "storage/host_users.h"
#include "storage/usage.h"

namespace zarn::storage {
namespace {

// Whether somebody of another group lives further down: he must still get through.
bool is_way_of_others(const Owners& owners, const std::string& path, gid_t group) {
    const auto names = owners.accounts_under(path);
    return std::ranges::any_of(names, [&](const std::string& name) {
        const FtpAccount* account = owners.account(name);
        return account && account->gid != group;
    });
}

// Those who share a home have one group, and it may write there: see settle_home().
constexpr mode_t GROUP_WRITES = 0020;
mode_t shared_bit(const FtpAccount& account) {
    const auto home = lstat_of(account.real_home);
    return home ? home->st_mode & GROUP_WRITES : 0;
}

// What the FTP service makes in a shared folder is the group's too, in spite of the service's own limit: that
// doesn't count where a folder says itself how new entries begin. New folders say what the one above does.
void set_new_entries(const Fd& folder, bool shared) {
    const struct {
        posix_acl_xattr_header header{POSIX_ACL_XATTR_VERSION};
        posix_acl_xattr_entry entries[3] = {
            {ACL_USER_OBJ, ACL_READ | ACL_WRITE | ACL_EXECUTE, ~0u},
            {ACL_GROUP_OBJ, ACL_READ | ACL_WRITE | ACL_EXECUTE, ~0u},
            {ACL_OTHER, 0, ~0u}};
    } rights;
    constexpr const char* NAME = "system.posix_acl_default";
    const std::string path = path_of(folder);
    const int result = shared ? ::setxattr(path.c_str(), NAME, &rights, sizeof rights, 0)
                              : ::removexattr(path.c_str(), NAME);
    // Where a disk knows no such thing, each replaces only what is his own.
    if (result != 0 && errno != EOPNOTSUPP && errno != ENODATA) throw_errno();
}

// Answers for one tree without looking at the whole path of each entry again.
class Tree {
  public:
    Tree(const Owners& owners, const std::string& root)
        : owners_(owners),
          root_(root),
          file_(ownership_of(owners, join_path(root, "any"), Kind::file)) {
        for (const std::string& name : owners.accounts_under(root)) {
            const std::string& home = owners.account(name)->real_home;
            homes_.insert(home);
            for (std::string at = home; at.size() > root.size(); at = parent_path(at))
                special_.insert(at);
        }
    }
    bool is_home(const std::string& path) const { return homes_.contains(path); }

    Ownership of(const std::string& path, Kind kind) const {
        const std::string folder = kind == Kind::folder ? path : parent_path(path);
        // Only homes inside make a difference, for themselves and for the way to them.
        for (std::string at = folder; !special_.empty() && at.size() > root_.size();
             at = parent_path(at))
            if (special_.contains(at)) return ownership_of(owners_, path, kind);
        Ownership owner = file_;
        if (kind == Kind::folder)
            owner.mode = owner.user ? 0750 | (file_.mode & GROUP_WRITES) : 0755;
        return owner;
    }

  private:
    const Owners& owners_;
    const std::string root_;
    const Ownership file_;
    std::set<std::string> homes_, special_;
};

bool is_settled(const struct stat& status, const Ownership& owner) {
    return status.st_uid == owner.user && status.st_gid == owner.group &&
           (status.st_mode & 07777) == owner.mode;
}

// Gives away what `owner` has an answer for.
using Owner = std::function<std::optional<Ownership>(const struct stat&)>;

// Somebody can exchange an entry at any moment: what is looked at here is what changes hands. False when
// nothing does.
bool settle_one(const Folder& folder, const std::string& name, const Owner& owner) {
    try {
        const Fd entry = folder.open(name, O_PATH | O_NOFOLLOW);
        struct stat status {};
        if (::fstat(entry.get(), &status) != 0) throw_errno(name);
        if (S_ISLNK(status.st_mode)) return false;
        const auto next = owner(status);
        if (!next || is_settled(status, *next)) return false;
        if (S_ISDIR(status.st_mode)) set_new_entries(entry, next->mode & GROUP_WRITES);
        give(entry, *next);
        return true;
    } catch (const OsError& error) {
        log_warning("could not give %s to its owner: %s", valid_utf8(name), error.reason());
        return false;
    }
}

constexpr gid_t FIRST_OF_PEOPLE = 1000;  // below are the host's services

struct What {
    const std::set<uid_t>* users = nullptr;      // only what belongs to one of them
    const std::set<uid_t>* residents = nullptr;  // they share the place: each keeps what is his
    const std::set<uid_t>* keepers = nullptr;    // of their files that have several names
    bool only_groups = false;                    // of root's things
    bool other_homes = false;                    // those of other accounts inside, too
    bool also_mounted = false;                   // else that is the host's, and what it has locked

    bool includes(const struct stat& status) const {
        if (only_groups) return status.st_uid == 0 && status.st_gid >= FIRST_OF_PEOPLE;
        // An owner belongs to the file, not to one of its names: the others may lie anywhere.
        if (!S_ISDIR(status.st_mode) && status.st_nlink > 1 &&
            (status.st_uid == 0 || (keepers && keepers->contains(status.st_uid))))
            return false;
        return !users || users->contains(status.st_uid);
    }
    // Only root may enter a copy that is on its way, and what it has closed in somebody's home.
    bool leaves_closed(const struct stat& folder, std::string_view name) const {
        return is_roots_alone(folder) && (is_hidden_name(name) || (users && users->contains(0)));
    }
    Ownership next(const struct stat& status, Ownership owner) const {
        if (only_groups) return {0, owner.group, status.st_mode & 07777};
        if (residents && residents->contains(status.st_uid)) owner.user = status.st_uid;
        return owner;
    }
};

Settled settle_below(const Owners& owners, const Folder& top, const std::string& path,
                     const What& what) {
    const Tree tree(owners, path);
    Settled settled;
    walk_tree(top, true, [&](const WalkEntry& entry) {
        const bool folder = entry.type == DT_DIR, goes = what.includes(*entry.status);
        if (entry.type == DT_LNK || (!folder && !goes)) return false;
        const std::string at = join_path(path, entry.path), name(entry.name);
        if (folder && !what.other_homes && tree.is_home(at)) return false;
        if (folder && what.leaves_closed(*entry.status, name)) return false;
        const Ownership owner =
            what.next(*entry.status, tree.of(at, folder ? Kind::folder : Kind::file));
        const bool changes = goes && !is_settled(*entry.status, owner);
        if (!folder && !changes) return false;
        if (!what.also_mounted &&
            (is_mount(entry.folder, name) || is_immutable(entry.folder, name)))
            return false;
        if (changes &&
            settle_one(entry.folder, name, [&](const struct stat& now) -> std::optional<Ownership> {
                if (now.st_ino != entry.status->st_ino || !what.includes(now)) return {};
                return owner;
            }))
            settled.add(at);
        return true;
    });
    return settled;
}

// The top comes last: whose it is tells whether all of it has been settled.
Settled settle(const Owners& owners, const std::string& path, const What& what) {
    if (!lstat_of(path)) return {};
    const Folder parent(parent_path(path));
    const std::string top = base_name(path);
    Settled settled;
    if (const auto status = parent.status(top); status && S_ISDIR(status->st_mode))
        settled = settle_below(owners, parent.below(top), path, what);
    if (settle_one(parent, top, [&](const struct stat& status) -> std::optional<Ownership> {
            if (!what.includes(status)) return {};
            const Kind kind = S_ISDIR(status.st_mode) ? Kind::folder : Kind::file;
            return what.next(status, ownership_of(owners, path, kind));
        }))
        settled.add(path);
    return settled;
}

// Whether a folder belongs to the number of somebody who doesn't live there: a power cut leaves some so
// when an account goes, and disks from another box come with them.
bool is_left_behind(const Owners& owners, const std::string& path, uid_t owner) {
    bool lives_elsewhere = false;
    for (const FtpAccount& account : owners.accounts()) {
        if (!account.has_unix_user || account.uid != owner) continue;
        if (is_within(path, account.real_home)) return false;
        lives_elsewhere = true;
    }
    return lives_elsewhere || !is_taken(owner);
}

}  // namespace

Ownership ownership_of(const Owners& owners, const std::string& path, Kind kind) {
    const bool folder = kind == Kind::folder;
    const std::string place = folder ? path : parent_path(path);
    if (const FtpAccount* account = owners.account(owners.owning_account(place))) {
        const mode_t way = folder && is_way_of_others(owners, path, account->gid) ? 0751 : 0750;
        return {account->uid, account->gid, (folder ? way : 0640) | shared_bit(*account)};
    }
    if (folder && owners.is_tenant_home(path)) return {0, 0, 0755};
    return {0, storage_group(owners, place), mode_t(folder ? 0755 : 0640)};
}

bool make_folder(const Owners& owners, const std::string& path) {
    if (path.size() >= PATH_MAX) throw OsError(ENAMETOOLONG, path);
    require_disk(path);
    std::vector<std::string> missing;
    std::string at = path;
    for (; !is_folder(at); at = parent_path(at)) missing.push_back(base_name(at));
    bool made = false;
    for (Folder here(at); !missing.empty(); missing.pop_back()) {
        const std::string& name = missing.back();
        at = join_path(at, name);
        made = here.make(name);
        if (const auto there = here.status(name); !made && there && !S_ISDIR(there->st_mode))
            throw OsError(EEXIST, at);
        // Whoever owns the folder above may have put somebody else's in its place.
        if (made) {
            settle_one(here, name, [&](const struct stat& status) -> std::optional<Ownership> {
                if (status.st_uid != ::geteuid()) return {};
                return ownership_of(owners, at, Kind::folder);
            });
            count_stored(parent_path(at), TreeSize::of_folder());
        }
        here = here.below(name);
    }
    return made;
}

void Settled::add(const std::string& path) {
    entries++;
    if (names.size() < 1000) names += (names.empty() ? "" : ", ") + valid_utf8(path);
}

std::set<std::string> homes_in_storage(const Owners& owners) {
    std::set<std::string> homes;
    for (const FtpAccount& account : owners.accounts())
        if (account.has_unix_user && account.real_home != STORAGE_ROOT &&
            is_within(account.real_home, STORAGE_ROOT))
            homes.insert(account.real_home);
    return homes;
}

Room room_for_folder(const std::string& path) {
    Room missing;
    for (std::string at = path; !is_folder(at); at = parent_path(at))
        missing += Room::of_folders(1);
    return missing;
}

void open_way(const Owners& owners, const std::string& path) {
    for (std::string at = parent_path(path); at.size() > STORAGE_ROOT.size(); at = parent_path(at))
        settle_one(Folder(parent_path(at)), base_name(at),
                   [&](const struct stat& status) -> std::optional<Ownership> {
                       if (!is_left_behind(owners, at, status.st_uid)) return {};
                       return ownership_of(owners, at, Kind::folder);
                   });
}

Settled settle_home(const Owners& owners, const std::string& home, bool shared) {
    const auto top = lstat_of(home);
    if (!top || !S_ISDIR(top->st_mode) || is_immutable(Folder(parent_path(home)), base_name(home)))
        return {};
    std::set<uid_t> here, residents;
    for (const FtpAccount& account : owners.accounts()) {
        if (!account.has_unix_user || !is_within(home, account.real_home)) continue;
        residents.insert(account.uid);
        if (account.real_home == home) here.insert(account.uid);
    }
    if (here.empty()) return {};
    std::set<uid_t> users{0};
    if (is_left_behind(owners, home, top->st_uid)) users.insert(top->st_uid);
    What what{.users = &users};
    shared |= here.size() > 1 || (!here.contains(top->st_uid) && residents.contains(top->st_uid));
    if (shared) {
        const Fd folder = open_real(home, O_PATH | O_DIRECTORY);
        set_new_entries(folder, true);
        if (::chmod(path_of(folder).c_str(),
                    ownership_of(owners, home, Kind::folder).mode | GROUP_WRITES) != 0)
            throw_errno(home);
        users.insert(residents.begin(), residents.end());
        what.residents = &residents;
    }
    // A whole disk was there before the panel, and others may live on it.
    return is_datastore_path(home) ? settle_below(owners, Folder(home), home, what)
                                   : settle(owners, home, what);
}

void hand_over(const Owners& owners, const std::string& path) {
    std::set<uid_t> accounts;
    for (const FtpAccount& account : owners.accounts())
        if (account.has_unix_user) accounts.insert(account.uid);
    const bool lives_there = !owners.owning_account(path).empty();
    settle(owners, path, {.users = lives_there ? nullptr : &accounts, .keepers = &accounts});
}

Settled regroup(const Owners& owners, const std::string& path) {
    return settle(owners, path, {.only_groups = true, .other_homes = true});
}

Settled take_from(const std::set<uid_t>& users, const Owners& owners, const std::string& path,
                  bool also_mounted) {
    try {
        return settle(owners, path,
                      {.users = &users, .other_homes = true, .also_mounted = also_mounted});
    } catch (const OsError& error) {  // they are gone from there: nobody can take that back
        log_warning("could not take %s from its former owner: %s", valid_utf8(path),
                    error.reason());
        return {};
    }
}

}  // namespace zarn::storage
