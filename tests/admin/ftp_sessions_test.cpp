// An FTP session stays in its account's home, also when the folder in which it stands lies elsewhere by
// now: from there ".." would lead up to the host's own root.
#include <fcntl.h>
#include <pwd.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/statvfs.h>

#include <functional>
#include <future>

#include "admin/fixture.h"
#include "admin/ftp.h"
#include "core/db.h"
#include "core/settings.h"
#include "storage/ftp_accounts.h"
#include "storage/ftp_sessions.h"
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

// Whoever moves the folder in which one stands, it stores on there, and finds only its home.
TEST_F(Sessions, StayAtHomeWhereverTheirFolderGoes) {
    add(alice, "outer");
    add(alice, "inner", "outer/shared");
    add(alice, "beside", "outer/shared");
    FtpSession outer("outer", PASSWORD);
    const auto from_panel = [&](const char* page, const std::string& folder) {
        return alice.said(alice.post(page, {{"path", path_token(folder)},
                                            {"srcs", path_token(folder)},
                                            {"dest", ""},
                                            {"current", ""}}));
    };
    const std::vector<std::tuple<const char*, const char*, std::function<void()>>> moves{
        {"laptop", "one",
         [&] { EXPECT_EQ(from_panel("/folders/move", "laptop/one"), "Folder 'one' moved."); }},
        {"laptop", "many",
         [&] { EXPECT_EQ(from_panel("/move", "laptop/many"), "Moved 1 item(s)."); }},
        {"laptop", "hand",
         [&] {
             run({"mv", at("alice/laptop/hand"), at("alice/hand")});
         }},
        // Accounts that share a home open it to their group, and so to whoever lives around it.
        {"inner", "group", [&] {
             run({"chmod", "-R", "777", at("alice/outer/shared")});
             outer.say("RNFR shared/group");
             EXPECT_TRUE(outer.say("RNTO group").starts_with("250"));
         }}};
    for (const auto& [account, folder, move] : moves) {
        FtpSession session(account, PASSWORD);
        session.say(std::string("MKD ") + folder);
        EXPECT_TRUE(session.say(std::string("CWD ") + folder).starts_with("250")) << folder;
        move();
        EXPECT_TRUE(session.say("CWD ..").starts_with("550")) << folder;
        EXPECT_FALSE(is_free(session)) << folder;
        EXPECT_TRUE(session.say("CWD /").starts_with("250")) << folder;
        EXPECT_TRUE(session.stores("after-the-move")) << folder;
        EXPECT_FALSE(is_free(session)) << folder;
    }
}

// Old servers keep them in "/dev", and an administrator restores such a backup for his customer.
TEST_F(Sessions, WriteToNoDeviceOfTheHost) {
    const std::string device = at("alice/laptop/device");  // "/dev/null"
    ASSERT_TRUE(run({"mknod", device, "c", "1", "3"}).ok());
    panel.kill();
    panel.start();
    EXPECT_EQ(owner_soon(device, "laptop:tg-alice 640"), "laptop:tg-alice 640");
    FtpSession session("laptop", PASSWORD);
    session.say("EPSV");
    EXPECT_EQ(session.say("APPE device"), "553 Could not create file.");
}

