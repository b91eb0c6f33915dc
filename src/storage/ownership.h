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

// Whether a folder belongs to the number of somebody who doesn't live there: a power cut leaves some so
// when an account goes, and disks from another box come with them.
bool is_left_behind(const Owners& owners, const std::string& real_path, uid_t owner);
// Opens such folders above a path to whoever gets it: so far they let nobody else through.
void open_way(const Owners& owners, const std::string& real_path);

// Gives what lies at a path, with everything below, to whom it belongs there. The homes of other
// accounts inside stay as they are.
void hand_over(const Owners& owners, const std::string& real_path);
// For a home that belongs to another account, too: what lies there stays whose it is, and from now on their
// group may replace and delete it, and all that comes.
void share_home(const Owners& owners, const std::string& real_path);
// The same once more, for what a power cut or a copy has left closed: nothing of root's, and nothing that is
// mounted in there.
void share_again(const Owners& owners, const std::string& real_path);
// hand_over() for what these Unix users have there, and for nothing else: an account must leave nothing
// behind, since somebody else gets its number one day.
void take_from(const std::set<uid_t>& users, const Owners& owners, const std::string& real_path);
// The same for one entry of root's in an open folder, but an OsError where that fails. False for what isn't
// root's, or a link.
bool take_from_root(const Owners& owners, const Folder& folder, const std::string& real_path);

// On another host the groups of people and tenants have other numbers. What root has there with one of
// those gets the group of its place.
void regroup(const Owners& owners, const std::string& real_path);

}  // namespace zarn::storage
