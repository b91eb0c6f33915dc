// Tenants: web users with a home folder, a Unix group, a quota and FTP accounts of their own.
#pragma once

#include <string>

#include "platform/http.h"

namespace zarn::admin {

Response tenants();                             // GET /tenants
Response tenant_add();                          // POST /tenants/add
Response tenant_delete();                       // POST /tenants/delete
Response tenant_edit(const std::string& name);  // GET, POST /tenants/edit/<name>
Response ftp_enable();                          // POST /ftp/enable
Response tenant_reset();                        // POST /tenants/reset
Response tenant_sendlink();                     // POST /tenants/sendlink

}  // namespace zarn::admin
