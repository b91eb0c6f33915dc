// The vault of the signed-in user: its folder, its lock, its key, and the index that says what its
// blobs are called. The index is a blob itself, of one JSON object: blob id to name, size and time
// ("ts").
#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "platform/json.h"
#include "vault/blob.h"

namespace zarn::vault {

// Where it lies: enough for reading.
class Vault {
  public:
    Vault();
    std::string user;
    // Made with the vault, and never again: where it is missing, so is its disk. Another one in its
    // place would take files, and a passphrase, of which the real one knows nothing.
    std::string folder;

    std::string blob(const std::string& id) const;
    std::string index() const;
    bool has_index() const;  // an OsError where that can't be told
    // The file itself, or else its copy under that key: on a disk that can only be read, an
    // interrupted change of passphrase stays as it is.
    std::string readable(const std::string& path, const Key& key) const;
};

json_object read_index(const std::string& path, const Key& key);  // throws what is wrong with it
// For showing: empty where it can't be read.
json_object vault_read_index(const Vault& vault, const Key& key);

// Held so that nobody else changes it. Waits until nobody else holds it.
class HeldVault : public Vault {
  public:
    HeldVault();

  private:
    std::unique_lock<std::mutex> lock_;
};

// Held and open: what storing and deleting need. Its key is the one that counts under the lock; the
// one from before may have been replaced meanwhile.
class OpenVault : public HeldVault {
  public:
    OpenVault(HeldVault held, const Key& key) : HeldVault(std::move(held)), key(key) {}
    static std::optional<OpenVault> unlocked();  // nothing while it is locked

    Key key;
    void write_index(const json_object& index) const;
    // Reads, changes and writes it. One that can't be read is left alone, and the change fails.
    void update_index(const std::function<void(json_object& index)>& mutate) const;
};

}  // namespace zarn::vault
