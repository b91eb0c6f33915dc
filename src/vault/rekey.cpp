#include "vault/rekey.h"

#include <fcntl.h>
#include <fnmatch.h>
#include <sys/statvfs.h>

#include <algorithm>

#include "accounts/users.h"
#include "core/texts.h"
#include "platform/http.h"
#include "platform/log.h"
#include "platform/text.h"
#include "storage/vault_names.h"
#include "vault/index.h"
#include "vault/keys.h"

namespace zarn::vault {
namespace {

// In order, so that the index comes first: its name begins with a dot.
std::vector<std::string> files_like(const Vault& vault, const char* pattern) {
    std::vector<std::string> names;
    for (const Entry& entry : vault.folder.list())
        if (::fnmatch(pattern, entry.name.c_str(), 0) == 0) names.push_back(entry.name);
    std::ranges::sort(names);
    return names;
}

bool opens(const Vault& vault, const std::string& name, const Key& key) {
    return vault.folder.status(name) && opens_with(vault.folder.open(name, O_RDONLY), key);
}

// The copy of the index goes first: without it nobody can take the change for one to complete. What
// stays is in nobody's way, and the next unlocking tries again: a disk that can only be read must
// still be read.
void remove_copies(const Vault& vault) {
    try {
        for (const char* pattern : {"*.rk", ".tmp-*"})  // the second is of an index half written
            for (const std::string& name : files_like(vault, pattern)) vault.folder.remove(name);
    } catch (const OsError& error) {
        log_warning("copies of a passphrase change of %s stay: %s", vault.user, error);
    }
}

// Copies that can't all be made would fill the disk for a while, and nobody's backups would arrive.
void require_room_for_copies(const Vault& vault) {
    uint64_t needed = 0;
    for (const std::string& blob : vault.blobs())
        if (const auto status = vault.folder.status(blob)) needed += uint64_t(status->st_size);
    struct statvfs disk {};
    if (::statvfs(vault.folder.path().c_str(), &disk) != 0) throw_errno();
    if (disk.f_bavail * disk.f_frsize < needed) throw OsError(ENOSPC);
}

void copy_blob(const OpenVault& vault, const std::string& name, const Key& new_key,
               const std::string& behind = "") {
    BlobReader blob(vault.key, vault.folder.open(name, O_RDONLY));
    const Fd copy = vault.folder.open(storage::copy_of(name), O_WRONLY | O_CREAT | O_TRUNC, 0600);
    vault_encrypt(
        new_key, [&] { return blob.next(); }, copy.get());
    write_all(copy.get(), behind);
}

// Returns how many files were copied. `index` says which ones count.
size_t copy_blobs(const OpenVault& vault, const json_object& index, const Key& new_key,
                  const json& new_meta) {
    copy_blob(vault, INDEX, new_key, dump_json(new_meta));
    size_t copied = 1;
    for (const std::string& name : vault.blobs()) {
        try {
            copy_blob(vault, name, new_key);
            copied++;
        } catch (const ValueError& error) {
            // What a broken upload left behind must not stand in the way for ever.
            if (index.contains(split_extension(name).first)) throw;
            vault.folder.remove(storage::copy_of(name));
        }
    }
    return copied;
}

void check_index_copy(const Vault& vault, const json_object& index, const Key& new_key) {
    const json_object after = read_index(vault, storage::copy_of(INDEX), new_key);
    const bool same =
        after.size() == index.size() &&
        std::ranges::all_of(after, [&](const auto& entry) { return index.contains(entry.key()); });
    if (!same)
        throw ValueError(format("index lists %d entries, expected %d", after.size(), index.size()));
}

// Whether each blob has its copy and each copy its blob. Earlier versions let people go on with the
// old passphrase after an interrupted change: to complete it then would bring the index back to
// what it was before, without the files stored since.
bool copies_are_current(const Vault& vault) {
    std::vector<std::string> wanted = files_like(vault, "*.tv");
    for (std::string& name : wanted) name = storage::copy_of(name);
    return wanted == files_like(vault, "*.tv.rk");
}

// Where this can't be saved it counts all the same, and is on the disk with the next settings that
// can: until then the next start only finds a change to end or undo that already is.
void end_change(const Vault& vault, const std::function<void(json_object& record)>& change) {
    try {
        accounts::change_user(vault.user, change, Unsaved::counts);
    } catch (const std::exception& error) {
        log_warning("the settings couldn't be saved: %s", error);
    }
}

// False when this key can't complete the change: the vault is still under the old one.
bool complete_change(const Vault& vault, const Key& new_key) {
    const auto is_good = [&](const std::string& name) { return opens(vault, name, new_key); };
    const auto copies = files_like(vault, "*.rk");
    // Before the first step every copy must be good, the index's above all.
    if (!is_good(INDEX) &&
        !(is_good(storage::copy_of(INDEX)) && std::ranges::all_of(copies, is_good)))
        return false;

    size_t done = 0;
    try {
        for (const std::string& copy : copies) {
            if (!is_good(copy)) continue;
            vault.folder.rename_over(copy, copy.substr(0, copy.rfind('.')));
            done++;
        }
        flush_disk(vault.folder.path());  // also what was renamed before the panel was killed
    } catch (const OsError& error) {
        log_error(
            "vault re-key commit failed after %d/%d files for %s: %s — vault kept openable "
            "under either passphrase via vault_prev",
            done, copies.size(), vault.user, error);
        if (error.code == EROFS) return true;  // all can be read, in part from the copies
        throw;
    }
    end_change(vault, [](json_object& record) { remove_member(record, "vault_prev"); });
    remove_copies(vault);
    return true;
}

// False when it is too late: the index is under the new key.
bool undo_change(const Vault& vault, const Key& old_key) {
    if (!opens(vault, INDEX, old_key)) return false;
    end_change(vault, [](json_object& record) {
        json previous = member(record, "vault_prev");
        if (previous.is_null()) return;  // it wasn't recorded yet
        record["vault"] = std::move(previous);
        remove_member(record, "vault_prev");
    });
    remove_copies(vault);
    return true;
}

// Settings and disk may come from copies of different days: the passphrase of the files counts. That
// isn't always the index's, which may have been brought back alone. False when this one isn't theirs.
bool follow_disk(const Vault& vault, std::string_view passphrase) try {
    const json meta = meta_in(vault.folder), record = accounts::web_user(vault.user);
    if (meta.is_null() || meta == member(record, "vault") || meta == member(record, "vault_prev"))
        return true;
    const auto files = vault.blobs();
    const auto opens_files = [&](const std::optional<Key>& key) {
        return key && std::ranges::any_of(files, [&](const std::string& name) {
                   return vault.opens(name, *key, false);
               });
    };
    const auto key = vault_key_from(passphrase, meta);
    if (!key || !(files.empty() || opens_files(key)))
        return opens_files(vault_key_from(passphrase, member(record, "vault")));
    log_warning("the vault of %s has another passphrase than the settings knew", vault.user);
    end_change(vault, [&](json_object& settings) {
        settings["vault"] = meta;
        remove_member(settings, "vault_prev");
    });
    return true;
} catch (const OsError& error) {  // a bad spot in the index keeps nobody from the files
    log_warning("the vault of %s opens with the passphrase of the settings: %s", vault.user, error);
    return true;
}

// Earlier versions wrote no meta behind the index.
OpenVault with_meta(OpenVault vault) {
    try {
        if (meta_in(vault.folder).is_null()) vault.write_index(vault.index());
    } catch (const std::exception& error) {  // it can be read all the same, or says what is wrong
        log_warning("the vault of %s opens with these settings only: %s", vault.user, error);
    }
    return vault;
}

}  // namespace

std::optional<OpenVault> open_vault(VaultLock lock, std::string_view passphrase) {
    Vault vault;
    if (!follow_disk(vault, passphrase)) return {};
    const json_object record = accounts::web_user(vault.user);
    const json& previous = member(record, "vault_prev");
    const auto open = [&](const Key& key) {
        return with_meta(OpenVault(std::move(lock), std::move(vault), key));
    };
    if (const auto key = vault_key_from(passphrase, member(record, "vault"))) {
        const bool settled = previous.is_null() && files_like(vault, "*.rk").empty();
        if (settled) remove_copies(vault);  // of an index half written
        // Without a previous meta copies are of a change that never got to its second step; or the
        // disk was brought back from the middle of this key's, and they are the files.
        if (settled ||
            ((opens(vault, INDEX, *key) || copies_are_current(vault)) &&
             complete_change(vault, *key)) ||
            previous.is_null())
            return open(*key);
    }
    if (const auto key = vault_key_from(passphrase, previous)) {
        if (undo_change(vault, *key)) return open(*key);
        flash(t("vault_pass_changed"));  // only the new one will do
    }
    return {};
}

bool vault_change_pass(const OpenVault& vault, std::string_view new_passphrase) {
    const auto made = vault_new_meta(new_passphrase);
    const json& new_meta = made.first;
    const json old_meta = accounts::user_value(vault.user, "vault");
    const Key& new_key = made.second;
    const char* stage = "";
    size_t copied = 0, entries = 0;
    try {
        if (!vault.folder.status(INDEX)) {
            if (!vault.blobs().empty())
                throw ValueError("no index was re-encrypted — the vault has no readable index");
            vault.write_index({});  // by it the next unlocking knows how far this came
        }
        const json_object index = read_index(vault, INDEX, vault.key);
        entries = index.size();
        require_room_for_copies(vault);
        copied = copy_blobs(vault, index, new_key, new_meta);
        stage = " (index check failed)";
        check_index_copy(vault, index, new_key);
        flush_disk(vault.folder.path());
    } catch (const std::exception& error) {
        log_warning("vault re-key aborted%s, nothing changed: %s", stage, error);
        remove_copies(vault);
        return false;
    }

    drop_keys_of(vault.user);
    try {
        accounts::change_user(vault.user, [&](json_object& record) {
            if (member(record, "vault") != old_meta) throw ValueError("its user has a successor");
            record["vault_prev"] = old_meta;
            record["vault"] = new_meta;
        });
        if (!complete_change(vault, new_key)) throw ValueError("a copy doesn't open");
    } catch (const std::exception& error) {
        log_error("vault re-key of %s was interrupted: %s", vault.user, error);
        if (!undo_change(vault, vault.key)) return true;
        vault_put_key(vault.key);
        return false;
    }
    vault_put_key(new_key);
    log_info("vault re-keyed: %d file(s), %d entr(ies) in the index", copied, entries);
    return true;
}

}  // namespace zarn::vault
