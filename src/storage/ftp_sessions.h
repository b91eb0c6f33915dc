// Who works as an FTP account right now: sessions of the FTP service, and scheduled jobs.
//
// A session has its account's home as its root. That keeps it in there only as long as the folder in
// which it stands lies below: from anywhere else ".." leads up to the host's own root.
#pragma once

#include <sys/types.h>

#include <set>
#include <string>
#include <vector>

#include "storage/owners.h"

namespace zarn::storage {

struct Process {
    int id;
    uid_t user;
    std::string program;
    bool is_session() const { return program == "vsftpd"; }
    bool is_job() const;
};
std::vector<Process> processes_of(const std::set<uid_t>& users);

// The account with somebody signed in who stands in this folder, or below it, and would be outside his
// home once it has moved to `target`; "" when it may move.
std::string signed_in_below(const Owners& owners, const std::string& folder,
                            const std::string& target);

// These also wait until the sessions have ended.
void end_sessions_of(const std::vector<std::string>& accounts);
void end_sessions_of(const std::set<uid_t>& users);
// Whether those who are signed in may go on storing. If not, a session ends with the next byte that it
// writes to a file; whoever fetches his files isn't disturbed.
void let_sessions_store(const std::vector<std::string>& accounts, bool may);

// Ends the sessions that stand outside their root all the same. For whoever has moved a folder: one
// may have begun meanwhile. The watch looks every few seconds, for what accounts move themselves.
void end_stray_sessions();
void start_session_watch();

}  // namespace zarn::storage
