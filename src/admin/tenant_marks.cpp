#include "admin/tenant_marks.h"

#include <algorithm>

#include "accounts/users.h"
#include "accounts/validate.h"
#include "admin/tenant_deletion.h"
#include "core/constants.h"
#include "core/settings.h"
#include "platform/crypto.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/log.h"
#include "storage/datastores.h"
#include "storage/vault_names.h"

namespace zarn::admin {
namespace {

constexpr const char* MARK = "tenant";

// A disk can come here from another box, with tenants of the same names. Settings that were restored are
// still of this one.
std::string this_box() {
    return hex(sha256("box:" + CONFIG.text("secret_key"))).substr(0, 16);
}

json new_mark(const std::string& tenant) {
    return {{"name", tenant},
            {"id", accounts::user_value(tenant, "id")},
            {"created", accounts::user_value(tenant, "created")},
            {"quota_gb", accounts::user_value(tenant, "quota_gb")},
            {"box", this_box()}};
}

// Null without one. A copy of a home under another name has none.
json mark_of(const std::string& tenant) {
    const std::string text = note_on(home_of(tenant), MARK);
    const json mark = text.empty() ? json() : parse_json(text);
    return member(mark, "name") == json(tenant) ? mark : json();
}

// Tenants from before there were ids have only their name.
std::string id_in(const json& mark) {
    return text_of(member(mark, "id"), text_of(member(mark, "name")));
}

bool was_deleted(const json& mark) {
    return std::ranges::count(texts_in(CONFIG.get("tenants_deleted")), id_in(mark));
}

// Not by the time: the clock may have been wrong for either.
bool is_of_successor(const json& mark, const std::string& tenant) {
    return accounts::is_tenant(tenant) && member(mark, "box") == json(this_box()) &&
           id_in(mark) != accounts::tenant_id(tenant) && !was_deleted(mark);
}

void bring_back(const std::string& tenant, const json& mark) {
    log_warning("tenant %r is newer than the settings: he needs a new password", tenant);
    save_config([&](json_object& settings) {
        storage::reclaim_vault(settings, tenant);
        accounts::users_in(settings)[tenant] = {{"role", "tenant"},
                                                {"quota_gb", member(mark, "quota_gb")},
                                                {"sess_epoch", accounts::first_epoch()},
                                                {"id", member(mark, "id")},
                                                {"created", member(mark, "created")}};
    });
}

}  // namespace

std::string home_of(const std::string& tenant) {
    return join_path(STORAGE_ROOT, tenant);
}

void mark_home(const std::string& tenant) {
    const json mark = new_mark(tenant);
    if (mark != mark_of(tenant)) set_note(home_of(tenant), MARK, dump_json(mark));
}

void unmark_home(const std::string& tenant) {
    if (!note_on(home_of(tenant), MARK).empty()) set_note(home_of(tenant), MARK, "");
}

void note_deletion(json_object& settings, const std::string& tenant) {
    json& deleted = settings["tenants_deleted"];
    if (!deleted.is_array()) deleted = json_array();
    deleted.get_array().push_back(json(accounts::tenant_id(tenant)));
}

void bring_back_tenants() {
    for (const Entry& entry : list_folder(STORAGE_ROOT)) {
        const std::string& name = entry.name;
        // Another disk may never answer, and the panel has to start.
        if (!accounts::valid_username(name) || storage::is_mounted(home_of(name))) continue;
        const json mark = mark_of(name);
        if (is_of_successor(mark, name)) delete_tenant(name, false);
        if (!mark.is_null() && !accounts::is_web_user(name) && !was_deleted(mark))
            bring_back(name, mark);
        if (accounts::is_tenant(name)) mark_home(name);
    }
}

}  // namespace zarn::admin
