#include "vault/keys.h"

#include <chrono>
#include <map>
#include <mutex>

#include "platform/clock.h"
#include "platform/http.h"
#include "platform/text.h"
#include "platform/threads.h"

namespace zarn::vault {
namespace {

constexpr ScryptCost COST{.n = ZARN_KEY_COST, .r = 8, .p = 1, .max_memory = 35651584};

Key derive(std::string_view passphrase, std::string_view salt) {
    std::string bytes = scrypt(passphrase, salt, COST, 32);
    const Key key(bytes);
    wipe(bytes);
    return key;
}

struct Unlocked {
    Key key;
    std::string user;
    double ends;  // by the steady clock: setting the time opens nothing
};

struct UnlockedKeys {
    std::mutex lock;
    std::map<std::string, Unlocked> by_token;
};

UnlockedKeys& unlocked() {
    static UnlockedKeys& keys = *new UnlockedKeys;  // outlives every thread
    return keys;
}

}  // namespace

std::pair<json, Key> vault_new_meta(std::string_view passphrase) {
    const std::string salt = random_bytes(16), nonce = random_bytes(GCM_NONCE);
    const Key key = derive(passphrase, salt);
    return {{{"salt", base64(salt)}, {"ver", base64(nonce + gcm_seal(key, nonce, "vault opens"))}},
            key};
}

std::optional<Key> vault_key_from(std::string_view passphrase, const json& meta) {
    const auto salt = unbase64(text_of(member(meta, "salt")));
    const auto proof = unbase64(text_of(member(meta, "ver")));
    if (!salt || !proof || proof->size() < GCM_NONCE + GCM_TAG) return {};
    const Key key = derive(passphrase, *salt);
    if (!gcm_open(key, proof->substr(0, GCM_NONCE), proof->substr(GCM_NONCE))) return {};
    return key;
}

void vault_put_key(const Key& key) {
    vault_forget_key();
    const std::string token = random_token(18);
    std::lock_guard lock(unlocked().lock);
    unlocked().by_token.insert({token, {key, session().text("user"), steady_now() + VAULT_TTL}});
    session().set("vault_tok", json(token));
}

std::optional<Key> vault_get_key() {
    const std::string token = session().text("vault_tok");
    if (token.empty()) return {};
    std::lock_guard lock(unlocked().lock);
    auto& keys = unlocked().by_token;
    const auto found = keys.find(token);
    if (found == keys.end()) return {};
    Unlocked& entry = found->second;
    if (entry.user != session().text("user") || entry.ends < steady_now()) {
        keys.erase(found);
        return {};
    }
    entry.ends = steady_now() + VAULT_TTL;
    return entry.key;
}

void vault_forget_key() {
    const std::string token = session().text("vault_tok");
    session().remove("vault_tok");
    std::lock_guard lock(unlocked().lock);
    unlocked().by_token.erase(token);
}

void drop_keys_of(std::string_view user) {
    std::lock_guard lock(unlocked().lock);
    std::erase_if(unlocked().by_token,
                  [&](const auto& entry) { return entry.second.user == user; });
}

void start_key_sweeper() {
    start_watch("vault keys", std::chrono::minutes(1), [] {
        std::lock_guard lock(unlocked().lock);
        std::erase_if(unlocked().by_token,
                      [](const auto& entry) { return entry.second.ends < steady_now(); });
    });
}

}  // namespace zarn::vault
