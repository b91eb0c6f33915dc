// From the feed's signed text to an exchanged program folder.
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "core/db.h"
#include "core/release.h"
#include "core/settings.h"
#include "platform/clock.h"
#include "support/trouble.h"
#include "update/checker.h"
#include "update/feed.h"
#include "update/installer.h"
#include "update/package.h"
#include "update/rollback_point.h"

namespace zarn::update {
namespace {

using namespace zarn::testing;

// Returns the message of what was thrown, or an empty string when the work went through, so both
// can be compared as text.
std::string failure_of(const std::function<void()>& work) {
    try {
        work();
        return "";
    } catch (const std::exception& error) {
        return error.what();
    }
}

TEST(SignedText, IsTheSameHoweverTheFeedWritesIt) {
    for (
        const auto& [sent, signed_text] : std::vector<std::pair<std::string, std::string>>{
            {R"( { "b" : [ 1 , {} , [] ] , "a" : { "z" : null , "_" : true , "Z" : false } , "sig" : "x" } )",
             R"({"a":{"Z":false,"_":true,"z":null},"b":[1,{},[]]})"},
            {R"({"n": [1e15, 1e16, 0.00001, 2.50, -0, -0.0, 123456789012345678901234567890]})",
             R"({"n":[1000000000000000.0,1e+16,1e-05,2.5,0,-0.0,123456789012345678901234567890]})"},
            {"{\"t\": \"\\u0041\\/\\\"],}: é😀\x7f\\n\", \"in\": {\"sig\": 1}}",
             R"({"in":{"sig":1},"t":"A/\"],}: \u00e9\ud83d\ude00\u007f\n"})"},
            {R"({"a": 1, "a": 2})", R"({"a":2})"}})
        EXPECT_EQ(canon_manifest_bytes(sent), signed_text);
}

TEST(SignedText, IsBelievedOnlyAsItWasSigned) {
    const std::string good = Feed::with_signature({{"version", "2.56"}, {"notes", "é"}});
    const json parsed = parse_json(good);
    // Changes one member and keeps the old signature, which then no longer fits unless the
    // signature itself was only written differently.
    const auto with = [&](const char* key, const json& value) {
        json_object other = parsed.get_object();
        other[key] = value;
        return dump_json(other);
    };
    const std::string signature = text_of(member(parsed, "sig"));
    EXPECT_TRUE(verify_update_manifest(good));
    // Line breaks inside the signature and behind it don't matter, as base64 is often wrapped at
    // 76 characters.
    EXPECT_TRUE(verify_update_manifest(
        with("sig", json(signature.substr(0, 76) + "\n" + signature.substr(76) + "\n"))));
    // Besides a changed member, an added one must be noticed as well: nobody may make a release
    // mandatory without signing it. Text that is no object, or no JSON at all, is refused without
    // throwing.
    for (const std::string& bad :
         {with("version", "2.57"), with("mandatory", true), with("sig", json(signature.substr(4))),
          with("sig", 5), with("sig", ""), std::string("[]"), std::string("{}"), std::string("{")})
        EXPECT_FALSE(verify_update_manifest(bad)) << bad;
}

// A program folder with one file, which tells its version.
class Updates : public ::testing::Test {
  protected:
    Updates() {
        init_db();
        // These settings belong to the process, and an earlier test may have left updates switched
        // off.
        UPDATE_DISABLED = false;
        // The program gets a folder inside the temporary one, because an update puts its .new,
        // .bak and .old folders beside it.
        INSTALL_DIR = folder / "program";
        CONFIG.update([](json_object& all) { all.clear(); });
        make_folders(INSTALL_DIR);
        replace_file(INSTALL_DIR + "/zarnstorage", "2.55");
    }
    // The marker's path is the same for each test, so one left behind would be found by the next.
    ~Updates() { remove_file(UPDATE_MARKER); }

