#include "vault/index.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "accounts/users.h"
#include "core/texts.h"
#include "platform/http.h"
#include "platform/log.h"
#include "platform/text.h"
#include "storage/datastores.h"
#include "storage/vault_names.h"
#include "vault/keys.h"
#include "web/errors.h"

namespace zarn::vault {

namespace {

constexpr const char* BLOB = ".tv";

Folder folder_of(const std::string& user) {
    const std::string path = real_path(storage::vault_dir_for(user));
    storage::require_disk(path);  // an old copy may lie below the mount point
    try {
        return Folder(path);
    } catch (const OsError& error) {
        if (error.code != ENOENT && error.code != ENOTDIR) throw;
        // Disks that are mounted by hand stand in no table.
        log_warning(
            "The vault of %s is away with its disk. Should it be lost for good, make an empty "
            "folder %s: then it can be reset.",
            user, path);
        throw OsError(ENOMEDIUM, path);
    }
}

json_object index_for_user(const Vault& vault, const Key& key, bool or_its_copy) {
    const auto damaged = [&](const std::exception& error) {
        log_error("the index of the vault of %s can't be read: %s", vault.user, error);
        return ValueError(t("vault_damaged"));
    };
    try {
        // Earlier versions made vaults without one.
        if (!vault.folder.status(INDEX) && vault.blobs().empty()) return {};
        return read_index(vault, or_its_copy ? vault.readable(INDEX, key) : INDEX, key);
    } catch (const ValueError& error) {
        throw damaged(error);
    } catch (const OsError& error) {
        if (error.code == ENOENT || error.code == EIO) throw damaged(error);
        throw;
    }
}

}  // namespace

std::string blob_name(const std::string& id) {
    return id + BLOB;
}

void keep_meta(const std::string& user) {
    const json meta = accounts::user_value(user, "vault");
    if (!truthy(meta)) return;
    try {
        const Folder folder = folder_of(user);
        if (!folder.status(INDEX) || !meta_in(folder).is_null()) return;
        const Fd index = folder.open(INDEX, O_WRONLY | O_APPEND);
        write_all(index.get(), dump_json(meta));
        if (::fsync(index.get()) != 0) throw_errno(INDEX);
    } catch (const OsError& error) {
        log_warning("the vault of %s may not open any more: %s", user, error);
    }
}

bool has_vault() {
    const std::string user = session().text("user");
    if (truthy(accounts::user_value(user, "vault"))) return true;
    if (storage::is_former_vault(user) || !is_folder(storage::vault_dir_for(user))) return false;
    return !meta_in(Vault().folder).is_null();
}

void fail_locked() {
    throw Answered{web::show_error(403, t("vault_locked"), t("vault_locked_again"))};
}

Vault::Vault() : user(session().text("user")), folder(folder_of(user)) {}

std::vector<std::string> Vault::blobs() const {
    std::vector<std::string> names;
    for (const Entry& entry : folder.list())
        if (entry.name.ends_with(BLOB)) names.push_back(entry.name);
    return names;
}

std::string Vault::readable(const std::string& name, const Key& key) const {
    const std::string copy = storage::copy_of(name);
    return folder.status(copy) && !opens_with(folder.open(name, O_RDONLY), key) &&
                   opens_with(folder.open(copy, O_RDONLY), key)
               ? copy
               : name;
}

bool Vault::opens(const std::string& name, const Key& key, bool if_hidden) const {
    try {
        return opens_with(folder.open(readable(name, key), O_RDONLY), key);
    } catch (const OsError& error) {
        if (error.code == ENOENT) return false;  // it has gone meanwhile
        if (error.code != EIO) throw;
        return if_hidden;
    }
}

json meta_in(const Folder& folder) {
    constexpr off_t LONGEST = 1024;
    const auto status = folder.status(INDEX);
    if (!status) return {};
    const Fd file = folder.open(INDEX, O_RDONLY);
    if (::lseek(file.get(), std::max<off_t>(0, status->st_size - LONGEST), SEEK_SET) < 0)
        throw_errno(INDEX);
    const std::string end = read_some(file.get(), LONGEST);
    try {
        const json meta = parse_json(end.substr(std::min(end.rfind('{'), end.size())));
        return member(meta, "salt").is_null() ? json() : meta;
    } catch (const ValueError&) {
        return {};
    }
}

json_object Vault::files(const Key& key, std::string* damage) const {
    json_object files;
    try {
        files = index_for_user(*this, key, true);
    } catch (const ValueError& error) {
        if (damage) *damage = error.what();
    }
    // The power may go before a file is listed, and backups copy the index before the files.
    for (const std::string& blob : blobs()) {
        const std::string id = split_extension(blob).first;
        if (!files.contains(id) && opens(blob, key, true))
            files[id] = {{"name", t("vault_unnamed")}};
    }
    return files;
}

json_object read_index(const Vault& vault, const std::string& name, const Key& key) {
    const json index = parse_json(vault_decrypt(key, vault.folder.open(name, O_RDONLY)));
    if (index.is_array()) throw ValueError("a later version of ZarnStorage wrote it");
    if (!index.is_object()) throw ValueError("the index is no object");
    return index.get_object();
}

VaultLock::VaultLock() {
    static auto& users = *new Turns;
    turn_ = std::make_unique<Turn>(users, session().text("user"));
}

std::optional<OpenVault> OpenVault::unlocked() {
    VaultLock lock;
    const auto key = vault_get_key();
    if (!key) return {};
    return OpenVault(std::move(lock), Vault(), *key);
}

json_object OpenVault::index() const {
    return index_for_user(*this, key, false);
}

void OpenVault::write_index(const json_object& index) const {
    write_index(index, accounts::user_value(user, "vault"));
}

void OpenVault::write_index(const json_object& index, const json& meta) const {
    ::chmod(folder.path().c_str(), 0700);  // for nobody else to enter
    const std::string text = dump_json(index);
    std::string_view left = text;
    const auto next = [&] { return std::exchange(left, {}); };
    folder.replace(
        INDEX,
        [&](int file) {
            vault_encrypt(key, next, file);
            write_all(file, dump_json(meta));
        },
        0600);
}

}  // namespace zarn::vault
