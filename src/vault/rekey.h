// A new passphrase for the signed-in user's vault. Its key comes from the passphrase, so every file
// is sealed anew. The power may go between any two of these steps:
//
//   1. Each file, the index too, gets a copy under the new key beside it, "<name>.rk".
//   2. The user's record takes the new meta as `vault` and keeps the old one as `vault_prev`.
//   3. Each copy takes the place of its file, the index first.
//   4. `vault_prev` goes, and the old passphrase with it.
//
// Stopped before step 2, nothing has changed. Stopped later, a `vault_prev` is there, nobody has a
// key, and whoever unlocks the vault next ends the change or takes it back.
#pragma once

#include <optional>
#include <string_view>

#include "vault/index.h"

namespace zarn::vault {

// The vault, if the passphrase is right. After an interrupted change the new passphrase completes
// it, the old one takes it back as long as no blob has been replaced.
std::optional<OpenVault> open_vault(VaultLock lock, std::string_view passphrase);

// False when it failed and everything is as it was. Otherwise the new passphrase holds, and the
// vault is unlocked in this session only; or nowhere, when the next unlocking has to end the
// change.
bool vault_change_pass(const OpenVault& vault, std::string_view new_passphrase);

}  // namespace zarn::vault