    std::string installed() const { return read_file(INSTALL_DIR + "/zarnstorage"); }
    // The dot in the prefix leaves out the program folder itself. An empty result means that an
    // update has left nothing lying about.
    std::string beside() const {  // what else lies beside the program folder
        std::vector<std::string> names;
        for (const auto& entry : list_folder(real_path(folder.path)))
            if (entry.name.starts_with("program.")) names.push_back(entry.name);
        std::ranges::sort(names);
        return join(names, " ");
    }
    // A small but complete package: the program file that the installer insists on, and a folder
    // with a file in it.
    std::string release(const std::string& version) const {
        const TempFolder next;
        replace_file(next / "zarnstorage", version, 0755);
        make_folders(next / "static");
        replace_file(next / "static/logo", version);
        return packed(next.path);
    }

    const TempFolder folder;
    Feed feed;
};

TEST_F(Updates, AreFoundOnceADay) {
    // The notes are cut to 2000 characters. "mandatory" counts as true for any text that isn't
    // empty, even for "no".
    feed.announce("2.56", "package", {{"notes", std::string(5000, 'n')}, {"mandatory", "no"}});
    EXPECT_TRUE(update_check());
    EXPECT_TRUE(update_available());
    EXPECT_TRUE(update_mandatory());
    EXPECT_EQ(CONFIG.text("update_notes").size(), 2000u);

    feed.announce("2.57");
    EXPECT_TRUE(update_check());
    EXPECT_EQ(CONFIG.text("update_latest"), "2.56") << "asked again at once";
    // 90000 seconds are 25 hours. A last check that lies so far in the future can't be right
    // either, and waiting for that time to come would stop the checks for as long.
    for (const double offset : {-90000.0, 90000.0}) {  // a day has passed, or the clock was wrong
        feed.announce(offset < 0 ? "2.58" : "2.59");
        CONFIG.set("update_checked_at", now() + offset);
        EXPECT_TRUE(update_check());
        EXPECT_EQ(CONFIG.text("update_latest"), offset < 0 ? "2.58" : "2.59");
    }
    // 2.59 is newer but was announced without a package, so there is nothing to offer.
    EXPECT_FALSE(update_available()) << "without a package for this host";
    UPDATE_DISABLED = true;
    // The switch is stronger than a check asked for by hand.
    EXPECT_FALSE(update_check(true));
}

TEST_F(Updates, SurviveAFeedThatFails) {
    // Nothing has been announced yet, so the feed answers 404. With no good check so far, the days
    // count from the installation, and 0 days is still an answer, unlike no value.
    for (const int days : {0, 4}) {  // since the installation
        set_clock_ahead(days * 86400);
        EXPECT_FALSE(update_check());
        EXPECT_EQ(update_check_stale_days(), days);
    }
    set_clock_ahead(0);
    feed.announce("2.56", "package");
    ASSERT_TRUE(update_check(true));
    const std::string good = Feed::with_signature({{"version", "2.57"}});
    int failures = 0;
    // Each refusal adds one to the count of failures and leaves the earlier offer of 2.56
    // standing. A feed that breaks down can't take back what was already found.
    const auto refused = [&](const std::string& body, int status) {
        feed.serve("/version.json", body, status);
        EXPECT_FALSE(update_check(true)) << body.substr(0, 99);
        EXPECT_EQ(CONFIG.number("update_fail_count"), ++failures);
        EXPECT_TRUE(update_available());
    };
    // A sound manifest is refused for its status alone, and with 262144 spaces behind it for its
    // length alone. An unsigned one fails, and so does a signed one that names no version.
    refused(good, 404);
    refused("", 200);
    refused(R"({"version": "2.57"})", 200);
    refused(good + std::string(262144, ' '), 200);
    refused(Feed::with_signature({{"notes", "no version"}}), 200);
    CONFIG.set("update_applied_max", "2.58");  // somebody plays an old release to us
    refused(good, 200);
    EXPECT_EQ(update_check_stale_days(), 0);
    // Days are counted down to whole ones, so 2.5 gives 2.
    CONFIG.set("update_ok_at", now() - 2.5 * 86400);
    EXPECT_EQ(update_check_stale_days(), 2);
    // The highest version applied so far is itself accepted; only lower ones are refused. The
    // number of days remains until a check has really succeeded.
    CONFIG.set("update_applied_max", "2.57");
    EXPECT_FALSE(update_check_stale_days() == std::nullopt);
    EXPECT_TRUE(update_check(true));
    EXPECT_EQ(update_check_stale_days(), std::nullopt);
}

TEST_F(Updates, UnpackNothingFromABadPackage) {
    const TempFolder source;
    const std::string target = folder / "target";
    make_folders(target);
    // Writes the package to a spool, as a download would be, and returns the message with which
    // unpacking failed.
    const auto unpack = [&](const std::string& package) {
        Spool spool = new_spool(Folder(folder.path));
        spool.write(package);
        return failure_of([&] { safe_extract(spool, target); });
    };
    // Nine sound files come before the bad member. The target is still empty at the end, so the
    // members must have been looked through before the first one was written.
    std::vector<std::string> members;
    for (int i = 0; i < 9; i++) {
        members.push_back("file" + std::to_string(i));
        replace_file(source / members.back(), "x");
    }
    ASSERT_EQ(::symlink("file0", (source / "link").c_str()), 0);
    // tar stores the second name of a file it has already packed as a hard link, which is why
    // file0 has to be among the members.
    ASSERT_EQ(::link((source / "file0").c_str(), (source / "second").c_str()), 0);
    ASSERT_EQ(::mkfifo((source / "pipe").c_str(), 0600), 0);
    for (const std::string name : {"link", "second", "pipe"}) {
        auto ten = members;
        ten.push_back(name);
        EXPECT_EQ(unpack(packed(source.path, {}, ten)), "unsafe tar member: " + name);
    }
    // The last file is renamed inside the archive. "a/../../x" begins harmlessly and leaves the
    // target only when it is worked out.
    for (const std::string name : {"../x", "/etc/x", "a/../../x"})
        EXPECT_EQ(unpack(packed(source.path, {"--transform", "s,^file8$," + name + ","}, members)),
                  "tar path escapes dest: " + name);
    const std::string whole = packed(source.path, {}, members);
    EXPECT_NE(unpack(whole.substr(0, whole.size() / 2)), "");
    EXPECT_NE(unpack("no archive at all"), "");
    EXPECT_TRUE(list_folder(real_path(target)).empty());

    // 2 MiB can't fit on a disk of 1 MiB. The failed write must come out as an error and not as a
    // shortened file.
    replace_file(source / "large", std::string(2 << 20, 'x'));
    ASSERT_EQ(::mount("disk", target.c_str(), "tmpfs", 0, "size=1m"), 0);
    EXPECT_NE(unpack(packed(source.path, {}, {"large"})), "") << "only half of it has room";
    ASSERT_EQ(::umount(target.c_str()), 0);
}

TEST_F(Updates, StopAPackageThatWouldFillTheDisk) {
    const TestServer endless([](Connection& client) {
        while (!client.line().empty()) continue;
        // Without a Content-Length the size isn't known beforehand, so the limit has to be applied
        // to the bytes as they arrive. The server would send 401 MiB.
        client.write("HTTP/1.1 200 X\r\n\r\n");
        const std::string piece(1 << 20, 'x');
        for (int i = 0; i <= 400; i++) client.write(piece);
    });
    const std::string url = format("http://127.0.0.1:%d/", endless.port());
    EXPECT_EQ(failure_of([&] { download_package(url, [](uint64_t) {}); }),
              "package exceeds size cap");
}

TEST_F(Updates, GiveFilesToWhoHasTheirOwnersName) {
    const TempFolder source;
    const std::string target = folder / "target";
    make_folders(target);
    make_folders(source / "deploy");
    replace_file(source / "deploy/tool", "x", 0751);
    // Packs the folder under another owner's name, unpacks it over the last result and returns the
    // owner it got. Permissions must be kept exactly, and the group must follow the same rule as
    // the user.
    const auto owner_after = [&](const std::string& owner) {
        Spool spool = new_spool(Folder(folder.path));
        spool.write(packed(source.path, {"--owner=" + owner, "--group=" + owner}));
        safe_extract(spool, target);
        const auto status = stat_of(target + "/deploy/tool").value();
        EXPECT_EQ(status.st_mode & 07777, 0751u);
        EXPECT_EQ(status.st_uid == 0, status.st_gid == 0);
        return status.st_uid;
    };
    // The number in the archive is 1000 both times and decides nothing. A name unknown on this
    // host gives root, and "backup" gives the number that this host has for it.
    EXPECT_EQ(owner_after("somebody:1000"), 0u) << "1000 may be a customer here";
    EXPECT_EQ(owner_after("backup:1000"), 34u);
}

TEST_F(Updates, InstallWholeOrNotAtAll) {
    const std::string good = release("2.56");
    // Tries an update that must fail and checks that nothing is left of it: the old program is in
    // place, no folder lies beside it and there is no marker. The message is returned for the
    // caller to judge.
    const auto fails = [&] {
        do_self_update();
        const Progress now = update_progress();
        EXPECT_EQ(now.state, "error");
        EXPECT_EQ(installed(), "2.55");
        EXPECT_EQ(beside(), "");
        EXPECT_FALSE(exists(UPDATE_MARKER));
        return now.error;
    };
    UPDATE_DISABLED = true;
    EXPECT_EQ(fails(), "updates disabled on this box");
    UPDATE_DISABLED = false;
    // An older or equal version is not an error. The attempt ends with a step that says so.
    for (const char* version : {"2.54", "2.55"}) {
        feed.announce(version, good);
        do_self_update();
        EXPECT_EQ(update_progress().step, "Already up to date");
    }
    feed.announce("2.56");
    EXPECT_EQ(fails(), "no package for this install type");
    feed.announce("2.56", good);
    // The manifest still has the hash of the unchanged package, so one byte more is enough to be
    // refused.
    feed.serve("/package", good + "x");
    EXPECT_TRUE(fails().starts_with("sha256 mismatch (got "));
    feed.serve("/package", "", 404);
    EXPECT_NE(fails().find("404"), std::string::npos);
    const TempFolder other;
    replace_file(other / "app", "x");
    feed.announce("2.56", packed(other.path));
    EXPECT_EQ(fails(), "package missing zarnstorage");
    feed.announce("2.56", good);
    const std::string marker = UPDATE_MARKER;
    // The marker can't be written because its folder doesn't exist. The update has to stop and
    // leave the old program in place, since a rollback needs the marker.
    UPDATE_MARKER = folder / "missing/marker";  // nobody could take this update back
    fails();
    UPDATE_MARKER = marker;
    const std::string& program = INSTALL_DIR;
    // A checkout is somebody's working copy. It is removed again below, or it would stop the
    // updates that follow.
    make_folders(program + "/.git");
    EXPECT_EQ(fails(), "refusing to overwrite a git checkout (" + program + ")");
    remove_tree(real_path(program + "/.git"));
    // Binding the folder onto itself makes it a mount point, which can't be renamed.
    ASSERT_EQ(::mount(program.c_str(), program.c_str(), "", MS_BIND, ""), 0);
    fails();  // nothing can take the place of a mounted disk
    ASSERT_EQ(::umount(program.c_str()), 0);
    make_folders(folder / "answers");
    // This systemctl refuses with a message, so the update gets as far as the restart and no
    // further.
    replace_file(folder / "answers/systemctl", "#!/bin/sh\necho it is masked >&2\nexit 1", 0755);
    ::setenv("ZARN_ANSWERS", (folder / "answers").c_str(), 1);
    // Leftovers of earlier updates must be replaced as a whole. If the new files were only added
    // to them, the folder "of" would turn up in the program.
    make_folders(program + ".bak/of/an/earlier/update");
    make_folders(program + ".new/of/a/cut/one");
    std::atomic<bool> missing = false;
    {
        // Watches the program folder without a pause during the update. The thread is stopped and
        // joined at the closing brace, before the result is read.
        const std::jthread looking([&](const std::stop_token& end) {
            while (!end.stop_requested())
                if (!exists(program)) missing = true;
        });
        do_self_update();
    }
    EXPECT_FALSE(missing) << "a power cut may leave no program";
    EXPECT_EQ(update_progress().state, "restarting") << update_progress().error;
    EXPECT_EQ(installed(), "2.56");
    EXPECT_EQ(read_file(INSTALL_DIR + ".bak/zarnstorage"), "2.55");
    EXPECT_EQ(beside(), "program.bak");
    EXPECT_FALSE(exists(program + "/of"));
    // These are the paths and the version that the watchdog reads when it puts the old build back.
    const json written = parse_json(read_file(UPDATE_MARKER));
    EXPECT_EQ(text_of(member(written, "old")), INSTALL_DIR + ".bak");
    EXPECT_EQ(text_of(member(written, "new")), INSTALL_DIR);
    EXPECT_EQ(text_of(member(written, "version")), "2.56");
    feed.announce("2.57", good);
    do_self_update();  // waits for its restart: nothing more happens here
    EXPECT_EQ(update_progress().target, "2.56");

    // The program that still runs is the one to go back to, however often somebody tries again.
    for (int tries = 0; tries < 2; tries++) {
        // The refused restart is reported some time after the installation returns, so this waits
        // for the state to change, for at most 20 seconds.
        const double end = steady_now() + 20;
        while (update_progress().state == "restarting" && steady_now() < end) ::usleep(20'000);
        EXPECT_EQ(update_progress().error,
                  "v2.56 is installed, but the service doesn't restart: it is masked");
        // Trying again must not save the installed 2.56 as the backup: it has never run, and 2.55
        // would be lost. In the second round the message still names v2.56, although the feed
        // offers 2.57 by then.
        do_self_update();
        EXPECT_EQ(update_progress().state, "restarting");
        EXPECT_EQ(read_file(INSTALL_DIR + ".bak/zarnstorage"), "2.55");
    }
}

// Wherever the power goes: a whole program is in place, and a new one can be taken back.
TEST_F(Updates, SurviveAPowerCutAtAnyStep) {
    ASSERT_EQ(::mount("disk", folder.path.c_str(), "tmpfs", 0, ""), 0);
    // Both files hold the version, so a folder put together from two builds can be told from a
    // whole one.
    const auto fill = [&](const std::string& place, const char* version) {
        make_folders(place);
        for (const char* file : {"/zarnstorage", "/logo"}) replace_file(place + file, version);
    };
    // Gives "none" without a folder, the version when both files agree, and "a mixture" otherwise.
    const auto version_at = [&](const std::string& place) -> std::string {
        if (!is_folder(place)) return "none";
        const std::string version = read_file(place + "/zarnstorage");
        return read_file(place + "/logo") == version ? version : "a mixture";
    };
    // Each round cuts the installation short one call later than the last. The loop ends when the
    // number lies beyond the last call and the work runs through.
    int call = 0, replaced = 0;
    for (bool cut = true; cut; call++) {
        // Each round starts from the same three folders, whatever the last cut left behind.
        for (const char* place : {"", ".bak", ".new", ".old"})
            remove_tree(real_path(INSTALL_DIR + place));
        fill(INSTALL_DIR, "2.55");
        fill(INSTALL_DIR + ".bak", "2.54");
        fill(INSTALL_DIR + ".new", "2.56");
        cut = cut_short(call, [&] { install_release(INSTALL_DIR + ".new", "2.56"); });
        const std::string now = version_at(INSTALL_DIR), before = version_at(INSTALL_DIR + ".bak");
        // Only two outcomes are allowed. With the new program in place, a whole 2.55 must lie in
        // .bak and the marker must exist. Otherwise 2.55 is still in place, and .bak may be absent
        // but not mixed.
        if (now == "2.56") {
            replaced++;
            EXPECT_EQ(before, "2.55") << call;
            EXPECT_TRUE(exists(UPDATE_MARKER)) << call;
        } else {
            EXPECT_EQ(now, "2.55") << call;
            EXPECT_NE(before, "a mixture") << call;
        }
        ::unlink(UPDATE_MARKER.c_str());
    }
    // The final round, which isn't cut, counts once. A second one proves that a cut after the
    // exchange was tried too.
    EXPECT_GT(replaced, 1);  // it was cut behind the exchange, too
    ASSERT_EQ(::umount(folder.path.c_str()), 0);
}

TEST_F(Updates, CanBeTakenBackUntilThePanelAnswers) {
    const auto install = [&](const std::string& version) {
        make_folders(INSTALL_DIR + ".new");
        replace_file(INSTALL_DIR + ".new/zarnstorage", version);
        install_release(INSTALL_DIR + ".new", version);
    };
    BIND_PORT = parse_int(split(split(feed.url("/"), ":")[2], "/")[0]).value();
    feed.serve("/healthz", "");
    install(APP_VERSION);
    // The health page answers, yet starting up alone must not delete the way back.
    update_finalize_boot();
    ::usleep(300'000);
    EXPECT_EQ(beside(), "program.bak") << "the boot repairs may still bring it down";
    feed.serve("/healthz", "", 503);
    std::atomic<bool> done = false;
    // finalize_update doesn't return while the page says 503, so it needs a thread of its own. The
    // test then lets it go on by serving 200.
    std::thread finishing([&] {
        finalize_update();
        done = true;
    });
    ::usleep(300'000);
    EXPECT_FALSE(done);
    EXPECT_EQ(beside(), "program.bak");
    EXPECT_TRUE(exists(UPDATE_MARKER));
    feed.serve("/healthz", "");
    // The folders may be looked at only after this, when the work has certainly ended.
    finishing.join();
    EXPECT_EQ(beside(), "");
    EXPECT_FALSE(exists(UPDATE_MARKER));
    const auto floor = db([](Db& d) {
        return d.one("SELECT value FROM settings WHERE key = 'update_applied_max'")
            .value()[0]
            .text();
    });
    // Settings are stored as JSON, so the version stands in quotes.
    EXPECT_EQ(floor, format("\"%s\"", APP_VERSION));
    // The highest version ever applied must not sink when an older one is installed, or releases
    // between the two would be accepted again.
    CONFIG.set("update_applied_max", "2.98");  // before somebody went back to this version
    install(APP_VERSION);
    const std::string stuck = folder / "program.bak/stuck";
    make_folders(stuck);
    // A mounted disk inside the backup keeps it from being deleted completely. It must therefore
    // be renamed to .old first, where no rollback looks for it. The mount moves along with the
    // folder, hence the other path when it is unmounted.
    ASSERT_EQ(::mount("disk", stuck.c_str(), "tmpfs", 0, ""), 0);
    finalize_update();
    EXPECT_EQ(CONFIG.text("update_applied_max"), "2.98");
    EXPECT_EQ(beside(), "program.old") << "the watchdog may put half a program back";
    ASSERT_EQ(::umount((folder / "program.old/stuck").c_str()), 0);

    install("2.99");
    // The marker names 2.99 and this process is another version, so it must not confirm that
    // update or delete its backup.
    finalize_update();  // that one is another process's
    EXPECT_EQ(beside(), "program.bak");
    update_finalize_boot();  // this version runs again: it was taken back
    EXPECT_FALSE(exists(UPDATE_MARKER));
    EXPECT_EQ(beside(), "program.bak");
    // A marker that can't be understood is left where it is, and neither call may throw because of
    // it.
    for (const char* broken : {"", "{", "[1]"}) {
        replace_file(UPDATE_MARKER, broken);
        update_finalize_boot();
        finalize_update();
        EXPECT_TRUE(exists(UPDATE_MARKER));
    }
}

}  // namespace
}  // namespace zarn::update
