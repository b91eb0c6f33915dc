// FTP accounts: Unix users without a shell, at home in a folder of the storage.
#pragma once

#include "platform/http.h"

namespace zarn::admin {

Response add_user();   // POST /users/add
Response edit_user();  // GET, POST /users/edit
Response reset_pw();   // POST /users/reset
Response del_user();   // POST /users/delete

}  // namespace zarn::admin
