#include "storage/kept_accounts.h"

#include <dirent.h>

#include <algorithm>
#include <mutex>
#include <set>

#include "accounts/ftp_service.h"
#include "accounts/users.h"
#include "core/constants.h"
#include "core/db.h"
#include "core/this_host.h"
#include "platform/crypto.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/log.h"
#include "platform/text.h"
#include "storage/ftp_accounts.h"
#include "storage/groups.h"
#include "storage/host_users.h"
#include "storage/owners.h"
#include "storage/paths.h"

namespace zarn::storage {
namespace {

std::string accounts_of_this_host() {
    const auto passwords = stored_passwords();
    const bool reuse = accounts::ftp_wants_session_reuse();
    json_array accounts;
    const Owners owners;
    for (const FtpAccount& account : owners.accounts()) {
        const auto password = passwords.find(account.name);
        if (!account.has_unix_user || password == passwords.end()) continue;
        accounts.push_back({{"name", account.name},
                            {"user", account.uid},
                            {"group", account.gid},
                            {"group_name", group_name(account.gid)},
                            {"home", account.home},
                            {"storage", STORAGE_ROOT},
                            {"password", password->second},
                            {"session_reuse", reuse}});
    }
    return dump_json(accounts);
}

std::string kept_for(const std::string& host) {
    const auto kept =
        db([&](Db& d) { return d.one("SELECT accounts FROM ftp_accounts WHERE host = ?", host); });
    return kept ? (*kept)[0].text() : "";
}

// The host notes itself what was kept last. An older release deletes accounts, but doesn't keep them.
constexpr const char* HOST = "/etc";
constexpr const char* KEPT = "kept-accounts";
std::string mark_of(const std::string& accounts) {
    return hex(sha256(accounts));
}

bool is_listed(const std::string& name) {
    const auto listed = read_userlist();
    return std::ranges::find(listed, name) != listed.end();
}

// Hosts that were made from one image have one id. But whoever deletes accounts by hand leaves their
// names in the list.
void tell_twins_apart() {
    const std::string host = this_host(), kept = kept_for(host);
    if (kept.empty() || note_on(HOST, KEPT) == mark_of(kept)) return;
    const json accounts = parse_json(kept);
    if (accounts.as_array().empty() ||
        std::ranges::any_of(accounts.as_array(), [](const json& account) {
            return is_listed(text_of(member(account, "name")));
        }))
        return;
    db([&](Db& d) {
        d.run("UPDATE OR REPLACE ftp_accounts SET host = ? WHERE host = ?", "twin of " + host,
              host);
    });
}

gid_t make_group(const json& account) {
    const std::string name = text_of(member(account, "group_name"));
    const std::string number = std::to_string(int_of(member(account, "group")));
    if (!group_id(name) && !account_tool({"groupadd", "-g", number, name}).ok())
        account_tool({"groupadd", name});  // here the number is another group's
    return group_or_shared(name);
}

// The storage can lie elsewhere here, on a disk to which "/storage" leads.
std::string home_here(const json& account) {
    const std::string home = text_of(member(account, "home")),
                      storage = text_of(member(account, "storage"), STORAGE_ROOT);
    return is_within(home, storage) ? STORAGE_ROOT + home.substr(storage.size()) : home;
}

// What lies there has the numbers of other people here: finish_homes() gives it to whoever lives there.
void note_number(uid_t former, const std::string& home) {
    if (const std::string path = real_path(home, leads_on); is_within(path, STORAGE_ROOT))
        db([&](Db& d) { d.run("INSERT INTO left_homes(user, home) VALUES(?, ?)", former, path); });
}

// Why it couldn't be made; "" when it is there. A power cut may have left it without its password.
std::string make_account(const json& account) {
    HostUser user{.name = text_of(member(account, "name")),
                  .home = home_here(account),
                  .shell = NOLOGIN,
                  .id = uid_t(int_of(member(account, "user"))),
                  .group = make_group(account)};
    const uid_t former = user.id;
    const std::string password = text_of(member(account, "password"));
    if (const auto there = host_user(user.name)) {
        if (there->home != user.home || there->shell != user.shell)
            return is_listed(user.name) ? "" : "the host has another user of that name";
        const std::string stored = stored_passwords()[user.name];
        if (stored != "!" || password == "!") {
            // It was here before the settings came: its clients know the password that came with them.
            userlist_add(user.name);
            if (stored != password) set_stored_password(user.name, password);
            if (there->id != former) note_number(former, user.home);
            return "";
        }
        account_tool({"userdel", user.name});
    }
    if (is_taken(user.id)) user.id = free_number();
    if (user.id != former || user.group != int_of(member(account, "group")))
        note_number(former, user.home);
    userlist_add(user.name);
    const RunResult made = make_again(user, password);
    if (!made.ok()) return trim(made.err);
    keep_number(user.id);
    return "";
}

// What the panel has put into people's folders has the groups of the former host, by their numbers:
// finish_homes() goes through it.
void note_groups() {
    std::set<std::string> folders;
    for (const Entry& entry : list_folder(STORAGE_ROOT))
        if (entry.type == DT_DIR && !SYSTEM_ENTRIES.contains(entry.name))
            folders.insert(entry.name);
    for (const std::string& tenant : accounts::tenant_names()) {
        ensure_tenant_group(tenant);
        folders.insert(tenant);  // its disk may come later
    }
    db([&](Db& d) {
        for (const std::string& folder : folders)
            d.run("INSERT INTO left_homes(user, home) VALUES(?, ?)", ROOTS_GROUPS,
                  join_path(STORAGE_ROOT, folder));
    });
}

// Gives what is left to be made, at a later start.
json_array make_accounts(const json_array& accounts) {
    json_array left;
    for (const json& account : accounts) {
        std::string why;
        try {
            why = make_account(account);
        } catch (const std::exception& error) {
            why = error.what();
        }
        if (why.empty()) continue;
        log_error("FTP account %s, which came with the settings, can't be made: %s",
                  text_of(member(account, "name")), why);
        left.push_back(account);
    }
    return left;
}

}  // namespace

void keep_accounts() {
    static std::mutex& lock = *new std::mutex;  // the last look is the one that stays
    const std::lock_guard guard(lock);
    try {
        const std::string host = this_host(), accounts = accounts_of_this_host();
        if (kept_for(host) == accounts) return;
        db([&](Db& d) {
            d.run("INSERT OR REPLACE INTO ftp_accounts(host, accounts) VALUES(?, ?)", host,
                  accounts);
        });
        set_note(HOST, KEPT, mark_of(accounts));
    } catch (const std::exception& error) {  // a full disk, perhaps: the accounts are fine
        log_warning("the FTP accounts aren't kept with the settings: %s", error);
    }
}

void bring_accounts_along() {
    tell_twins_apart();
    const auto elsewhere = db([](Db& d) {
        return d.all("SELECT host, accounts FROM ftp_accounts WHERE host != ?", this_host());
    });
    const bool first_time = kept_for(this_host()).empty();
    for (const Row& row : elsewhere) {
        log_warning("the settings come from another host: their FTP accounts are made here");
        const json kept = parse_json(row["accounts"].text());
        // Clients that could store there can store here. Former releases let in all, and didn't note it.
        if (first_time && std::ranges::any_of(kept.as_array(), [](const json& account) {
                return member(account, "session_reuse") != json(true);
            }))
            accounts::allow_ftp_without_session_reuse();
        const json_array left = make_accounts(kept.as_array());
        db([&](Db& d) {
            if (left.empty())
                d.run("DELETE FROM ftp_accounts WHERE host = ?", row["host"]);
            else
                d.run("UPDATE ftp_accounts SET accounts = ? WHERE host = ?", dump_json(left),
                      row["host"]);
        });
    }
    if (first_time && !elsewhere.empty()) note_groups();
    keep_accounts();
}

}  // namespace zarn::storage
