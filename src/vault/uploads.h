// Files on their way into the vault, from the browser or from an address.
#pragma once

#include "platform/http.h"

namespace zarn::vault {

Response vault_upload();      // POST /vault/upload
Response vault_upload_url();  // POST /vault/upload_url

}  // namespace zarn::vault
