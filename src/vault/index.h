// The vault of the signed-in user: its folder, its lock, its key, and the index that says what its
// blobs are called. The index is a blob itself, of one JSON object: blob id to name, size and time
// ("ts").
//
// Whoever changes that form puts its number and the new index into a list, "[2, {...}]". Every program
// from before refuses a list, should an update be taken back: it shows the files without their names
// and changes nothing. A new member of the object would be a file to it.
//
// Behind its end stands a copy of the meta of its key (see keys.h), which is no secret. People bring
// back their settings and their disks from copies of different days: without the salt that belongs
// to the files, no passphrase would open them any more.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/folder.h"
#include "platform/json.h"
#include "platform/turns.h"
#include "vault/blob.h"

namespace zarn::vault {

constexpr const char* INDEX = ".zarnvault.idx";
std::string blob_name(const std::string& id);

// As it stands behind the index in that folder; null in what is no vault, or one of earlier versions.
json meta_in(const Folder& folder);

// For a user who is deleted while his vault stays: what his passphrase needs to open it goes with the vault.
// Earlier versions had it in the settings alone.
void keep_meta(const std::string& user);

// Whether the signed-in user has one, also where the settings don't know it yet.
bool has_vault();

// 403 for what needs the key: pages stay open longer than their vaults.
[[noreturn]] void fail_locked();

// Enough for reading.
class Vault {
  public:
    // An OsError (ENOMEDIUM) while its disk is away. Its folder is made with the vault and never
    // again: another one in its place would take files, and a passphrase, of which the real one
    // knows nothing. Once it is open it stays the same one, wherever its disk goes.
    Vault();
    std::string user;
    Folder folder;

    std::vector<std::string> blobs() const;  // their names in the folder
    // The name of a file, or of its copy where only that opens with the key: on a disk that can
    // only be read, an interrupted change of passphrase stays as it is.
    std::string readable(const std::string& name, const Key& key) const;
    // Whether one of the two opens. A bad spot on the disk can hide that.
    bool opens(const std::string& name, const Key& key, bool if_hidden) const;
    // What the vault holds, for showing it. Where the list of names can't be read, the files are
    // there without theirs, and `damage` is what to tell the user.
    json_object files(const Key& key, std::string* damage = nullptr) const;
};

json_object read_index(const Vault& vault, const std::string& name, const Key& key);

// Held by whoever changes the signed-in user's vault. Waits until nobody else does.
class VaultLock {
  public:
    VaultLock();

  private:
    std::unique_ptr<Turn> turn_;
};

// Held and open: what storing and deleting need. Its key is the one that counts under the lock; the
// one from before may have been replaced meanwhile.
class OpenVault : public Vault {
  public:
    OpenVault(VaultLock lock, Vault vault, const Key& key)
        : Vault(std::move(vault)), key(key), lock_(std::move(lock)) {}
    static std::optional<OpenVault> unlocked();  // nothing while it is locked

    Key key;
    json_object index() const;  // as files(), but only what can be written again
    void write_index(const json_object& index) const;  // with the meta of the settings
    void write_index(const json_object& index, const json& meta) const;

  private:
    VaultLock lock_;
};

}  // namespace zarn::vault