// The account around a home can put another folder in its place at any moment, also while somebody signs in.
TEST_F(Sessions, StayAtHomeWhileItIsExchanged) {
    add(alice, "inner", "laptop/inner");
    const std::string home = at("alice/laptop/inner"), other = at("alice/laptop/other");
    run({"cp", "-a", home, other});
    std::jthread exchange([&](std::stop_token end) {
        while (!end.stop_requested())
            ::renameat2(AT_FDCWD, home.c_str(), AT_FDCWD, other.c_str(), RENAME_EXCHANGE);
    });
    for (int i = 0; i < 12; i++) {
        FtpSession session("inner", PASSWORD);
        const std::string folder = format("%d", i);
        session.say("MKD " + folder);
        session.say("CWD " + folder);
        while (::rename((home + "/" + folder).c_str(), at("alice/" + folder).c_str()) != 0)
            ASSERT_EQ(errno, ENOENT);  // it lies in the other one right now
        ASSERT_FALSE(is_free(session)) << i;
    }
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

    // Scripts ask for it with each file, and end well.
    const RunResult mirror =
        FtpService::session("laptop", PASSWORD, "mirror -R -v tests/support backup");
    EXPECT_EQ(mirror.status, 0) << mirror.err;
    for (const std::string file : {"", "/main.cpp"})
        EXPECT_EQ(owner(at("alice/laptop/backup") + file),
                  file.empty() ? "laptop:tg-alice 750" : "laptop:tg-alice 640");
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

// However far a sign-in with the old password has come when it stops counting.
TEST_F(Sessions, DontBeginWithWhatNoLongerCounts) {
    const std::string rules = "/etc/pam.d/zarnstorage-ftp", usual = read_file(rules);
    const std::string comes = panel.data + "/comes", goes_on = panel.data + "/goes-on";
    for (const std::string& pipe : {comes, goes_on}) ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    const auto waits = [&](const std::string& kind) {
        return format("%s optional pam_echo.so file=%s\n%s optional pam_echo.so file=%s\n", kind,
                      comes, kind, goes_on);
    };
    const std::string keeper = "account requisite /usr/local/lib/security/pam_ftp_sign_in.so\n";
    for (const std::string& held :
         {usual + waits("auth"), replace_all(usual, keeper, keeper + waits("account"))})
        for (const char* page : {"/users/reset", "/users/delete"}) {
            add(alice, "phone");
            replace_file(rules, held);
            FtpSession thief;
            thief.reply();
            thief.say("USER phone");
            auto answer = std::async(std::launch::async,
                                     [&] { return thief.say(std::string("PASS ") + PASSWORD); });
            open_file(comes, O_WRONLY);
            alice.post(page, {{"username", "phone"}, {"password", "a better password"}});
            const Fd end = open_file(goes_on, O_RDWR);
            EXPECT_EQ(answer.get().substr(0, 1), "5") << page << "\n" << held;
            replace_file(rules, usual);
            alice.post("/users/delete", {{"username", "phone"}});
        }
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

// A host that was restored may lack it, or have lost it with the power right after the first account.
TEST_F(Sessions, BeginOnceTheHostKnowsTheirShellAgain) {
    replace_file("/etc/shells", "/bin/sh\n");
    panel.kill();
    panel.start();
    for (int i = 0; i < 100 && read_file("/etc/shells") == "/bin/sh\n"; i++) ::usleep(50'000);
    EXPECT_TRUE(FtpService::session("laptop", PASSWORD, "ls").ok());
}

// The kernel would end the service, and with it the way in for everybody: no session is as large as that.
TEST_F(Sessions, EndBeforeTheServiceWhenMemoryIsShort) {
    const FtpSession session("laptop", PASSWORD);
    const auto processes = storage::processes_of({::getpwnam("laptop")->pw_uid});
    EXPECT_FALSE(processes.empty());
    for (const storage::Process& each : processes)
        EXPECT_EQ(read_file(format("/proc/%d/oom_score_adj", each.id)), "20\n");
}

TEST_F(Sessions, LeaveRoomForOtherAddressesAndFitTheMemory) {
    std::vector<std::unique_ptr<FtpSession>> all;
    std::vector<size_t> got_in;
    for (in_addr_t from = INADDR_LOOPBACK; from < INADDR_LOOPBACK + 3; from++) {
        const size_t before = all.size();
        for (std::string said;;) {
            auto session = std::make_unique<FtpSession>(from);
            said = session->reply();
            if (!said.starts_with("220")) {
                EXPECT_TRUE(said.starts_with("421")) << said;
                break;
            }
            all.push_back(std::move(session));
        }
        got_in.push_back(all.size() - before);
    }
    EXPECT_EQ(got_in, (std::vector<size_t>{300, 300, 50}));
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
    const testing::TempFolder device;
    const std::string restoring = device.path + "/lost";
    auto restore = std::async(std::launch::async, [&] {
        return FtpService::session("laptop", PASSWORD,
                                   "set net:limit-rate 500000; get lost -o " + restoring);
    });
    for (const double end = steady_now() + 20; !exists(restoring) && steady_now() < end;)
        ::usleep(10'000);  // whoever signs in later is refused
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
