// Whatever people move, and whenever the power goes: each file is there once, and each job finds its
// folder. Longer with MOVES_FOR=3600 seconds; MOVES_SEED repeats a sequence.
#include <dirent.h>
#include <fcntl.h>
#include <sys/mount.h>

#include <map>
#include <random>
#include <thread>

#include "admin/fixture.h"
#include "core/db.h"
#include "platform/tree.h"
#include "storage/path_tokens.h"

namespace zarn::files {
namespace {

struct Moves : admin::Admin {
    const std::vector<std::string> disks{"datastore1", "datastore2"};
    std::minstd_rand random;
    std::map<std::string, int> files;  // names of each, by what it holds
    int made = 0;

    size_t pick(size_t below) { return random() % below; }
    std::string pick_folder() {  // an outer one
        const std::vector<std::string> all{"plain", "alice", "bob", "datastore1/a", "datastore2/b"};
        return all[pick(all.size())];
    }
    void make_file(const std::string& path, size_t size) {
        const std::string what = std::to_string(made++);
        make_folders(parent_path(at(path)));
        if (exists(at(path))) return;
        replace_file(at(path), what + "\n" + std::string(size, 'x'));
        files[what] = 1;
        const std::string second_name = path + " again";
        if (pick(8) == 0 && ::link(at(path).c_str(), at(second_name).c_str()) == 0) files[what]++;
    }
    void make_something() {
        const std::string name = format("%s/%d", pick_folder(), pick(9));
        if (pick(2)) return make_file(name, pick(2) << 24);  // often a name that is taken elsewhere
        if (exists(at(name))) return;
        for (size_t i = pick(300) + 1; i > 0; i--) make_file(format("%s/%d/%d", name, i % 3, i), i);
        make_file(name + "/job", 0);
        db([&](Db& d) {
            d.run("INSERT INTO jobs(id, owner, name, kind, output) VALUES(?, 'admin', '', '', ?)",
                  made - 1, name);
        });
    }
    void move_something(testing::Client client) {
        const std::string from = pick_folder();
        Values form{{"dest", storage::path_token(pick_folder())}};
        for (const Entry& entry : list_folder(at(from)))
            if (pick(3) == 0) form.add("srcs", storage::path_token(from + "/" + entry.name));
        std::thread moving([&] {
            try {
                client.post("/move", form);
            } catch (const std::exception&) {
                // The panel is killed meanwhile.
            }
        });
        const bool cut = pick(2);
        if (cut) {
            ::usleep(unsigned(pick(60'000)));
            panel.kill();
        }
        moving.join();
        if (!cut) return;
        const std::string late = at(disks[pick(2)]), away = panel.data + "/away";
        const bool is_late = pick(3) == 0;
        const auto bring = [&](const std::string& from, const std::string& to) {
            if (is_late && ::mount(from.c_str(), to.c_str(), "", MS_MOVE, "") != 0) throw_errno(to);
        };
        bring(late, away);
        panel.start();
        if (is_late) ::usleep(unsigned(pick(2'000'000)));
        bring(away, late);
    }
    // What is wrong, "" for nothing.
    std::string look() {
        std::map<std::string, int> found;
        std::string wrong;
        walk_tree(panel.storage, false, [&](const WalkEntry& entry) {
            if (is_hidden_name(entry.name)) wrong += format("%s is left. ", entry.path);
            if (entry.type != DT_REG) return true;
            try {
                const Fd file = entry.folder.open(std::string(entry.name), O_RDONLY);
                found[split(read_some(file.get(), 20), "\n")[0]]++;
            } catch (const OsError& error) {  // it is just going from its old place
                wrong += error.what();
            }
            return true;
        });
        for (const auto& [what, names] : files)
            if (found[what] != names) wrong += format("%s is there %d times. ", what, found[what]);
        db([&](Db& d) {
            for (const Row& job : d.all("SELECT id, output FROM jobs")) {
                const std::string file = at(job["output"].text() + "/job");
                if (!exists(file) || read_file(file) != job["id"].text() + "\n")
                    wrong += format("Job %s has lost its folder. ", job["id"].text());
            }
            if (d.one("SELECT 1 FROM folder_moves")) wrong += "A note is left. ";
        });
        return wrong;
    }
};

TEST_F(Moves, LoseNothingWheneverThePowerGoes) {
    const char *seconds = getenv("MOVES_FOR"), *seed = getenv("MOVES_SEED");
    const auto first = unsigned(seed ? std::stoul(seed) : std::random_device()());
    SCOPED_TRACE(format("MOVES_SEED=%d", first));
    random.seed(first);
    DB_FILE = panel.data + "/app.db";
    make_folders(panel.data + "/away");
    const std::string table = read_file(FSTAB);
    for (const std::string& disk : disks) {
        replace_file(FSTAB,
                     read_file(FSTAB) + "LABEL=" + disk + " " + at(disk) + " ext4 nofail 0 0\n");
        make_folders(at(disk));
        ASSERT_EQ(::mount(disk.c_str(), at(disk).c_str(), "tmpfs", 0, ""), 0);
    }
    for (const char* folder : {"plain", "datastore1/a", "datastore2/b"}) make_folders(at(folder));
    for (const double end = steady_now() + (seconds ? std::stod(seconds) : 10);
         steady_now() < end;) {
        make_something();
        move_something(admin);
        std::string wrong = look();
        for (const double late = steady_now() + 20; !wrong.empty() && steady_now() < late;) {
            ::usleep(10'000);
            wrong = look();
        }
        ASSERT_EQ(wrong, "") << made;
    }
    for (const std::string& disk : disks) ::umount2(at(disk).c_str(), MNT_DETACH);
    replace_file(FSTAB, table);
}

}  // namespace
}  // namespace zarn::files
