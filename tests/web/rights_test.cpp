// Who may ask for which URL. A new one has to be judged here first.
#include <gtest/gtest.h>

#include "platform/router.h"
#include "platform/text.h"
#include "routes.h"
#include "support/panel.h"

namespace zarn {
namespace {

using testing::Client;
using testing::Panel;
using testing::Reply;

// By their endpoints.
constexpr const char* ANYBODY =
    "login logout set_lang forgot reset_web healthz manifest service_worker static dl up_page "
    "up_check up_receive media subtitle cast_receiver cast_beat streaming_castr net_confirm_route "
    "pw_enroll pw_meta pw_vault pw_devices pw_revoke pw_verify2fa";
// For whoever is signed in, whatever his role. The pieces of the text are joined as they stand, so
// each line but the last needs the space at its end, or two names would run together and neither
// would be found.
constexpr const char* USERS =
    "terms change_password index help_page help_pdf settings update_page add_user del_user "
    "reset_pw edit_user ftp_enable make_folder move_files rename_folder move_folder browse "
    "download del_file del_selected del_folder upload upload_url make_link uploads_page "
    "uplink_create uplink_revoke uplink_setpass uplink_delete play preview cast_app_id_json "
    "cast_mint cast_state cast_stop cast_reset cast_log scheduler scheduler_new scheduler_edit "
    "scheduler_save scheduler_toggle scheduler_delete scheduler_run_now scheduler_state "
    "scheduler_runs scheduler_log vault_page vault_create vault_unlock vault_lock vault_reset "
    "vault_change vault_upload vault_upload_url vault_download vault_delete pw_manager pw_2fa "
    "pw_reset_vault pw_access pw_manager_revoke";
// A tenant who asks for one of these has to get 403.
constexpr const char* ADMINISTRATORS =
    "reports reports_pdf reports_users_csv logs_page logs_purge disks disks_rescan disks_add "
    "disks_remove tenants tenant_add tenant_edit tenant_reset tenant_sendlink tenant_delete "
    "update_skip update_apply update_status fw_confirm_route scheduler_suspend streaming "
    "streaming_add streaming_edit streaming_del streaming_play streaming_check streaming_hlsr "
    "streaming_relay streaming_cast_mint";

// Open to users who still owe a password of their own.
constexpr const char* FIRST_STEPS = "change_password update_status";

// Goes through the panel's real table of routes and asks a running panel for each URL with every
// method it takes, as a stranger, a tenant, a user who owes a password and someone who has signed
// out. A new route fails here until its endpoint stands in exactly one of the lists.
TEST(Rights, OfEveryUrl) {
    json_object newcomer = Panel::user("new", "tenant");
    newcomer["must_change_pw"] = true;
    // The optional features are switched on, because a feature that is off answers 404 and would
    // hide the answer that depends on the role.
    const Panel panel({{"web_users", {{"tim", Panel::user("tim", "tenant")}, {"new", newcomer}}},
                       {"scheduler_enabled", true},
                       {"streaming_enabled", true},
                       {"upload_links_enabled", true}});
    Client stranger = panel.client(), tenant = panel.signed_in("tim"), owing = panel.client();
    owing.post("/login", {{"username", "new"}, {"password", Panel::password_of("new")}});
    Client signed_out = panel.signed_in("tim");
    for (Client* client : {&stranger, &owing, &signed_out}) client->csrf();
    // The copy signs out, while signed_out itself keeps the old cookie, which the panel no longer
    // accepts.
    Client(signed_out).get("/logout?_csrf=" + signed_out.csrf());
    const auto lists = [](const char* names, const std::string& endpoint) {
        // The spaces around both make whole names match. Without them cast_mint would also be
        // found inside streaming_cast_mint and count as an administrator's.
        return (" " + std::string(names) + " ").find(" " + endpoint + " ") != std::string::npos;
    };
    for (const Route& route : zarn::panel("secret").routes) {
        const std::string& endpoint = route.endpoint;
        const bool anybody = lists(ANYBODY, endpoint), admins = lists(ADMINISTRATORS, endpoint);
        // The three answers are added up: 0 means that nobody has judged the endpoint, 2 that it
        // stands in two lists.
        EXPECT_EQ(anybody + admins + lists(USERS, endpoint), 1) << endpoint << " isn't judged";
        std::string path;
        // Puts a 1 in place of each parameter: "/a/<id>/b" is split into "/a/" and "id>/b", and
        // becomes "/a/1/b".
        for (const std::string& part : split(route.rule, "<"))
            path += path.empty() ? part : "1" + part.substr(part.find('>') + 1);
        for (const auto& [method, bit] : {std::pair{"GET", GET}, {"POST", POST}, {"PUT", PUT}}) {
            if (!(route.methods & bit)) continue;
            const std::string what = std::string(method) + " " + path;
            // Takes the client by value, so cookies that one answer sets don't reach the next
            // request. The token goes along, so that a missing one isn't the reason for a refusal.
            const auto ask = [&](Client client) {
                return client.send(method, path, "", {{"X-CSRF-Token", client.csrf()}});
            };
            EXPECT_EQ(ask(stranger).location().starts_with("/login?next="), !anybody) << what;
            if (anybody) continue;
            if (admins) {
                EXPECT_EQ(ask(tenant).status, 403) << what;
            }
            if (bit != GET) {
                // Also for administrators' URLs, so the token is checked before the role: the
                // tenant gets 400 here and not 403.
                EXPECT_EQ(Client(tenant).send(method, path).status, 400) << what << " has no token";
            }
            EXPECT_EQ(ask(signed_out).status, bit == GET ? 302 : 401) << what;
            if (lists(FIRST_STEPS, endpoint)) continue;
            const Reply first = ask(owing);
            // A page sends him to choose his password, while other methods are refused with 403.
            // Both are compared as text, so that one check serves for either.
            EXPECT_EQ(bit == GET ? first.location() : std::to_string(first.status),
                      bit == GET ? "/change-password" : "403")
                << what;
        }
    }
}

}  // namespace
}  // namespace zarn
