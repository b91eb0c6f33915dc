// FTP accounts: Unix users without a shell, at home in a folder of the storage.
#pragma once

#include <string>

#include "platform/http.h"

namespace zarn::admin {

// Deletes a tenant's accounts and counts them; their folders stay. Ends at the first that can't be
// deleted and returns why: somebody may be logged in.
std::string delete_accounts_of(const std::string& tenant, int& deleted);

Response add_user();   // POST /users/add
Response edit_user();  // GET, POST /users/edit
Response reset_pw();   // POST /users/reset
Response del_user();   // POST /users/delete

}  // namespace zarn::admin
