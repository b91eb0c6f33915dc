// An FTP session is kept in its account's home by the root that it has. It would be free as soon as
// the folder in which it stands lies elsewhere: from there ".." leads up to the host's own root.
#include <sys/mount.h>
#include <sys/statvfs.h>

#include <future>

#include "admin/fixture.h"
#include "admin/ftp.h"
#include "core/db.h"
#include "core/settings.h"
#include "storage/ftp_accounts.h"
#include "storage/path_tokens.h"
#include "storage/quota.h"

namespace zarn::admin {
namespace {

using storage::path_token;

struct Sessions : Admin {
    const FtpService service;
    void SetUp() override {
        run({"chmod", "755", parent_path(panel.storage)});
        add(alice, "laptop");
    }
    // Whether it reads files of the host by now.
    static bool is_free(FtpSession& session) {
        for (int i = 0; i < 9; i++) session.say("CWD ..");
        return session.say("SIZE etc/passwd").starts_with("213");
    }
};

TEST_F(Sessions, KeepTheFoldersOfTheirHomesInPlace) {
    FtpSession session("laptop", PASSWORD);
    session.say("MKD sub");
    EXPECT_TRUE(session.say("CWD sub").starts_with("250"));
    const auto move = [&](const char* how) {
        const std::string folder = path_token("laptop/sub");
        return alice.said(
            alice.post(how, {{"path", folder}, {"srcs", folder}, {"dest", ""}, {"current", ""}}));
    };
    const std::string one = move("/folders/move"), many = move("/move");
    EXPECT_FALSE(is_free(session)) << one << many;
    EXPECT_EQ(one,
              "FTP account 'laptop' is signed in and may be working in this folder. Move it when "
              "the account has signed out.");
    EXPECT_EQ(many, "Nothing moved — 1 item(s) could not be moved.");
    // It has gone up to its home: what it has left may go.
    EXPECT_EQ(move("/folders/move"), "Folder 'sub' moved.");
    EXPECT_TRUE(session.say("PWD").starts_with("257"));
}

// The one further up may rename what the one inside opens to him.
TEST_F(Sessions, OfOneAccountOpenNoFolderToAnother) {
    add(alice, "inner", "laptop/inner");
    FtpSession session("inner", PASSWORD), outer("laptop", PASSWORD);
    session.say("MKD sub");
    session.say("CWD sub");
    for (const char* folder : {"/", "/sub"}) session.say(std::string("SITE CHMOD 777 ") + folder);
    outer.say("RNFR inner/sub");
    EXPECT_FALSE(outer.say("RNTO sub").starts_with("250"));
    EXPECT_FALSE(is_free(session));

    session.say("SITE UMASK 000");
    for (const char* command : {"MKD open", "MKD open/er", "CWD open/er"}) session.say(command);
    outer.say("RNFR inner/open/er");
    EXPECT_FALSE(outer.say("RNTO er").starts_with("250"));
    EXPECT_FALSE(is_free(session));

    // Scripts that would ask for it do as the help book says, and end well.
    const RunResult mirror =
        FtpService::session("laptop", PASSWORD, "mirror -R -v --no-perms tests/support backup");
    EXPECT_EQ(mirror.status, 0) << mirror.err;
}

// Whoever has the old one must be out, and can't hold up a deletion either.
TEST_F(Sessions, EndWithTheirPassword) {
    add(alice, "phone");
    FtpSession thief("laptop", PASSWORD), other("phone", PASSWORD);
    EXPECT_EQ(alice.said(alice.post("/users/reset",
                                    {{"username", "laptop"}, {"password", "a better password"}})),
              "Password updated for 'laptop'.");
    EXPECT_FALSE(thief.say("NOOP").starts_with("200"));
    EXPECT_TRUE(other.say("NOOP").starts_with("200"));
    EXPECT_EQ(
        alice.said(alice.post("/users/edit?username=phone", {{"password", "a better password"},
                                                             {"folder_select", "__new__"},
                                                             {"new_folder", "new"}})),
        "Account 'phone' updated (password, folder).");
    for (const char* page : {"/", "/users/edit?username=phone"})
        EXPECT_TRUE(alice.get(page).has("A new password breaks off")) << page;
}

// Two devices in one folder, and one in a folder of the first.
TEST_F(Sessions, ShareTheFolderThatWasChosenForBoth) {
    const auto run_as = [](const char* account, const std::string& commands) {
        const RunResult result = FtpService::session(account, PASSWORD, commands);
        EXPECT_EQ(result.status, 0) << account << ": " << commands << "\n" << result.err;
    };
    const std::string store =
        "put /etc/passwd -o %s; mkdir %s-folder; put /etc/passwd -o %s-folder/a";
    const auto stores = [&](const char* account, const std::string& name) {
        run_as(account, replace_all(store, "%s", name));
    };
    run_as("laptop", "mkdir -p old/deep; put /etc/passwd -o old/deep/a; put /etc/passwd -o old/b");
    add(alice, "inner", "laptop/old");
    add(alice, "phone");
    alice.post("/users/edit?username=phone", {{"folder_select", "laptop"}});
    stores("inner", "deep/mine");
    stores("phone", "old/deep/other");
    Client(alice).upload("/upload?xhr=1&base=" + path_token("laptop/old"), {{"panel", "x"}});
    for (const char* file : {"mine", "mine-folder/a", "other", "other-folder/a", "a", "../panel"})
        for (const auto& [account, folder] :
             {std::pair{"inner", "deep/"}, {"laptop", "old/deep/"}, {"phone", "old/deep/"}}) {
            const std::string path = std::string(folder) + file;
            run_as(account, "cat " + path + "; put /etc/group -o " + path);
        }
    run_as("laptop", "rm -r old/deep/mine-folder old/deep/other-folder; rm old/panel");
    run_as("inner", "rm deep/other deep/a");
    // Who has a folder to himself still has.
    add(alice, "alone", "laptop/alone");
    run_as("alone", "mkdir new");
    for (const char* folder : {"alone", "alone/new"})
        EXPECT_EQ(owner(at(std::string("alice/laptop/") + folder)), "alone:tg-alice 750");
}

// Whatever way there may be: by hand, or by a scheduled job.
TEST_F(Sessions, EndWhereTheirFolderHasLeftTheHome) {
    FtpSession stray("laptop", PASSWORD), other("laptop", PASSWORD);
    for (FtpSession* session : {&stray, &other}) {
        session->say("MKD sub");
        session->say("CWD sub");
    }
    other.say("CWD ..");
    run({"mv", at("alice/laptop/sub"), at("alice/sub")});
    stray.reply();
    EXPECT_EQ(stray.say("PWD"), "");
    EXPECT_TRUE(other.say("PWD").starts_with("257"));
}

// A host that was restored may lack it, or have lost it with the power right after the first account.
TEST_F(Sessions, BeginOnceTheHostKnowsTheirShellAgain) {
    replace_file("/etc/shells", "/bin/sh\n");
    panel.kill();
    panel.start();
    for (int i = 0; i < 100 && read_file("/etc/shells") == "/bin/sh\n"; i++) ::usleep(50'000);
    EXPECT_TRUE(FtpService::session("laptop", PASSWORD, "ls").ok());
}

TEST_F(Sessions, LeaveRoomForOtherAddresses) {
    std::vector<std::unique_ptr<FtpSession>> all;
    std::string said;
    while (all.size() < 301) {
        all.push_back(std::make_unique<FtpSession>());
        said = all.back()->reply();
        if (!said.starts_with("220")) break;
    }
    EXPECT_EQ(all.size(), 301u);
    EXPECT_TRUE(said.starts_with("421")) << said;
}

// Who is signed in needs no password: one session could fill the disk of all others.
TEST(QuotaSessions, EndWhenTheyStoreThoughTheirTenantStaysOverTheQuota) {
    init_db();
    CONFIG.update([](json_object& all) {
        all["web_users"] = {{"alice", {{"role", "tenant"}, {"quota_gb", 1}}}};
    });
    const std::string home = join_path(STORAGE_ROOT, "alice/laptop");
    make_folders(parent_path(home));
    run({"chmod", "755", parent_path(STORAGE_ROOT)});
    storage::AccountChanges().create("laptop", PASSWORD, home);
    const FtpService service;
    FtpSession idle("laptop", PASSWORD), busy("laptop", PASSWORD);
    run({"truncate", "-s", "2G", home + "/big"});
    replace_file(home + "/lost", std::string(4 << 20, 'x'));
    auto restore = std::async(std::launch::async, [] {
        return FtpService::session("laptop", PASSWORD,
                                   "set net:limit-rate 500000; cat lost >/dev/null");
    });
    SlowBackup backup("laptop", PASSWORD, home);
    storage::sweep_quotas();
    const auto size = [&] { return stat_of(home + "/backup")->st_size; };
    const auto before = size();
    ::sleep(1);
    EXPECT_GT(size(), before) << "what is running may come to its end";
    storage::sweep_quotas();
    EXPECT_FALSE(backup.wait().ok());
    EXPECT_LT(size(), 3 << 20);
    const RunResult restored = restore.get();
    EXPECT_TRUE(restored.ok()) << restored.err;
    EXPECT_TRUE(idle.say("NOOP").starts_with("200"));

    // What arrived while the last measurement went on is nobody's fault.
    replace_file(home + "/last", "x");
    storage::sweep_quotas();
    EXPECT_TRUE(idle.say("NOOP").starts_with("200"));
    // Folders take no bytes.
    busy.say("MKD more");
    storage::sweep_quotas();
    busy.say("NOOP");
    EXPECT_EQ(busy.say("NOOP"), "");

    // Who stayed signed in stores on as soon as there is room.
    remove_file(home + "/big");
    storage::sweep_quotas();
    FtpSession patient("laptop", PASSWORD);
    run({"truncate", "-s", "2G", home + "/big"});
    for (int i = 0; i < 2; i++) storage::sweep_quotas();
    remove_file(home + "/big");
    storage::sweep_quotas();
    EXPECT_TRUE(patient.stores("stored"));
    run({"userdel", "-f", "laptop"});
    storage::userlist_remove("laptop");
}

// Empty folders have no byte that would end a session, and take the places of everybody's files.
TEST(QuotaSessions, EndBeforeTheyTakeAllPlacesForFiles) {
    json_object alice = Panel::user("alice", "tenant");
    alice["quota_gb"] = 0.005;
    Panel panel({{"web_users", {{"alice", alice}}}});
    panel.kill();
    ASSERT_EQ(::mount("disk", panel.storage.c_str(), "tmpfs", 0, "nr_inodes=100000"), 0);
    make_folders(panel.storage + "/alice");
    panel.start();
    Client client = panel.signed_in("alice");
    Admin::add(client, "laptop");
    const FtpService service;
    FtpSession session("laptop", PASSWORD);
    int made = 0;
    while (session.say(format("MKD %d", made)).starts_with("257")) {
        made++;
        ::usleep(300);
    }
    struct statvfs disk {};
    ::statvfs(panel.storage.c_str(), &disk);
    EXPECT_GT(disk.f_ffree, 10'000u) << made;
    run({"userdel", "-f", "laptop"});
    storage::userlist_remove("laptop");
    ::umount2(panel.storage.c_str(), MNT_DETACH);
}

}  // namespace
}  // namespace zarn::admin
