#include <sys/xattr.h>

#include <future>
#include <thread>

#include "admin/fixture.h"
#include "admin/ftp.h"
#include "admin/ftp_accounts.h"
#include "core/db.h"
#include "storage/path_tokens.h"
#include "support/trouble.h"

namespace zarn::admin {
namespace {

TEST_F(Admin, ATenantsAccountIsARealOneInItsHome) {
    EXPECT_EQ(add(alice, " laptop "), "FTP account 'laptop' created in folder 'laptop'.");
    EXPECT_FALSE(alice.refused);
    const auto fields = split(entry("laptop"), ":");
    ASSERT_EQ(fields.size(), 7u);
    EXPECT_EQ(fields[5], at("alice/laptop"));
    EXPECT_EQ(fields[6], "/usr/sbin/nologin");
    EXPECT_EQ(owner(at("alice/laptop")), "laptop:tg-alice 750");
    EXPECT_EQ(storage::read_userlist(), std::vector<std::string>{"laptop"});
    EXPECT_EQ(state("laptop"), "P");

    // Outside every tenant's home the group is the account's own.
    EXPECT_EQ(add(admin, "nas", "/common/nas/"),
              "FTP account 'nas' created in folder 'common/nas'.");
    EXPECT_EQ(owner(at("common/nas")), "nas:tg-nas 750");
}

TEST_F(Admin, RefusedAccountsLeaveNothingBehind) {
    replace_file(at("file"), "");
    make_folders(at("datastore1"));
    for (const auto& [name, folder, password, text] : std::vector<std::array<std::string, 4>>{
             {"Upper", "", PASSWORD,
              "Invalid username. Use lowercase letters, digits, _ and - (start with a letter)."},
             {"vovirud", "", PASSWORD, "'vovirud' is reserved by the system and cannot be used."},
             {"x", "", "short", "Password must be at least 8 characters."},
             {"x", "", "a good one\nroot:and root's",
              "The password contains characters that aren't allowed."},
             {"x", "a/../../b", PASSWORD, "Invalid folder name."},
             {"x", "lost+found", PASSWORD, "Invalid folder name."},
             {"x", "datastore1", PASSWORD,
              "An FTP account can't be homed on a datastore. Use a subfolder inside it."},
             {"x", "datastore4/nas", PASSWORD, "Could not create folder: Its disk is missing"},
             {"x", "file", PASSWORD, "Could not create folder: File exists"},
             {"_apt", "new", PASSWORD, "System user '_apt' already exists."}}) {
        EXPECT_EQ(add(admin, name, folder, password), text) << name << " " << folder;
        EXPECT_TRUE(admin.refused) << text;
    }
    EXPECT_EQ(entry("x"), "");
    EXPECT_FALSE(exists(at("new")) || exists(at("datastore4")));
    EXPECT_EQ(storage::read_userlist().size(), 0u);
}

TEST_F(Admin, AnAccountWhosePasswordIsRefusedIsTakenBack) {
    make_folders(at("alice/old"));
    const std::string rules = "/etc/pam.d/chpasswd", usual = read_file(rules);
    replace_file(rules, "password requisite pam_deny.so\n");
    for (const char* folder : {"old", "new"})
        EXPECT_TRUE(add(alice, "laptop", folder)
                        .starts_with("Failed to set password: chpasswd: (user laptop)"));
    replace_file(rules, usual);
    EXPECT_EQ(entry("laptop"), "");
    EXPECT_EQ(storage::read_userlist().size(), 0u);
    EXPECT_EQ(owner(at("alice/old")), "root:root 755");
    EXPECT_FALSE(exists(at("alice/new")));
}

TEST_F(Admin, AnAccountThatAFullDiskLeavesHalfMadeCanBeDeleted) {
    // useradd writes its files one by one, and fails at the first that has no room.
    const std::string add_tool = "/usr/local/sbin/useradd", delete_tool = "/usr/local/sbin/userdel";
    replace_file(add_tool, "#!/bin/sh\n/usr/sbin/useradd \"$@\"\necho full >&2; exit 16\n", 0755);
    EXPECT_EQ(add(alice, "laptop"), "useradd failed: full");
    EXPECT_EQ(entry("laptop"), "");
    replace_file(add_tool, "#!/nowhere/sh\n", 0755);
    EXPECT_TRUE(add(alice, "laptop").starts_with("useradd failed: "));
    EXPECT_EQ(storage::read_userlist().size(), 0u);
    replace_file(add_tool, "#!/bin/sh\n/usr/sbin/useradd \"$@\"\necho full >&2; exit 16\n", 0755);

    replace_file(delete_tool, "#!/bin/sh\necho full >&2; exit 1\n", 0755);
    EXPECT_EQ(add(alice, "laptop"),
              "Account creation failed and the automatic rollback could not remove system user "
              "'laptop' — delete it manually. full");
    for (const std::string& tool : {add_tool, delete_tool}) remove_file(tool);
    EXPECT_TRUE(alice.said(alice.post("/users/delete", {{"username", "laptop"}}))
                    .starts_with("Account 'laptop' deleted."));
    EXPECT_EQ(entry("laptop"), "");
}

TEST_F(Admin, AFormSentTwiceMakesOneAccount) {
    for (int i = 0; i < 5; i++) {
        const std::string name = format("laptop%d", i);
        Client other = alice;
        std::thread twin([&] { add(other, name); });
        add(alice, name);
        twin.join();
        EXPECT_EQ(owner(at("alice/" + name)), name + ":tg-alice 750");
    }
    EXPECT_EQ(storage::read_userlist().size(), 5u);
}

TEST_F(Admin, APowerCutLeavesNoAccountThatNobodyCanDelete) {
    const std::string tool = "/usr/local/sbin/useradd";
    replace_file(tool, "#!/bin/sh\n/usr/sbin/useradd \"$@\"\nkill -9 $PPID\n", 0755);
    EXPECT_THROW(add(alice, "laptop"), std::runtime_error);
    remove_file(tool);
    EXPECT_NE(entry("laptop"), "");
    panel.kill();
    panel.start();
    // The panel looks through all homes at its start.
    std::string said = "right now";
    for (const double end = steady_now() + 15; said.ends_with("right now") && steady_now() < end;)
        said = alice.said(alice.post("/users/delete", {{"username", "laptop"}}));
    EXPECT_EQ(said, "Account 'laptop' deleted. Its folder and data were kept.");
    EXPECT_EQ(add(alice, "laptop"), "FTP account 'laptop' created in folder 'laptop'.");
    EXPECT_EQ(owner(at("alice/laptop")), "laptop:tg-alice 750");
}

TEST_F(Admin, APowerCutLeavesNoAccountWithoutItsHome) {
    add(alice, "phone");
    for (const char* name : {"alice/desk", "alice/shelf", "alice/attic", "alice/cellar"}) {
        make_folders(at(name));
        replace_file(at(name) + "/old", "x");
    }
    run({"chown", "-R", "4321:4321", at("alice/attic")});  // of a former account
    run({"chown", "-R", "daemon", at("alice/cellar")});
    const auto cut_short = [&](const std::string& tool, const std::function<void()>& change) {
        const std::string stand_in = "/usr/local/sbin/" + tool;
        replace_file(stand_in, "#!/bin/sh\n/usr/sbin/" + tool + " \"$@\"\nkill -9 $PPID\n", 0755);
        EXPECT_THROW(change(), std::runtime_error);
        remove_file(stand_in);
        panel.kill();
        panel.start();
    };
    cut_short("chpasswd", [&] { add(alice, "laptop", "desk"); });
    cut_short("chpasswd", [&] { add(alice, "tower", "attic"); });
    cut_short("chpasswd", [&] { add(alice, "nas", "cellar"); });
    cut_short("usermod", [&] {
        alice.post("/users/edit", {{"username", "phone"}, {"folder_select", "shelf"}});
    });
    for (const auto& [name, home] : {std::pair{"laptop", "alice/desk"},
                                     {"phone", "alice/shelf"},
                                     {"tower", "alice/attic"},
                                     {"nas", "alice/cellar"}}) {
        const std::string wanted = format("%s:tg-alice 750", name);
        EXPECT_EQ(owner_soon(at(home), wanted), wanted);
        EXPECT_EQ(owner(at(home) + "/old"), format("%s:tg-alice 640", name));
    }
}

TEST_F(Admin, APowerCutLeavesNoAccountThatCantStoreInASharedFolder) {
    add(alice, "first", "both");
    const std::string file = at("alice/both/backup"), tool = "/usr/local/sbin/chpasswd";
    replace_file(file, "x", 0640);
    run({"chown", "first:tg-alice", file});
    replace_file(tool, "#!/bin/sh\nkill -9 $PPID\n", 0755);
    EXPECT_THROW(add(alice, "second", "both"), std::runtime_error);
    remove_file(tool);
    panel.kill();
    panel.start();
    const std::string wanted = "first:tg-alice 660";
    EXPECT_EQ(owner_soon(file, wanted), wanted);
}

// Whoever got a former account's number would own what it left.
TEST_F(Admin, NoNumberIsGivenTwice) {
    const auto number = [](const char* name) { return split(entry(name), ":").at(2); };
    add(alice, "all", "work");
    add(alice, "moved", "work/moved");
    const std::string first = number("moved");
    ASSERT_EQ(::rename(at("alice/work/moved").c_str(), at("alice/work/elsewhere").c_str()), 0);
    alice.post("/users/delete", {{"username", "moved"}});
    add(alice, "next");
    EXPECT_GT(std::stoi(number("next")), std::stoi(first));

    // A box on which nobody has noted any yet.
    set_note(panel.storage, "highest-account", "");
    panel.kill();
    panel.start();
    for (const double end = steady_now() + 10; steady_now() < end; ::usleep(10'000))
        if (!note_on(panel.storage, "highest-account").empty()) break;
    EXPECT_EQ(note_on(panel.storage, "highest-account"), number("next"));
    const std::string second = number("next"), tool = "/usr/local/sbin/userdel";
    replace_file(tool, "#!/bin/sh\n/usr/sbin/userdel \"$@\"\nkill -9 $PPID\n", 0755);
    EXPECT_THROW(alice.post("/users/delete", {{"username", "next"}}), std::runtime_error);
    remove_file(tool);
    panel.kill();
    panel.start();
    add(alice, "last");
    EXPECT_GT(std::stoi(number("last")), std::stoi(second));
}

TEST_F(Admin, AccountsFollowTheSettingsToAnotherHost) {
    const auto account = [](const std::string& name) {
        return entry(name) + run({"getent", "shadow", name}).out;
    };
    const std::string names[] = {"laptop", "phone"};
    for (const std::string& name : names) {
        add(alice, name);
        replace_file(at("alice/" + name + "/backup"), "x");
        run({"chown", name + ":tg-alice", at("alice/" + name + "/backup")});
    }
    const auto restart_on = [&](const std::string& host) {
        panel.kill();
        replace_file("/etc/machine-id", host);
        panel.start();
    };
    const auto change_host = [&] {
        panel.kill();  // it would notice
        remove_file(USERLIST_FILE);
        set_note("/etc", "kept-accounts", "");
    };
    const auto remove_accounts = [&] {
        change_host();
        for (const std::string& name : names) run({"userdel", name});
        run({"groupdel", "tg-alice"});
    };
    const std::string laptop = account("laptop"), phone = account("phone");
    const std::string older_clients = "\nrequire_ssl_reuse=NO\n", settings = read_file(VSFTPD_CONF);
    const auto lets_in_older_clients = [&] {
        return read_file(VSFTPD_CONF).find(older_clients) != std::string::npos;
    };
    replace_file(VSFTPD_CONF, settings + "\nrequire_ssl_reuse=0\n");
    restart_on("first");
    remove_accounts();
    replace_file(VSFTPD_CONF, settings);
    restart_on("second");
    EXPECT_TRUE(lets_in_older_clients());
    replace_file(VSFTPD_CONF, settings);
    restart_on("second");
    EXPECT_FALSE(lets_in_older_clients()) << "the owner has deleted the line";
    EXPECT_EQ(account("laptop") + account("phone"), laptop + phone);
    EXPECT_EQ(owner(at("alice/laptop/backup")), "laptop:tg-alice 644");

    run({"userdel", "laptop"});
    restart_on("second");
    EXPECT_EQ(account("laptop"), "") << "somebody has deleted it by hand";

    remove_accounts();
    restart_on("second");
    EXPECT_EQ(account("phone"), phone) << "hosts made from one image have one id";
    change_host();
    run({"chpasswd"}, {.input = "phone:another\n"});
    restart_on("second");
    EXPECT_EQ(account("phone"), phone) << "the host had it before the settings came";
    EXPECT_EQ(storage::read_userlist(), std::vector<std::string>{"phone"});

    // There the storage lies elsewhere, its number is taken, and the disk comes later.
    remove_accounts();
    run({"useradd", "-U", "-u", split(phone, ":").at(2), "somebody"});
    ASSERT_EQ(::rename(at("alice").c_str(), at("away").c_str()), 0);
    const std::string elsewhere = panel.storage + "-2";
    ASSERT_EQ(::rename(panel.storage.c_str(), elsewhere.c_str()), 0);
    panel.storage = elsewhere;
    restart_on("third");
    EXPECT_FALSE(lets_in_older_clients()) << "nor did the last host";
    EXPECT_EQ(split(account("phone"), ":").at(7), split(phone, ":").at(7));
    EXPECT_EQ(split(entry("phone"), ":").at(5), at("alice/phone"));
    ASSERT_EQ(::rename(at("away").c_str(), at("alice").c_str()), 0);
    const std::string its_own = "phone:tg-alice 640";
    EXPECT_EQ(owner_soon(at("alice/phone/backup"), its_own), its_own) << "not somebody else's";
    // Its files were still arriving.
    replace_file(at("alice/phone/last"), "x");
    run({"chown", "somebody", at("alice/phone/last")});
    restart_on("third");
    EXPECT_EQ(owner_soon(at("alice/phone/last"), its_own), its_own);
    run({"userdel", "somebody"});

    remove_accounts();
    run({"useradd", "-d", "/var/lib/phone", "-s", "/usr/sbin/nologin", "phone"});
    const std::string service = account("phone");
    restart_on("fourth");
    EXPECT_EQ(account("phone"), service) << "that host's own";
    EXPECT_TRUE(storage::read_userlist().empty());
    run({"userdel", "phone"});
    restart_on("fourth");
    EXPECT_NE(entry("phone").find(at("alice/phone")), std::string::npos)
        << "now that the name is free";
}

TEST_F(Admin, AccountsOnAnotherHostAreNeverOpenAndKeepTheirGroup) {
    add(alice, "laptop");
    replace_file(at("alice/laptop/backup"), "x", 0640);
    run({"chown", "laptop:tg-alice", at("alice/laptop/backup")});
    run({"passwd", "-d", "laptop"});
    panel.kill();
    replace_file(VSFTPD_CONF, "require_ssl_reuse=NO\n");
    panel.start();
    panel.kill();
    const std::string group = split(entry("laptop"), ":").at(3);
    run({"userdel", "laptop"});
    run({"groupdel", "tg-alice"});
    ASSERT_TRUE(run({"groupadd", "-g", group, "others"}).ok());
    remove_file(USERLIST_FILE);
    replace_file("/etc/machine-id", "another");
    replace_file(VSFTPD_CONF, "");
    run({"mount", "--bind", VSFTPD_CONF, VSFTPD_CONF});  // as in containers: nobody can replace it
    panel.start();
    EXPECT_EQ(state("laptop"), "L");
    const std::string wanted = "laptop:tg-alice 640";
    EXPECT_EQ(owner_soon(at("alice/laptop/backup"), wanted), wanted);
    run({"groupdel", "others"});
    run({"umount", VSFTPD_CONF});
}

// Numbers are other people's there, so each account gets one that another had; and a copy without notes
// and ACLs has brought the folder.
TEST_F(Admin, AccountsThatShareAFolderGoOnStoringThereOnAnotherHost) {
    run({"chmod", "755", parent_path(panel.storage)});
    const std::vector<std::string> names{"alone", "first", "second"};
    for (const std::string& name : names) add(alice, name, name == "alone" ? "own" : "both");
    const auto stores = [&](const std::string& name, const std::string& file) {
        const auto user = split(entry(name), ":");
        return run({"setpriv", "--reuid=" + user.at(2), "--regid=" + user.at(3), "--clear-groups",
                    "sh", "-c", "umask 027; echo x >>\"$0\"", at("alice/both/" + file)})
            .ok();
    };
    EXPECT_TRUE(stores("first", "old") && stores("second", "old"));
    // What the tenant has put beside them in the panel.
    make_folders(at("alice/web"));
    for (const char* file : {"alice/letter", "alice/web/site"}) replace_file(at(file), "x", 0640);
    run({"chgrp", "tg-alice", at("alice/letter"), at("alice/web")});
    run({"chgrp", "www-data", at("alice/web/site")});  // that number is the same on every host

    panel.kill();
    const auto user = split(entry("alone"), ":");
    for (const std::string& name : names) run({"userdel", name});
    run({"groupdel", "tg-alice"});
    ASSERT_TRUE(run({"groupadd", "-g", user.at(3), "people"}).ok());
    ASSERT_TRUE(run({"useradd", "-u", user.at(2), "-g", "people", "anna"}).ok());
    const testing::TempFolder site;
    replace_file(site / "page", "x");
    run({"chown", "anna", site / "page"});
    make_folders(at("alice/own/site"));
    ASSERT_TRUE(run({"mount", "--bind", site.path, at("alice/own/site")}).ok());
    remove_file(USERLIST_FILE);
    set_note(panel.storage, "highest-account", "");
    const std::string both = at("alice/both"), acl = "system.posix_acl_default";
    ASSERT_EQ(::removexattr(both.c_str(), acl.c_str()), 0);
    replace_file("/etc/machine-id", "one more");
    panel.start();
    const std::string letter = "root:tg-alice 640";
    EXPECT_EQ(owner_soon(at("alice/letter"), letter), letter);
    EXPECT_EQ(owner(at("alice/web")), "root:tg-alice 755");
    EXPECT_EQ(owner(at("alice/web/site")), "root:www-data 640");
    EXPECT_EQ(owner(site / "page"), "anna:root 644") << "it is only mounted in a home";
    run({"umount", at("alice/own/site")});
    for (const double end = steady_now() + 10; steady_now() < end; ::usleep(10'000))
        if (::getxattr(both.c_str(), acl.c_str(), nullptr, 0) > 0) break;
    ::usleep(200'000);  // the folder is opened before what lies in it
    EXPECT_TRUE(stores("first", "old") && stores("second", "old"));
    EXPECT_TRUE(stores("first", "new") && stores("second", "new"));
    EXPECT_TRUE(stores("second", "newer") && stores("first", "newer"));
    run({"userdel", "anna"});
    run({"groupdel", "people"});
}

// Without any of them in its list, a host passes for one that has just got the settings of its twin.
TEST_F(Admin, APowerCutBringsNoDeletedAccountBack) {
    add(alice, "laptop");
    const std::string tool = "/usr/local/sbin/userdel", gone = at("gone"), go_on = at("go-on");
    replace_file(tool,
                 "#!/bin/sh\n/usr/sbin/userdel \"$@\"\ntouch " + gone + "\nuntil [ -e " + go_on +
                     " ]; do sleep 0.01; done\n",
                 0755);
    std::thread deletion([&, client = alice]() mutable {
        EXPECT_THROW(client.post("/users/delete", {{"username", "laptop"}, {"purge", "0"}}),
                     std::runtime_error);
    });
    EXPECT_TRUE(appears(gone));
    {
        Db busy(join_path(panel.data, "app.db"));
        busy.run("BEGIN IMMEDIATE");  // nothing more is saved before the cut
        replace_file(go_on, "");
        ::usleep(500'000);
        panel.kill();
        deletion.join();
    }
    remove_file(tool);
    panel.start();
    EXPECT_EQ(entry("laptop"), "");
}

TEST_F(Admin, AccountsThatAFormerReleaseDeletedStayAway) {
    add(alice, "laptop");
    panel.kill();
    run({"userdel", "laptop"});
    replace_file(USERLIST_FILE, "");
    panel.start();
    EXPECT_EQ(entry("laptop"), "");
}

TEST_F(Admin, ManyFormsAtOnceDontPassTheLimit) {
    const std::string before = read_file("/etc/passwd");
    std::string users = before, list;
    for (int i = 1; i < FTP_ACCOUNTS_PER_TENANT; i++) {
        const std::string name = format("old%d", i);
        users += format("%s:x:%d:100::%s:/usr/sbin/nologin\n", name, 20000 + i, at("alice/old"));
        list += name + "\n";
    }
    replace_file("/etc/passwd", users);
    replace_file(USERLIST_FILE, list);
    std::vector<std::thread> forms;
    for (int i = 0; i < 4; i++)
        forms.emplace_back([&, i, client = alice]() mutable { add(client, format("new%d", i)); });
    for (auto& form : forms) form.join();
    EXPECT_EQ(storage::read_userlist().size(), size_t(FTP_ACCOUNTS_PER_TENANT));
    for (int i = 0; i < 4; i++) run({"userdel", format("new%d", i)});
    replace_file("/etc/passwd", before);
    replace_file(USERLIST_FILE, "");
}

TEST_F(Admin, AccountsOfASuspendedTenantStayLocked) {
    const auto set_quota = [&](const char* gigabytes) {  // which also counts what there is
        admin.post("/tenants/edit/alice",
                   {{"email", "alice@example.com"}, {"quota_gb", gigabytes}});
    };
    add(alice, "laptop");
    run({"truncate", "-s", "11G", at("alice/laptop/big")});
    set_quota("10");
    EXPECT_EQ(state("laptop"), "L");
    // Looked at before any page, which would lock them again.
    alice.post("/users/reset", {{"username", "laptop"}, {"password", PASSWORD}});
    EXPECT_EQ(state("laptop"), "L");
    alice.post("/users/add", {{"username", "phone"}, {"password", PASSWORD}});
    EXPECT_EQ(state("phone"), "L");
    set_quota("0");
    EXPECT_EQ(state("laptop") + state("phone"), "PP") << "the quota was lifted";
    set_quota("10");
    EXPECT_EQ(state("laptop") + state("phone"), "LL");
    // There is room again, which nobody has noticed yet. Only its own tenant may say so.
    run({"mv", at("alice/laptop/big"), at("big")});
    panel.signed_in("bob").post("/ftp/enable", {{"username", "alice"}});
    EXPECT_EQ(state("phone"), "L");
    EXPECT_EQ(alice.post("/ftp/enable").location(), "/");
    EXPECT_EQ(state("phone"), "P");
    run({"mv", at("big"), at("alice/laptop/big")});
    set_quota("10");
    EXPECT_EQ(state("phone"), "L");
    admin.post("/users/edit?username=laptop",
               {{"folder_select", "__new__"}, {"new_folder", "elsewhere"}});
    EXPECT_EQ(state("laptop"), "P");
    // Without its tenant nobody would ever unlock what is kept.
    admin.post("/tenants/delete", {{"username", "alice"}, {"purge", "0"}});
    EXPECT_EQ(state("phone"), "P");
}

TEST_F(Admin, ANewFolderInAnothersHomeGoesToTheNewAccount) {
    add(alice, "outer", "shared");
    add(alice, "inner", "shared/inner");
    EXPECT_EQ(owner(at("alice/shared/inner")), "inner:tg-alice 750");
    make_folders(at("alice/shared/old"));
    run({"chown", "outer:tg-alice", at("alice/shared/old")});
    add(alice, "guest", "shared/old");
    EXPECT_EQ(owner(at("alice/shared/old")), "outer:tg-alice 770");
    alice.post("/users/edit?username=inner", {{"folder_select", "shared"}});
    EXPECT_EQ(split(entry("inner"), ":").at(5), at("alice/shared"));
    EXPECT_EQ(owner(at("alice/shared")), "outer:tg-alice 770");
}

// However an administrator brings it there.
TEST_F(Admin, WhatRootPutIntoAHomeIsTheAccountsAfterEachStart) {
    const FtpService service;
    run({"chmod", "755", parent_path(panel.storage)});
    add(alice, "laptop");
    const testing::TempFolder work;
    const std::string home = at("alice/laptop");
    make_folders(work / "old/deep");
    replace_file(work / "old/deep/file", "x", 0600);
    run({"touch", "-d", "2001-01-01", work / "old/deep/file", work / "old/deep", work / "old"});
    for (const std::string script :
         {"cp -r old $0", "cp -a old $0", "mkdir $0/old; cp -r old/deep $0/old",
          "tar c old | tar x -C $0", "mkdir -p $0/old/deep; cp old/deep/file $0/old/deep",
          // As rsync -a does it: the home, too, gets the owner that it has there.
          "cp -a old $0; chown root $0",
          // One file that comes later, into what is the account's already.
          "install -d -o laptop $0/old $0/old/deep; cp old/deep/file $0/old/deep"}) {
        ASSERT_TRUE(run({"sh", "-ec", "cd " + work.path + "; " + script, home}).ok()) << script;
        panel.kill();
        panel.start();
        const std::string file = "laptop:tg-alice 640", folder = "laptop:tg-alice 750";
        EXPECT_EQ(owner_soon(home + "/old/deep/file", file), file) << script;
        EXPECT_EQ(owner_soon(home, folder), folder) << script;
        const RunResult used = FtpService::session(
            "laptop", PASSWORD,
            "set cmd:fail-exit yes; put /etc/passwd -o old/deep/file; put /etc/passwd -o old/new; "
            "rm -r old");
        EXPECT_EQ(used.status, 0) << script << used.err;
        EXPECT_FALSE(exists(home + "/old")) << script;
        remove_tree(home + "/old");
    }
}

TEST_F(Admin, AnAccountFurtherUpLeavesTheWayToTheOthersOpen) {
    add(admin, "nas", "common/nas");
    add(admin, "all", "common");
    run({"chmod", "755", parent_path(panel.storage)});
    auto lists = [&](const char* place) {
        return run({"setpriv", "--reuid=nas", "--regid=tg-nas", "--clear-groups", "ls", at(place)})
            .ok();
    };
    EXPECT_TRUE(lists("common/nas"));
    EXPECT_FALSE(lists("common"));
}

// Two devices share a folder, and one gets another folder in there.
TEST_F(Admin, AnAccountReachesItsNewHomeInAFolderThatItShared) {
    run({"chmod", "755", parent_path(panel.storage)});
    add(admin, "nas", "common");
    add(admin, "laptop", "common");
    for (const char* home : {"common/own", "common/own/deeper"}) {
        admin.post("/users/edit?username=laptop",
                   {{"folder_select", "__new__"}, {"new_folder", home}});
        const auto user = split(entry("laptop"), ":");
        EXPECT_EQ(user.at(5), at(home));
        EXPECT_TRUE(run({"setpriv", "--reuid=" + user.at(2), "--regid=" + user.at(3),
                         "--clear-groups", "touch", at(home) + "/backup"})
                        .ok())
            << home;
    }
}

// A power cut, or a disk from another box, leaves folders with the number of somebody who isn't there.
TEST_F(Admin, AnAccountReachesItsNewHomeThroughWhatAFormerOneLeft) {
    run({"chmod", "755", parent_path(panel.storage)});
    make_folders(at("former/data"));
    run({"chown", "-R", "4321:4321", at("former")});
    run({"chmod", "-R", "750", at("former")});
    add(admin, "laptop", "former/data/laptop");
    const auto user = split(entry("laptop"), ":");
    EXPECT_TRUE(run({"setpriv", "--reuid=" + user.at(2), "--regid=" + user.at(3), "--clear-groups",
                     "touch", at("former/data/laptop/backup")})
                    .ok());
}

TEST_F(Admin, OnlyTheOwnAccountsCanBeTouched) {
    add(alice, "laptop");
    Client bob = panel.signed_in("bob");
    EXPECT_EQ(bob.get("/users/edit?username=laptop").status, 403);
    EXPECT_EQ(bob.post("/users/reset", {{"username", "laptop"}, {"password", PASSWORD}}).status,
              403);
    EXPECT_EQ(bob.post("/users/delete", {{"username", "laptop"}, {"purge", "1"}}).status, 403);
    EXPECT_EQ(admin.get("/users/edit?username=daemon").status, 404);
    EXPECT_TRUE(alice.get("/users/edit?username=laptop").has("Keep current folder: laptop"));
}

// What the button that deletes an account sends with its name.
std::string shown_on(const std::string& page, const std::string& account) {
    const std::string mark = format("data-delete=\"%s\" data-shown=\"", account);
    const size_t at = std::min(page.find(mark), page.size() - mark.size()) + mark.size();
    return page.substr(at, page.find('"', at) - at);
}

// An old page of the administrator's lists the account of somebody else.
TEST_F(Admin, AnOldPageSparesTheNextAccountOfAName) {
    add(alice, "nas");
    const std::string shown = shown_on(admin.get("/").body, "nas");
    const auto edited = admin.get("/users/edit?username=nas");
    alice.post("/users/delete", {{"username", "nas"}, {"purge", "1"}});
    Client bob = panel.signed_in("bob");
    add(bob, "nas");
    const std::string next = run({"getent", "shadow", "nas"}).out;
    for (const char* path : {"/users/reset", "/users/edit?username=nas", "/users/delete"})
        EXPECT_GE(admin
                      .post(path, {{"username", "nas"},
                                   {"password", "for somebody else"},
                                   {"purge", "1"},
                                   {"shown", shown}})
                      .status,
                  403)
            << path;
    EXPECT_GE(admin.submit(edited, "", {{"password", "for somebody else"}}).status, 403);
    EXPECT_EQ(run({"getent", "shadow", "nas"}).out, next);
    EXPECT_TRUE(exists(at("bob/nas")));
}

// Whoever deletes an account with its data means the folder that he sees beside it.
TEST_F(Admin, AnOldPageDeletesNoFolderThatTheAccountGotSince) {
    add(alice, "nas");
    make_folders(at("alice/photos"));
    replace_file(at("alice/photos/only"), "x");
    const std::string shown = shown_on(alice.get("/").body, "nas");
    alice.post("/users/edit?username=nas", {{"folder_select", "photos"}});
    const auto erase = [&](const std::string& shown) {
        return alice.said(
            alice.post("/users/delete", {{"username", "nas"}, {"purge", "1"}, {"shown", shown}}));
    };
    EXPECT_EQ(erase(shown), "Account 'nas' lives in another folder by now. Nothing was deleted.");
    EXPECT_TRUE(alice.refused);
    EXPECT_TRUE(exists(at("alice/photos/only")));
    EXPECT_EQ(erase(shown_on(alice.get("/").body, "nas")),
              "Account 'nas' deleted. Its folder and all data were permanently removed.");
}

TEST_F(Admin, EditingMovesTheHomeAndNotTheFiles) {
    add(alice, "laptop");
    replace_file(at("alice/laptop/a"), "x");
    const std::string before = run({"getent", "shadow", "laptop"}).out;
    auto edit = [&](const Values& changes) {
        return alice.said(alice.submit(alice.get("/users/edit?username=laptop"), "", changes));
    };
    EXPECT_EQ(edit({}), "No changes were made.");
    EXPECT_EQ(edit({{"folder_select", "laptop"}}), "No changes were made.");
    EXPECT_EQ(
        edit({{"password", "another one"}, {"folder_select", "__new__"}, {"new_folder", "desk"}}),
        "Account 'laptop' updated (password, folder).");
    EXPECT_FALSE(alice.refused);
    EXPECT_EQ(split(entry("laptop"), ":").at(5), at("alice/desk"));
    EXPECT_EQ(owner(at("alice/desk")), "laptop:tg-alice 750");
    EXPECT_TRUE(exists(at("alice/laptop/a")));
    EXPECT_NE(run({"getent", "shadow", "laptop"}).out, before);

    // The next backup needs the new password, whatever became of the folder.
    const std::string tool = "/usr/local/sbin/usermod";
    replace_file(tool, "#!/bin/sh\necho busy >&2; exit 8\n", 0755);
    EXPECT_EQ(edit({{"password", "a third one"}, {"folder_select", "laptop"}}),
              "Account 'laptop' updated (password). Failed to change folder: busy");
    remove_file(tool);

    // One that lives at the top of its tenant's area stays there.
    add(admin, "all", "alice");
    EXPECT_EQ(alice.said(alice.submit(alice.get("/users/edit?username=all"), "",
                                      {{"password", "another one"}})),
              "Account 'all' updated (password).");
    EXPECT_EQ(split(entry("all"), ":").at(5), at("alice"));
}

TEST_F(Admin, OnAReadOnlyDiskEverythingStaysAndSaysWhy) {
    add(alice, "laptop");
    make_folders(at("alice/desk"));
    testing::make_read_only(panel.storage);
    const std::string moved =
        alice.said(alice.post("/users/edit?username=laptop", {{"folder_select", "desk"}}));
    EXPECT_TRUE(moved.starts_with("Failed to change folder: ")) << moved;
    EXPECT_EQ(split(entry("laptop"), ":").at(5), at("alice/laptop"));
    EXPECT_EQ(admin.said(admin.post(
                  "/tenants/add",
                  {{"username", "carl"}, {"password", PASSWORD}, {"email", "carl@example.com"}})),
              "Could not create folder: Read-only file system");
    // The next account would get his number, and his backups with it.
    for (const char* purge : {"0", "1"})
        EXPECT_EQ(
            alice.said(alice.post("/users/delete", {{"username", "laptop"}, {"purge", purge}})),
            "Account 'laptop' could not be deleted: its disk can only be read");
    EXPECT_EQ(admin.said(admin.post("/tenants/delete", {{"username", "alice"}, {"purge", "1"}})),
              "Tenant 'alice' was not deleted, its data is still there: its disk can only be read. "
              "Mend it, or delete the tenant and keep the data.");
    EXPECT_NE(entry("laptop"), "");
    run({"umount", panel.storage});
}

// What its accounts can't get there now, they get by a later start.
TEST_F(Admin, AReadOnlyDiskIsOneLineInTheLogOfAStart) {
    add(alice, "laptop");
    add(alice, "tablet");
    panel.kill();
    for (int i = 0; i < 5; i++) replace_file(at(format("alice/laptop/%d", i)), "");
    replace_file(at("alice/tablet/last"), "");
    const auto settings = [&] { return Db(panel.data + "/app.db"); };
    settings().script(
        format("INSERT INTO left_homes(user, home) VALUES(54321, '%s')", at("alice/laptop")));
    testing::make_read_only(at("alice/laptop"));
    panel.start();
    EXPECT_EQ(owner_soon(at("alice/tablet/last"), "tablet:tg-alice 640"), "tablet:tg-alice 640");
    const std::string log = panel.log();
    EXPECT_EQ(split(log, "Read-only").size() - 1, 1u) << log;
    EXPECT_EQ(settings().all("SELECT * FROM left_homes").size(), 1u);
    run({"umount", at("alice/laptop")});
}

TEST_F(Admin, OnlyFoldersThatAnAccountCanHaveAreOffered) {
    for (const char* name : {"work (old)", ".cache", "work 2"})
        make_folders(at("alice/" + std::string(name)));
    const auto page = alice.get("/");
    EXPECT_TRUE(page.has("<option value=\"work 2\">"));
    EXPECT_FALSE(page.has("<option value=\"work (old)\">"));
    EXPECT_FALSE(page.has("<option value=\".cache\">"));
}

TEST_F(Admin, DeletingSaysWhatHappened) {
    add(alice, "laptop");
    add(alice, "inner", "laptop/inner");
    auto erase = [&](const std::string& name, const char* purge) {
        return alice.said(alice.post("/users/delete", {{"username", name}, {"purge", purge}}));
    };
    replace_file(at("alice/laptop/backup"), "x");
    EXPECT_EQ(erase("laptop", "1"),
              "Account 'laptop' deleted. Its folder was kept — it still holds the home of: inner.");
    EXPECT_FALSE(alice.refused);
    EXPECT_EQ(erase("inner", "1"),
              "Account 'inner' deleted. Its folder and all data were permanently removed.");
    EXPECT_TRUE(exists(at("alice/laptop/backup")));
    EXPECT_FALSE(exists(at("alice/laptop/inner")));
    EXPECT_EQ(erase("inner", "1"), "status 403");
    add(alice, "kept");
    EXPECT_EQ(erase("kept", "0"), "Account 'kept' deleted. Its folder and data were kept.");
    EXPECT_TRUE(exists(at("alice/kept")));

    add(alice, "disk");
    run({"mount", "--bind", at("alice/disk"), at("alice/disk")});
    EXPECT_EQ(erase("disk", "1"),
              "Account 'disk' deleted. (folder removal failed: Device or resource busy)");
    run({"umount", at("alice/disk")});
}

// All its files get another owner: with millions of them that takes many minutes.
TEST_F(Admin, AnAccountThatComesOrGoesKeepsNobodyElseWaiting) {
    const auto keeps_nobody = [&](const std::string& path, const Values& form, bool comes = false) {
        make_folders(at("alice/nas/many"));
        std::future<testing::Reply> gone, made;
        std::optional<testing::DeadServer> many(at("alice/nas/many"));
        const std::string before = entry("nas");
        gone = std::async(std::launch::async, [&] { return alice.post(path, form); });
        while (entry("nas") == before) ::usleep(10'000);
        made = std::async(std::launch::async, [&] {
            return admin.post("/users/reset", {{"username", "other"}, {"password", PASSWORD}});
        });
        const auto answered = made.wait_for(std::chrono::seconds(10));
        if (comes) alice.post("/users/delete", {{"username", "nas"}});
        EXPECT_EQ(entry("nas").empty(), path == "/users/delete") << "it has yet to get its files";
        Client busy = alice;  // files come and go meanwhile
        EXPECT_EQ(
            busy.upload("/upload?xhr=1&base=" + storage::path_token("nas"), {{"new.txt", "x"}})
                .status,
            200);
        busy.post("/move", {{"srcs", storage::path_token("nas/new.txt")}, {"dest", ""}});
        EXPECT_TRUE(remove_file(at("alice/new.txt")));
        many.reset();
        EXPECT_EQ(gone.get().status, 302);
        return answered == std::future_status::ready;
    };
    add(admin, "other");
    EXPECT_TRUE(keeps_nobody("/users/add", {{"username", "nas"}, {"password", PASSWORD}}, true));
    EXPECT_TRUE(owner(at("alice/nas")).starts_with("nas:"));
    EXPECT_TRUE(keeps_nobody("/users/edit?username=nas",
                             {{"folder_select", "__new__"}, {"new_folder", "new"}}));
    EXPECT_EQ(owner(at("alice/nas")), "root:tg-alice 755");
    EXPECT_TRUE(keeps_nobody("/users/edit?username=nas", {{"folder_select", "nas"}}));
    EXPECT_TRUE(owner(at("alice/nas")).starts_with("nas:"));
    EXPECT_TRUE(keeps_nobody("/users/delete", {{"username", "nas"}, {"purge", "0"}}));
    EXPECT_EQ(owner(at("alice/nas")), "root:tg-alice 755");
}

// The backups of whoever lives around it would fail there.
TEST_F(Admin, APowerCutLeavesNothingToAnAccountThatWent) {
    add(alice, "outer", "outer");
    for (const auto& [path, form] : std::vector<std::pair<std::string, Values>>{
             {"/users/edit?username=nas", {{"folder_select", "__new__"}, {"new_folder", "new"}}},
             {"/users/delete", {{"username", "nas"}, {"purge", "0"}}}}) {
        add(alice, "nas", "outer/nas");
        const std::string before = entry("nas");
        make_folders(at("alice/outer/nas/many"));
        std::optional<testing::DeadServer> many(at("alice/outer/nas/many"));
        std::thread going([&, client = alice]() mutable {
            EXPECT_THROW(client.post(path, form), std::runtime_error);
        });
        while (entry("nas") == before) ::usleep(10'000);
        ::usleep(200'000);
        panel.kill();
        going.join();
        many.reset();
        EXPECT_TRUE(owner(at("alice/outer/nas")).ends_with(":tg-alice 750"));
        panel.start();
        const std::string wanted = "outer:tg-alice 750";
        EXPECT_EQ(owner_soon(at("alice/outer/nas"), wanted), wanted) << path;
        alice.post("/users/delete", {{"username", "nas"}, {"purge", "0"}});
        remove_tree(at("alice/outer/nas"));
    }
}

TEST_F(Admin, ABackupThatIsRunningKeepsItsFolder) {
    const FtpService service;
    add(alice, "laptop");
    SlowBackup backup("laptop", PASSWORD, at("alice/laptop"));
    const std::string moved = alice.said(alice.post(
        "/users/edit?username=laptop", {{"folder_select", "__new__"}, {"new_folder", "new"}}));
    EXPECT_TRUE(moved.starts_with("Failed to change folder: user laptop is signed in")) << moved;
    EXPECT_EQ(backup.wait().status, 0);
    EXPECT_EQ(stat_of(at("alice/laptop/backup"))->st_size, 3 << 20);
}

TEST_F(Admin, WhoeverStaysConnectedCanBeDeleted) {
    const FtpService service;
    for (const char* name : {"laptop", "phone", "camera"}) add(alice, name);
    for (const char* page : {"/", "/tenants"})
        EXPECT_TRUE(admin.get(page).has("running is broken off")) << page;
    const Device camera("camera"), twin("camera"), phone("phone");
    EXPECT_EQ(alice.said(alice.post("/users/delete", {{"username", "camera"}, {"purge", "1"}})),
              "Account 'camera' deleted. Its folder and all data were permanently removed.");
    SlowBackup backup("laptop", PASSWORD, at("alice/laptop"));
    EXPECT_EQ(admin.said(admin.post("/tenants/delete", {{"username", "alice"}, {"purge", "1"}})),
              "Tenant 'alice' deleted with all data (2 FTP account(s) and its folder removed).");
    EXPECT_NE(backup.wait().status, 0);
    EXPECT_FALSE(exists(at("alice")));
}

// Somebody has started it on the host by hand, for instance.
TEST_F(Admin, AProgramThatIsNoSessionKeepsItsAccount) {
    add(alice, "laptop");
    const std::string before = run({"getent", "shadow", "laptop"}).out;
    run({"sh", "-c", "setpriv --reuid=laptop --clear-groups sleep 60 >/dev/null 2>&1 &"});
    run({"sh", "-c", "until pgrep -u laptop -x sleep; do sleep 0.1; done"});
    const std::string kept =
        alice.said(alice.post("/users/delete", {{"username", "laptop"}, {"purge", "1"}}));
    EXPECT_TRUE(kept.starts_with(
        "Account 'laptop' could not be deleted: user laptop is signed in (sleep, process"))
        << kept;
    EXPECT_TRUE(kept.ends_with("Try again when that has ended. A restart of the box ends it, too."))
        << kept;
    EXPECT_EQ(run({"getent", "shadow", "laptop"}).out, before);
    run({"pkill", "-u", "laptop"});  // on this test's own host
}

TEST_F(Admin, AnAccountStaysWhileItsDiskIsAway) {
    make_folders(at("datastore1"));
    add(admin, "nas", "datastore1/nas");
    replace_file("/etc/fstab", format("UUID=0 %s ext4 nofail 0 0\n", at("datastore1")));
    for (const char* purge : {"0", "1"})
        EXPECT_EQ(admin.said(admin.post("/users/delete", {{"username", "nas"}, {"purge", purge}})),
                  "Account 'nas' could not be deleted: its disk is missing");
    EXPECT_NE(entry("nas"), "");
    replace_file("/etc/fstab", "");
}

// For a minute nobody knows that it fails.
TEST_F(Admin, ADiskThatStopsAnsweringHoldsUpNoOtherAccounts) {
    make_folders(at("datastore1/new"));
    add(admin, "nas", "datastore1/nas");
    add(alice, "laptop");
    make_folders(at("alice/old"));
    const std::string before = run({"getent", "shadow", "laptop"}).out;
    std::vector<std::future<testing::Reply>> stuck;
    std::future<testing::Reply> account, folder;
    const testing::DeadServer disk(at("datastore1"));
    for (const auto& [path, form] : std::vector<std::pair<std::string, Values>>{
             {"/users/add",
              {{"username", "late"}, {"password", PASSWORD}, {"folder_select", "datastore1/new"}}},
             {"/users/edit?username=nas", {{"folder_select", "alice"}}},
             {"/users/edit?username=laptop", {{"folder_select", "datastore1/new"}}},
             {"/users/reset", {{"username", "nas"}, {"password", PASSWORD}}},
             {"/users/delete", {{"username", "nas"}, {"purge", "1"}}}})
        stuck.push_back(std::async(
            std::launch::async, [=, client = admin]() mutable { return client.post(path, form); }));
    ::usleep(500'000);
    account = std::async(std::launch::async, [client = alice]() mutable {
        return client.post("/users/reset", {{"username", "laptop"}, {"password", PASSWORD}});
    });
    folder = std::async(std::launch::async, [client = alice]() mutable {
        return client.post("/folders/move", {{"path", storage::path_token("old")},
                                             {"dest", storage::path_token("laptop")}});
    });
    for (auto* other : {&account, &folder})
        EXPECT_EQ(other->wait_for(std::chrono::seconds(15)), std::future_status::ready);
    EXPECT_NE(run({"getent", "shadow", "laptop"}).out, before);
    EXPECT_TRUE(exists(at("alice/laptop/old")));
}

TEST_F(Admin, ADeletionThatFailsHalfWayIsTakenBack) {
    add(alice, "first");
    add(alice, "second");
    const auto password = [](const char* name) {
        return split(run({"getent", "shadow", name}).out, ":").at(1);
    };
    const std::string first = password("first"), second = password("second"), user = entry("first");
    const auto jobs = [&](const std::string& sql) {
        Db stored(join_path(panel.data, "app.db"));
        const auto row = stored.one(sql);
        stored.commit();
        return row ? (*row)[0].text() : "";
    };
    jobs("INSERT INTO jobs (id, owner, script) VALUES ('1', 'alice', 'echo')");
    const std::string tool = "/usr/local/sbin/userdel";
    replace_file(tool,
                 "#!/bin/sh\n[ $2 = second ] || exec /usr/sbin/userdel \"$@\"\n"
                 "echo full >&2; exit 1\n",
                 0755);
    EXPECT_EQ(admin.said(admin.post("/tenants/delete", {{"username", "alice"}, {"purge", "1"}})),
              "Tenant 'alice' was not deleted, its data is still there: full");
    remove_file(tool);
    EXPECT_EQ(entry("first"), user);
    EXPECT_EQ(password("first"), first);
    EXPECT_EQ(password("second"), second);
    EXPECT_EQ(storage::read_userlist(), (std::vector<std::string>{"first", "second"}));
    EXPECT_EQ(panel.signed_in("alice").get("/").status, 200);
    EXPECT_EQ(jobs("SELECT script FROM jobs"), "echo");
}

TEST_F(Admin, AnAccountGetsAFolderWithAllThatNobodyElseHas) {
    const FtpService service;
    const testing::TempFolder outside;
    replace_file(outside / "key", "x", 0600);
    make_folders(at("alice/old/deep/er"));
    ASSERT_EQ(::symlink(outside.path.c_str(), at("alice/old/folder").c_str()), 0);
    ASSERT_EQ(::symlink((outside / "key").c_str(), at("alice/old/deep/link").c_str()), 0);
    replace_file(at("alice/old/deep/file"), "x");
    make_folders(at("alice/old/site"));
    ASSERT_TRUE(run({"mount", "--bind", outside.path, at("alice/old/site")}).ok());
    add(alice, "inner", "old/inner");
    replace_file(at("alice/old/inner/file"), "x");
    run({"chown", "inner", at("alice/old/inner/file")});
    add(alice, "laptop", "old");
    EXPECT_EQ(owner(at("alice/old/deep/file")), "laptop:tg-alice 640");
    EXPECT_EQ(owner(outside / "key"), "root:root 600") << "links and mounts give nothing away";
    EXPECT_EQ(owner(outside.path), "root:root 700");
    run({"umount", at("alice/old/site")});
    EXPECT_EQ(owner(at("alice/old/inner")), "inner:tg-alice 750");
    EXPECT_EQ(trim(run({"stat", "-c", "%U", at("alice/old/inner/file")}).out), "inner");
    run({"chmod", "755", parent_path(panel.storage)});
    const RunResult sent =
        FtpService::session("laptop", PASSWORD, "put /etc/passwd -o deep/er/new; rm deep/file");
    EXPECT_EQ(sent.status, 0) << sent.err;

    // What it leaves behind isn't for the next one with its number.
    const std::string number = split(entry("laptop"), ":").at(2);
    alice.post("/users/delete", {{"username", "laptop"}, {"purge", "0"}});
    EXPECT_EQ(owner(at("alice/old/deep/er/new")), "root:tg-alice 640");
    EXPECT_EQ(owner(at("alice/old")), "root:tg-alice 755");
    EXPECT_EQ(trim(run({"find", panel.storage, "-uid", number}).out), "");
    EXPECT_EQ(trim(run({"stat", "-c", "%U", at("alice/old/inner/file")}).out), "inner");
    add(alice, "next", "old");
    EXPECT_EQ(owner(at("alice/old/deep/er/new")), "next:tg-alice 640");
    alice.post("/users/edit?username=next", {{"folder_select", "__new__"}, {"new_folder", "x"}});
    EXPECT_EQ(owner(at("alice/old/deep/er/new")), "root:tg-alice 640");
}

// Somebody else's account is being made, until end().
class BusyAccounts {
  public:
    explicit BusyAccounts(Client admin) {
        replace_file(tool_,
                     "#!/bin/sh\ntouch " + (folder_ / "begun") + "\nuntil [ -e " +
                         (folder_ / "end") +
                         " ]; do sleep 0.1; done\nexec /usr/sbin/useradd \"$@\"\n",
                     0755);
        other_ = std::thread([admin]() mutable { Admin::add(admin, "other", "other"); });
        EXPECT_TRUE(appears(folder_ / "begun"));
    }
    void end() const { replace_file(folder_ / "end", ""); }
    ~BusyAccounts() {
        end();
        other_.join();
        remove_file(tool_);
    }

  private:
    const std::string tool_ = "/usr/local/sbin/useradd";
    const testing::TempFolder folder_;
    std::thread other_;
};

TEST_F(Admin, ARequestThatWaitedAsksAgainWhoseAccountItIs) {
    for (const auto& [path, form] : std::vector<std::pair<std::string, Values>>{
             {"/users/edit?username=nas", {{"folder_select", "__new__"}, {"new_folder", "mine"}}},
             {"/users/reset", {{"username", "nas"}, {"password", PASSWORD}}},
             {"/users/delete", {{"username", "nas"}, {"purge", "1"}}}}) {
        add(alice, "nas");
        int status = 0;
        {
            const BusyAccounts busy(admin);
            std::jthread late(
                [&, client = alice]() mutable { status = client.post(path, form).status; });
            ::usleep(500'000);
            // Meanwhile the name has become another tenant's.
            make_folders(at("bob/nas"));
            run({"sed", "-i", "s#" + at("alice/nas") + "#" + at("bob/nas") + "#", "/etc/passwd"});
            busy.end();
        }
        EXPECT_EQ(status, 403) << path;
        EXPECT_EQ(split(entry("nas") + "::::::", ":").at(5), at("bob/nas")) << path;
        for (const char* name : {"nas", "other"})
            admin.post("/users/delete", {{"username", name}, {"purge", "1"}});
    }
}

TEST_F(Admin, ARequestThatWaitedEndsWithItsSession) {
    add(alice, "nas");
    const std::string before = run({"getent", "shadow", "nas"}).out;
    Client thief = alice, owner = panel.signed_in("alice");
    Client false_admin = admin, real_admin = panel.signed_in("admin");
    const std::vector<std::pair<std::string, Values>> requests = {
        {"/users/add", {{"username", "back-door"}, {"password", PASSWORD}}},
        {"/users/edit?username=nas", {{"password", "the thief's own"}}},
        {"/users/reset", {{"username", "nas"}, {"password", "the thief's own"}}},
        {"/users/delete", {{"username", "nas"}, {"purge", "1"}}}};
    {
        const BusyAccounts busy(admin);
        std::vector<std::jthread> late;
        for (const auto& [path, form] : requests)
            late.emplace_back([=]() mutable { thief.post(path, form); });
        late.emplace_back([=]() mutable {
            false_admin.post("/tenants/delete", {{"username", "bob"}, {"purge", "1"}});
        });
        ::usleep(500'000);
        for (auto& [client, name] : {std::pair{&owner, "alice"}, {&real_admin, "admin"}})
            EXPECT_EQ(client->said(client->post("/settings", {{"form", "password"},
                                                              {"current", Panel::password_of(name)},
                                                              {"new1", "A-better-one-7"},
                                                              {"new2", "A-better-one-7"}})),
                      "Password updated.");
        busy.end();
    }
    EXPECT_TRUE(exists(at("bob")));
    EXPECT_EQ(run({"getent", "shadow", "nas"}).out, before);
    EXPECT_EQ(entry("back-door"), "");
}

TEST_F(Admin, DeletingSparesWhatHoldsMoreThanTheAccount) {
    auto erase = [&](Client& client, const char* name) {
        return client.said(client.post("/users/delete", {{"username", name}, {"purge", "1"}}));
    };
    make_folders(at("alice/docs"));
    add(admin, "all", "alice");
    EXPECT_EQ(erase(admin, "all"), "Account 'all' deleted. Its folder and data were kept.");
    EXPECT_TRUE(exists(at("alice/docs")));

    storage::userlist_add("ghost");  // its Unix user was deleted by hand
    EXPECT_EQ(erase(alice, "ghost"), "status 403");
    EXPECT_EQ(erase(admin, "ghost"), "Account 'ghost' deleted. Its folder and data were kept.");
    EXPECT_EQ(storage::read_userlist().size(), 0u);
}

}  // namespace
}  // namespace zarn::admin
