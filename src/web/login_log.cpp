#include "web/login_log.h"

#include "accounts/users.h"
#include "core/constants.h"
#include "core/db.h"
#include "platform/clients.h"
#include "platform/clock.h"
#include "platform/fixed_texts.h"
#include "platform/http.h"
#include "platform/log.h"

namespace zarn::web {
namespace {

constexpr TextSet LOCAL_IPS{"::1", "127.0.0.1", "localhost"};

constexpr size_t AGENT_LENGTH = 280;

struct Sign {
    std::string_view pattern, name;
};

// Order matters: an iPhone also says "Mac OS X", an Android phone also "Linux".
constexpr Sign SYSTEMS[] = {
    {"Windows NT", "Windows"}, {"iPhone", "iOS"},      {"iPad", "iPadOS"},   {"Android", "Android"},
    {"Mac OS X", "macOS"},     {"Macintosh", "macOS"}, {"CrOS", "ChromeOS"}, {"Linux", "Linux"}};

std::string_view browser_name(std::string_view agent) {
    auto says = [&](std::string_view word) { return agent.find(word) != agent.npos; };
    if (says("Edg/")) return "Edge";
    if (says("OPR/") || says("Opera")) return "Opera";
    if (says("Firefox/")) return "Firefox";
    if (says("Chrome/")) return says("Chromium") ? "Unknown" : "Chrome";
    return says("Safari/") ? "Safari" : "Unknown";
}

void append_login_event(const std::string& user, double ts, const std::string& ip,
                        const std::string& device, const std::string& agent,
                        const std::string& kind) {
    db([&](Db& d) {
        d.run("INSERT INTO login_log(ts, user, ip, device, ua, kind) VALUES(?,?,?,?,?,?)", ts, user,
              ip, device, agent, kind);
        // Whoever has most makes room: nobody can push the others' history out.
        const int64_t rows = (*d.one("SELECT COUNT(*) FROM login_log"))[0].integer();
        for (int64_t i = LOGIN_LOG_MAX; i < rows; i++)
            d.run(
                "DELETE FROM login_log WHERE id = (SELECT MIN(id) FROM login_log GROUP BY user "
                "ORDER BY COUNT(*) DESC, MIN(id) LIMIT 1)");
    });
}

}  // namespace

std::string client_ip() {
    const std::string address = request().remote_addr;
    return address.empty() ? "?" : address;
}

std::string client_network() {
    return client_at(client_ip());
}

bool is_local_ip(std::string_view address) {
    return LOCAL_IPS.contains(address);
}

std::string parse_device(std::string_view agent) {
    std::string_view system = "Unknown OS";
    for (const Sign& sign : SYSTEMS)
        if (agent.find(sign.pattern) != agent.npos) {
            system = sign.name;
            break;
        }
    return std::string(browser_name(agent)) + " · " + std::string(system);
}

void record_login(const std::string& user) {
    const std::string ip = client_ip();
    if (!is_local_ip(ip)) log_event(user, ip, "login");
}

void log_event(const std::string& user, const std::string& ip, const std::string& kind) {
    const std::string agent = request().headers.get("User-Agent"), device = parse_device(agent);
    const double ts = now();
    try {
        append_login_event(user, ts, ip, device, cut(agent, AGENT_LENGTH), kind);
        accounts::change_user(user, [&](json_object& record) {
            record["last_login"] = ts;
            record["last_ip"] = ip;
            record["last_device"] = device;
        });
    } catch (...) {
        // With a full disk the administrator must still get in, to make room.
        log_exception("could not record the %s of user=%s ip=%s", kind, user, ip);
    }
}

void delete_all_of(const std::string& user) {
    db([&](Db& d) { d.run("DELETE FROM login_log WHERE user = ?", user); });
}

json_array load_login_log() {
    json_array events;
    try {
        db([&](Db& d) {
            for (const Row& row :
                 d.all("SELECT user, ts, ip, device, ua, kind FROM login_log ORDER BY id"))
                events.push_back(row.as_object());
        });
    } catch (const DbError&) {
        return {};
    }
    return events;
}

}  // namespace zarn::web
