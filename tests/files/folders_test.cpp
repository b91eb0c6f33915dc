
#include <fcntl.h>
#include <linux/capability.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <atomic>
#include <future>
#include <thread>

#include "admin/fixture.h"
#include "core/db.h"
#include "platform/clock.h"
#include "storage/folders.h"
#include "storage/path_tokens.h"
#include "support/trouble.h"

namespace zarn::files {
namespace {

using storage::dest_folders;
using storage::path_token;
using testing::Client;

struct Folders : admin::Admin {
    std::string make(Client& client, const std::string& name, const std::string& base = "") {
        return client.said(
            client.post("/folders/create", {{"folder", name}, {"base", path_token(base)}}));
    }
    std::string rename(Client& client, const std::string& path, const std::string& name) {
        return client.said(
            client.post("/folders/rename", {{"path", path_token(path)}, {"newname", name}}));
    }
    std::string move(Client& client, const std::string& path, const std::string& to) {
        return client.said(
            client.post("/folders/move", {{"path", path_token(path)}, {"dest", path_token(to)}}));
    }
    std::string move_all(Client& client, const std::vector<std::string>& paths,
                         const std::string& to) {
        Values form{{"dest", path_token(to)}};
        for (const auto& path : paths) form.add("srcs", path_token(path));
        return client.said(client.post("/move", form));
    }
    static void add_job(const std::string& id, const std::string& output) {
        db([&](Db& d) {
            d.run("INSERT INTO jobs(id, owner, name, kind, output) VALUES(?, 'admin', '', '', ?)",
                  id, output);
        });
    }
    static std::string output_of(const std::string& id) {
        return db(
            [&](Db& d) { return (*d.one("SELECT output FROM jobs WHERE id = ?", id))[0].text(); });
    }
    static int64_t notes() {  // of moves that haven't ended
        return db([](Db& d) { return (*d.one("SELECT COUNT(*) FROM folder_moves"))[0].integer(); });
    }
    static void wait_for_moves() {
        for (const double end = steady_now() + 30; notes() && steady_now() < end;) ::usleep(10'000);
        EXPECT_EQ(notes(), 0);
    }
    // Their way to another disk takes a while.
    void make_many(const std::string& folder) {
        make_folders(at(folder));
        for (int i = 0; i < 20'000; i++)
            open_file(at(folder + "/") + std::to_string(i), O_CREAT | O_WRONLY);
    }
    // What many views of a page at once take of the panel's memory, in MB.
    int64_t memory_for(const std::string& page) {
        const auto peak = [] {
            const std::string id = trim(run({"pgrep", "-x", "zarnstorage"}).out);
            const std::string status = read_file("/proc/" + id + "/status");
            return *parse_int(split_words(status.substr(status.find("VmHWM:")))[1]) / 1024;
        };
        EXPECT_EQ(alice.get(page).status, 200);
        const int64_t before = peak();
        std::vector<std::future<int>> views;
        for (int i = 0; i < 16; i++)
            views.push_back(std::async(std::launch::async, [&, browser = alice]() mutable {
                return browser.get(page).status;
            }));
        for (auto& view : views) EXPECT_EQ(view.get(), 200);
        return peak() - before;
    }
};

TEST_F(Folders, OfManyFilesDontFillTheMemory) {
    make_many("alice/many");
    EXPECT_LT(memory_for("/browse/many"), 500);
}

// Forms list the folders that one can choose.
TEST_F(Folders, OfManyFoldersDontEither) {
    // Some disks take minutes to delete them.
    ASSERT_EQ(::mount("many", at("alice").c_str(), "tmpfs", 0, ""), 0);
    for (int i = 0; i < 40'000; i++)
        ASSERT_EQ(::mkdir(at(format("alice/%0250d", i)).c_str(), 0755), 0);
    admin.post("/settings", {{"form", "scheduler_feat"}, {"scheduler_enable", "on"}});
    run({"sleep", "2.1"});  // only then are they remembered
    EXPECT_LT(memory_for("/scheduler/new"), 200);
    ::umount2(at("alice").c_str(), MNT_DETACH);
}

TEST_F(Folders, FillNoHomePage) {
    const char* more = "These are the first 2000.";
    for (int i = 0; i < 1999; i++) make_folders(at(format("alice/%04d", i)));
    EXPECT_FALSE(alice.get("/").has(more));
    for (int i = 1999; i < 2100; i++) make_folders(at(format("alice/%04d", i)));
    const testing::Reply home = alice.get("/");
    EXPECT_TRUE(home.has(more) && home.has("/browse/1999\"") && !home.has("/browse/2000\""));
}

TEST_F(Folders, AreCreatedForTheirOwner) {
    add(alice, "laptop");
    EXPECT_EQ(make(alice, " new one ", "laptop"), "Folder 'new one' created.");
    EXPECT_FALSE(alice.refused);
    EXPECT_EQ(owner(at("alice/laptop/new one")), "laptop:tg-alice 750");
    EXPECT_EQ(make(admin, "datastore7"), "That name is reserved for storage datastores.");
    EXPECT_EQ(make(alice, "x", "../bob"), "Invalid folder path.");
    EXPECT_TRUE(alice.refused);
    // A folder that is there stays as it is: somebody may live in it.
    add(admin, "nas", "alice/x/nas");
    run({"chmod", "711", at("alice/x")});
    EXPECT_EQ(make(alice, "x"), "A file or folder with that name already exists here.");
    EXPECT_EQ(owner(at("alice/x")), "root:tg-alice 711");
    replace_file(at("alice/taken"), "");
    EXPECT_EQ(make(alice, "taken"), "Could not create folder: File exists");
    EXPECT_TRUE(alice.refused);
    // People stay on the page where they asked for it.
    EXPECT_EQ(alice.post("/folders/create", {{"folder", "x"}}).location(), "/");
    EXPECT_EQ(alice.post("/folders/create", {{"folder", "x"}, {"base", ""}}).location(),
              "/browse/");
}

TEST_F(Folders, MoveWithOwnersAndJobsFollowing) {
    add(alice, "laptop");
    make_folders(at("alice/a/deep"));
    make_folders(at("alice/ab"));
    replace_file(at("alice/a/file"), "x");
    Db d(panel.data + "/app.db");
    for (const auto& [id, owner, kind, output, script] :
         std::vector<std::array<std::string, 5>>{{"1", "alice", "inline", "a/deep", "a/file"},
                                                 {"2", "alice", "file", "ab", "a/file"},
                                                 {"3", "admin", "inline", "alice/a", ""},
                                                 {"4", "bob", "inline", "", ""}})
        d.run("INSERT INTO jobs(id, owner, name, kind, output, script) VALUES(?,?,?,?,?,?)", id,
              owner, id, kind, output, script);
    d.commit();

    EXPECT_EQ(move(alice, "a", "laptop"), "Folder 'a' moved. 3 scheduled job(s) updated.");
    EXPECT_FALSE(alice.refused);
    EXPECT_EQ(owner(at("alice/laptop/a/file")), "laptop:tg-alice 640");
    replace_file(at("alice/laptop/leaves"), "x");
    run({"chown", "laptop", at("alice/laptop/leaves")});
    move_all(alice, {"laptop/leaves"}, "ab");
    EXPECT_EQ(owner(at("alice/ab/leaves")), "root:tg-alice 640");
    make_folders(at("alice/late"));
    move_all(alice, {"late"}, "laptop");
    EXPECT_EQ(owner(at("alice/laptop/late")), "laptop:tg-alice 750");
    EXPECT_EQ(rename(alice, "laptop/a", "b"), "Folder renamed to 'b'. 3 scheduled job(s) updated.");
    EXPECT_FALSE(alice.refused);
    std::string places;
    for (const Row& row : d.all("SELECT output, script FROM jobs ORDER BY id"))
        places += row["output"].text() + "|" + row["script"].text() + " ";
    EXPECT_EQ(places, "laptop/b/deep|a/file ab|laptop/b/file alice/laptop/b| | ");
    EXPECT_EQ(move(admin, "alice/ab", "bob"), "Folder 'ab' moved.");
    EXPECT_EQ((*d.one("SELECT output FROM jobs WHERE id = '2'"))[0].text(), "ab")
        << "alice's jobs reach nobody else's folders";
}

TEST_F(Folders, MoveWithTheirUploadLinks) {
    make_folders(at("alice/in/photos"));
    make_folders(at("alice/in 2"));
    Db d(panel.data + "/app.db");
    for (const std::string folder : {"in/photos", "in 2"})
        d.run(
            "INSERT INTO upload_links(id, secret, emitter, target_dir, created, expires) "
            "VALUES(?1, ?1, 'alice', ?2, 0, 0)",
            folder, at("alice/" + folder));
    d.commit();
    const auto targets = [&] {
        std::string all;
        for (const Row& row : d.all("SELECT target_dir FROM upload_links ORDER BY id DESC"))
            all += row["target_dir"].text().substr(at("").size()) + "|";
        return all;
    };
    rename(alice, "in", "received");
    EXPECT_EQ(targets(), "alice/received/photos|alice/in 2|");
    move_all(alice, {"received"}, "in 2");
    EXPECT_EQ(targets(), "alice/in 2/received/photos|alice/in 2|");
    move(admin, "alice/in 2", "bob");
    EXPECT_EQ(targets(), "alice/in 2/received/photos|alice/in 2|")
        << "alice's links reach nobody else's folders";
}

TEST_F(Folders, AreFollowedOnceThereIsRoomToSaveIt) {
    DB_FILE = panel.data + "/app.db";
    make_folders(at("alice/in"));
    db([](Db& d) {
        d.run("INSERT INTO jobs(id, owner, name, kind, output) VALUES('1', 'alice', '', '', 'in')");
    });
    testing::make_read_only(panel.data);
    EXPECT_EQ(rename(alice, "in", "out"), "Folder renamed to 'out'.");
    ::umount2(panel.data.c_str(), MNT_DETACH);
    const auto output = [] {
        return db([](Db& d) { return (*d.one("SELECT output FROM jobs"))[0].text(); });
    };
    for (const double end = steady_now() + 30; output() != "out" && steady_now() < end;)
        ::usleep(100'000);
    EXPECT_EQ(output(), "out");
}

TEST_F(Folders, MoveToAnotherDiskAsTheyAre) {
    make_folders(at("alice/\xff"));
    replace_file(at("alice/\xff/file"), "x", 0604);
    run({"chown", "-R", "1234:4321", at("alice/\xff")});
    make_folders(at("datastore1"));
    ASSERT_TRUE(run({"mount", "-t", "tmpfs", "disk", at("datastore1")}).ok());
    EXPECT_EQ(move(admin, "alice/\xff", "datastore1"), "Folder '\ufffd' moved.");
    EXPECT_EQ(trim(run({"stat", "-c", "%u:%g %a", at("datastore1/\xff/file")}).out),
              "1234:4321 604");
    EXPECT_FALSE(exists(at("alice/\xff")));

    const std::string rest = " What is in use or can't be moved is still in the old place.";
    for (const char* name : {"one", "two"}) make_folders(at("alice") + "/" + name);
    const Fd first = open_file(at("alice/one/busy"), O_CREAT | O_WRONLY),
             second = open_file(at("alice/two/busy"), O_CREAT | O_WRONLY);
    EXPECT_EQ(move(admin, "alice/one", "datastore1"), "Folder 'one' moved." + rest);
    EXPECT_EQ(move_all(admin, {"alice/two"}, "datastore1"), "Moved 1 item(s)." + rest);
    EXPECT_TRUE(exists(at("alice/two/busy")));
    run({"umount", at("datastore1")});
}

// Much data takes longer than browsers wait, and people go on without an answer.
TEST_F(Folders, LoseNothingToWhoeverDoesntWaitForAMove) {
    make_folders(at("datastore1"));
    ASSERT_TRUE(run({"mount", "-t", "tmpfs", "disk", at("datastore1")}).ok());
    const auto files_in = [&](const std::string& folder) { return list_folder(at(folder)).size(); };
    const auto meanwhile = [&](const std::vector<std::string>& paths, const std::string& to,
                               const auto& work) {
        std::thread moving([&, client = admin]() mutable { move_all(client, paths, to); });
        while (files_in(to) == 0) ::usleep(100);
        work();
        moving.join();
    };
    const auto remove = [&](const std::string& folder) {
        admin.post("/folders/delete", {{"path", path_token(folder)}});
    };
    for (const char* name : {"alice/old", "alice/new"}) make_folders(at(name));
    replace_file(at("alice/old/large"), std::string(64 << 20, 'x'));
    meanwhile({"alice/old/large"}, "datastore1",
              [&] { move_all(admin, {"alice/old/large"}, "datastore1"); });
    EXPECT_EQ(files_in("datastore1"), 1u) << "it is there twice";
    remove_file(at("datastore1/large"));

    std::vector<std::string> there, back;
    for (int i = 0; i < 500; i++) {
        there.push_back(format("alice/old/%d", i));
        back.push_back(format("datastore1/%d", i));
        replace_file(at(there.back()), "x");
    }
    meanwhile(there, "datastore1", [&] { remove("alice/old"); });
    EXPECT_EQ(files_in("datastore1"), 500u);
    meanwhile(back, "alice/new", [&] {
        remove("alice/new");
        add(admin, "laptop", "alice/new");
    });
    EXPECT_EQ(files_in("alice/new"), 500u);
    EXPECT_EQ(run({"find", at("alice/new"), "!", "-user", "laptop"}).out, "")
        << "who lives there by now can't use it";
    run({"umount", at("datastore1")});
}

TEST_F(Folders, LeaveNoHalfCopyAfterAPowerCut) {
    make_folders(at("datastore1"));
    ASSERT_TRUE(run({"mount", "-t", "tmpfs", "disk", at("datastore1")}).ok());
    make_many("alice/many");
    make_folders(at("alice/late"));
    std::thread moving([&, client = admin]() mutable {
        try {
            move(client, "alice/many", "datastore1");
        } catch (const std::exception&) {
            // The panel is killed meanwhile.
        }
    });
    const auto left = [&] { return list_folder(at("datastore1")).size(); };
    while (left() == 0) ::usleep(1000);
    const testing::Reply deletion =
        admin.post("/folders/delete", {{"path", path_token("alice/many")}});
    const testing::Reply upload =
        alice.upload("/upload?xhr=1&base=" + path_token("many"), {{"late.txt", "x"}});
    const testing::Reply arrival =
        alice.post("/folders/move", {{"path", path_token("late")}, {"dest", path_token("many")}});
    panel.kill();
    moving.join();
    EXPECT_EQ(left(), 1u);
    panel.start();
    EXPECT_EQ(admin.said(deletion), storage::IS_GOING) << "the copy isn't whole yet";
    EXPECT_EQ(alice.said(arrival), storage::IS_GOING) << "it would arrive in the old place";
    EXPECT_TRUE(upload.has(storage::IS_GOING)) << upload.body;
    for (const double end = steady_now() + 30; left() && steady_now() < end;) ::usleep(10'000);
    EXPECT_EQ(left(), 0u);
    EXPECT_EQ(list_folder(at("alice/many")).size(), 20'000u);
    run({"umount", at("datastore1")});
}

TEST_F(Folders, ArriveWholeWhileSomebodyCallsTheProgramByHand) {
    make_folders(at("datastore1"));
    ASSERT_TRUE(run({"mount", "-t", "tmpfs", "disk", at("datastore1")}).ok());
    make_many("alice/many");
    std::thread moving([&, client = admin]() mutable { move(client, "alice/many", "datastore1"); });
    while (list_folder(at("datastore1")).empty()) ::usleep(1000);
    const RunResult second =
        run({"env", "QUENLO_DIR=" + panel.data, "ZARN_STORAGE_ROOT=" + panel.storage,
             format("ZARN_BIND_PORT=%d", panel.port), panel.program});
    EXPECT_EQ(second.err, format("zarnstorage: another panel uses %s\n", panel.data));
    moving.join();
    EXPECT_EQ(list_folder(at("datastore1/many")).size(), 20'000u);
    run({"umount", at("datastore1")});
}

// The power goes when a folder has just come to its new place, and its owner and the jobs that use it
// are still the old ones.
TEST_F(Folders, AreFollowedAfterAPowerCut) {
    DB_FILE = panel.data + "/app.db";
    make_folders(at("datastore1"));
    ASSERT_TRUE(run({"mount", "-t", "tmpfs", "disk", at("datastore1")}).ok());
    add(admin, "laptop", "alice/laptop");
    add(admin, "nas", "datastore1/nas");
    const std::string file = "alice/laptop/file", moved_file = "datastore1/nas/file";
    replace_file(at(file), "x");
    const std::string second_name = "alice/laptop/second name";
    ASSERT_EQ(::link(at(file).c_str(), at(second_name).c_str()), 0);
    const std::string refused = "alice/laptop/photos";  // another one is in its way
    for (const std::string& folder : {refused, std::string("datastore1/nas/photos")})
        make_folders(at(folder));
    add_job("refused", refused);
    for (const std::string name : {"one", "selected", "made anew"}) {
        const std::string source = "alice/laptop/" + name, target = "datastore1/nas/" + name;
        make_many(source);
        run({"chown", "-R", "laptop", at(source)});
        add_job(name, source);
        std::thread moving([&, client = admin]() mutable {
            try {
                name == "selected"
                    ? move_all(client, {file, second_name, refused, source}, "datastore1/nas")
                    : move(client, source, "datastore1/nas");
            } catch (const std::exception&) {
                // The panel is killed meanwhile.
            }
        });
        while (!exists(at(target))) ::usleep(100);
        panel.kill();
        moving.join();
        const auto is_handed_over = [&] { return owner(at(target)).starts_with("nas:"); };
        ASSERT_FALSE(is_handed_over()) << "the cut came too late";
        if (name == "selected") {  // as it is when the cut comes a moment earlier
            run({"chown", "laptop", at(moved_file)});
            run({"cp", "-a", at(moved_file), at(file)});
        }
        const bool made_anew = name == "made anew";  // by its device, once all of it had gone
        if (made_anew) {
            remove_tree(at(source));
            make_folders(at(source));
            replace_file(at(source + "/1"), "");
        }
        panel.start();
        wait_for_moves();
        EXPECT_TRUE(is_handed_over());
        EXPECT_TRUE(owner(at(target) + "/1").starts_with("nas:"));
        EXPECT_EQ(exists(at(source + "/1")), made_anew)
            << "what is left of it looks like the whole";
        EXPECT_EQ(list_folder(at(target)).size(), 20'000u);
        EXPECT_EQ(output_of(name), target);
        EXPECT_EQ(output_of("refused"), refused);
    }
    EXPECT_FALSE(exists(at(file)));
    EXPECT_TRUE(owner(at(moved_file)).starts_with("nas:"));
    run({"umount", at("datastore1")});
}

// Where a device finds its folder gone, it makes a new one. And most containers allow few marks on files.
TEST_F(Folders, AreFollowedWhateverCameInTheirPlace) {
    DB_FILE = panel.data + "/app.db";
    make_folders(at("datastore1"));
    ASSERT_TRUE(run({"mount", "-t", "tmpfs", "disk", at("datastore1")}).ok());
    add(admin, "laptop", "alice/laptop");
    add(admin, "nas", "alice/nas");
    add(admin, "office", "datastore1/office");
    const auto cut_a_move = [&](const std::string& name, const std::string& home) {
        const std::string source = "alice/laptop/" + name, target = home + "/" + name;
        make_many(source);
        run({"chown", "-R", "laptop", at(source)});
        add_job(name, source);
        std::thread moving([&, client = admin]() mutable {
            try {
                move(client, source, home);
            } catch (const std::exception&) {
                // The panel is killed meanwhile.
            }
        });
        while (!exists(at(target))) ::usleep(100);
        panel.kill();
        moving.join();
        EXPECT_TRUE(owner(at(target)).starts_with("laptop:")) << "the cut came too late";
        make_folders(at(source));
        replace_file(at(source + "/new"), "x");
        panel.start();
        wait_for_moves();
        EXPECT_TRUE(owner(at(target)).starts_with(base_name(home) + ":")) << name;
        EXPECT_EQ(output_of(name), target);
        EXPECT_EQ(list_folder(at(source)).size(), 1u) << "what is new";
    };
    cut_a_move("on the host", "alice/nas");
    std::thread([&] {
        ASSERT_EQ(::prctl(PR_CAPBSET_DROP, CAP_SYS_ADMIN, 0, 0, 0), 0);
        panel.kill();
        panel.start();
        cut_a_move("in a container", "alice/nas");
        cut_a_move("to another disk", "datastore1/office");
        panel.kill();
    }).join();
    run({"umount", at("datastore1")});
}

// The others may take hours, and people go on where the first one was.
TEST_F(Folders, ThatHaveArrivedLeaveTheirOldPlaceAloneWhileOthersMove) {
    DB_FILE = panel.data + "/app.db";
    make_folders(at("datastore1"));
    ASSERT_TRUE(run({"mount", "-t", "tmpfs", "disk", at("datastore1")}).ok());
    for (const std::string name : {"photos", "busy"}) {
        make_folders(at("alice/" + name));
        replace_file(at("alice/" + name + "/1"), "x");
    }
    const Fd in_use = open_file(at("alice/busy/2"), O_CREAT | O_WRONLY);  // stays
    std::vector<std::string> all{"alice/photos", "alice/busy"};
    for (int i = 0; i < 4; i++) make_many(all.emplace_back(format("alice/many%d", i)));
    std::thread moving([&, client = admin]() mutable {
        try {
            move_all(client, all, "datastore1");
        } catch (const std::exception&) {
            // The panel is killed meanwhile.
        }
    });
    while (!exists(at("datastore1/many0"))) ::usleep(100);
    make_folders(at("alice/photos"));
    add_job("new", "alice/photos");
    replace_file(at("alice/busy/1"), "x");  // its device stores it again
    EXPECT_FALSE(exists(at("datastore1/many3"))) << "the cut comes too late";
    panel.kill();
    moving.join();
    panel.start();
    wait_for_moves();
    EXPECT_EQ(output_of("new"), "alice/photos");
    EXPECT_TRUE(exists(at("alice/busy/1")));
    run({"umount", at("datastore1")});
}

TEST_F(Folders, KeepTheirOwnersWhenOnlyTheirNameWasChanging) {
    DB_FILE = panel.data + "/app.db";
    add(admin, "laptop", "alice/laptop");
    const std::string old_name = "alice/laptop/old", new_name = "alice/laptop/new";
    add_job("one", old_name);
    panel.kill();  // right after the change, which a former release began
    make_folders(at(new_name));
    run({"chown", "www-data", at(new_name)});
    ASSERT_EQ(::setxattr(at(new_name).c_str(), "trusted.zarn.move", "mark", 4, 0), 0);
    db([&](Db& d) {
        d.run("INSERT INTO folder_moves(source, target, mark) VALUES(?, ?, 'mark')", at(old_name),
              at(new_name));
    });
    panel.start();
    wait_for_moves();
    EXPECT_EQ(output_of("one"), new_name);
    EXPECT_TRUE(owner(at(new_name)).starts_with("www-data:")) << owner(at(new_name));
}

TEST_F(Folders, DontWaitForTheDisksOfOthersAfterAPowerCut) {
    DB_FILE = panel.data + "/app.db";
    const std::string table = read_file(FSTAB);
    replace_file(FSTAB, table + "LABEL=away " + at("datastore2") + " ext4 nofail 0 0\n");
    make_folders(at("alice/new"));
    ASSERT_EQ(::setxattr(at("alice/new").c_str(), "trusted.zarn.move", "2", 1, 0), 0);
    panel.kill();
    db([&](Db& d) {
        constexpr const char* NOTE =
            "INSERT INTO folder_moves(source, target, mark) VALUES(?, ?, ?)";
        d.run(NOTE, at("datastore2/old"), at("plain/old"), "1");
        d.run(NOTE, at("alice/old"), at("alice/new"), "2");
        d.run(
            "INSERT INTO jobs(id, owner, name, kind, output) "
            "VALUES('1', 'admin', '', '', 'alice/old')");
    });
    panel.start();
    std::string said = storage::IS_GOING;
    for (const double end = steady_now() + 15; said == storage::IS_GOING && steady_now() < end;)
        said = rename(alice, "new", "newer");
    EXPECT_EQ(said, "Folder renamed to 'newer'. 1 scheduled job(s) updated.");
    replace_file(FSTAB, table);
}

// The settings' disk is full when a move ends, and its note stays.
TEST_F(Folders, ThatCameLaterLoseNothingToAnOldMove) {
    DB_FILE = panel.data + "/app.db";
    make_folders(at("datastore1"));
    ASSERT_TRUE(run({"mount", "-t", "tmpfs", "disk", at("datastore1")}).ok());
    const auto script = [](const char* sql) { db([&](Db& d) { d.script(sql); }); };
    make_folders(at("alice/old/laptop"));
    replace_file(at("alice/old/laptop/backup"), "x");
    script("CREATE TRIGGER full BEFORE DELETE ON folder_moves BEGIN SELECT RAISE(FAIL, ''); END");
    EXPECT_EQ(move(admin, "alice/old", "datastore1"), "Folder 'old' moved.");
    EXPECT_EQ(notes(), 1);
    script("DROP TRIGGER full");
    wait_for_moves();

    add(admin, "laptop", "alice/old/laptop");
    replace_file(at("alice/old/laptop/backup"), "x");
    db([](Db& d) {
        d.run(
            "INSERT INTO jobs(id, owner, name, kind, output) "
            "VALUES('1', 'admin', '', '', 'alice/old')");
    });
    panel.kill();
    panel.start();
    wait_for_moves();
    EXPECT_TRUE(exists(at("alice/old/laptop/backup")));
    EXPECT_EQ(db([](Db& d) { return (*d.one("SELECT output FROM jobs"))[0].text(); }), "alice/old");
    run({"umount", at("datastore1")});
}

TEST_F(Folders, ThatOthersDependOnStay) {
    add(alice, "laptop", "backups/laptop");
    make_folders(at("alice/x/y"));
    make_folders(at("alice/backups/x"));
    EXPECT_EQ(rename(alice, "backups", "b"),
              "This folder holds the home of FTP account(s): laptop. Move those accounts first "
              "(otherwise their access would break).");
    EXPECT_EQ(rename(alice, "backups/laptop", "b"),
              "This is an FTP account's main folder — rename it by editing the account.");
    EXPECT_EQ(rename(admin, "alice", "b"),
              "This is a tenant's area — manage it from the Tenants page.");
    for (const char* name : {"b", "bob", "bob.vault"})  // he must not learn who else is there
        EXPECT_EQ(rename(alice, "", name),
                  "This is a tenant's area — manage it from the Tenants page.");
    EXPECT_EQ(move(alice, "x", "x/y"), "You can't move a folder into itself.");
    EXPECT_EQ(move(alice, "x", "backups"), "A folder named 'x' already exists there.");
    make_folders(at("plain"));
    EXPECT_EQ(move_all(admin, {"alice", "alice/backups", "alice/backups/laptop"}, "plain"),
              "Nothing moved — 3 item(s) could not be moved.");
    EXPECT_EQ(rename(admin, "plain", "alice.vault"), "Invalid folder name.");
    EXPECT_EQ(rename(admin, "plain", "datastore7"),
              "That name is reserved for storage datastores.");
}

TEST_F(Folders, AreMadeRenamedAndMovedByTheFormsOfThePages) {
    const auto send = [&](const char* page, const char* action, const Values& changes) {
        return alice.said(alice.submit(alice.get(page), action, changes));
    };
    EXPECT_EQ(send("/", "/folders/create", {{"folder", "a"}}), "Folder 'a' created.");
    EXPECT_EQ(send("/browse/a", "/folders/create", {{"folder", "b"}}), "Folder 'b' created.");
    EXPECT_EQ(send("/browse/a", "/folders/rename", {{"path", path_token("a/b")}, {"newname", "c"}}),
              "Folder renamed to 'c'.");
    EXPECT_EQ(send("/browse/a", "/folders/move", {{"path", path_token("a/c")}, {"dest", ""}}),
              "Folder 'c' moved.");
    EXPECT_TRUE(is_folder(at("alice/c")));
}

TEST_F(Folders, SelectionsMoveWithoutReplacing) {
    for (const char* name : {"alice/a.txt", "alice/in/a.txt", "alice/in/b.txt"}) {
        make_folders(parent_path(at(name)));
        replace_file(at(name), name);
    }
    make_folders(at("alice/folder"));
    EXPECT_EQ(move_all(alice, {"a.txt", "in/b.txt", "folder", "../bob", "missing"}, "in"),
              "Moved 2 item(s). 2 could not be moved.");
    EXPECT_EQ(read_file(at("alice/in/a.txt")), "alice/in/a.txt");
    EXPECT_EQ(read_file(at("alice/in/a (1).txt")), "alice/a.txt");
    EXPECT_EQ(move_all(alice, {}, "in"), "Everything selected is already in that folder.");
    EXPECT_EQ(move_all(alice, {"in"}, "in/folder"),
              "Nothing moved — 1 item(s) could not be moved.");
    const Values away{{"dest", path_token("bob")}, {"srcs", path_token("datastore1/x")}};
    EXPECT_TRUE(admin.follow(admin.post("/move", away)).has("Its disk is missing."));

    ASSERT_TRUE(run({"mount", "-t", "tmpfs", "-o", "size=64k", "disk", at("alice/in")}).ok());
    replace_file(at("alice/large"), std::string(1 << 20, 'x'));
    const testing::Reply full = alice.post(
        "/move", {{"dest", path_token("in")}, {"srcs", path_token("large")}, {"current", ""}});
    const std::string page = alice.follow(full).body;
    EXPECT_NE(page.find("Nothing moved — 1 item(s) could not be moved."), page.npos);
    EXPECT_NE(page.find("large: The disk is full"), page.npos);
    run({"umount", at("alice/in")});
}

// Else his backups would be suspended for what an administrator has brought.
TEST_F(Folders, ComeToATenantOnlyWithinHisQuota) {
    panel.kill();
    DB_FILE = panel.data + "/app.db";
    db([](Db& d) { d.run("UPDATE users SET quota_gb = 1 WHERE username = 'alice'"); });
    panel.start();
    for (const char* folder : {"plain/much", "plain/little", "alice/own"}) make_folders(at(folder));
    for (const char* file : {"plain/much/a", "plain/b", "alice/own/c"}) {
        replace_file(at(file), "");
        ASSERT_EQ(::truncate(at(file).c_str(), (1 << 30) - 12288), 0);
    }
    EXPECT_TRUE(move(admin, "plain/much", "alice").starts_with("Storage quota exceeded"));
    EXPECT_EQ(move_all(admin, {"plain/b", "plain/much", "plain/little"}, "alice"),
              "Moved 1 item(s). 2 could not be moved.");
    EXPECT_EQ(move(admin, "alice/own", "alice/little"), "Folder 'own' moved.") << "it was his";
    EXPECT_EQ(move(admin, "alice/little", "plain"), "Folder 'little' moved.");
    EXPECT_EQ(move(admin, "plain/much", "alice"), "Folder 'much' moved.");

    // All that is there isn't counted anew for each of them.
    EXPECT_EQ(move(admin, "alice/much", "plain"), "Folder 'much' moved.");
    for (const char* folder : {"alice/many", "alice/more"}) make_many(folder);
    std::vector<std::string> photos;
    for (int i = 0; i < 200; i++) {
        photos.push_back(format("plain/%d", i));
        i % 2 ? make_folders(at(photos.back())) : replace_file(at(photos.back()), "");
    }
    const double began = steady_now();
    EXPECT_EQ(move_all(admin, photos, "alice"), "Moved 200 item(s).");
    EXPECT_LT(steady_now() - began, 4);
}

TEST_F(Folders, TakeNobodysRoomTwiceWhileTheyArrive) {
    panel.kill();
    DB_FILE = panel.data + "/app.db";
    db([](Db& d) { d.run("UPDATE users SET quota_gb = 1 WHERE username = 'alice'"); });
    panel.start();
    make_folders(at("datastore1"));
    ASSERT_TRUE(run({"mount", "-t", "tmpfs", "disk", at("datastore1")}).ok());
    make_many("datastore1/much");
    replace_file(at("datastore1/much/large"), "");
    ASSERT_EQ(::truncate(at("datastore1/much/large").c_str(), 600 << 20), 0);
    std::atomic<bool> moves = true;
    std::thread moving([&, client = admin]() mutable {
        EXPECT_EQ(move(client, "datastore1/much", "alice"), "Folder 'much' moved.");
        moves = false;
    });
    int made = 0;
    std::string said = "Folder '0' created.";
    for (; moves && said == format("Folder '%d' created.", made);
         said = make(alice, std::to_string(made)))
        made++;
    moving.join();
    EXPECT_EQ(said, format("Folder '%d' created.", made));
    EXPECT_GT(made, 1);
    run({"umount", at("datastore1")});
}

TEST(FreeFolders, HoldNothingThatIsGoing) {
    const testing::TempFolder root;
    STORAGE_ROOT = root.path;
    for (const char* name : {"a/b/c", "a/bc", "to/b", "to/c", "to/.tmp-0"})
        make_folders(root / name);
    const storage::FreeFolder moving(root / "a/b", root / "to/b");
    for (const auto& [name, block] :
         std::vector<std::pair<std::string, std::string>>{{"a", "going"},
                                                          {"a/b", "going"},
                                                          {"a/b/c", "going"},
                                                          {"a/bc", ""},
                                                          {"to", "going"},
                                                          {"to/b", "going"},
                                                          {"to/c", ""},
                                                          {"to/.tmp-0", "going"}})
        EXPECT_EQ(storage::FreeFolder(root / name).block, block) << name;
    EXPECT_EQ(storage::FreeFolder(root / "to/c", root / "a/b/c").block, "going") << "it comes late";
}

// --- Choosing a destination ---

json_array destinations(const std::string& root) {
    Request request{{}};
    const RequestScope scope(request);
    return dest_folders(root);
}
std::string shown(const json_array& folders) {
    std::string text;
    for (const json& folder : folders)
        text += std::string(size_t(int_of(member(folder, "depth"))), '>') +
                text_of(member(folder, "name")) + " ";
    return text;
}

TEST(Destinations, AreAllFoldersInOrder) {
    const testing::TempFolder root;
    STORAGE_ROOT = root.path;
    for (const char* name :
         {"gamma", "alpha/lost+found", "alpha/z/deep", "alpha/b", "Beta", ".hidden", ".zarn-tmp"})
        make_folders(root / name);
    replace_file(root / "file", "");
    ASSERT_EQ(symlink("alpha", (root / "link").c_str()), 0);
    const json_array folders = destinations(root.path);
    EXPECT_EQ(shown(folders), "Home (top level) >.hidden >alpha >>b >>z >>>deep >Beta >gamma ");
    EXPECT_EQ(text_of(member(folders[5], "tok")), path_token("alpha/z/deep"));
    EXPECT_EQ(destinations(root / "missing").size(), 0u);
}

TEST(Destinations, ShowWhatChangedSinceTheLastLook) {
    const testing::TempFolder root;
    make_folders(root / "a");
    run({"sleep", "2.1"});  // only then is the folder remembered
    destinations(root.path);
    make_folders(root / "a/b");
    run({"touch", "-d", "2020-01-01", root / "a"});
    destinations(root.path);
    make_folders(root / "a/c");
    run({"touch", "-d", "2020-01-01", root / "a"});
    EXPECT_EQ(shown(destinations(root.path)), "Home (top level) >a >>b >>c ");
}

TEST(Destinations, EndAtTheMostThatAPageShows) {
    const testing::TempFolder root;
    for (int i = 0; i < 900; i++) make_folders(root / format("%03d/x", i));
    const json_array folders = destinations(root.path);
    ASSERT_EQ(folders.size(), 800u);
    EXPECT_EQ(text_of(member(folders[799], "name")), "399");
}

}  // namespace
}  // namespace zarn::files
