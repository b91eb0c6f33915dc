// FTP accounts: Unix users without a shell, at home in a folder of the storage.
#pragma once

#include <string>

#include "platform/http.h"

namespace zarn::admin {

// Deletes the Unix user and takes it off the FTP service's list; its folder stays. Returns why it
// couldn't: somebody may be logged in, and then nothing has changed.
std::string delete_account(const std::string& name);

Response add_user();   // POST /users/add
Response edit_user();  // GET, POST /users/edit
Response reset_pw();   // POST /users/reset
Response del_user();   // POST /users/delete

}  // namespace zarn::admin
