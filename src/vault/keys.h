// The keys of vaults. A key comes from its owner's passphrase alone; a small record beside the
// user's name, the "meta", tells whether a passphrase is the right one. An unlocked key stays in
// memory until half an hour after its last use, and the sign-in session holds a token for it.
#pragma once

#include <optional>
#include <string_view>
#include <utility>

#include "platform/json.h"
#include "vault/blob.h"

namespace zarn::vault {

constexpr int VAULT_TTL = 1800;  // seconds

std::pair<json, Key> vault_new_meta(std::string_view passphrase);
std::optional<Key> vault_key_from(std::string_view passphrase, const json& meta);

// For the current session.
void vault_put_key(const Key& key);  // unlocks
std::optional<Key> vault_get_key();  // nothing while locked; asking counts as use
void vault_forget_key();             // locks

// Locks a user's vault in every session.
void drop_keys_of(std::string_view user);
void start_key_sweeper();

}  // namespace zarn::vault
