// A new passphrase for the signed-in user's vault, in steps that may stop anywhere:
//
//   1. Every blob, the index too, gets a copy beside it (".rk") under the new key. Nothing else is
//   touched.
//   2. The user's record takes the new meta as `vault` and keeps the old one as `vault_prev`.
//   3. Each copy replaces its blob, the index first.
//   4. `vault_prev` goes.
//
// While there is a `vault_prev` nobody has a key: the next unlocking ends the change or undoes it.
#pragma once

#include <optional>
#include <string_view>

#include "vault/index.h"

namespace zarn::vault {

// The vault, if the passphrase is right. After an interrupted change the new passphrase completes
// it, the old one takes it back as long as no blob has been replaced.
std::optional<OpenVault> open_vault(HeldVault held, std::string_view passphrase);

// False when it failed and everything is as it was. Otherwise the new passphrase holds, and the
// vault is unlocked in this session only; or nowhere, when the next unlocking has to end the
// change.
bool vault_change_pass(const OpenVault& vault, std::string_view new_passphrase);

}  // namespace zarn::vault
