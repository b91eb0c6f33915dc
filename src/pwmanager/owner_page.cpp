#include "pwmanager/owner_page.h"

#include <qrcodegen/qrcodegen.hpp>

#include "accounts/links.h"
#include "accounts/passwords.h"
#include "accounts/validate.h"
#include "core/show.h"
#include "host/public_dl.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "platform/router.h"
#include "platform/text.h"
#include "pwmanager/access.h"
#include "pwmanager/totp.h"
#include "web/forms.h"
#include "web/pages.h"

namespace zarn::pwmanager {
namespace {

constexpr const char* EXT_DL_CHROME =
    "https://extensions.zarnstorage.example/zarnstorage-passwords";
constexpr const char* EXT_DL_FIREFOX =
    "https://updates.zarnstorage.example/ZL5oTZV5s3MozGHlgwWyIz/updates/"
    "zarnstorage-passwords-signed.xpi";

constexpr const char* PENDING = "pw_totp_pending";  // a secret that waits for its first code

std::string owner() {
    return session().text("user");
}

std::string made(const Account& account) {
    return format("%.3f", account.created);
}

// What a sent form is about: an old page means an access that is gone, and not the one made since.
std::optional<Account> account_on_page() {
    auto account = pw_cred_for_owner(owner());
    if (account && !web::still_shows(made(*account))) account.reset();
    return account;
}

Response to_page(const std::string& refusal = "") {
    if (!refusal.empty()) flash(refusal, "err");
    return redirect(url_for("pw_manager"));
}

// A drawing that fills its box; "" for a text that is too long.
std::string qr_svg(const std::string& text) {
    using qrcodegen::QrCode;
    using qrcodegen::QrSegment;
    constexpr int BORDER = 2;
    try {
        const QrCode code =
            QrCode::encodeSegments(QrSegment::makeSegments(text.c_str()), QrCode::Ecc::MEDIUM,
                                   QrCode::MIN_VERSION, QrCode::MAX_VERSION, -1, false);
        std::string modules;
        for (int y = 0; y < code.getSize(); y++)
            for (int x = 0; x < code.getSize(); x++)
                if (code.getModule(x, y))
                    modules += format("M%d %dh1v1h-1z", x + BORDER, y + BORDER);
        const int size = code.getSize() + 2 * BORDER;
        return format(
            "<svg viewBox=\"0 0 %d %d\" width=\"100%%\" height=\"100%%\" style=\"display:block\" "
            "shape-rendering=\"crispEdges\" role=\"img\" aria-label=\"QR code\">"
            "<path fill=\"#fff\" d=\"M0 0h%dv%dH0z\"/><path d=\"%s\"/></svg>",
            size, size, size, size, modules);
    } catch (const std::length_error&) {
        return "";
    }
}

// What to type into the extension. The public port is open where the panel's own may not be.
std::string server_address() {
    std::string address = request().root_url();
    address.pop_back();
    if (!host::public_dl_enabled()) return address;
    return accounts::base_for(request().host_name(), host::public_dl_port());
}

json_array shown_devices(const Account& account) {
    json_array devices = devices_of(account);
    for (json& device : devices) device.as_object()["seen"] = fmt_ts(device.at("last_seen"));
    return devices;
}

int64_t revision_of_vault(const std::string& account) {  // 0 where there is none
    return db([&](Db& d) { return revision_in(d, account).value_or(0); });
}

// --- The access account ---

Response create_account() {
    const std::string name = lower(web::sent("pwm_user")), password = request().form().get("pw");
    if (!accounts::valid_username(name) || accounts::RESERVED_ACCOUNTS.contains(name))
        return to_page(
            "Choose a valid access username (letters, digits, _-; not a reserved name).");
    if (const auto problem = accounts::password_policy_error(password)) return to_page(*problem);

    const std::string hash = accounts::generate_password_hash(password);
    enum { created, taken, already_there };
    const auto outcome = db([&](Db& d) {
        d.run("BEGIN IMMEDIATE");  // of two clicks the second finds what the first has made
        check_session_again();     // the hash took a while: a deleted tenant must leave no account
        if (account_of(d, owner())) return already_there;
        // A vault from before there were access accounts is that of the user with this name.
        if (account_in(d, name) || (name != owner() && revision_in(d, name))) return taken;
        d.run("INSERT INTO pw_creds(pwm_user, owner, hash, epoch, created) VALUES(?, ?, ?, 0, ?)",
              name, owner(), hash, now());
        return created;
    });
    if (outcome == taken) return to_page("That access username is already taken — pick another.");
    if (outcome == already_there) return to_page();
    log_info("pw-manager access created owner=%s pwm_user=%s", owner(), name);
    flash("Password-manager access created. Enter it in the extension.");
    return to_page();
}

Response change_password(const Account& account) {
    const std::string password = request().form().get("pw");
    if (const auto problem = accounts::password_policy_error(password)) return to_page(*problem);
    const std::string hash = accounts::generate_password_hash(password);
    db([&](Db& d) {
        if (d.run("UPDATE pw_creds SET hash = ?, epoch = COALESCE(epoch, 0) + 1 "
                  "WHERE pwm_user = ? AND owner = ?",
                  hash, account.name, account.owner))
            d.run("DELETE FROM pw_devices WHERE username = ?", account.name);
    });
    log_info("pw-manager access password changed owner=%s pwm_user=%s", owner(), account.name);
    flash("Access password changed — every enrolled browser must reconnect.");
    return to_page();
}

Response remove_account(const Account& account) {
    db([&](Db& d) {
        d.run("BEGIN IMMEDIATE");
        // The name may be somebody else's by now: a second click must not take his vault.
        const auto current = account_in(d, account.name);
        if (!current || current->owner != account.owner) return;
        delete_account(d, account.name);
    });
    log_info("pw-manager access removed owner=%s pwm_user=%s", owner(), account.name);
    flash("Password-manager access removed. Your saved vault was deleted.");
    return to_page();
}

void set_totp(const Account& account, const std::optional<std::string>& secret) {
    db([&](Db& d) {
        d.run("UPDATE pw_creds SET totp = ? WHERE pwm_user = ? AND owner = ?", secret, account.name,
              account.owner);
    });
    session().remove(PENDING);
    log_info(secret ? "pw-manager 2FA enabled owner=%s pwm_user=%s"
                    : "pw-manager 2FA disabled owner=%s pwm_user=%s",
             owner(), account.name);
}

}  // namespace

Response pw_manager() {
    const auto account = pw_cred_for_owner(owner());
    const bool second_factor = account && !account->totp.empty();
    const std::string pending = second_factor ? "" : session().text(PENDING);
    const double created = account ? account->created : 0;
    return web::page("PWMGR_PAGE",
                     {{"me", owner()},
                      {"cred", account.has_value()},
                      {"made", account ? made(*account) : ""},
                      {"pwm_user", account ? account->name : ""},
                      {"cred_created", created ? local_time(created, "%Y-%m-%d").value_or("") : ""},
                      {"totp_on", second_factor},
                      {"totp_secret", pending},
                      {"totp_qr", pending.empty() ? "" : qr_svg(totp_uri(pending))},
                      {"devices", account ? shown_devices(*account) : json_array()},
                      {"revision", account ? revision_of_vault(account->name) : 0},
                      {"server_hint", server_address()},
                      {"public_on", host::public_dl_enabled()},
                      {"dl_chrome", EXT_DL_CHROME},
                      {"dl_firefox", EXT_DL_FIREFOX},
                      {"qr", qr_svg(EXT_DL_CHROME)}});
}

Response pw_access() {
    const std::string action = request().form().get("action");
    const auto account = account_on_page();
    if (!account) return action == "set" ? create_account() : to_page();
    if (action == "changepw") return change_password(*account);
    if (action == "remove") return remove_account(*account);
    return to_page();
}

Response pw_2fa() {
    const std::string action = request().form().get("action"), pending = session().text(PENDING);
    const auto account = account_on_page();
    if (!account) return to_page();
    if (action == "setup") {
        session().set(PENDING, json(totp_new_secret()));
    } else if (action == "cancel") {
        session().remove(PENDING);
    } else if (action == "confirm") {
        if (!totp_verify(pending, json(request().form().get("code"))))
            return to_page(
                "That code didn't match. Check your authenticator's clock and try again.");
        set_totp(*account, pending);
        flash("Two-factor authentication is on — a code is now required to connect a browser.");
    } else if (action == "disable") {
        set_totp(*account, {});
        flash("Two-factor authentication disabled.");
    }
    return to_page();
}

Response pw_manager_revoke() {
    const std::string id = request().form().get("device_id");
    const auto account = account_on_page();
    if (!account || id.empty()) return to_page();
    db([&](Db& d) {
        d.run("DELETE FROM pw_devices WHERE id = ? AND username = ?", id, account->name);
    });
    log_info("pw device revoked from panel owner=%s device=%s", owner(), id);
    return to_page();
}

Response pw_reset_vault() {
    const auto account = account_on_page();
    if (!account) return to_page();
    const std::string seen = request().form().get("revision");
    const int64_t deleted = db([&](Db& d) {
        // The name may be somebody else's by now, as above; and whoever lost his keys can't have
        // changed his vault since he saw the page: another one came after it.
        return d.run(
            "UPDATE pw_vaults SET blob = NULL WHERE username = "
            "(SELECT pwm_user FROM pw_creds WHERE pwm_user = ? AND owner = ?) "
            "AND (? = '' OR revision = ?)",
            account->name, account->owner, seen, seen);
    });
    if (!deleted && !seen.empty())
        return to_page("The vault has changed since you opened this page. Nothing was deleted.");
    log_warning("pw vault RESET (deleted) by owner=%s pwm_user=%s", owner(), account->name);
    flash("Vault deleted. Open the extension — it will let you create a fresh one.");
    return to_page();
}

}  // namespace zarn::pwmanager
