#include "pwmanager/sync_api.h"

#include <algorithm>
#include <random>

#include "accounts/passwords.h"
#include "core/settings.h"
#include "platform/clock.h"
#include "platform/crypto.h"
#include "platform/log.h"
#include "platform/text.h"
#include "pwmanager/access.h"
#include "pwmanager/totp.h"
#include "web/lockout.h"
#include "web/login_log.h"

namespace zarn::pwmanager {
namespace {

constexpr const char* DOOR = "pwenroll-";  // both places that check secrets count together
constexpr size_t LONGEST_NAME = 256;       // the log and the table of failures keep what was typed

[[noreturn]] void refuse(int status, const char* error, const json_object& more = {}) {
    json_object answer{{"ok", false}, {"error", error}};
    for (const auto& [key, value] : more) answer[key] = value;
    throw Answered{json_response(answer, status)};
}

void refuse_locked(const web::Claim& claim) {
    if (const int wait = claim.locked_for()) refuse(429, "locked", {{"retry_after", wait}});
}

bool is_utf8(const std::string& text) {
    const auto ascii = [](char letter) { return uint8_t(letter) < 0x80; };
    return std::ranges::all_of(text, ascii) || valid_utf8(text) == text;
}

// Of at most that many bytes, which are a few fields. What is no JSON object counts as an empty one.
json body_of_request(size_t most) {
    constexpr size_t MOST_VALUES = 1000;
    try {
        const std::string text = request().take_text(most);
        json body = is_utf8(text) ? parse_json(text, MOST_VALUES) : json();
        if (body.is_object()) return body;
    } catch (const HttpError& error) {
        if (error.status != 413) throw;
        refuse(413, "too_large");
    } catch (const ValueError&) {
        // As an empty one.
    }
    return json_object();
}

// --- Who calls ---

std::string hash_of_token() {
    constexpr std::string_view SCHEME = "Bearer ";
    const std::string header = request().headers.get("Authorization");
    const std::string token = header.starts_with(SCHEME) ? trim(header.substr(SCHEME.size())) : "";
    return token.empty() ? "" : hex(sha256(token));
}

std::optional<Account> account_of_token() {
    const std::string hash = hash_of_token();
    if (hash.empty()) return {};
    const auto device = db([&](Db& d) {
        return d.one("SELECT username, epoch FROM pw_devices WHERE token_hash = ?", hash);
    });
    if (!device) return {};
    auto account = pw_cred_get((*device)["username"].text());
    if (account && (*device)["epoch"].integer(-1) != account->epoch) account.reset();
    try {
        db([&](Db& d) {
            if (account)
                d.run("UPDATE pw_devices SET last_seen = ?, last_ip = ? WHERE token_hash = ?",
                      now(), web::client_ip(), hash);
            else
                d.run("DELETE FROM pw_devices WHERE token_hash = ?", hash);
        });
    } catch (const DbError& error) {  // a full disk must not keep people from their passwords
        log_warning("pw devices not saved: %s", error);
    }
    return account;
}

Account require_account() {
    const auto account = account_of_token();
    if (!account) refuse(401, "unauthorized");
    return *account;
}

// First in each change of a caller's. His request took its time: his browser may have been revoked
// meanwhile, with a new password or the whole account, whose name may be somebody else's.
void begin_change(Db& d) {
    d.run("BEGIN IMMEDIATE");
    if (!d.one("SELECT 1 FROM pw_devices JOIN pw_creds ON pwm_user = username "
               "WHERE token_hash = ? AND pw_devices.epoch = COALESCE(pw_creds.epoch, 0)",
               hash_of_token()))
        refuse(401, "unauthorized");
}

// The account, if that is its password, and its code where it has a second factor.
Account prove_account(const std::string& name, const std::string& password, const json& code) {
    const web::Claim claim(DOOR, name);
    const Turn turn = claim.one_at_a_time();
    refuse_locked(claim);
    const auto account = pw_cred_get(name);
    // A name that doesn't exist costs as much time as one that does.
    const std::string hash = account ? account->hash : accounts::dummy_hash();
    const bool fits = accounts::check_pw(hash, password) && account;
    if (fits && (account->totp.empty() || totp_verify(account->totp, code))) {
        claim.succeeded();
        return *account;
    }
    claim.failed();
    log_info(fits ? "pw enroll 2FA FAIL user=%r ip=%s" : "pw enroll FAIL user=%r ip=%s", name,
             web::client_ip());
    refuse(401, fits ? "invalid_2fa" : "invalid_credentials");
}

// --- The vault ---

// As RFC 4648 has it: with all of its padding and nothing else.
std::optional<std::string> unbase64_strict(std::string_view text) {
    if (text.size() % 4 != 0 || text.ends_with("===")) return {};
    return unbase64(text);
}

struct Upload {
    std::string blob;
    int64_t base_revision = 0;
};

Upload read_upload() {
    const json body = body_of_request(PW_PUT_MAX);
    const json &blob = member(body, "blob"), &base = member(body, "base_revision");
    if (!blob.is_string() || !base.is_int64()) refuse(400, "bad_request");
    auto bytes = unbase64_strict(blob.get_string());
    if (!bytes) refuse(400, "bad_base64");
    if (bytes->size() > PW_VAULT_MAX) refuse(413, "too_large", {{"limit", PW_VAULT_MAX}});
    return {std::move(*bytes), base.get_int64()};
}

Response store_vault(const Account& caller) {
    Upload upload = read_upload();
    const size_t size = upload.blob.size();
    const double updated = now();
    const int64_t revision = db([&](Db& d) {
        begin_change(d);
        const int64_t current = revision_in(d, caller.name).value_or(0);
        if (upload.base_revision != current) refuse(409, "conflict", {{"revision", current}});
        // By the microsecond, and a random step: a box that was restored from an old copy never comes to
        // a revision that a browser knows from before, nor does one whose clock was wrong.
        const int64_t revision = std::max(current, int64_t(updated * 1e6)) + 1 +
                                 int64_t(std::random_device()() % 1'000'000);
        d.run(
            "INSERT OR REPLACE INTO pw_vaults(username, blob, revision, updated) VALUES(?, ?, ?, "
            "?)",
            caller.name, Blob{std::move(upload.blob)}, revision, updated);
        return revision;
    });
    log_info("pw vault put user=%s revision=%d bytes=%d", caller.name, revision, size);
    return json_response({{"ok", true}, {"revision", revision}, {"updated", updated}});
}

Response show_vault(const Account& caller, const char* columns) {
    const auto row = db([&](Db& d) {
        return d.one(
            format("SELECT %s FROM pw_vaults WHERE username = ? AND blob IS NOT NULL", columns),
            caller.name);
    });
    if (!row) return json_response({{"ok", true}, {"exists", false}, {"revision", 0}});
    json_object answer{{"ok", true},
                       {"exists", true},
                       {"revision", (*row)["revision"].integer()},
                       {"updated", (*row)["updated"].real()}};
    if (row->values.size() > 2) answer["blob"] = base64((*row)["blob"].text());
    return json_response(std::move(answer));
}

}  // namespace

Response pw_enroll() {
    if (demo_mode()) refuse(403, "disabled_in_demo");
    const json body = body_of_request(PW_ENROLL_MAX);
    const json& label = member(body, "label");
    const Account account =
        prove_account(cut(trim(text_of(member(body, "username"))), LONGEST_NAME),
                      text_of(member(body, "password")), member(body, "totp"));

    const std::string token = random_token(32), id = random_token(9), ip = web::client_ip();
    const double time = now();
    const int64_t revision = db([&](Db& d) {
        // The check took its time: only the password that still counts adds a browser.
        const int64_t added = d.run(
            "INSERT INTO pw_devices(id, username, token_hash, label, created, last_seen, last_ip, "
            "epoch) SELECT ?, pwm_user, ?, ?, ?, ?, ?, COALESCE(epoch, 0) FROM pw_creds "
            "WHERE pwm_user = ? AND hash = ? AND COALESCE(totp, '') = ?",
            id, hex(sha256(token)),
            cut(truthy(label) ? format("%s", label) : "device", PW_LABEL_MAX), time, time, ip,
            account.name, account.hash, account.totp);
        if (!added) refuse(401, "invalid_credentials");
        d.run(  // those that were away longest make room
            "DELETE FROM pw_devices WHERE username = ?1 AND id <> ?2 AND id NOT IN (SELECT id FROM "
            "pw_devices WHERE username = ?1 AND id <> ?2 ORDER BY last_seen DESC LIMIT ?3)",
            account.name, id, PW_DEVICES_MAX - 1);
        return revision_in(d, account.name).value_or(-1);
    });
    log_info("pw enroll OK pwm_user=%s device=%s ip=%s", account.name, id, ip);
    return json_response({{"ok", true},
                          {"token", token},
                          {"device_id", id},
                          {"username", account.name},
                          {"exists", revision >= 0},
                          {"revision", std::max<int64_t>(revision, 0)}});
}

Response pw_meta() {
    return show_vault(require_account(), "revision, updated");
}

Response pw_vault() {
    const Account caller = require_account();
    // Each takes several times its size in memory; and one that arrives waits there until it is whole, and may
    // never be.
    static auto& in_memory = *new Turns{.most = 8, .patience = 0};
    const Turn turn(in_memory, caller.name);
    if (!turn) refuse(429, "busy");
    return request().method == "PUT" ? store_vault(caller)
                                     : show_vault(caller, "revision, updated, blob");
}

Response pw_devices() {
    const Account caller = require_account();
    json_array devices = devices_of(caller);
    std::ranges::reverse(devices);
    return json_response({{"ok", true}, {"devices", devices}});
}

Response pw_revoke() {
    const Account caller = require_account();
    const json body = body_of_request(PW_ENROLL_MAX);
    const json& id = member(body, "device_id");
    db([&](Db& d) {
        begin_change(d);
        if (truthy(member(body, "all")))
            d.run("DELETE FROM pw_devices WHERE username = ?", caller.name);
        else if (truthy(id))
            d.run("DELETE FROM pw_devices WHERE username = ? AND id = ?", caller.name,
                  format("%s", id));
        else
            d.run("DELETE FROM pw_devices WHERE username = ? AND token_hash = ?", caller.name,
                  hash_of_token());
    });
    return json_response({{"ok", true}});
}

Response pw_verify2fa() {
    const Account caller = require_account();
    if (caller.totp.empty()) return json_response({{"ok", true}, {"needed", false}});
    const web::Claim claim(DOOR, caller.name, caller.name);  // his token has proved it
    refuse_locked(claim);                                    // before the body comes
    const json body = body_of_request(PW_ENROLL_MAX);
    if (!truthy(member(body, "totp"))) refuse(401, "2fa_required");

    const Turn turn = claim.one_at_a_time();
    refuse_locked(claim);
    if (!totp_verify(caller.totp, member(body, "totp"))) {
        claim.failed();
        refuse(401, "invalid_2fa");
    }
    return json_response({{"ok", true}});
}

}  // namespace zarn::pwmanager
