// The host's own users, and the tools that change them.
#pragma once

#include <sys/types.h>

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "platform/process.h"

namespace zarn::storage {

struct HostUser {
    std::string name, home, shell;
    uid_t id;
    gid_t group;
};
// Nothing when there is none. An OsError where the host can't tell: that isn't nobody.
std::optional<HostUser> host_user(const std::string& name);
bool is_taken(uid_t number);  // by one of them at least: by hand several can have got it

// What each one's password is stored as: a hash, with "!" before it while he is locked out.
std::map<std::string, std::string> stored_passwords();
RunResult set_stored_password(const std::string& name, const std::string& password);
// Makes one who was there before, or on another host.
RunResult make_again(const HostUser& user, const std::string& stored_password);

// What an account leaves behind keeps its number: a folder that somebody has moved, or everything when
// the power goes. So none is given twice. The highest is noted on the disk with the data, which may come
// from another host.
void keep_number(uid_t id);
uid_t free_number();

// Runs useradd and the like. One that can't be started, or hangs while others wait for it, has failed
// like one that says so itself.
RunResult account_tool(const std::vector<std::string>& command, const std::string& input = "");

}  // namespace zarn::storage
