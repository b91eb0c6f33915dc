#include "admin/tenant_marks.h"

#include "accounts/users.h"
#include "accounts/validate.h"
#include "admin/tenant_deletion.h"
#include "core/constants.h"
#include "core/settings.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/log.h"
#include "storage/vault_names.h"

namespace zarn::admin {
namespace {

constexpr const char* MARK = "tenant";

std::string home_of(const std::string& tenant) {
    return join_path(STORAGE_ROOT, tenant);
}

// `name`, `id` and `created` as in his record; null without a mark. A copy of a home under another name
// has none.
json mark_of(const std::string& tenant) {
    const std::string text = note_on(home_of(tenant), MARK);
    const json mark = text.empty() ? json() : parse_json(text);
    return member(mark, "name") == json(tenant) ? mark : json();
}

// Not where the disk is the older one.
bool is_of_successor(const json& mark, const std::string& tenant) {
    return accounts::is_tenant(tenant) &&
           member(mark, "id") != accounts::user_value(tenant, "id") &&
           int_of(member(mark, "created")) > int_of(accounts::user_value(tenant, "created"));
}

void bring_back(const std::string& tenant, const json& mark) {
    log_warning("tenant %r is newer than the settings: he needs a new password", tenant);
    CONFIG.update_and_save([&](json_object& settings) {
        storage::reclaim_vault(settings, tenant);
        accounts::users_in(settings)[tenant] = {{"role", "tenant"},
                                                {"quota_gb", 0},
                                                {"sess_epoch", accounts::first_epoch()},
                                                {"id", member(mark, "id")},
                                                {"created", member(mark, "created")}};
    });
}

}  // namespace

void mark_home(const std::string& tenant) {
    const json mark = {{"name", tenant},
                       {"id", accounts::user_value(tenant, "id")},
                       {"created", accounts::user_value(tenant, "created")}};
    set_note(home_of(tenant), MARK, dump_json(mark));
}

void unmark_home(const std::string& tenant) {
    if (!note_on(home_of(tenant), MARK).empty()) set_note(home_of(tenant), MARK, "");
}

void bring_back_tenants() {
    for (const Entry& entry : list_folder(STORAGE_ROOT)) {
        const std::string& name = entry.name;
        if (!accounts::valid_username(name)) continue;
        const json mark = mark_of(name);
        if (mark.is_null()) {
            if (accounts::is_tenant(name)) mark_home(name);
            continue;
        }
        if (is_of_successor(mark, name)) delete_tenant(name, false);
        if (!accounts::is_web_user(name)) bring_back(name, mark);
    }
}

}  // namespace zarn::admin
