#include "files/link_passwords.h"

#include <algorithm>

#include "accounts/passwords.h"
#include "accounts/validate.h"
#include "core/texts.h"
#include "platform/text.h"
#include "web/answers.h"
#include "web/lockout.h"
#include "web/login_log.h"

namespace zarn::files {
namespace {

constexpr int UPLINK_PW_MAX_TRIES = 10;
constexpr int UPLINK_PW_WINDOW = 300;
constexpr int UPLINK_PW_LOCKOUT = 300;

web::FailureTable& wrong_passwords() {
    static auto& table =
        *new web::FailureTable(UPLINK_PW_MAX_TRIES, UPLINK_PW_WINDOW, UPLINK_PW_LOCKOUT);
    return table;
}

}  // namespace

std::optional<Response> refuse_guest(const UploadLink& link) {
    if (link.pw_hash.empty()) return {};
    const std::string guest = web::client_network() + " " + link.id;
    // His own turn first: however often one guest asks, he takes one of the few for all.
    static auto& attempts = *new Turns;
    const Turn own(attempts, web::client_network());
    // A check takes a processor for a while. Whoever doesn't get one soon is told to come back.
    static auto& checks = *new Turns{.most = 8, .patience = 5};
    const Turn turn(checks, "");
    if (!turn) return web::told(false, "busy", 429, {{"retry_after", 1}});
    if (const int wait = wrong_passwords().locked_for(guest))
        return web::told(false, "locked", 429, {{"retry_after", wait}});
    const std::string password = trim(request().headers.get("X-Upload-Password"));
    if (!accounts::check_pw(link.pw_hash, password)) {
        // A page that was opened before the link had a new one sends the old one with each file.
        wrong_passwords().record_fail(guest, password);
        return web::told(false, "pw", 401);
    }
    wrong_passwords().record_ok(guest);
    return {};
}

std::optional<std::string> uplink_pw_policy_error(const std::string& password) {
    if (auto problem = accounts::password_policy_error(password)) return problem;
    // The guest's page sends it in a header, which carries nothing else.
    const bool ascii = std::ranges::all_of(password, [](unsigned char c) { return c < 0x80; });
    return ascii ? std::nullopt : std::optional(t("ul_pw_ascii"));
}

}  // namespace zarn::files
