// Whose things in the storage are, and who may read them: one answer for every place, for whoever
// makes, receives, moves or hands over something there.
//
//     in an FTP account's home   the account with its group   folders 0750, files 0640
//     in one that they share     the same                     folders 0770, files 0660
//     anywhere else              root, until an account gets the place
//                                with the tenant's group      folders 0755, files 0640
//     a tenant's home itself     root                         0755
//
// A folder on the way to the home of an account with another group lets everybody through (0751).
#pragma once

#include <set>
#include <string>

#include "platform/files.h"
#include "platform/folder.h"
#include "platform/room.h"
#include "storage/owners.h"

namespace zarn::storage {

enum class Kind { file, folder };

// For something at `path`, which need not exist yet. Ready for publish() and give().
Ownership ownership_of(const Owners& owners, const std::string& path, Kind kind);

// Makes a folder and what is missing above it, each for whom it belongs to. A folder that is there
// stays as it is. True when it is new.
bool make_folder(const Owners& owners, const std::string& real_path);
Room room_for_folder(const std::string& real_path);  // what that would take: none where it is there

// The homes of accounts in the storage. Others may live anywhere on the host.
std::set<std::string> homes_in_storage(const Owners& owners);

// Opens folders above a path to whoever gets it: those with the number of somebody who doesn't live there
// let nobody else through.
void open_way(const Owners& owners, const std::string& real_path);

// In all that follows an owner belongs to a file, not to one of its names: what has several stays root's, and
// an account's until that leaves.

// Gives what lies at a path, with everything below, to the account that lives there. Where none does, things
// keep their owner, unless he is an account, which has nothing outside its home. The homes of other accounts
// inside stay as they are, and so does what is mounted there.
void hand_over(const Owners& owners, const std::string& real_path);

struct Settled {
    int entries = 0;         // that have another owner, group or mode now
    std::string names = {};  // of the first ones
    void add(const std::string& path);
};
// Whatever root has in an account's home is the account's, and so is what the home's former number has
// there. Other users of the host keep theirs, and root what is mounted there, and what it has closed to all
// others or made immutable.
// Where several accounts live, each keeps what it has, and their group may replace and delete it all.
Settled settle_home(const Owners& owners, const std::string& real_path, bool shared = false);
// hand_over() for what these Unix users have there, and for nothing else: an account must leave nothing
// behind, since somebody else gets its number one day. A number of another host may be other people's here,
// and so may be what is mounted there.
Settled take_from(const std::set<uid_t>& users, const Owners& owners, const std::string& real_path,
                  bool also_mounted = true);
// On another host the groups of people and tenants have other numbers. What root has there with one of
// those gets the group of its place.
Settled regroup(const Owners& owners, const std::string& real_path);

}  // namespace zarn::storage
