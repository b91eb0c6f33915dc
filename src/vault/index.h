// The vault of the signed-in user: its folder, its lock, and the index that says what its blobs are
// called. The index is a blob itself, of one JSON object: blob id to name, size and time ("ts").
#pragma once

#include <functional>
#include <mutex>
#include <string>

#include "platform/json.h"
#include "vault/blob.h"

namespace zarn::vault {

// Made with the vault, and never again: where it is missing, so is its disk. Another one in its
// place would take files, and a passphrase, of which the real one knows nothing.
std::string vault_dir();
std::string blob_path(const std::string& id);
std::string index_path();
bool has_index();  // an OsError where that can't be told

// Whoever changes anything in a vault holds its lock, and asks for the key only then: the key may
// have changed while he waited.
std::unique_lock<std::mutex> lock_vault();

json_object read_index(const std::string& path, const Key& key);  // throws what is wrong with it
json_object vault_read_index(const Key& key);  // for showing: empty where it can't be read
void vault_write_index(const Key& key, const json_object& index);
// Reads, changes and writes it. One that can't be read is left alone, and the change fails.
void vault_update_index(const Key& key, const std::function<void(json_object& index)>& mutate);

}  // namespace zarn::vault
