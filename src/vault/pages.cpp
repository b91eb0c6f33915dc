#include "vault/pages.h"

#include <unistd.h>

#include <algorithm>

#include "accounts/users.h"
#include "core/settings.h"
#include "core/texts.h"
#include "platform/folder.h"
#include "platform/log.h"
#include "platform/publish.h"
#include "platform/router.h"
#include "platform/text.h"
#include "storage/datastores.h"
#include "storage/paths.h"
#include "storage/quota.h"
#include "storage/usage.h"
#include "storage/vault_names.h"
#include "vault/index.h"
#include "vault/keys.h"
#include "vault/rekey.h"
#include "web/csrf.h"
#include "web/forms.h"
#include "web/large_answers.h"
#include "web/lockout.h"
#include "web/pages.h"
#include "web/sign_in.h"

namespace zarn::vault {
namespace {

constexpr size_t SHORTEST_PASSPHRASE = 12;

Response to_page(std::string_view refusal = "") {  // a key of texts
    if (!refusal.empty()) flash(t(refusal), "err");
    return redirect(url_for("vault_page"));
}

// Tells the signed-in user's vault from the next one; "" where the settings don't know it.
std::string salt_of_vault() {
    return text_of(member(accounts::user_value(session().text("user"), "vault"), "salt"));
}

// What is wrong with the new passphrase in the form; "" for nothing.
std::string_view problem_of_new_passphrase() {
    const Values& form = request().form();
    if (length(form.get("pass")) < SHORTEST_PASSPHRASE) return "vault_pass_short";
    if (form.get("pass") != form.get("pass2")) return "vault_pass_mismatch";
    return "";
}

void forget_vault() {
    accounts::change_user(session().text("user"), [](json_object& record) {
        remove_member(record, "vault");
        remove_member(record, "vault_prev");
    });
}

// What lies there though the user has no vault opens with nothing that this box knows; with other
// settings it may.
void set_others_aside(const std::string& user) {
    const std::string folder = storage::vault_dir_for(user);
    if (storage::is_former_vault(user) || (is_folder(folder) && !Vault().blobs().empty()))
        storage::set_vault_aside(user);
}

// As it stands in a former vault; null where there is none.
json meta_of(const std::string& former) {
    const std::string folder = real_path(storage::vault_dir_for(former));
    return is_folder(folder) ? meta_in(Folder(folder)) : json();
}

bool has_former_vault(const std::string& user) {
    return std::ranges::any_of(storage::former_vaults(user),
                               [](const std::string& name) { return !meta_of(name).is_null(); });
}

// Only whoever knows its passphrase is the one who left it: a name can be somebody else's by now.
std::string_view claim_former_vault(const std::string& user, std::string_view passphrase) {
    const std::string guesses = "vault:" + user;
    if (web::sign_ins().admit({guesses})) return "ul_up_locked";
    for (const std::string& name : storage::former_vaults(user)) {
        const json meta = meta_of(name);
        if (!vault_key_from(passphrase, meta)) continue;
        web::sign_ins().record_ok(guesses);
        check_session_again();  // deriving a key takes a while
        const std::string from = storage::vault_dir_for(name), to = storage::vault_dir_for(user);
        if (name != user) {
            set_others_aside(user);
            ::rmdir(to.c_str());
            if (!move_to(real_path(from), to)) throw OsError(EEXIST, to);
            storage::count_moved(from, to);
        }
        save_config([&](json_object& all) {
            storage::reclaim_vault(all, name);
            storage::reclaim_vault(all, user);
            if (json_object* record = accounts::record_in(all, user)) (*record)["vault"] = meta;
        });
        return "";
    }
    return "vault_bad_pass";
}

Removed remove_files(const Vault& vault) {
    for (const Entry& entry : vault.folder.list())
        if (const Removed removed = vault.folder.remove_tree(entry.name); !removed) return removed;
    return {};
}

json_array sorted_files(const json_object& index) {
    std::vector<std::pair<std::string, json>> files;  // by what they are sorted
    for (const auto& [id, entry] : index) {
        const std::string name = text_of(member(entry, "name"), "?");
        files.emplace_back(lower(name),
                           json{{"id", id}, {"name", name}, {"size", member(entry, "size")}});
    }
    std::ranges::stable_sort(files, [](const auto& a, const auto& b) { return a.first < b.first; });
    json_array sorted;
    for (auto& [key_of_order, file] : files) sorted.push_back(std::move(file));
    return sorted;
}

}  // namespace

Response vault_page() {
    const Turn turn = web::turn_for_much_memory();
    json_array files;
    std::string damage;
    if (has_vault()) {
        const Vault vault;
        if (const auto key = vault_get_key()) files = sorted_files(vault.files(*key, &damage));
    }
    // Asked again: where the passphrase has just changed, that key opened nothing any more.
    const bool unlocked = has_vault() && vault_get_key();
    return web::page("VAULT_PAGE", {{"has_vault", has_vault()},
                                    {"has_former", has_former_vault(session().text("user"))},
                                    {"unlocked", unlocked},
                                    {"open_for", VAULT_TTL},
                                    {"files", std::move(files)},
                                    {"damage", damage},
                                    {"salt", salt_of_vault()},
                                    {"csrf", web::csrf_token()}});
}

Response vault_create() {
    VaultLock lock;
    if (has_vault()) return to_page("vault_exists_err");
    if (const auto problem = problem_of_new_passphrase(); !problem.empty()) return to_page(problem);
    if (storage::quota_would_exceed(session().text("user"), Room::of_file(0)))
        return to_page("quota_full");

    const auto made = vault_new_meta(request().form().get("pass"));
    check_session_again();  // deriving a key takes a while: a deleted tenant must leave no folder
    storage::require_disk(storage::jail_root());
    const std::string user = session().text("user");
    storage::require_disk(real_path(storage::vault_dir_for(user)));
    set_others_aside(user);
    make_folders(real_path(storage::vault_dir_for(user)));
    // The index first: a vault whose index is under another key could never take a file.
    const OpenVault vault(std::move(lock), Vault(), made.second);
    vault.write_index({}, made.first);
    try {
        accounts::change_user(vault.user,
                              [&](json_object& record) { record["vault"] = made.first; });
    } catch (const std::exception&) {
        vault.folder.remove(INDEX);  // whoever is told that it failed must find none
        throw;
    }
    vault_put_key(vault.key);
    flash(t("vault_created"));
    return to_page();
}

Response vault_unlock() {
    VaultLock lock;
    const std::string passphrase = request().form().get("pass");
    if (!has_vault())
        if (const auto refusal = claim_former_vault(session().text("user"), passphrase);
            !refusal.empty())
            return to_page(refusal);
    const auto vault = open_vault(std::move(lock), passphrase);
    if (!vault) return to_page("vault_bad_pass");
    vault_put_key(vault->key);
    return to_page();
}

Response vault_lock() {
    vault_forget_key();
    return to_page();
}

Response vault_reset() {
    const VaultLock lock;
    if (!web::still_shows(salt_of_vault())) return to_page();
    const std::string folder = storage::vault_dir_for(session().text("user"));
    if (has_vault()) {
        const Vault vault;
        vault_forget_key();
        drop_keys_of(vault.user);
        const Removed removed = remove_files(vault);
        storage::count_again(folder);
        if (!removed) {
            flash(fill(t("vault_reset_failed"), {{"why", removed.reason()}}), "err");
            return to_page();
        }
    }
    // As long as the record is there, an interrupted reset can be repeated, and for that the folder
    // must be there too. It stays where a disk is mounted.
    forget_vault();
    ::rmdir(folder.c_str());
    flash(t("vault_reset_done"));
    return to_page();
}

Response vault_change() {
    VaultLock lock;
    if (!has_vault() || !vault_get_key()) fail_locked();
    const auto vault = open_vault(std::move(lock), request().form().get("current"));
    if (!vault) return to_page("vault_bad_pass");
    if (const auto problem = problem_of_new_passphrase(); !problem.empty()) return to_page(problem);
    if (!vault_change_pass(*vault, request().form().get("pass")))
        return to_page("vault_rekey_fail");
    flash(t("vault_pass_changed"));
    return to_page();
}

Response sign_out() {
    web::require_get_csrf();
    vault_forget_key();
    return web::logout();
}

}  // namespace zarn::vault
