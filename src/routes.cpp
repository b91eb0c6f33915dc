// One line a URL: rule, methods, gates (outermost first), endpoint, handler, and which hooks let it
// through.
#include "routes.h"

#include "admin/ftp_accounts.h"
#include "admin/logs_page.h"
#include "admin/tenants.h"
#include "files/browse.h"
#include "files/deletes.h"
#include "files/download_links.h"
#include "files/folder_pages.h"
#include "files/guest_upload.h"
#include "files/upload_link_pages.h"
#include "files/upload_links.h"
#include "files/uploads.h"
#include "files/url_fetch.h"
#include "host/disks.h"
#include "host/firewall.h"
#include "host/network.h"
#include "media/cast.h"
#include "media/relay.h"
#include "media/serve.h"
#include "media/streaming.h"
#include "pwmanager/owner_page.h"
#include "pwmanager/sync_api.h"
#include "reports/dashboard.h"
#include "reports/help.h"
#include "reports/reports.h"
#include "scheduler/job_form.h"
#include "scheduler/job_pages.h"
#include "scheduler/run_pages.h"
#include "scheduler/switches.h"
#include "settings/settings_page.h"
#include "update/pages.h"
#include "vault/pages.h"
#include "vault/store.h"
#include "vault/uploads.h"
#include "web/answers.h"
#include "web/csrf.h"
#include "web/errors.h"
#include "web/first_steps.h"
#include "web/guards.h"
#include "web/hooks.h"
#include "web/language.h"
#include "web/large_answers.h"
#include "web/password_reset.h"
#include "web/pwa.h"
#include "web/security_headers.h"
#include "web/sessions.h"
#include "web/sign_in.h"

