// Web users: the people who sign in to the panel, administrators and tenants. Each is one record of
// the setting `web_users`; every member of a record may be absent.
//
//   hash, role ("admin" or "tenant"), email, quota_gb, ftp_suspended, quota_grace_until,
//   last_login, last_ip, last_device, lang, sess_epoch, must_change_pw, terms_version, vault,
//   vault_prev, created, id, ended
//
// `id` tells a tenant from everybody else who had his name or will have it. Those from before there
// were any have none. His home is marked with it, see admin/tenant_marks.h.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "core/settings.h"

namespace zarn::accounts {

json_object web_users();                      // name to record, in the order of their creation
json_object web_user(std::string_view name);  // a copy; empty for a name without a record
json user_value(std::string_view name, std::string_view key);  // null when either is missing
bool is_web_user(std::string_view name);
bool is_tenant(std::string_view name);
bool is_admin();  // the signed-in user is an administrator; false when nobody is signed in
std::vector<std::string> tenant_names();
std::string tenant_id(std::string_view name);  // his name where he has none, "" for no tenant

// Of the first session of a new user. Former ones of his name never counted up to it.
int64_t first_epoch();

// The same inside save_config(), for what changes together with other settings.
json_object& users_in(json_object& settings);
json_object* record_in(json_object& settings, std::string_view name);  // null without one

// Changes one record and saves it, or leaves it as it was. False when the user is gone meanwhile.
bool change_user(std::string_view name, const std::function<void(json_object& record)>& change,
                 Unsaved unsaved = Unsaved::undone);

// New hash, next session epoch: every other session of the user ends at its next request, the one
// that makes the change stays. ValueError for a name without a record.
void set_web_password(const std::string& username, const std::string& new_password,
                      Unsaved unsaved = Unsaved::undone);

// A new password of the system's choice. Its user has to change it at his next sign-in, and no session
// of his goes on. ValueError for a name without a record.
std::string give_new_password(const std::string& username);

// Links of an hour and one use, with which a user sets a new password. They end with the password and
// the address for mails that he had. In memory: a restart ends them all.
std::string make_reset_token(const std::string& username);
std::optional<std::string> reset_token_user(const std::string& token);  // leaves the token alone
std::optional<std::string> pop_reset_token(const std::string& token);   // uses it up, valid or not

}  // namespace zarn::accounts
