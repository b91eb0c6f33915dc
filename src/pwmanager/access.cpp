#include "pwmanager/access.h"

namespace zarn::pwmanager {
namespace {

std::optional<Account> account_from(const std::optional<Row>& row) {
    if (!row) return {};
    return Account{.name = (*row)["pwm_user"].text(),
                   .owner = (*row)["owner"].text(),
                   .hash = (*row)["hash"].text(),
                   .totp = (*row)["totp"].text(),
                   .epoch = (*row)["epoch"].integer(),
                   .created = (*row)["created"].real()};
}

}  // namespace

std::optional<Account> account_in(Db& d, const std::string& name) {
    return account_from(d.one("SELECT * FROM pw_creds WHERE pwm_user = ?", name));
}
std::optional<Account> account_of(Db& d, const std::string& owner) {
    return account_from(
        d.one("SELECT * FROM pw_creds WHERE owner = ? ORDER BY created LIMIT 1", owner));
}

std::optional<int64_t> revision_in(Db& d, const std::string& name) {
    const auto vault =
        d.one("SELECT revision FROM pw_vaults WHERE username = ? AND blob IS NOT NULL", name);
    if (!vault) return {};
    return (*vault)[0].integer();
}

std::optional<Account> pw_cred_get(const std::string& name) {
    return db([&](Db& d) { return account_in(d, name); });
}
std::optional<Account> pw_cred_for_owner(const std::string& owner) {
    return db([&](Db& d) { return account_of(d, owner); });
}

json_array devices_of(const Account& account) {
    json_array devices;
    db([&](Db& d) {
        for (const Row& row : d.all("SELECT id, label, created, last_seen, last_ip FROM pw_devices "
                                    "WHERE username = ? AND epoch = ? ORDER BY created DESC",
                                    account.name, account.epoch))
            devices.push_back(row.as_object());
    });
    return devices;
}

void delete_account(Db& d, const std::string& name) {
    d.run("DELETE FROM pw_devices WHERE username = ?", name);
    d.run("DELETE FROM pw_vaults WHERE username = ?", name);
    d.run("DELETE FROM pw_creds WHERE pwm_user = ?", name);
}

void delete_all_of(const std::string& owner) {
    db([&](Db& d) {
        for (const Row& access : d.all("SELECT pwm_user FROM pw_creds WHERE owner = ?", owner))
            delete_account(d, access[0].text());
        // One from before there were access accounts has his own name.
        d.run(
            "DELETE FROM pw_vaults WHERE username = ? "
            "AND username NOT IN (SELECT pwm_user FROM pw_creds)",
            owner);
    });
}

}  // namespace zarn::pwmanager
