#include "accounts/users.h"

#include <map>
#include <mutex>

#include "accounts/passwords.h"
#include "accounts/validate.h"
#include "platform/clock.h"
#include "platform/crypto.h"
#include "platform/http.h"

namespace zarn::accounts {
namespace {

constexpr int RESET_TTL = 3600;  // password-reset tokens

// Changes with everything that ends a link: another password, another address for mails, the next
// user of that name.
std::string mark_of(const std::string& user) {
    return text_of(user_value(user, "hash")) + " " + text_of(user_value(user, "email"));
}

struct ResetTokens {
    struct Entry {
        std::string user, mark;
        double expires;  // by the steady clock: setting the time opens nothing
        bool is_good() const { return expires >= steady_now() && mark == mark_of(user); }
    };
    std::mutex lock;
    std::map<std::string, Entry> entries;
};

ResetTokens& reset_tokens() {
    static ResetTokens& tokens = *new ResetTokens;
    return tokens;
}

// Returns the next session epoch.
int64_t put_password(json_object& settings, const std::string& username, const std::string& hash,
                     bool must_change = false) {
    json_object* record = record_in(settings, username);
    if (!record) throw ValueError("no such user: " + username);
    const int64_t next = int_of(member(*record, "sess_epoch")) + 1;
    (*record)["hash"] = hash;
    (*record)["sess_epoch"] = next;
    remove_member(*record, "must_change_pw");
    if (must_change) (*record)["must_change_pw"] = true;
    if (text_of(member(settings, "admin_user")) == username) settings["admin_hash"] = hash;
    return next;
}

void stay_signed_in(const std::string& username, int64_t epoch) {
    if (has_request() && session().text("user") == username) session().set("sev", epoch);
}

}  // namespace

int64_t first_epoch() {
    int64_t number = 0;
    for (const unsigned char byte : random_bytes(6)) number = number << 8 | byte;
    return number;
}

json_object& users_in(json_object& settings) {
    json& users = settings["web_users"];
    if (!users.is_object()) users = json_object();
    return users.get_object();
}

json_object* record_in(json_object& settings, std::string_view name) {
    json* record = users_in(settings).if_contains(name);
    return record ? record->if_object() : nullptr;
}

json_object web_users() {
    auto settings = CONFIG.snapshot();
    auto users = member(*settings, "web_users").if_object();
    return users ? *users : json_object();
}

json_object web_user(std::string_view name) {
    auto settings = CONFIG.snapshot();
    auto record = member(member(*settings, "web_users"), name).if_object();
    return record ? *record : json_object();
}

json user_value(std::string_view name, std::string_view key) {
    auto settings = CONFIG.snapshot();
    return member(member(member(*settings, "web_users"), name), key);
}

bool is_web_user(std::string_view name) {
    auto settings = CONFIG.snapshot();
    return member(member(*settings, "web_users"), name).is_object();
}

bool is_tenant(std::string_view name) {
    return text_of(user_value(name, "role")) == "tenant";
}

bool is_admin() {
    const std::string user = session().text("user");
    if (user.empty()) return false;
    // Sessions from before there were roles belong to the one administrator of that time.
    if (!session().values().contains("role")) return user == CONFIG.text("admin_user");
    return session().text("role") == "admin";
}

std::vector<std::string> tenant_names() {
    std::vector<std::string> names;
    auto settings = CONFIG.snapshot();
    if (auto users = member(*settings, "web_users").if_object())
        for (auto& [name, record] : *users)
            if (text_of(member(record, "role")) == "tenant") names.emplace_back(name);
    return names;
}

std::string tenant_id(std::string_view name) {
    return is_tenant(name) ? text_of(user_value(name, "id"), name) : "";
}

bool change_user(std::string_view name, const std::function<void(json_object& record)>& change,
                 Unsaved unsaved) {
    const auto change_record = [&](json_object& settings) {
        json_object* record = record_in(settings, name);
        if (record) change(*record);
        return record != nullptr;
    };
    return save_config(change_record, unsaved);
}

void set_web_password(const std::string& username, const std::string& new_password,
                      Unsaved unsaved) {
    const std::string hash = generate_password_hash(new_password);
    int64_t epoch = 0;
    const auto change = [&](json_object& settings) {
        epoch = put_password(settings, username, hash);
    };
    try {
        save_config(change, unsaved);
    } catch (...) {
        if (unsaved == Unsaved::counts) stay_signed_in(username, epoch);
        throw;
    }
    stay_signed_in(username, epoch);
}

std::string give_new_password(const std::string& username) {
    const std::string password = gen_password(12), hash = generate_password_hash(password);
    save_config([&](json_object& settings) { put_password(settings, username, hash, true); });
    return password;
}

std::string make_reset_token(const std::string& username) {
    auto token = random_token(32);
    auto& tokens = reset_tokens();
    std::lock_guard lock(tokens.lock);
    std::erase_if(tokens.entries, [](auto& item) { return !item.second.is_good(); });
    tokens.entries[token] = {username, mark_of(username), steady_now() + RESET_TTL};
    return token;
}

std::optional<std::string> reset_token_user(const std::string& token) {
    auto& tokens = reset_tokens();
    std::lock_guard lock(tokens.lock);
    auto found = tokens.entries.find(token);
    if (found == tokens.entries.end() || !found->second.is_good()) return {};
    return found->second.user;
}

std::optional<std::string> pop_reset_token(const std::string& token) {
    auto& tokens = reset_tokens();
    std::lock_guard lock(tokens.lock);
    auto entry = tokens.entries.extract(token);
    if (!entry || !entry.mapped().is_good()) return {};
    return entry.mapped().user;
}

}  // namespace zarn::accounts