namespace zarn {
namespace {

using media::streaming_gate;
using scheduler::scheduler_gate;
using web::admin_required;
using web::block_if_stale;
using web::login_required;
using web::patient;
using enum web::Waiver;

// clang-format off
std::vector<Route> routes() {
    // Gates go from the general to the particular: where block_if_stale is used it comes last,
    // behind a sign-in or administrator gate, and streaming_gate stands between login_required and
    // admin_required. A new route in one of these groups needs the same list, as nothing adds
    // gates by prefix. One endpoint may have several rules, as "browse" has three, and one rule
    // several endpoints by method, as "/up/<secret>" has for GET and POST. A page that settles a
    // demand needs the waiver for it, as "/terms" has OWES_TERMS; otherwise the hook would bar the
    // way to its own remedy.
    return {
        {"/login", GET | POST, {}, "login", handler(web::login), NO_TOKEN},
        {"/logout", GET, {}, "logout", handler(vault::sign_out), OWES_ANYTHING},
        {"/terms", GET | POST, {login_required}, "terms", handler(web::terms), OWES_TERMS},
        {"/api/pw/enroll", POST, {}, "pw_enroll", handler(pwmanager::pw_enroll), NO_TOKEN | ANY_LENGTH},
        {"/api/pw/meta", GET, {}, "pw_meta", handler(pwmanager::pw_meta)},
        {"/api/pw/vault", GET | PUT, {}, "pw_vault", handler(pwmanager::pw_vault), NO_TOKEN | ANY_LENGTH},
        {"/api/pw/devices", GET, {}, "pw_devices", handler(pwmanager::pw_devices)},
        {"/api/pw/revoke", POST, {}, "pw_revoke", handler(pwmanager::pw_revoke), NO_TOKEN | ANY_LENGTH},
        {"/api/pw/verify2fa", POST, {}, "pw_verify2fa", handler(pwmanager::pw_verify2fa), NO_TOKEN | ANY_LENGTH},
        {"/passwords", GET, {login_required}, "pw_manager", handler(pwmanager::pw_manager)},
        {"/passwords/2fa", POST, {login_required}, "pw_2fa", handler(pwmanager::pw_2fa)},
        {"/passwords/reset-vault", POST, {login_required}, "pw_reset_vault", handler(pwmanager::pw_reset_vault)},
        {"/passwords/access", POST, {login_required}, "pw_access", handler(pwmanager::pw_access)},
        {"/passwords/revoke", POST, {login_required}, "pw_manager_revoke", handler(pwmanager::pw_manager_revoke)},
        {"/update", GET, {login_required}, "update_page", handler(update::update_page), OWES_UPDATE},
        {"/update/skip", POST, {admin_required}, "update_skip", handler(update::update_skip), OWES_UPDATE},
        {"/update/apply", POST, {admin_required}, "update_apply", handler(update::update_apply), OWES_UPDATE},
        {"/update/status", GET, {admin_required}, "update_status", handler(update::update_status), OWES_ANYTHING},
        {"/settings/fw/confirm", GET, {admin_required}, "fw_confirm_route", handler(host::fw_confirm_route), OWES_UPDATE},
        {"/net/confirm", GET, {}, "net_confirm_route", handler(host::net_confirm_route), OWES_UPDATE},
        {"/healthz", GET, {}, "healthz", handler(web::healthz), UNWATCHED},
        {"/change-password", GET | POST, {login_required}, "change_password", handler(web::change_password), OWES_PASSWORD | OWES_TERMS},
        {"/lang/<code>", GET, {}, "set_lang", handler(web::set_lang), OWES_ANYTHING},
        {"/", GET, {login_required}, "index", handler(reports::index)},
        {"/reports", GET, {admin_required}, "reports", handler(reports::reports)},
        {"/reports/pdf", GET, {admin_required}, "reports_pdf", handler(reports::reports_pdf)},
        {"/reports/users.csv", GET, {admin_required}, "reports_users_csv", handler(reports::reports_users_csv)},
        {"/users/add", POST, {login_required}, "add_user", handler(admin::add_user)},
        {"/users/delete", POST, {login_required}, "del_user", handler(patient<admin::del_user>)},
        {"/users/reset", POST, {login_required}, "reset_pw", handler(admin::reset_pw)},
        {"/users/edit", GET | POST, {login_required}, "edit_user", handler(admin::edit_user)},
        {"/folders/create", POST, {login_required}, "make_folder", handler(files::make_folder)},
        {"/move", POST, {login_required}, "move_files", handler(patient<files::move_files>)},
        {"/folders/rename", POST, {login_required}, "rename_folder", handler(files::rename_folder)},
        {"/folders/move", POST, {login_required}, "move_folder", handler(patient<files::move_folder>)},
        {"/logs", GET, {admin_required}, "logs_page", handler(admin::logs_page)},
        {"/logs/purge", POST, {admin_required, block_if_stale}, "logs_purge", handler(admin::logs_purge)},
        {"/browse/", GET, {login_required}, "browse", handler(files::browse)},
        {"/browse", GET, {login_required}, "browse", handler(files::browse)},
        {"/browse/<path:subpath>", GET, {login_required}, "browse", handler(files::browse)},
        {"/download/", GET, {login_required}, "download", handler(files::download)},
        {"/download/<path:subpath>", GET, {login_required}, "download", handler(files::download)},
        {"/link", POST, {login_required}, "make_link", handler(files::make_link)},
        {"/dl/<token>", GET, {}, "dl", handler(files::dl), FOR_GUESTS | OWES_ANYTHING},
        {"/uplink", POST, {login_required}, "uplink_create", handler(files::uplink_create)},
        {"/uplink/revoke", POST, {login_required}, "uplink_revoke", handler(files::uplink_revoke)},
        {"/uplink/setpass", POST, {login_required}, "uplink_setpass", handler(files::uplink_setpass)},
        {"/uplink/delete", POST, {login_required}, "uplink_delete", handler(files::uplink_delete)},
        {"/uploads", GET, {login_required}, "uploads_page", handler(files::uploads_page)},
        {"/up/<secret>", GET, {}, "up_page", handler(files::up_page), FOR_GUESTS | OWES_ANYTHING},
        {"/up/<secret>/check", POST, {}, "up_check", handler(files::up_check), NO_TOKEN | OWES_ANYTHING},
        {"/up/<secret>", POST, {}, "up_receive", handler(files::up_receive), NO_TOKEN | ANY_LENGTH | OWES_ANYTHING},
        {"/play/<path:subpath>", GET, {login_required}, "play", handler(media::play)},
        {"/streaming", GET, {login_required, streaming_gate, admin_required}, "streaming", handler(media::streaming)},
        {"/streaming/add", POST, {login_required, streaming_gate, admin_required}, "streaming_add", handler(media::streaming_add)},
        {"/streaming/edit", POST, {login_required, streaming_gate, admin_required}, "streaming_edit", handler(media::streaming_edit)},
        {"/streaming/del", POST, {login_required, streaming_gate, admin_required}, "streaming_del", handler(media::streaming_del)},
        {"/streaming/play/<int:idx>", GET, {login_required, streaming_gate, admin_required}, "streaming_play", handler(media::streaming_play)},
        {"/streaming/check/<int:idx>", GET, {login_required, streaming_gate, admin_required}, "streaming_check", handler(media::streaming_check)},
        {"/streaming/hlsr/<int:idx>", GET, {login_required, streaming_gate, admin_required}, "streaming_hlsr", handler(media::streaming_hlsr)},
        {"/streaming/relay/<int:idx>", GET, {login_required, streaming_gate, admin_required}, "streaming_relay", handler(media::streaming_relay)},
        {"/streaming/cast/mint/<int:idx>", POST, {login_required, streaming_gate, admin_required}, "streaming_cast_mint", handler(media::streaming_cast_mint)},
        {"/streaming/castr/<token>", GET, {streaming_gate}, "streaming_castr", handler(media::streaming_castr)},
        {"/scheduler", GET, {login_required, scheduler_gate}, "scheduler", handler(scheduler::scheduler)},
        {"/scheduler/new", GET, {login_required, scheduler_gate}, "scheduler_new", handler(scheduler::scheduler_new)},
        {"/scheduler/edit/<jid>", GET, {login_required, scheduler_gate}, "scheduler_edit", handler(scheduler::scheduler_edit)},
        {"/scheduler/save", POST, {login_required, scheduler_gate}, "scheduler_save", handler(scheduler::scheduler_save)},
        {"/scheduler/toggle", POST, {login_required, scheduler_gate}, "scheduler_toggle", handler(scheduler::scheduler_toggle)},
        {"/scheduler/delete", POST, {login_required, scheduler_gate}, "scheduler_delete", handler(scheduler::scheduler_delete)},
        {"/scheduler/run", POST, {login_required, scheduler_gate}, "scheduler_run_now", handler(scheduler::scheduler_run_now)},
        {"/scheduler/suspend", POST, {login_required, scheduler_gate}, "scheduler_suspend", handler(scheduler::scheduler_suspend)},
        {"/scheduler/state/<jid>", GET, {login_required, scheduler_gate}, "scheduler_state", handler(scheduler::scheduler_state)},
        {"/scheduler/runs/<jid>", GET, {login_required, scheduler_gate}, "scheduler_runs", handler(scheduler::scheduler_runs)},
        {"/scheduler/log/<int:rid>", GET, {login_required, scheduler_gate}, "scheduler_log", handler(scheduler::scheduler_log)},
        {"/subtitle/<token>", GET, {}, "subtitle", handler(media::subtitle)},
        {"/cast/receiver", GET, {}, "cast_receiver", handler(media::cast_receiver)},
        {"/media/<token>", GET, {}, "media", handler(media::media)},
        {"/preview/<token>", GET, {login_required}, "preview", handler(media::preview)},
        {"/cast/app-id", GET, {login_required}, "cast_app_id_json", handler(media::cast_app_id_json)},
        {"/cast/mint", POST, {login_required}, "cast_mint", handler(media::cast_mint)},
        {"/cast/beat", POST, {}, "cast_beat", handler(media::cast_beat), NO_TOKEN},
        {"/cast/state", POST, {login_required}, "cast_state", handler(media::cast_state)},
        {"/cast/stop", POST, {login_required}, "cast_stop", handler(media::cast_stop)},
        {"/cast/reset", POST, {login_required}, "cast_reset", handler(media::cast_reset)},
        {"/cast/log", GET, {login_required}, "cast_log", handler(media::cast_log)},
        {"/upload", POST, {login_required}, "upload", handler(files::upload), TAKES_FILES},
        {"/upload_url", POST, {login_required}, "upload_url", handler(files::upload_url)},
        {"/help", GET, {login_required}, "help_page", handler(reports::help_page)},
        {"/help.pdf", GET, {login_required}, "help_pdf", handler(reports::help_pdf)},
        {"/vault", GET, {login_required}, "vault_page", handler(vault::vault_page)},
        {"/vault/create", POST, {login_required}, "vault_create", handler(vault::vault_create)},
        {"/vault/unlock", POST, {login_required}, "vault_unlock", handler(vault::vault_unlock)},
        {"/vault/lock", POST, {login_required}, "vault_lock", handler(vault::vault_lock)},
        {"/vault/reset", POST, {login_required}, "vault_reset", handler(vault::vault_reset)},
        {"/vault/change-pass", POST, {login_required}, "vault_change", handler(vault::vault_change)},
        {"/vault/upload", POST, {login_required}, "vault_upload", handler(vault::vault_upload), TAKES_FILES},
        {"/vault/upload_url", POST, {login_required}, "vault_upload_url", handler(vault::vault_upload_url)},
        {"/vault/dl/<bid>", GET, {login_required}, "vault_download", handler(vault::vault_download)},
        {"/vault/delete/<bid>", POST, {login_required}, "vault_delete", handler(vault::vault_delete)},
        {"/files/delete", POST, {login_required}, "del_file", handler(files::del_file)},
        {"/files/delete-selected", POST, {login_required}, "del_selected", handler(patient<files::del_selected>)},
        {"/folders/delete", POST, {login_required}, "del_folder", handler(patient<files::del_folder>)},
        {"/disks", GET, {admin_required, block_if_stale}, "disks", handler(host::disks)},
        {"/disks/rescan", POST, {admin_required, block_if_stale}, "disks_rescan", handler(host::disks_rescan)},
        {"/disks/add", POST, {admin_required, block_if_stale}, "disks_add", handler(host::disks_add)},
        {"/disks/remove", POST, {admin_required, block_if_stale}, "disks_remove", handler(host::disks_remove)},
        {"/settings", GET | POST, {login_required, block_if_stale}, "settings", handler(settings::settings)},
        {"/tenants", GET, {admin_required}, "tenants", handler(admin::tenants)},
        {"/tenants/add", POST, {admin_required, block_if_stale}, "tenant_add", handler(admin::tenant_add)},
        {"/tenants/edit/<name>", GET | POST, {admin_required, block_if_stale}, "tenant_edit", handler(admin::tenant_edit)},
        {"/ftp/enable", POST, {login_required}, "ftp_enable", handler(admin::ftp_enable)},
        {"/tenants/reset", POST, {admin_required, block_if_stale}, "tenant_reset", handler(admin::tenant_reset)},
        {"/tenants/sendlink", POST, {admin_required, block_if_stale}, "tenant_sendlink", handler(admin::tenant_sendlink)},
        {"/tenants/delete", POST, {admin_required, block_if_stale}, "tenant_delete", handler(patient<admin::tenant_delete>)},
        {"/forgot", GET | POST, {}, "forgot", handler(web::forgot), NO_TOKEN},
        {"/reset/<token>", GET | POST, {}, "reset_web", handler(web::reset_web), NO_TOKEN},
        {"/manifest.webmanifest", GET, {}, "manifest", handler(web::manifest), FOR_ANYBODY},
        {"/sw.js", GET, {}, "service_worker", handler(web::service_worker), FOR_ANYBODY},

        {"/static/<path:filename>", GET, {}, "static", handler(web::static_file), FOR_ANYBODY},
    };
}
// clang-format on

}  // namespace

// Gives the templates a small set of functions by name. They are called when a page asks, not when
// this map is built, so an answer reflects the state at that moment and a switch that is turned
// needs no new map. The names are what templates use, so renaming a key here means changing the
// pages too. Hiding a link with scheduler_enabled or streaming_enabled is for display; the routes
// of those two features carry gates of their own, which must stay whatever the pages show.
std::map<std::string, TemplateFunction> page_functions() {
    // Wraps a function without parameters in the form templates call, with positional and named
    // arguments, both of which are ignored. Whatever type the function returns is turned into
    // json, so functions with different results fit into one map. The function is captured by
    // value because the wrapper lives on in the map after this call has returned; a reference to
    // the parameter would dangle. A function that needs arguments from the page can't go through
    // here and has to take the two parameters itself.
    const auto plain = [](auto function) {
        return [function](const json_array&, const json_object&) { return json(function()); };
    };
    // Each key matches the name of the function behind it, apart from cast_namespace. That one
    // stands for the constant CAST_NS, which can't be called, so a lambda gives it the form that
    // plain() expects and makes a string of it. The others are passed as plain functions and must
    // therefore have no overloads, or the compiler couldn't tell which one is meant.
    return {{"cast_app_id", plain(media::cast_app_id)},
            {"cast_last", plain(media::cast_last)},
            {"cast_namespace", plain([] { return std::string(media::CAST_NS); })},
            {"scheduler_enabled", plain(scheduler::scheduler_enabled)},
            {"streaming_enabled", plain(media::streaming_enabled)},
            {"upload_links_enabled", plain(files::upload_links_enabled)}};
}

// Puts the application together from the table above and the functions of the web module. Nothing
// here handles a request: the fields hold functions for the router to call, and only routes() runs
// at once, building a fresh table for each call. The fields are named, and C++ wants them in the
// order in which App declares them, so a new one has to go in at its declared place. A field left
// out would silently keep its default.
App panel(const std::string& session_secret) {
    // The order of the demands fits the waivers in the table. Somebody who owes both a new
    // password and the terms is stopped by require_password_change first. "/change-password"
    // therefore waives the terms as well: without that, require_terms would stop him there, while
    // "/terms" doesn't waive the password, and he could reach neither page. Swapping the two hooks
    // would call for other waivers. enforce_session_epoch is given twice, here among the first
    // checks and again as after_wait, so both places change together if it is replaced.
    return {.routes = routes(),
            // In the order in which they run; each may answer in place of all that follows.
            .before = {web::refuse_other_sites, web::read_form, web::csrf_protect,
                       web::track_ip_change, web::enforce_session_epoch, web::enforce_idle_timeout,
                       web::require_password_change, web::require_terms, web::require_update},
            .after_wait = web::enforce_session_epoch,
            .put_aside = web::put_aside,
            .after = web::security_headers,
            .was_ended = web::was_ended,
            .error_page = web::error_page,
            .crash_page = web::crash_page,
            .session_secret = session_secret};
}

}  // namespace zarn
