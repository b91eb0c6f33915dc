// FTP accounts: Unix users without a shell, at home in a folder of the storage.
#pragma once

#include "platform/http.h"

namespace zarn::admin {

constexpr int FTP_ACCOUNTS_PER_TENANT = 100;

Response add_user();   // POST /users/add
Response edit_user();  // GET, POST /users/edit
Response reset_pw();   // POST /users/reset
Response del_user();   // POST /users/delete

}  // namespace zarn::admin
