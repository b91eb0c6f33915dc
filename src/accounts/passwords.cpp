#include "accounts/passwords.h"

#include <mutex>
#include <optional>

#include "accounts/users.h"
#include "platform/crypto.h"
#include "platform/errors.h"
#include "platform/http.h"
#include "platform/text.h"
#include "platform/turns.h"

namespace zarn::accounts {
namespace {

constexpr ScryptCost COST{.n = ZARN_KEY_COST};  // of the build
constexpr size_t KEY_LENGTH = 64;

// Nothing for costs that aren't numbers.
std::optional<ScryptCost> cost_of(const std::vector<std::string>& method) {
    if (method.size() != 4) return {};
    auto n = parse_int(method[1]), r = parse_int(method[2]), p = parse_int(method[3]);
    if (!n || !r || !p || *n < 2 || *r < 1 || *p < 1) return {};
    return ScryptCost{uint64_t(*n), uint64_t(*r), uint64_t(*p)};
}

std::string derive(std::string_view password, std::string_view salt, const ScryptCost& cost) {
    return hex(scrypt(password, salt, cost, KEY_LENGTH));
}

std::string usual_method() {
    return format("scrypt:%d:%d:%d", COST.n, COST.r, COST.p);
}

std::string new_salt() {
    constexpr std::string_view LETTERS =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
    std::string salt;
    while (salt.size() < 16) salt += LETTERS[random_below(uint32_t(LETTERS.size()))];
    return salt;
}

// The older forms. What they can't read is an error and no wrong password.
bool check_other(const std::vector<std::string>& method, std::string_view salt,
                 std::string_view digest, std::string_view password) {
    if (method[0] == "scrypt" && method.size() == 1)
        return same_secret(derive(password, salt, {}), digest);
    if (method[0] != "pbkdf2" || method.size() > 3)
        throw ValueError("unknown kind of password hash: " + join(method, ":"));
    std::string hash_name = method.size() > 1 ? method[1] : "sha256";
    auto rounds = method.size() > 2 ? parse_int(method[2]) : 1000000;
    if (!rounds || *rounds < 1 || *rounds > UINT32_MAX)
        throw ValueError("bad round count of a password hash");
    return same_secret(hex(pbkdf2(hash_name, password, salt, uint32_t(*rounds))), digest);
}

}  // namespace

std::string generate_password_hash(std::string_view password) {
    // All keys are derived in one queue, sign-ins too: nobody fills it with passwords for links.
    static auto& own = *new Turns{.most = 2};
    const Turn turn(own, has_request() ? session().text("user") : "");
    auto salt = new_salt();
    return usual_method() + "$" + salt + "$" + derive(password, salt, COST);
}

bool check_pw(std::string_view stored, std::string_view password) {
    const auto parts = split(stored, "$");
    if (parts.size() != 3) return false;
    const std::string &salt = parts[1], &digest = parts[2];
    const auto method = split(parts[0], ":");
    if (!stored.starts_with("scrypt:")) return check_other(method, salt, digest, password);
    auto cost = cost_of(method);
    if (!cost) return false;
    try {
        return same_secret(derive(password, salt, *cost), digest);
    } catch (const ValueError&) {
        return false;  // costs that scrypt refuses
    }
}

std::string dummy_hash() {
    static std::mutex lock;
    static std::string& made = *new std::string;
    std::lock_guard hold(lock);
    if (!made.empty()) return made;
    std::string method = usual_method();
    for (auto& [name, record] : web_users()) {
        auto hash = text_of(member(record, "hash"));
        if (hash.empty()) continue;
        if (hash.starts_with("scrypt:")) method = hash.substr(0, hash.find('$'));
        break;
    }
    auto salt = hex(random_bytes(8));
    try {
        // A damaged record has no costs to copy, and a hash without any is checked at once.
        const auto cost = cost_of(split(method, ":"));
        made = cost ? method + "$" + salt + "$" + derive("x", salt, *cost)
                    : generate_password_hash("x");
    } catch (const ValueError&) {
        made = generate_password_hash("x");
    }
    return made;
}

}  // namespace zarn::accounts
