// Who works as an FTP account right now: sessions of the FTP service. What keeps one in its account's home
// is src/tools/ftp-sign-in/home.cpp.
#pragma once

#include <sys/types.h>

#include <set>
#include <string>
#include <vector>

#include "storage/owners.h"

namespace zarn::storage {

struct Process {
    int id;
    uid_t user;  // also while a session that was just let in is still root's
    std::string program;
    bool is_session() const { return program == "vsftpd"; }
};
std::vector<Process> processes_of(const std::set<uid_t>& users);

// These also wait until the sessions have ended.
void end_sessions_of(const std::vector<std::string>& accounts);
void end_sessions_of(const std::set<uid_t>& users);
// Whether those who are signed in may go on storing. If not, a session ends with the next byte that it
// writes to a file; whoever fetches his files isn't disturbed.
void let_sessions_store(const std::vector<std::string>& accounts, bool may);

}  // namespace zarn::storage
