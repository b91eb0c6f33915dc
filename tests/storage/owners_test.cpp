#include "storage/owners.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <future>
#include <optional>
#include <thread>

#include "accounts/ftp_service.h"
#include "core/constants.h"
#include "core/db.h"
#include "core/settings.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/process.h"
#include "platform/router.h"
#include "platform/text.h"
#include "routes.h"
#include "storage/datastores.h"
#include "storage/ftp_accounts.h"
#include "storage/groups.h"
#include "storage/host_users.h"
#include "storage/ownership.h"
#include "storage/quota.h"
#include "storage/sizes.h"
#include "support/mail_server.h"
#include "support/panel.h"
#include "support/trouble.h"

namespace zarn::accounts {
namespace {

// Real Unix accounts with homes below the storage root, on the private host of the test.
struct Accounts : ::testing::Test {
    static void SetUpTestSuite() {
        init_db();
        install(panel("secret"));
    }
    void SetUp() override {
        remove_tree(STORAGE_ROOT);
        make_folders(STORAGE_ROOT);
        replace_file(USERLIST_FILE, "");
        CONFIG.update([](json_object& all) {
            all = {{"web_users",
                    {{"root1", {{"role", "admin"}}},
                     {"alice", {{"role", "tenant"}, {"quota_gb", 1}}},
                     {"alice2", {{"role", "tenant"}}}}}};
        });
    }
    void TearDown() override {
        for (const std::string& name : made_) run({"userdel", name});
    }
    void account(const std::string& name, const std::string& home) {
        make_folders(at(home));
        ASSERT_TRUE(
            run({"useradd", "-M", "-d", at(home), "-s", NOLOGIN, "-g", storage::FTP_GROUP, name})
                .ok());
        storage::userlist_add(name);
        made_.push_back(name);
    }
    static std::string at(const std::string& path) {
        return path.empty() ? STORAGE_ROOT : join_path(STORAGE_ROOT, path);
    }
    static void file(const std::string& path, size_t bytes) {
        make_folders(parent_path(at(path)));
        replace_file(at(path), std::string(bytes, 'x'));
    }
    static void alice_has(const std::string& key, const json& value) {
        CONFIG.update(
            [&](json_object& all) { all["web_users"].at("alice").as_object()[key] = value; });
    }
    static bool is_locked(const std::string& name) {
        return split(run({"passwd", "-S", name}).out, " ").at(1) == "L";
    }

