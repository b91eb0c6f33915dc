#include "files/link_passwords.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <mutex>
#include <semaphore>

#include "accounts/passwords.h"
#include "core/constants.h"
#include "platform/clock.h"
#include "platform/text.h"
#include "web/language.h"
#include "web/login_log.h"
#include "web/validate.h"

namespace zarn::files {
namespace {

using Key = std::pair<std::string, std::string>;  // address, link

struct Fails {
    struct Record {
        int count = 0;
        double window_start = 0, locked_until = 0;
    };
    std::mutex lock;
    std::map<Key, Record> records;
};

Fails& fails() {
    static Fails& table = *new Fails;
    return table;
}

// More guests than this wait for nothing: they are told to come back.
std::counting_semaphore<8> checks(8);

int locked_for(const Key& key) {
    std::lock_guard lock(fails().lock);
    const auto found = fails().records.find(key);
    return found == fails().records.end() ? 0 : int(std::max(0.0, found->second.locked_until - now()));
}

void record_fail(const Key& key) {
    constexpr size_t PRUNE_ABOVE = 4096;
    const double time = now();
    std::lock_guard lock(fails().lock);
    if (fails().records.size() > PRUNE_ABOVE)
        std::erase_if(fails().records, [&](const auto& item) {
            return item.second.locked_until < time && time - item.second.window_start > UPLINK_PW_WINDOW;
        });
    auto& record = fails().records[key];
    if (time - record.window_start > UPLINK_PW_WINDOW) record = {0, time, 0};
    if (++record.count < UPLINK_PW_MAX_TRIES) return;
    record.locked_until = time + UPLINK_PW_LOCKOUT;
    record.count = 0;
}

void record_ok(const Key& key) {
    std::lock_guard lock(fails().lock);
    fails().records.erase(key);
}

Response told(const char* message, int status, int retry_after = 0) {
    json_object answer = {{"ok", false}, {"msg", message}};
    if (retry_after) answer["retry_after"] = retry_after;
    return json_response(answer, status);
}

}  // namespace

std::optional<Response> refuse_guest(const UploadLink& link) {
    if (link.pw_hash.empty()) return {};
    const Key key = {web::client_ip(), link.id};
    if (const int wait = locked_for(key)) return told("locked", 429, wait);
    if (!checks.try_acquire()) return told("busy", 429, 1);
    struct Permit {
        ~Permit() { checks.release(); }
    } permit;
    if (!accounts::check_pw(link.pw_hash, trim(request().headers.get("X-Upload-Password")))) {
        record_fail(key);
        return told("pw", 401);
    }
    record_ok(key);
    return {};
}

std::optional<std::string> uplink_pw_policy_error(const std::string& password) {
    if (auto problem = web::password_policy_error(password)) return problem;
    // The guest's page sends it in a header, which carries nothing else.
    const bool ascii = std::all_of(password.begin(), password.end(), [](unsigned char c) { return c < 0x80; });
    return ascii ? std::nullopt : std::optional(web::t("ul_pw_ascii"));
}

}  // namespace zarn::files
