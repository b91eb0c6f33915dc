#include "vault/rekey.h"

#include <fcntl.h>
#include <fnmatch.h>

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

std::string user() {
    return session().text("user");
}

// In order, so that the index comes first: its name begins with a dot.
std::vector<std::string> files_like(const char* pattern) {
    std::vector<std::string> paths;
    for (const Entry& entry : list_folder(vault_dir()))
        if (::fnmatch(pattern, entry.name.c_str(), 0) == 0)
            paths.push_back(join_path(vault_dir(), entry.name));
    std::sort(paths.begin(), paths.end());
    return paths;
}

// The copy of the index goes first: without it nobody can take the change for one to complete.
void remove_copies() {
    if (!is_folder(vault_dir())) return;
    for (const char* pattern : {"*.rk", ".tmp-*"})  // the second kind is of an index half written
        for (const std::string& path : files_like(pattern)) remove_file(path);
}

void copy_blob(const std::string& path, const Key& old_key, const Key& new_key) {
    BlobReader blob(old_key, open_file(path, O_RDONLY));
    const Fd copy = open_file(storage::copy_of(path), O_WRONLY | O_CREAT | O_TRUNC, 0600);
    vault_encrypt(
        new_key, [&] { return blob.next(); }, copy.get());
}

// Returns how many files were copied. `index` says which ones count.
size_t copy_blobs(const json_object& index, const Key& old_key, const Key& new_key) {
    copy_blob(index_path(), old_key, new_key);
    size_t copied = 1;
    for (const std::string& path : files_like("*.tv")) {
        try {
            copy_blob(path, old_key, new_key);
            copied++;
        } catch (const ValueError& error) {
            // What a broken upload left behind must not stand in the way for ever.
            if (index.contains(split_extension(base_name(path)).first)) throw;
            remove_file(storage::copy_of(path));
        }
    }
    return copied;
}

void check_index_copy(const json_object& index, const Key& new_key) {
    const json_object after = read_index(storage::copy_of(index_path()), new_key);
    const bool same = after.size() == index.size() &&
                      std::all_of(after.begin(), after.end(),
                                  [&](const auto& entry) { return index.contains(entry.key()); });
    if (!same)
        throw ValueError(format("index lists %d entries, expected %d", after.size(), index.size()));
}

// Where this can't be saved it counts all the same, and is on the disk with the next settings that
// can: until then the next start only finds a change to end or undo that already is.
void end_change(const std::function<void(json_object& record)>& change) {
    try {
        accounts::change_user(user(), change);
    } catch (const std::exception& error) {
        log_warning("the settings couldn't be saved: %s", error);
    }
}

// False when this key can't complete the change: the vault is still under the old one.
bool complete_change(const Key& new_key) {
    const auto opens = [&](const std::string& path) { return opens_with(path, new_key); };
    const auto copies = files_like("*.rk");
    // Before the first step every copy must be good, the index's above all.
    if (!opens(index_path()) && !(stat_of(storage::copy_of(index_path())) &&
                                  std::all_of(copies.begin(), copies.end(), opens)))
        return false;

    size_t done = 0;
    try {
        for (const std::string& copy : copies) {
            if (!opens(copy)) continue;
            const std::string blob = copy.substr(0, copy.rfind('.'));
            if (::rename(copy.c_str(), blob.c_str()) != 0) throw_errno(copy);
            done++;
        }
        flush_disk(vault_dir());  // also what was renamed before the panel was killed
    } catch (const OsError& error) {
        log_error(
            "vault re-key commit failed after %d/%d files for %s: %s — vault kept openable "
            "under either passphrase via vault_prev",
            done, copies.size(), user(), error);
        throw;
    }
    end_change([](json_object& record) { remove_member(record, "vault_prev"); });
    return true;
}

// False when it is too late: the index is under the new key.
bool undo_change(const Key& old_key) {
    if (!opens_with(index_path(), old_key)) return false;
    end_change([](json_object& record) {
        json previous = member(record, "vault_prev");
        if (previous.is_null()) return;  // it wasn't recorded yet
        record["vault"] = std::move(previous);
        remove_member(record, "vault_prev");
    });
    remove_copies();
    return true;
}

}  // namespace

std::optional<Key> open_vault(std::string_view passphrase) {
    const json_object record = accounts::web_user(user());
    const json& previous = member(record, "vault_prev");
    if (const auto key = vault_key_from(passphrase, member(record, "vault")))
        if (previous.is_null() || complete_change(*key)) {
            remove_copies();  // those left are of a change that never got to its second step
            return key;
        }
    if (const auto key = vault_key_from(passphrase, previous)) {
        if (undo_change(*key)) return key;
        flash(t("vault_pass_changed"));  // only the new one will do
    }
    return {};
}

bool vault_change_pass(const Key& old_key, std::string_view new_passphrase) {
    const auto made = vault_new_meta(new_passphrase);
    const json& new_meta = made.first;
    const Key& new_key = made.second;
    const char* stage = "";
    size_t copied = 0, entries = 0;
    try {
        if (!has_index()) {
            if (!files_like("*.tv").empty())
                throw ValueError("no index was re-encrypted — the vault has no readable index");
            vault_write_index(old_key, {});  // by it the next unlocking knows how far this came
        }
        const json_object index = read_index(index_path(), old_key);
        entries = index.size();
        copied = copy_blobs(index, old_key, new_key);
        stage = " (index check failed)";
        check_index_copy(index, new_key);
        flush_disk(vault_dir());
    } catch (const std::exception& error) {
        log_warning("vault re-key aborted%s, nothing changed: %s", stage, error);
        remove_copies();
        return false;
    }

    drop_keys_of(user());
    try {
        accounts::change_user(user(), [&](json_object& record) {
            json old_meta = member(record, "vault");
            record["vault_prev"] = std::move(old_meta);
            record["vault"] = new_meta;
        });
        if (!complete_change(new_key)) throw ValueError("a copy doesn't open");
    } catch (const std::exception& error) {
        log_error("vault re-key of %s was interrupted: %s", user(), error);
        if (!undo_change(old_key)) return true;
        vault_put_key(old_key);
        return false;
    }
    vault_put_key(new_key);
    log_info("vault re-keyed: %d file(s), %d entr(ies) in the index", copied, entries);
    return true;
}

}  // namespace zarn::vault
