#include "media/cast_tokens.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "core/db.h"
#include "platform/clients.h"
#include "platform/clock.h"
#include "platform/crypto.h"
#include "platform/log.h"

namespace zarn::media {
namespace {

constexpr int CAST_TTL = 14400;

constexpr size_t MOST_OF_ONE_USER = 500;

struct CastToken {
    CastGrant grant;
    double exp;      // on the steady clock: a film goes on when the other one is put right
    std::string ip;  // "" until the first use
};

struct {
    std::mutex lock;
    std::map<std::string, CastToken> tokens;
} table;

// With the lock held. Without the database, tokens work until the next start.
void save_cast_tokens() {
    try {
        db([ahead = now() - steady_now()](Db& d) {
            d.run("DELETE FROM cast_tokens");
            for (const auto& [token, entry] : table.tokens)
                d.run(
                    "INSERT INTO cast_tokens(token, path, owner, kind, exp, ip)"
                    " VALUES(?,?,?,?,?,?)",
                    token, entry.grant.path, entry.grant.owner, entry.grant.kind, entry.exp + ahead,
                    entry.ip.empty() ? SqlValue() : SqlValue(entry.ip));
        });
    } catch (const DbError& error) {
        log_warning("cast tokens not saved: %s", error);
    }
}

// With the lock held.
void drop_oldest_of(const std::string& owner) {
    std::vector<std::pair<double, std::string>> own;
    for (const auto& [token, entry] : table.tokens)
        if (entry.grant.owner == owner) own.emplace_back(entry.exp, token);
    std::ranges::sort(own);
    for (size_t i = 0; i + MOST_OF_ONE_USER < own.size(); i++) table.tokens.erase(own[i].second);
}

void change(const std::vector<std::string>& tokens, void (*make)(CastToken&)) {
    std::lock_guard lock(table.lock);
    for (const std::string& token : tokens)
        if (const auto found = table.tokens.find(token); found != table.tokens.end())
            make(found->second);
    save_cast_tokens();
}

}  // namespace

void load_cast_tokens() {
    try {
        for (const Row& row :
             db([](Db& d) { return d.all("SELECT * FROM cast_tokens WHERE exp > ?", now()); }))
            table.tokens[row["token"].text()] = {
                {row["path"].text(), row["owner"].text(), row["kind"].text()},
                steady_now() + std::min<double>(row["exp"].real() - now(), CAST_TTL),
                row["ip"].text()};
    } catch (const DbError& error) {
        log_warning("cast tokens not loaded: %s", error);
    }
}

std::vector<std::string> issue_cast_tokens(const std::vector<CastGrant>& grants) {
    std::vector<std::string> issued;
    const double time = steady_now();
    std::lock_guard lock(table.lock);
    std::erase_if(table.tokens, [&](const auto& entry) { return entry.second.exp < time; });
    for (const CastGrant& grant : grants) {
        issued.push_back(random_token(24));
        table.tokens[issued.back()] = {grant, time + CAST_TTL, ""};
    }
    if (!grants.empty()) drop_oldest_of(grants[0].owner);
    save_cast_tokens();
    return issued;
}

std::optional<CastGrant> consume_cast_token(const std::string& token, const std::string& client_ip,
                                            const std::string& kind) {
    std::lock_guard lock(table.lock);
    const auto found = table.tokens.find(token);
    if (found == table.tokens.end()) return {};
    CastToken& entry = found->second;
    if (entry.grant.kind != kind || entry.exp < steady_now()) {
        log_info("cast %s token wrong-kind/expired ip=%s", kind, client_ip);
        return {};
    }
    if (entry.ip.empty()) entry.ip = client_ip;
    if (client_at(entry.ip) != client_at(client_ip)) {
        log_info("cast %s token IP mismatch bound=%s got=%s", kind, entry.ip, client_ip);
        return {};
    }
    return entry.grant;
}

bool is_cast_token(const std::string& token, const std::string& kind) {
    std::lock_guard lock(table.lock);
    const auto found = table.tokens.find(token);
    return found != table.tokens.end() && found->second.grant.kind == kind &&
           found->second.exp > steady_now();
}

void renew_cast_tokens(const std::vector<std::string>& tokens) {
    change(tokens, [](CastToken& entry) { entry.exp = steady_now() + CAST_TTL; });
}

void free_cast_tokens(const std::vector<std::string>& tokens) {
    change(tokens, [](CastToken& entry) { entry.ip.clear(); });
}

void withdraw_cast_token(const std::string& token) {
    std::lock_guard lock(table.lock);
    if (table.tokens.erase(token)) save_cast_tokens();
}

void withdraw_cast_tokens_of(const std::string& owner) {
    std::lock_guard lock(table.lock);
    if (std::erase_if(table.tokens,
                      [&](const auto& entry) { return entry.second.grant.owner == owner; }))
        save_cast_tokens();
}

}  // namespace zarn::media
