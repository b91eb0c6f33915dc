#include "admin/tenants.h"

#include <algorithm>

#include "accounts/ftp_service.h"
#include "accounts/links.h"
#include "accounts/mail.h"
#include "accounts/passwords.h"
#include "accounts/users.h"
#include "accounts/validate.h"
#include "admin/tenant_deletion.h"
#include "admin/tenant_marks.h"
#include "core/constants.h"
#include "core/show.h"
#include "core/texts.h"
#include "files/upload_links.h"
#include "platform/clock.h"
#include "platform/crypto.h"
#include "platform/folder.h"
#include "platform/log.h"
#include "platform/router.h"
#include "storage/datastores.h"
#include "storage/ftp_accounts.h"
#include "storage/groups.h"
#include "storage/path_tokens.h"
#include "storage/quota.h"
#include "storage/sizes.h"
#include "storage/vault_names.h"
#include "vault/index.h"
#include "web/forms.h"
#include "web/pages.h"

namespace zarn::admin {
namespace {

using web::back;
using web::sent;

constexpr const char* BAD_EMAIL = "A valid email is required (used for password recovery).";
constexpr const char* BAD_QUOTA = "Quota must be a whole number of GB (0 = unlimited).";

Response to_list(const std::string& text, const std::string& category = "err") {
    return back(url_for("tenants"), text, category);
}

std::optional<int64_t> parse_quota_gb(const std::string& text) {
    constexpr int64_t MOST = 1'000'000;
    if (trim(text).empty()) return 0;
    const auto number = parse_int(text);
    return number && *number >= 0 && *number <= MOST ? number : std::nullopt;
}

// A page means the tenant whom it shows, and not the next one of his name.
bool is_on_page(const std::string& tenant) {
    return accounts::is_tenant(tenant) && web::still_shows(accounts::tenant_id(tenant));
}

// --- The list ---

json_array list_tenants() {
    auto names = accounts::tenant_names();
    std::ranges::sort(names);
    const storage::Owners owners;
    const auto usage = storage::usage_of_users(names, storage::A_MOMENT);
    json_array rows;
    for (size_t i = 0; i < names.size(); i++) {
        const storage::QuotaStatus status = storage::status_of(names[i], usage[i]);
        rows.push_back({{"name", names[i]},
                        {"id", accounts::tenant_id(names[i])},
                        {"href", storage::browse_href(names[i])},
                        {"email", text_of(accounts::user_value(names[i], "email"))},
                        {"accounts", owners.tenant_ftp_accounts(names[i]).size()},
                        {"size", is_folder(home_of(names[i])) ? status.used_h : "—"},
                        {"over", status.over},
                        {"many", status.many},
                        {"suspended", status.suspended},
                        {"exists", is_folder(home_of(names[i]))}});
    }
    return rows;
}

// --- Creation ---

struct NewTenant {
    std::string name = sent("username"), password = request().form().get("password"),
                email = sent("email");
    std::optional<int64_t> quota =
        parse_quota_gb(request().form().get("quota_gb", std::to_string(DEFAULT_QUOTA_GB)));
};

// An empty folder is what a power cut left of this tenant's creation, or of nobody. Accounts that live
// there, be it in a folder that is gone by now, are somebody else's.
bool is_free(const std::string& home) {
    if (storage::is_leaving(home)) return false;  // with its former tenant
    const storage::Owners owners;
    if (owners.is_account_root(home) || !owners.accounts_under(home).empty()) return false;
    return !lstat_of(home) ||
           (real_path(home) == home && is_folder(home) && list_folder(home).empty());
}

// An ordinary folder "bob.vault" would become the vault of a new tenant "bob": hidden, and deleted
// with it. A real one is his whose passphrase opens it, though the settings have lost him.
bool takes_a_folder(const std::string& name) {
    const std::string vault = storage::vault_dir_for(name);
    return !is_free(home_of(name)) ||
           (lstat_of(vault) && !storage::is_vault_name(base_name(vault)) &&
            !(is_folder(vault) && truthy(vault::meta_in(Folder(real_path(vault))))));
}

std::optional<std::string> problem_with(const NewTenant& tenant) {
    if (!accounts::valid_username(tenant.name))
        return "Invalid tenant name. Use lowercase letters, digits, _ and - (start with a letter).";
    if (auto problem = accounts::password_policy_error(tenant.password)) return problem;
    if (!accounts::valid_email(tenant.email)) return BAD_EMAIL;
    if (accounts::RESERVED_ACCOUNTS.contains(tenant.name))
        return "'" + tenant.name + "' is reserved by the system and cannot be used.";
    if (accounts::is_web_user(tenant.name))
        return "A web user named '" + tenant.name + "' already exists.";
    if (storage::is_datastore_name(tenant.name))
        return "That name is reserved for storage datastores.";
    if (takes_a_folder(tenant.name))
        return "'" + tenant.name +
               "' collides with an existing folder or account in /storage. Pick another name." +
               (is_folder(home_of(tenant.name))
                    ? " If it is a tenant's, from a copy of the storage: only a copy with all "
                      "attributes brings him back, as \"cp -a\" makes it."
                    : "");
    if (!tenant.quota) return BAD_QUOTA;
    return {};
}

// False when somebody else has just taken the name.
bool store_tenant(const NewTenant& tenant) {
    const std::string hash = accounts::generate_password_hash(tenant.password);
    return save_config([&](json_object& settings) {
        json_object& users = accounts::users_in(settings);
        if (users.contains(tenant.name)) return false;
        // What an earlier tenant of this name still holds must open nothing here: cookies carry the
        // epoch, which he could have counted up, and download links the id. Older links have none,
        // but the time they were made.
        users[tenant.name] = {{"hash", hash},
                              {"role", "tenant"},
                              {"email", tenant.email},
                              {"quota_gb", *tenant.quota},
                              {"sess_epoch", accounts::first_epoch()},
                              {"id", random_token(12)},
                              {"created", int64_t(now())}};
        return true;
    });
}

std::string welcome(const NewTenant& tenant) {
    if (!accounts::mail_configured())
        return " Mail isn't configured, so no welcome email was sent.";
    const auto result = accounts::send_mail(
        tenant.email, "Your ZarnStorage account",
        accounts::branded_email("Welcome to ZarnStorage",
                                {"An administrator created a ZarnStorage account for you.",
                                 "Username: " + tenant.name, "Password: " + tenant.password,
                                 "Please sign in and change your password under Settings. You can "
                                 "also use “Forgot password?” on the sign-in page at any time."},
                                accounts::MailButton{"Sign in", accounts::mail_url("login")}));
    return result.ok ? " A welcome email was sent."
                     : " (welcome email failed: " + result.detail + ")";
}

// --- Editing ---

Response edit_page(const std::string& name) {
    const auto status = storage::apply_quota_enforcement(name, storage::A_MOMENT);
    if (!status) return to_list("Invalid request.");
    const auto ftp = storage::Owners().tenant_ftp_accounts(name);
    return web::page("TENANT_EDIT", {{"tn",
                                      {{"name", name},
                                       {"id", accounts::tenant_id(name)},
                                       {"email", text_of(accounts::user_value(name, "email"))},
                                       {"quota_gb", int_of(accounts::user_value(name, "quota_gb"))},
                                       {"suspended", status->suspended},
                                       {"over", status->over},
                                       {"many", status->many},
                                       {"used_h", status->used_h},
                                       {"cap_h", status->cap_h},
                                       // By hand, or the settings are older than the suspension.
                                       {"locked", storage::any_ftp_locked(ftp)},
                                       {"accounts", ftp.size()}}},
                                     {"ftp_down", !accounts::ftp_is_running()},
                                     {"mail_on", accounts::mail_configured()}});
}

accounts::MailBody new_password_mail(const std::string& name, const std::string& password) {
    return accounts::branded_email(
        "Your password was reset",
        {"Hello " + name + ",",
         "An administrator reset your ZarnStorage password. Your new sign-in details are below.",
         "Username: " + name, "New password: " + password,
         "Please sign in and change it under Settings if you like."},
        accounts::MailButton{"Sign in", accounts::mail_url("login")});
}

accounts::MailBody set_password_mail(const std::string& name) {
    return accounts::branded_email(
        "Set your password",
        {"Hello " + name + ",",
         "An administrator asked us to send you a link to set your ZarnStorage password. Click the "
         "button below to choose a new password. This link is valid for 1 hour.",
         "If you didn't expect this, you can ignore this email."},
        accounts::MailButton{
            "Set password",
            accounts::mail_url("reset_web", {{"token", accounts::make_reset_token(name)}})});
}

}  // namespace

Response tenants() {
    return web::page("TENANTS",
                     {{"tenants", list_tenants()}, {"mail_on", accounts::mail_configured()}});
}

Response tenant_add() {
    const NewTenant tenant;
    if (const auto problem = problem_with(tenant)) return to_list(*problem);
    try {
        storage::require_disk(home_of(tenant.name));
        files::revoke_links_into(home_of(tenant.name));
        const Folder all(STORAGE_ROOT);
        all.make(tenant.name);
        all.give(tenant.name, {0, 0, 0755});
    } catch (const OsError& error) {
        return to_list("Could not create folder: " + error.reason());
    }
    storage::ensure_tenant_group(tenant.name);
    if (!store_tenant(tenant))
        return to_list("A web user named '" + tenant.name + "' already exists.");
    mark_home(tenant.name);
    return to_list("Tenant '" + tenant.name + "' created." + welcome(tenant), "ok");
}

Response tenant_delete() {
    const std::string name = sent("username");
    if (!is_on_page(name)) return to_list("Unknown tenant.");
    const bool purge = request().form().get("purge") == "1";
    const TenantDeletion result = delete_tenant(name, purge);
    if (!result.refusal.empty() && !accounts::is_tenant(name)) return to_list("Unknown tenant.");
    if (!result.refusal.empty())
        return to_list("Tenant '" + name +
                       "' was not deleted, its data is still there: " + result.refusal);
    unmark_home(name);
    const std::string jobs =
        result.jobs ? format(" %d scheduled job(s) removed.", result.jobs) : "";
    if (!purge)
        return to_list(
            "Tenant '" + name +
                "' login removed. Its folder and FTP accounts were kept (now visible to admins "
                "at the storage root)." +
                jobs,
            "ok");
    if (result.left.empty())
        return to_list(
            format(
                "Tenant '%s' deleted with all data (%d FTP account(s) and its folder removed).%s",
                name, result.accounts, jobs),
            "ok");
    return to_list("Tenant '" + name +
                   "' login removed, but not all of its data could be deleted. Left: " +
                   join(result.left, ", ") + "." + jobs);
}

Response tenant_edit(const std::string& sent_name) {
    const std::string name = trim(sent_name);
    if (!accounts::is_tenant(name)) return to_list("Invalid request.");
    if (request().method != "POST") return edit_page(name);
    if (!is_on_page(name)) return to_list("Invalid request.");

    const std::string here = url_for("tenant_edit", {{"name", name}}), email = sent("email");
    if (!accounts::valid_email(email)) return back(here, BAD_EMAIL);
    const auto quota = parse_quota_gb(request().form().get("quota_gb"));
    if (!quota) return back(here, BAD_QUOTA);
    // What nobody changed on this page stays as it is by now: he may have another address since.
    const Values& form = request().form();
    accounts::change_user(name, [&](json_object& record) {
        if (email != form.get("shown_email")) record["email"] = email;
        if (form.get("quota_gb") != form.get("shown_quota", "-")) record["quota_gb"] = *quota;
    });
    mark_home(name);
    storage::apply_quota_enforcement(name, storage::A_MOMENT);
    return to_list(t("email_saved"), "ok");
}

Response ftp_enable() {
    const bool admin = accounts::is_admin();
    const std::string name = admin ? sent("username") : session().text("user");
    if (!accounts::is_tenant(name)) fail(403);
    const std::string here = admin ? url_for("tenant_edit", {{"name", name}}) : url_for("index");
    switch (storage::reenable_ftp(name)) {
        case storage::Reenabled::still_over:
            return back(here, t("ftp_still_over"));
        case storage::Reenabled::partly:
            log_error("quota: manual re-enable could not unlock every account for %s", name);
            return back(here, t("ftp_enable_partial"));
        case storage::Reenabled::done:
            break;
    }
    log_info("quota: FTP manually enabled tenant=%s by=%s", name, session().text("user"));
    return back(here, t("ftp_enabled_ok"), "ok");
}

Response tenant_reset() {
    const std::string name = sent("username"), email = text_of(accounts::user_value(name, "email"));
    if (!is_on_page(name)) return to_list("Invalid request.");
    if (!accounts::mail_configured())
        return to_list(
            "Mail isn't configured, so the new password can't be delivered. Set up the mail "
            "account in Settings first.");
    if (email.empty())
        return to_list("'" + name + "' has no email on file, so the new password can't be sent.");
    save_config({});  // where nothing can be saved, nobody may be sent a password
    const std::string password = accounts::gen_password();
    const auto sent = accounts::send_mail(email, "Your ZarnStorage password was reset",
                                          new_password_mail(name, password));
    // Only a password that has reached its owner comes into force.
    if (!sent.ok)
        return to_list("Reset cancelled — could not send the email (" + sent.detail +
                       "). The password was left unchanged.");
    accounts::set_web_password(name, password);
    return to_list("New password generated and emailed to " + email + ".", "ok");
}

Response tenant_sendlink() {
    const std::string name = sent("username"), email = text_of(accounts::user_value(name, "email"));
    if (!is_on_page(name)) return to_list("Unknown user.");
    if (email.empty()) return to_list("'" + name + "' has no email on file.");
    if (!accounts::mail_configured())
        return to_list("Mail isn't configured — set it up in Settings first.");
    const auto sent =
        accounts::send_mail(email, "Set your ZarnStorage password", set_password_mail(name));
    return sent.ok ? to_list("Reset link sent to " + email + ".", "ok")
                   : to_list("Send failed: " + sent.detail);
}

}  // namespace zarn::admin