  private:
    std::vector<std::string> made_;
};

TEST_F(Accounts, TheNearestHomeOwnsAPath) {
    account("outer", "alice/backups");
    account("inner", "alice/backups/laptop");
    account("beside", "alice2/x");
    make_folders(at("alice/backups/laptop/deep"));
    ASSERT_EQ(symlink("alice/backups/laptop", at("link").c_str()), 0);
    const storage::Owners owners;
    for (const auto& [path, account, tenant] :
         std::vector<std::tuple<std::string, std::string, std::string>>{
             {"", "", ""},
             {"alice", "", "alice"},
             {"alice/backups/new/folder", "outer", "alice"},
             {"alice/backups/laptop/deep", "inner", "alice"},
             {"link/deep", "inner", "alice"},
             {"alice2", "", "alice2"},
             {"elsewhere", "", ""}}) {
        EXPECT_EQ(owners.owning_account(at(path)), account) << path;
        EXPECT_EQ(owners.owning_tenant_of(at(path)), tenant) << path;
    }
    EXPECT_EQ(owners.owning_account("/etc"), "");
    EXPECT_EQ(owners.accounts_under(at("alice")), (std::vector<std::string>{"inner", "outer"}));
    EXPECT_EQ(owners.accounts_under(at("alice/backups/laptop")), std::vector<std::string>());
    EXPECT_TRUE(owners.is_account_root(at("link")));
    EXPECT_EQ(owners.tenant_ftp_accounts("alice"), (std::vector<std::string>{"outer", "inner"}));
    EXPECT_FALSE(owners.account_in_jail("beside", at("alice")));
    EXPECT_FALSE(owners.account_in_jail("root", STORAGE_ROOT));
}

TEST_F(Accounts, AFileWithSeveralNamesKeepsItsOwner) {
    account("nas", "alice/nas");
    account("next", "alice/next");
    const storage::Owners owners;
    const auto owner = [&](const std::string& path) {
        const uid_t user = stat_of(at(path))->st_uid;
        return std::string(user == owners.account("nas")->uid ? "nas" : user ? "next" : "root");
    };
    file("alice/nas/monday/f", 1);
    storage::hand_over(owners, at("alice/nas"));
    file("alice/of root", 1);
    make_folders(at("alice/nas/tuesday"));
    for (const auto& [name, other] : {std::pair("alice/nas/monday/f", "alice/nas/tuesday/f"),
                                      {"alice/of root", "alice/nas/tuesday/of root"}})
        ASSERT_EQ(::link(at(name).c_str(), at(other).c_str()), 0);
    storage::settle_home(owners, at("alice/nas"));
    EXPECT_EQ(owner("alice/of root"), "root");
    // One of his snapshots moves, and the others must go on.
    for (const char* to : {"alice/next/tuesday", "alice/tuesday"}) {
        ASSERT_EQ(::rename(at("alice/nas/tuesday").c_str(), at(to).c_str()), 0);
        storage::hand_over(owners, at(to));
        EXPECT_EQ(owner("alice/nas/monday/f"), "nas") << to;
        EXPECT_EQ(owner("alice/of root"), "root") << to;
        ASSERT_EQ(::rename(at(to).c_str(), at("alice/nas/tuesday").c_str()), 0);
    }
    // Once he goes, nothing stays his.
    ASSERT_EQ(::rename(at("alice/nas/monday").c_str(), at("alice/next/monday").c_str()), 0);
    storage::take_from({owners.account("nas")->uid}, owners, at("alice/next"));
    EXPECT_EQ(owner("alice/next/monday/f"), "next");
}

TEST_F(Accounts, ALinkInPlaceOfAHomeGivesNoFolderAway) {
    account("outer", "alice/backups");
    account("inner", "alice/backups/laptop");
    account("moved", "old");  // by the administrator: nobody else could
    for (const auto& [home, now] : {std::pair("alice/backups/laptop", "alice2"), {"old", "new"}}) {
        remove_tree(at(home));
        make_folders(at(now));
        ASSERT_EQ(symlink(at(now).c_str(), at(home).c_str()), 0);
    }
    EXPECT_EQ(storage::Owners().owning_account(at("alice2/file")), "");
    EXPECT_EQ(storage::Owners().owning_account(at("new/file")), "moved");
}

TEST_F(Accounts, WhateverRootHasInAHomeIsTheAccounts) {
    account("outer", "alice/nas");
    account("inner", "alice/nas/laptop");
    const zarn::testing::TempFolder others;  // on the same disk
    const std::string home = at("alice/nas");
    replace_file(others / "secret", "x", 0600);
    const auto sh = [&](const std::string& script) {
        ASSERT_TRUE(run({"sh", "-ec", "cd " + home + "; " + script, others.path}).ok()) << script;
    };
    sh("chown outer . laptop; mkdir -p old/deep rules site open; echo x | tee old/deep/one "
       "laptop/two "
       "rules/text old/theirs; chown 54321 old/theirs; cp /bin/true old/tool; chmod 6755 old/tool");
    sh("ln old/deep/one old/again; ln $0/secret stolen; ln $0/secret old/stolen; chmod 777 open; "
       "ln $0/secret open/stolen; ln -s $0/secret link; ln -s $0 folder; mkfifo pipe");
    sh("chown outer site; mount --bind $0 site; chattr +i rules");
    const auto owner = [&](const std::string& path) {
        const auto status = lstat_of(join_path(home, path)).value();
        const storage::HostUser user = storage::host_user("outer").value();
        return format("%s %o", status.st_uid == user.id ? "outer" : std::to_string(status.st_uid),
                      status.st_mode & 07777);
    };
    const storage::Owners owners;
    const storage::Settled taken = storage::settle_home(owners, home);
    EXPECT_EQ(taken.entries, 5) << taken.names;
    for (const auto& [path, wanted] :
         std::vector<std::pair<std::string, std::string>>{{"old", "outer 750"},
                                                          {"old/deep/one", "0 644"},
                                                          {"old/again", "0 644"},
                                                          {"old/tool", "outer 640"},
                                                          {"pipe", "outer 640"},
                                                          {"old/theirs", "54321 644"},
                                                          {"laptop/two", "0 644"},
                                                          {"rules/text", "0 644"},
                                                          {"rules", "0 755"},
                                                          {"stolen", "0 600"},
                                                          {"site", "0 700"},
                                                          {"site/secret", "0 600"},
                                                          {"link", "0 777"}})
        EXPECT_EQ(owner(path), wanted) << path;
    EXPECT_EQ(storage::settle_home(owners, home).entries, 0);
    sh("chattr -i rules; umount site");
    EXPECT_EQ(lstat_of(others.path)->st_uid, 0u);

    // Copied with the top, from a host where its account had another number.
    sh("chown -hR 54321 .; chown 0 old; chown 1 old/again");
    storage::settle_home(owners, home);
    for (const char* path : {".", "old", "old/theirs"})
        EXPECT_TRUE(owner(path).starts_with("outer")) << path;
    EXPECT_TRUE(owner("old/again").starts_with("1 "));
}

// Root goes through it by paths until it is whole.
TEST_F(Accounts, ACopyThatIsArrivingInAHomeStaysRoots) {
    account("nas", "alice/nas");
    file("alice/nas/.tmp-1/photos/1", 1);
    ASSERT_EQ(::chmod(at("alice/nas/.tmp-1").c_str(), 0700), 0);
    storage::settle_home(storage::Owners(), at("alice/nas"));
    storage::hand_over(storage::Owners(), at("alice/nas"));
    EXPECT_EQ(stat_of(at("alice/nas/.tmp-1/photos"))->st_uid, 0u);
}

// Every page asks where the accounts live, for as long as such a disk is there.
TEST_F(Accounts, ADeadDiskHoldsFewOfThoseWhoLookForHomes) {
    account("b1", "alice/dead/b1");
    const zarn::testing::DeadServer disk(at("alice/dead"));
    std::vector<std::jthread> pages;
    for (int i = 0; i < 40; i++) pages.emplace_back([] { storage::Owners(); });
    pages.clear();
    const std::string count = "cat /proc/$PPID/task/*/comm | grep -c homes";
    EXPECT_LE(parse_int(trim(run({"sh", "-c", count}).out)).value_or(99), 20);
}

// The panel starts again at night, and that disk sleeps.
TEST_F(Accounts, AHomeBehindALinkStaysOpenToFtpWhileItsDiskWakesUp) {
    const zarn::testing::TempFolder elsewhere;
    const std::string unit = "/etc/systemd/system/vsftpd.service.d/zarnstorage-homes.conf",
                      disk = elsewhere / "disk", line = "ReadWritePaths=\"-" + disk + "/b1\"\n";
    make_folders(disk + "/b1");
    make_folders(parent_path(unit));
    replace_file(unit, "[Service]\n" + line);
    ASSERT_EQ(symlink((disk + "/b1").c_str(), at("b1").c_str()), 0);
    account("b1", "b1");
    const zarn::testing::DeadServer asleep(disk);
    storage::open_homes_to_ftp();
    EXPECT_NE(read_file(unit).find(line), std::string::npos) << read_file(unit);
}

// Its first backup would go with that folder.
TEST_F(Accounts, NobodyMovesIntoAFolderThatIsBeingDeleted) {
    make_folders(at("alice/old/deep"));
    const auto create = [] {
        storage::AccountChanges().create("late", "secret123", at("alice/old/deep"));
    };
    {
        const storage::ClosedFolder closed(at("alice/old"), storage::Closed::goes);
        EXPECT_THROW(create(), storage::AccountError);
        EXPECT_FALSE(storage::host_user("late").has_value());
    }
    create();
    EXPECT_TRUE(storage::host_user("late").has_value());
    run({"userdel", "late"});
}

TEST_F(Accounts, TheUserListKeepsEveryChange) {
    replace_file(USERLIST_FILE, "  alice\r\n\n-carol\ntwo words\nbob\nbob");
    EXPECT_EQ(storage::read_userlist(), (std::vector<std::string>{"alice", "bob", "bob"}));
    std::vector<std::thread> writers;
    for (int i = 0; i < 20; i++)
        writers.emplace_back([i] {
            storage::userlist_add("new" + std::to_string(i));
            if (i % 2) storage::userlist_remove("new" + std::to_string(i));
        });
    for (auto& writer : writers) writer.join();
    storage::userlist_remove("bob");
    EXPECT_EQ(storage::read_userlist().size(), 11u);
    EXPECT_EQ(stat_of(USERLIST_FILE)->st_mode & 0777, 0644u);

    // One that can't be read isn't empty, and no change may make it so.
    replace_link(USERLIST_FILE, USERLIST_FILE);
    EXPECT_THROW(storage::userlist_add("new"), OsError);
    EXPECT_THROW(storage::userlist_remove("new"), OsError);
    EXPECT_THROW(storage::Owners(), OsError);
    EXPECT_TRUE(S_ISLNK(lstat_of(USERLIST_FILE)->st_mode));
}

TEST_F(Accounts, EveryTenantHasAGroup) {
    EXPECT_EQ(storage::tenant_group("  "), "ftpbackup");
    EXPECT_EQ(storage::tenant_group(std::string(27, 'a')), "tg-" + std::string(27, 'a'));
    EXPECT_EQ(storage::tenant_group(std::string(28, 'a')).size(), 30u);
    EXPECT_NE(storage::tenant_group(std::string(28, 'a')),
              storage::tenant_group(std::string(29, 'a')));

    run({"groupdel", "-f", "tg-alice"});  // left by another test
    account("zeta", "shared");
    account("alpha", "shared");
    account("mine", "alice/mine");
    EXPECT_EQ(storage::storage_group(storage::Owners(), at("alice/x")),
              storage::group_id("ftpbackup"));  // its group isn't there yet
    EXPECT_EQ(storage::migrate_tenant_groups(), 3);
    EXPECT_EQ(storage::acct_group("zeta"), "tg-alpha");
    EXPECT_EQ(storage::acct_group("mine"), "tg-alice");
    EXPECT_EQ(storage::storage_group(storage::Owners(), at("alice/x")),
              storage::group_id("tg-alice"));
    EXPECT_EQ(storage::migrate_tenant_groups(), 0);
}

TEST_F(Accounts, NoLoginShellsJoinAListWithoutALastLineEnd) {
    replace_file("/etc/shells", "/bin/sh\n/bin/bash");
    ensure_nologin_shell();
    ensure_nologin_shell();
    EXPECT_EQ(read_file("/etc/shells"), "/bin/sh\n/bin/bash\n/usr/sbin/nologin\n/sbin/nologin\n");
}

TEST_F(Accounts, TlsSwitchRewritesItsTwoKeysOnly) {
    const std::string before =
        "listen=YES\r\n  force_local_logins_ssl = NO # old\n#force_local_data_ssl=NO\n";
    replace_file(VSFTPD_CONF, before);
    EXPECT_TRUE(set_ftp_tls_required(true).in_force);
    EXPECT_EQ(read_file(VSFTPD_CONF),
              "listen=YES\nforce_local_logins_ssl=YES\n#force_local_data_ssl=NO\nforce_local_data_"
              "ssl=YES\n");
    const std::string former = std::string(VSFTPD_CONF) + ".zarnstorage-tls";
    EXPECT_EQ(read_file(former), before);

    const std::string path = ::getenv("PATH");
    const zarn::testing::TempFolder programs;
    replace_file(programs / "systemctl", "#!/bin/sh\necho broken >&2\nexit 1\n", 0755);
    ::setenv("PATH", (programs.path + ":" + path).c_str(), 1);
    const FtpTlsChange failed = set_ftp_tls_required(true);
    replace_file(programs / "ss", "#!/bin/sh\necho 0 0 10.0.0.1:21 10.0.0.2:40000\n", 0755);
    EXPECT_EQ(restart_ftp(), "transfers are in progress") << "they would end";
    const std::string unit = std::string("/etc") + FTP_UNIT_SETTINGS;
    make_folders(parent_path(unit));
    replace_file(unit, "");
    EXPECT_EQ(restart_ftp(), "broken") << "they go on";
    remove_file(unit);
    ::setenv("PATH", path.c_str(), 1);
    EXPECT_FALSE(failed.in_force);
    EXPECT_EQ(failed.message, "Saved, but vsftpd restart failed: broken");

    // A host whose FTP service was installed anew, with its own file.
    const std::string wants_tls = "force_local_logins_ssl=YES\nforce_local_data_ssl=YES\n",
                      plain = "force_local_logins_ssl=NO\nforce_local_data_ssl=NO\n";
    remove_file(former);
    replace_file(VSFTPD_CONF, plain);
    replace_file(std::string(VSFTPD_CONF) + ".bak", wants_tls);  // before he has edited it
    apply_ftp_tls_at_boot();
    EXPECT_EQ(read_file(VSFTPD_CONF), plain) << "its owner's choice";
    // A choice made with a former release counts as one, also when older settings are put back.
    CONFIG.set("allow_plain_ftp", true);
    apply_ftp_tls_at_boot();
    EXPECT_EQ(read_file(VSFTPD_CONF), plain);
    CONFIG.remove("allow_plain_ftp");
    apply_ftp_tls_at_boot();
    EXPECT_EQ(read_file(VSFTPD_CONF), wants_tls);

    // What can't be written leaves no trace of a choice.
    remove_file(former);
    run({"chattr", "+i", VSFTPD_CONF});
    EXPECT_FALSE(set_ftp_tls_required(false).written);
    run({"chattr", "-i", VSFTPD_CONF});
    EXPECT_FALSE(exists(former));

    remove_file(VSFTPD_CONF);
    apply_ftp_tls_at_boot();
    EXPECT_EQ(set_ftp_tls_required(true).message,
              "Could not read /etc/vsftpd.conf: No such file or directory");
}

// --- Listings and sizes ---

TEST_F(Accounts, ListingsHideWhatIsPrivate) {
    account("desk", "alice/desk");
    storage::userlist_add("ghost");
    file("alice/desk/a", 10);
    file("alice/b", 5);
    for (const char* folder :
         {"Zeta", "notes.vault", "alice.vault", "lost+found", ".zarn-tmp", "datastore1"})
        make_folders(at(folder));
    const storage::Owners owners;
    std::string folders, accounts;
    for (const json& row : storage::list_folders(owners, STORAGE_ROOT))
        folders += text_of(row.at("name")) + (truthy(row.at("locked")) ? "! " : " ");
    EXPECT_EQ(folders, "Zeta alice! datastore1! notes.vault ");
    for (const json& row : storage::list_ftp_users(owners, STORAGE_ROOT))
        accounts += text_of(row.at("name")) + " " + text_of(row.at("folder")) + " " +
                    text_of(row.at("size")) + "; ";
    EXPECT_EQ(accounts, "desk alice/desk 4.0 KB; ghost (missing system account) 0 B; ");
    EXPECT_EQ(storage::list_ftp_users(owners, at("alice/desk")).at(0).at("folder"), "desk");
    EXPECT_EQ(storage::list_ftp_users(owners, at("alice2")).size(), 0u);
}

TEST_F(Accounts, TheFolderTreeIsBounded) {
    make_folders(at("alice/1/2/3/4/5/6"));
    for (int i = 0; i < 7; i++) make_folders(at("alice/1/sub" + std::to_string(i)));
    make_folders(at("datastore2/backups"));
    std::string rows;
    for (const json& row : storage::list_folder_tree(STORAGE_ROOT))
        rows += text_of(row.at("path")) + "@" + std::to_string(int_of(row.at("depth"))) + " ";
    EXPECT_EQ(
        rows,
        "alice@0 alice/1@1 alice/1/2@2 alice/1/2/3@3 alice/1/2/3/4@4 alice/1/sub0@2 alice/1/sub1@2 "
        "alice/1/sub2@2 alice/1/sub3@2 datastore2/backups@1 ");
    for (int i = 0; i < 600; i++) make_folders(at("many" + std::to_string(i)));
    EXPECT_EQ(storage::list_folder_tree(STORAGE_ROOT).size(), 500u);
}

// --- Quotas ---

TEST_F(Accounts, QuotasReadWhatIsStored) {
    for (const auto& [quota, bytes] :
         std::vector<std::pair<json, uint64_t>>{{10, 10 * uint64_t(GB)},
                                                {1.5, 1610612736},
                                                {"2", 2 * uint64_t(GB)},
                                                {"x", 0},
                                                {-3, 0},
                                                {nullptr, 0},
                                                {1e300, uint64_t(1e9) * uint64_t(GB)}}) {
        alice_has("quota_gb", quota);
        EXPECT_EQ(storage::user_quota_bytes("alice"), Room::exactly(bytes)) << dump_json(quota);
    }
    EXPECT_FALSE(storage::user_quota_bytes("root1"));
    EXPECT_EQ(storage::quota_remaining("root1"), std::nullopt);
}

TEST_F(Accounts, ATenantOverItsQuotaIsLockedOutAndComesBack) {
    account("b1", "alice/b1");
    account("b2", "alice/b2");
    account("other", "alice2/o");
    for (const char* name : {"b1", "b2", "other"})
        run({"chpasswd"}, {.input = std::string(name) + ":secret123\n"});
    alice_has("quota_gb", 100'000.0 / double(GB));
    file("alice/b1/big", 100'000 - 2 * 4096);                            // besides two folders
    EXPECT_FALSE(storage::apply_quota_enforcement("alice")->suspended);  // exactly full isn't over
    file("alice/b1/more", 1);
    storage::sweep_quotas();
    EXPECT_TRUE(storage::tenant_quota_status("alice").suspended);
    EXPECT_TRUE(is_locked("b1") && is_locked("b2"));
    EXPECT_FALSE(is_locked("other"));
    EXPECT_EQ(storage::reenable_ftp("alice"), storage::Reenabled::still_over);

    alice_has("quota_gb", 0);
    storage::sweep_quotas();
    EXPECT_FALSE(is_locked("b1") || is_locked("b2"));
    alice_has("quota_gb", 100'000.0 / double(GB));
    storage::sweep_quotas();
    EXPECT_TRUE(is_locked("b1") && is_locked("b2"));

    run({"usermod", "-U", "b1"});  // unlocked by other means: locked again within a sweep
    storage::sweep_quotas();
    EXPECT_TRUE(is_locked("b1"));

    remove_file(at("alice/b1/more"));
    storage::sweep_quotas();
    EXPECT_FALSE(storage::tenant_quota_status("alice").suspended);
    EXPECT_FALSE(is_locked("b1") || is_locked("b2"));
    EXPECT_EQ(storage::apply_quota_enforcement("root1"), std::nullopt);
}

TEST_F(Accounts, AnAccountThatStaysLockedKeepsItsTenantSuspended) {
    account("b1", "alice/b1");
    account("b2", "alice/b2");
    alice_has("ftp_suspended", true);
    const std::string path = ::getenv("PATH");
    const zarn::testing::TempFolder programs;
    replace_file(programs / "usermod", "#!/bin/sh\n[ $2 != b1 ]\n", 0755);
    ::setenv("PATH", (programs.path + ":" + path).c_str(), 1);
    EXPECT_TRUE(storage::apply_quota_enforcement("alice")->suspended);
    ::setenv("PATH", path.c_str(), 1);
    EXPECT_FALSE(storage::apply_quota_enforcement("alice")->suspended);
}

TEST_F(Accounts, WhereNothingChangesNobodyWaitsForTheAccounts) {
    account("b1", "alice/b1");
    run({"chpasswd"}, {.input = "b1:secret123\n"});
    file("alice2/a", 1);
    std::future<std::optional<storage::QuotaStatus>> other;
    storage::with_quota_lock([&] {  // as long as somebody else's accounts are locked
        other = std::async(std::launch::async,
                           [] { return storage::apply_quota_enforcement("alice2"); });
        EXPECT_EQ(other.wait_for(std::chrono::seconds(5)), std::future_status::ready);
    });

    alice_has("quota_gb", 100'000.0 / double(GB));
    file("alice/b1/big", 100'001);
    EXPECT_TRUE(storage::apply_quota_enforcement("alice")->suspended);
    const std::string tool = "/usr/local/sbin/usermod", mark = at("called");
    replace_file(tool, "#!/bin/sh\ntouch " + mark + "\n", 0755);
    EXPECT_TRUE(storage::apply_quota_enforcement("alice")->suspended);
    remove_file(tool);
    EXPECT_FALSE(exists(mark));
}

TEST_F(Accounts, AToolThatHangsKeepsNobodyFromHisPages) {
    for (const char* name : {"b1", "b2"}) {
        account(name, std::string("alice/") + name);
        run({"chpasswd"}, {.input = std::string(name) + ":secret123\n"});
    }
    alice_has("quota_gb", 100'000.0 / double(GB));
    file("alice/b1/big", 100'001);
    const std::string tool = "/usr/local/sbin/usermod", calls = at("calls");
    replace_file(tool, "#!/bin/sh\necho >>" + calls + "\nexec sleep 8\n", 0755);
    const double begun = steady_now();
    for (int view = 0; view < 3; view++)
        EXPECT_TRUE(storage::apply_quota_enforcement("alice", storage::AN_HOUR)->over);
    EXPECT_LT(steady_now() - begun, 8);
    EXPECT_EQ(read_file(calls), "\n");
    remove_file(tool);
    storage::sweep_quotas();  // waits for the one who is at it, and does the rest
    EXPECT_TRUE(is_locked("b1") && is_locked("b2"));
}

// After a restart it takes many minutes to count them.
TEST_F(Accounts, MillionsOfFilesKeepNobodyWaiting) {
    CONFIG.update([](json_object& all) {
        all["web_users"].get_object()["dora"] = {
            {"role", "tenant"}, {"quota_gb", 100'000.0 / double(GB)}, {"ftp_suspended", true}};
    });
    make_folders(at("dora/many"));
    std::future<std::string> home;
    std::future<bool> upload;
    std::optional<zarn::testing::DeadServer> counting(at("dora/many"));
    home = std::async(std::launch::async, [] {
        const auto status = storage::apply_quota_enforcement("dora", storage::A_MOMENT);
        return format("%d %s %s %s", status->suspended, status->used_h,
                      text_of(storage::storage_usage(at("dora"), "dora")["used"]),
                      text_of(member(storage::list_folders({}, STORAGE_ROOT)[0], "size")));
    });
    ASSERT_EQ(home.wait_for(std::chrono::seconds(20)), std::future_status::ready);
    EXPECT_EQ(home.get(), "1 — — —");
    counting.reset();
    while (storage::tenant_quota_status("dora").suspended) usleep(10'000);  // it goes on behind
    storage::with_quota_lock([] {});

    file("dora/a", 300);
    EXPECT_EQ(storage::usage_of_user("dora").bytes, 300u);
    storage::count_again(at("dora"));
    counting.emplace(at("dora/many"));
    upload = std::async(std::launch::async,
                        [] { return storage::room_for("dora").reserve(Room::exactly(90'000)); });
    ASSERT_EQ(upload.wait_for(std::chrono::seconds(10)), std::future_status::ready);
    EXPECT_TRUE(upload.get());
    counting.reset();
    EXPECT_EQ(storage::usage_of_user("dora").bytes, 300u);
}

TEST_F(Accounts, ADiskThatIsAwayEndsNoSuspension) {
    account("b1", "alice/b1");
    run({"chpasswd"}, {.input = "b1:secret123\n"});
    alice_has("quota_gb", 100'000.0 / double(GB));
    file("alice/b1/big", 100'001);
    storage::sweep_quotas();
    const std::string away = STORAGE_ROOT + ".away";
    ASSERT_EQ(rename(STORAGE_ROOT.c_str(), away.c_str()), 0);
    make_folders(STORAGE_ROOT);
    storage::sweep_quotas();
    EXPECT_TRUE(storage::tenant_quota_status("alice").suspended && is_locked("b1"));
    // What lies below the mount point isn't hers.
    make_folders(at("alice"));
    replace_file(FSTAB, "UUID=0 " + STORAGE_ROOT + " ext4 nofail 0 0\n");
    file("alice2/older", 100'001);
    CONFIG.update([](json_object& all) {
        all["web_users"].at("alice2").as_object()["quota_gb"] = 100'000.0 / double(GB);
    });
    storage::sweep_quotas();
    EXPECT_TRUE(storage::tenant_quota_status("alice").suspended && is_locked("b1"));
    EXPECT_FALSE(storage::tenant_quota_status("alice2").suspended);
    // A table that can't be read doesn't say that all disks are there.
    replace_link(FSTAB, FSTAB);
    EXPECT_THROW(storage::is_away(at("alice")), OsError);
    remove_file(FSTAB);
    remove_tree(STORAGE_ROOT);
    ASSERT_EQ(rename(away.c_str(), STORAGE_ROOT.c_str()), 0);
}

TEST_F(Accounts, AGracePeriodOpensFtpAndTheNoticeListsWhoIsStillOver) {
    alice_has("quota_gb", 100'000.0 / double(GB));
    make_folders(at("alice"));
    file("alice.vault/big", 100'001);
    EXPECT_TRUE(storage::apply_quota_enforcement("alice")->suspended);
    alice_has("quota_grace_until", now() + 100);
    EXPECT_FALSE(storage::apply_quota_enforcement("alice")->suspended);

    CONFIG.set("quota_vault_notice", json_array{"alice2", "alice", "gone"});
    EXPECT_EQ(storage::quota_vault_alert(), std::vector<std::string>{"alice"});
    storage::sweep_quotas();
    EXPECT_EQ(CONFIG.get("quota_vault_notice"), json_array{"alice"});
}

TEST_F(Accounts, ASuspensionThatAFullDiskStopsBeginsAgainWithItsMail) {
    const zarn::testing::MailServer server;
    CONFIG.set("smtp", server.settings());
    alice_has("email", "alice@example.org");
    alice_has("quota_gb", 100'000.0 / double(GB));
    file("alice/big", 200'000);
    db([](Db& d) { d.run("ALTER TABLE users RENAME TO full"); });
    EXPECT_FALSE(storage::apply_quota_enforcement("alice")->suspended);  // her pages still open
    db([](Db& d) { d.run("ALTER TABLE full RENAME TO users"); });
    EXPECT_TRUE(storage::apply_quota_enforcement("alice")->suspended);
    EXPECT_EQ(server.wait_for(1).size(), 1u);
}

TEST_F(Accounts, TenantsAreToldOnceAnHourInTheirLanguage) {
    const zarn::testing::MailServer server;
    CONFIG.set("smtp", server.settings());
    alice_has("email", "alice@example.org");
    alice_has("lang", "ro");
    alice_has("quota_gb", 100'000.0 / double(GB));
    const auto fill_up = [] { file("alice/big", 200'000); };
    const auto make_room = [] { remove_file(at("alice/big")); };
    for (int i = 0; i < 2; i++) {
        fill_up();
        storage::sweep_quotas();
        make_room();
        storage::sweep_quotas();
    }
    auto mails = server.wait_for(2);
    std::ranges::sort(mails,
                      [](auto& a, auto& b) { return a.header("subject") < b.header("subject"); });
    ASSERT_EQ(mails.size(), 2u);
    EXPECT_EQ(mails[0].to, "alice@example.org");
    EXPECT_EQ(mails[0].header("subject"), "ZarnStorage: accesul tău FTP a fost restabilit");
    EXPECT_EQ(mails[1].header("subject"),
              "ZarnStorage: accesul tău FTP este suspendat (cotă depășită)");
    const std::string text = text_of(mails[1].parsed().at("parts").at(0).at("content"));
    for (const char* part : {"din limita ta de 97.7 KB", "Sign in: https://", ":8443/login"})
        EXPECT_NE(text.find(part), text.npos) << text;

    // One that couldn't be sent doesn't hold up the next.
    CONFIG.update([](json_object& all) {
        all["smtp"].as_object()["port"] = 1;
        all["quota_mail_at"] = json_object();
    });
    fill_up();
    storage::sweep_quotas();
    const auto held_up = [] {
        return member(CONFIG.get("quota_mail_at"), "alice|susp").is_number();
    };
    for (const double end = steady_now() + 10; held_up() && steady_now() < end;) ::usleep(10'000);
    CONFIG.set("smtp", server.settings());
    make_room();
    storage::sweep_quotas();
    fill_up();
    storage::sweep_quotas();
    EXPECT_EQ(server.wait_for(4).size(), 4u);
}

}  // namespace
}  // namespace zarn::accounts
