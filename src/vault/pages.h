// The vault's page, and the life of a vault: created, unlocked, locked, given another passphrase,
// and reset when the passphrase is lost. All answer with the page.
#pragma once

#include "platform/http.h"

namespace zarn::vault {

Response vault_page();    // GET /vault
Response vault_create();  // POST /vault/create, and so on
Response vault_unlock();
Response vault_lock();
Response vault_reset();
Response vault_change();

// GET /logout: locks the vault and signs out. It stands here because the room of the sign-in comes
// before this one and knows no vaults.
Response sign_out();

}  // namespace zarn::vault
