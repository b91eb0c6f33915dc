#include "storage/ownership.h"

#include <dirent.h>
#include <fcntl.h>

#include <algorithm>
#include <climits>

#include "platform/log.h"
#include "storage/datastores.h"
#include "storage/groups.h"

namespace zarn::storage {
namespace {

// Whether somebody of another group lives further down: he must still get through.
bool is_way_of_others(const Owners& owners, const std::string& path, gid_t group) {
    const auto names = owners.accounts_under(path);
    return std::any_of(names.begin(), names.end(), [&](const std::string& name) {
        const FtpAccount* account = owners.account(name);
        return account && account->gid != group;
    });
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
        if (kind == Kind::folder) owner.mode = owner.user ? 0750 : 0755;
        return owner;
    }

  private:
    const Owners& owners_;
    const std::string root_;
    const Ownership file_;
    std::set<std::string> homes_, special_;
};

// False when somebody else has just made it.
bool make_one(const std::string& path) {
    if (::mkdir(Held(path).path.c_str(), 0755) == 0) return true;
    const int error = errno;
    if (!is_folder(path)) throw OsError(lstat_of(path) ? error : ENOENT, path);
    return false;
}

bool is_settled(const struct stat& status, const Ownership& owner) {
    return status.st_uid == owner.user && status.st_gid == owner.group &&
           (status.st_mode & 07777) == owner.mode;
}

// Only what belongs to one of `users`, when they are given.
void settle(const Owners& owners, const std::string& path, const std::set<uid_t>* users) {
    const auto top = lstat_of(path);
    if (!top || S_ISLNK(top->st_mode)) return;
    const auto changes = [&](const struct stat& status, const Ownership& owner) {
        return (!users || users->contains(status.st_uid)) && !is_settled(status, owner);
    };
    const Kind kind = S_ISDIR(top->st_mode) ? Kind::folder : Kind::file;
    if (const auto owner = ownership_of(owners, path, kind); changes(*top, owner))
        give_to(path, owner);
    if (kind == Kind::file) return;

    const Tree tree(owners, path);
    walk_tree(path, true, [&](const WalkEntry& entry) {
        if (entry.type == DT_LNK) return false;
        const std::string name(entry.name), at = join_path(path, entry.path);
        const bool folder = entry.type == DT_DIR;
        if (folder && !users && tree.is_home(at)) return false;
        const Ownership owner = tree.of(at, folder ? Kind::folder : Kind::file);
        if (changes(*entry.status, owner))
            give_to(Fd(::openat(entry.folder, name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC)),
                    owner);
        return true;
    });
}

}  // namespace

Ownership ownership_of(const Owners& owners, const std::string& path, Kind kind) {
    const bool folder = kind == Kind::folder;
    const std::string place = folder ? path : parent_path(path);
    if (const FtpAccount* account = owners.account(owners.owning_account(place))) {
        const mode_t way = folder && is_way_of_others(owners, path, account->gid) ? 0751 : 0750;
        return {account->uid, account->gid, folder ? way : 0640};
    }
    if (folder && owners.is_tenant_home(path)) return {0, 0, 0755};
    return {0, group_id(storage_group(owners, place)).value_or(0), mode_t(folder ? 0755 : 0640)};
}

void give_to(const std::string& real_path, const Ownership& owner) {
    try {
        if (!give_to(open_real(real_path, O_PATH), owner)) throw_errno();
    } catch (const OsError& error) {
        log_warning("could not give %s to its owner: %s", real_path, error.reason());
    }
}

bool give_to(const Fd& entry, const Ownership& owner) {
    return ::fchownat(entry.get(), "", owner.user, owner.group, AT_EMPTY_PATH) == 0 &&
           ::chmod(path_of(entry).c_str(), owner.mode) == 0;
}

bool make_folder(const Owners& owners, const std::string& path) {
    if (path.size() >= PATH_MAX) throw OsError(ENAMETOOLONG, path);
    require_disk(path);
    bool made = false;
    for (size_t end = 0; end < path.size();) {
        end = std::min(path.find('/', end + 1), path.size());
        const std::string next = path.substr(0, end);
        made = !is_folder(next) && make_one(next);
        if (made) give_to(next, ownership_of(owners, next, Kind::folder));
    }
    return made;
}

void hand_over(const Owners& owners, const std::string& path) {
    settle(owners, path, nullptr);
}

void take_from(const std::set<uid_t>& users, const Owners& owners, const std::string& path) {
    settle(owners, path, &users);
}

}  // namespace zarn::storage
