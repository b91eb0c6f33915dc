// Whole runs, in namespaces that stand in for the service manager's sandbox
// (scripts/stand-in-unit).
#include "scheduler/run.h"
#include "scheduler/job_form.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/statvfs.h>

#include <future>
#include <thread>

#include "core/constants.h"
#include "core/settings.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/process.h"
#include "platform/text.h"
#include "scheduler/failure_mail.h"
#include "scheduler/loop.h"
#include "scheduler/running.h"
#include "scheduler/runs.h"
#include "scheduler/schedule.h"
#include "scheduler/units.h"
#include "storage/groups.h"
#include "storage/owners.h"
#include "storage/quota.h"
#include "support/mail_server.h"
#include "support/trouble.h"

namespace zarn::scheduler {
namespace {

// Paths in these tests are given relative to the storage root, so "alice/a" is file a in alice's
// home.
std::string at(const std::string& path) {
    return join_path(STORAGE_ROOT, path);
}
// Gives user, group and octal mode in one string to compare, such as "alice-nas:ftpbackup 750".
// The line end that stat prints is trimmed off.
std::string owner(const std::string& path) {
    return trim(run({"stat", "-c", "%U:%G %a", at(path)}).out);
}

// How long the host has been up, as the panel reads it. A machine that booted just now tests alike.
constexpr const char* UPTIME = "/dev/shm/uptime";
// Truncates and rewrites the same file. The bind mount on /proc/uptime holds on to this inode, so
// a new file moved to this path would not be seen through it.
void set_uptime(int seconds) {
    write_all(open_file(UPTIME, O_WRONLY | O_CREAT | O_TRUNC).get(),
              format("%d.25 9.00\n", seconds));
}

// Runs once before the first test. 1000 seconds is past the time for which the scheduler holds
// back after a boot; tests that need a young host call set_uptime(60) and have to set it back.
struct Uptime : ::testing::Environment {
    void SetUp() override {
        set_uptime(1000);
        ASSERT_EQ(::mount(UPTIME, "/proc/uptime", nullptr, MS_BIND, nullptr), 0);
    }
};
// The variable exists only so that the call happens while statics are initialised, before the
// tests run. GoogleTest owns the object and deletes it.
const auto* const uptime = ::testing::AddGlobalTestEnvironment(new Uptime);

// Each test begins with an empty storage root but for two homes, with no jobs or recorded runs,
// and with the settings below. System accounts, mounts, /etc/fstab and the uptime are not reset
// here: a test that changes them has to undo it itself.
struct Runs : ::testing::Test {
    static void SetUpTestSuite() { init_db(); }
    void SetUp() override {
        remove_tree(STORAGE_ROOT);
        make_folders(at("alice"));
        make_folders(at("bob"));
        replace_file(at("bob/private.txt"), "bob's");
        db([](Db& d) { d.script("DELETE FROM jobs; DELETE FROM job_runs"); });
        CONFIG.update([](json_object& all) {
            // Assigns the whole object, so whatever an earlier test set, such as another timeout
            // or mail server, is gone. Alice has a quota of 1 GB; bob and root1 have none, and
            // many expectations rest on that difference.
            all = {{"scheduler_enabled", true},
                   {"job_timeout_s", 30},
                   {"web_users",
                    {{"root1", {{"role", "admin"}}},
                     {"alice", {{"role", "tenant"}, {"quota_gb", 1}, {"email", "a@b.example"}}},
                     {"bob", {{"role", "tenant"}, {"email", "b@b.example"}}}}}};
        });
    }

    // Stores a job and returns it with its id. The counter is never reset, so ids don't recur
    // within one process even though the tables are emptied between tests. Script and interp are
    // overwritten whatever the given job holds; for a job of kind "file" the script is the path.
    static Job add(const std::string& script, Job job = {}) {
        static int count = 0;
        job.id = format("job%d", ++count);
        if (job.owner.empty()) job.owner = "alice";
        if (job.name.empty()) job.name = job.id;
        job.script = script;
        job.interp = "sh";
        job_add(job);
        return job;
    }
    // Runs a job to its end on the calling thread. The slot is taken first, as run_job expects,
    // and must be free again afterwards. The newest run comes first in job_runs, so runs[0] is
    // this one; a run that left no record gives an empty JobRun.
    static JobRun start(const Job& job) {
        EXPECT_EQ(take_slot(job), Slot::taken);
        run_job(job, Trigger::manual);
        EXPECT_FALSE(is_running(job.id));
        const auto runs = job_runs(job.id);
        return runs.empty() ? JobRun{} : runs[0];
    }
    static JobRun start(const std::string& script, Job job = {}) { return start(add(script, job)); }
    // Returns once the script is really under way. The slot is taken before the thread starts, so
    // the caller can count on it being held. The script must create a file named begun in its
    // state folder, else the loop below never ends. The future comes from std::async and blocks
    // when destroyed, so a test should end the run before it leaves.
    static std::future<void> start_beside(const Job& job) {
        EXPECT_EQ(take_slot(job), Slot::taken);
        auto done = std::async(std::launch::async, [job] { run_job(job, Trigger::manual); });
        // A running unit alone isn't enough: its script may not have reached its first command
        // yet. The file shows that it has.
        while (running_units().empty() ||
               run({"find", owner_job_dir(job.owner), "-name", "begun"}).out.empty())
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
        return done;
    }
};
// Makes the file that start_beside waits for, then sleeps for longer than the 30 seconds that the
// settings allow. Tests end it with stop_run, or by deleting or barring its owner's runs.
constexpr const char* LONG = "touch $STATE_DIR/begun; sleep 60";

TEST_F(Runs, DeliverWhatAPastedScriptMakes) {
    // The lines end in CRLF. A shell would take the carriage return as part of the last word and
    // make a file called "report.txt\r", so the exact names and contents below show that it has
    // been dropped. The links and the pipe are made only to be left out of the delivery.
    const std::string script =
        "set -e\r\nmkdir -p a/b\r\necho one >report.txt\r\necho two >a/b/.hidden\r\n"
        "ln -s /etc/passwd link\r\nln -s / root\r\nmkfifo pipe\r\n"
        "echo \"$JOB_NAME $OUTPUT_DIR $(pwd) $HOME\"\r\necho x >>$STATE_DIR/count\r\n"
        "wc -l <$STATE_DIR/count >&2\r\n";
    const Job job = add(script, {.name = "Daily report", .output = "new/reports"});
    JobRun result = start(job);
    EXPECT_EQ(result.status, "ok") << result.err;
    EXPECT_EQ(result.err, "1\n");
    // The first line shows what the script sees: its name, the output folder, which is also where
    // it starts, and its home. The scheduler appends its own note after an empty line.
    EXPECT_TRUE(
        result.out.starts_with("Daily report /output /output /work\n\n[scheduler] "
                               "transferred to new/reports: "))
        << result.out;
    EXPECT_EQ(read_file(at("alice/new/reports/report.txt")), "one\n");
    EXPECT_EQ(read_file(at("alice/new/reports/a/b/.hidden")), "two\n");
    // Looks at the name itself and not at what a link leads to, so a delivered link would be found
    // even if its target were missing.
    for (const char* other : {"link", "root", "pipe"})
        EXPECT_FALSE(lstat_of(at(std::string("alice/new/reports/") + other))) << other;

    // The same script again. Without replace_same the report that is already there keeps its name
    // and the new one becomes "report (1).txt".
    result = start(job);
    EXPECT_EQ(result.err, "2\n") << "the state stays from run to run";
    EXPECT_EQ(read_file(at("alice/new/reports/report (1).txt")), "one\n");
    EXPECT_EQ(list_folder(owner_job_dir("alice")).size(), 1u) << "only the state is left";

    // With replace_same a file of the same name is replaced. Two things in the way are special: a
    // folder is kept, so the file becomes "folder (1)", and a link is itself replaced. Were the
    // link followed, the text would land in bob/private.txt, which the last check rules out.
    Job replacing{.output = "new/reports", .replace_same = true};
    make_folders(at("alice/new/reports/folder"));
    ::symlink("../../../bob/private.txt", at("alice/new/reports/linked").c_str());
    result = start("echo new >report.txt; echo new >linked; echo new >folder", replacing);
    EXPECT_EQ(result.status, "ok") << result.err;
    EXPECT_EQ(read_file(at("alice/new/reports/report.txt")), "new\n");
    EXPECT_EQ(read_file(at("alice/new/reports/linked")), "new\n");
    EXPECT_EQ(read_file(at("alice/new/reports/folder (1)")), "new\n");
    EXPECT_EQ(read_file(at("bob/private.txt")), "bob's");
}

// The power may go at any of them.
TEST_F(Runs, KeepTheirStateAtEveryMoment) {
    // The first run makes the state folder, so the watch starts only after it. From then on the
    // name must exist at each look, also while a finished run's state takes the place of the old
    // one. The count is read only after the thread has been joined.
    const Job job = add("date >$STATE_DIR/when");
    start(job);
    std::atomic<bool> done = false;
    int missing = 0;
    std::thread look([&] {
        while (!done) missing += !lstat_of(job_state_dir("alice", job.id));
    });
    for (int i = 0; i < 3; i++) start(job);
    done = true;
    look.join();
    EXPECT_EQ(missing, 0);
}

// Opening /dev/stdout with > asks for truncation, and tee does the same with /dev/stderr. What was
// printed before must survive: "first" and "oh" still stand before "last".
TEST_F(Runs, CanOpenTheirOutputsButNotEmptyThem) {
    const JobRun result =
        start("echo first; echo oh | tee /dev/stderr; echo >/dev/stdout last; echo no >&2");
    EXPECT_EQ(result.status, "ok");
    EXPECT_EQ(result.out, "first\noh\nlast\n");
    EXPECT_EQ(result.err, "oh\nno\n");
}

TEST_F(Runs, DeliverToTheAccountThatOwnsTheFolder) {
    make_folders(at("alice/nas"));
    // The account's home is alice/nas, which makes it the owner of what is delivered below that
    // folder. -M keeps useradd from making the home, which exists already.
    ASSERT_TRUE(
        run({"useradd", "-M", "-d", at("alice/nas"), "-g", storage::FTP_GROUP, "alice-nas"}).ok());
    storage::userlist_add("alice-nas");
    // Earlier versions gave the account the folders in which root works.
    const std::string work = owner_job_dir("alice");
    make_folders(join_path(work, "state"));
    run({"chown", "-R", "alice-nas", work});
    // The script itself runs as vovirud, not as the FTP account; only the delivered files change
    // hands. Before that the run has to take back the work folders from the account, as the next
    // check shows.
    const JobRun result =
        start("id -un; mkdir sub; echo 1 >sub/a; echo 1 >$STATE_DIR/a", {.output = "nas/daily"});
    for (const std::string& folder : {work, join_path(work, "state")})
        EXPECT_EQ(trim(run({"stat", "-c", "%U %a", folder}).out), "root 700");
    EXPECT_TRUE(result.out.starts_with("vovirud\n")) << result.out << result.err;
    EXPECT_EQ(owner("alice/nas/daily/sub"), "alice-nas:ftpbackup 750");
    EXPECT_EQ(owner("alice/nas/daily/sub/a"), "alice-nas:ftpbackup 640");
    // And it could put links there.
    remove_tree(join_path(work, "state"));
    ::symlink(at("bob").c_str(), join_path(work, "state").c_str());
    // The state folder is now a link into bob's home. The run must refuse it and not change owner
    // or mode of what the link leads to, nor put anything beside the one file that bob has.
    const std::string before = owner("bob");
    EXPECT_EQ(start("true").status, "error");
    EXPECT_EQ(owner("bob"), before);
    EXPECT_EQ(list_folder(at("bob")).size(), 1u);
    remove_file(join_path(work, "state"));
    // The account lives in the system and not in the storage root, so the next SetUp would not
    // remove it.
    storage::userlist_remove("alice-nas");
    run({"userdel", "alice-nas"});
}

TEST_F(Runs, SeeNothingOfOthers) {
    // Bob's run gives the other one something that it could see, and it occupies the first
    // account, so alice's script has to run as vovirud2.
    const Job other = add(LONG, {.owner = "bob"});
    const auto running = start_beside(other);
    const JobRun result = start(
        format("ls -A %s %s %s 2>/dev/null; cat /etc/passwd; ls -A /run /dev/shm; touch /tmp/a "
               "/var/tmp/b; ls $TEMP_DIR; touch /etc/x /script/x 2>/dev/null || echo kept",
               STORAGE_ROOT, DATA_DIR, INSTALL_DIR));
    stop_run(other.id, "the test is over");
    running.wait();
    // Given several folders, ls prints a heading for each one it can list. Only the storage root
    // may have one, with nothing below it. With that heading removed the output must start with
    // the passwd file, so a listing of the data or install folder would push root out of the first
    // line.
    const auto lines = split(replace_all(result.out, STORAGE_ROOT + ":\n", ""), "\n");
    ASSERT_GT(lines.size(), 3u);
    EXPECT_TRUE(lines[0].starts_with("root:x:0:0")) << result.out;
    EXPECT_TRUE(lines[1].starts_with("vovirud2:")) << "the other one has vovirud" << result.out;
    EXPECT_EQ(result.out.find("bob"), std::string::npos) << result.out;
    // The files made in /tmp and /var/tmp both show up in $TEMP_DIR, so the three are one folder.
    // "kept" is printed because touch failed on /etc/x or /script/x.
    EXPECT_TRUE(result.out.ends_with("\na\nb\nkept\n")) << result.out;
}

TEST_F(Runs, FindTheirStateAgainWhateverAccountTheyGet) {
    // With umask 077 only the account that made the files could read them. The first run is
    // vovirud; while bob's run holds that account the second is vovirud2, and it must be able to
    // read and extend the file all the same.
    const Job job =
        add("umask 077; mkdir -p $STATE_DIR/a; id -un >>$STATE_DIR/a/b; cat $STATE_DIR/a/b");
    EXPECT_EQ(start(job).out, "vovirud\n");
    const Job other = add(LONG, {.owner = "bob"});
    const auto running = start_beside(other);
    EXPECT_EQ(start(job).out, "vovirud\nvovirud2\n");
    stop_run(other.id, "the test is over");
    running.wait();
    job_delete(job.id);
    EXPECT_FALSE(exists(job_state_dir("alice", job.id)));
}

TEST_F(Runs, GoOnWhateverTheyLeaveInTheirState) {
    CONFIG.set("job_timeout_s", 300);  // a busy host takes long for so many folders
    Job job = add("");
    // One job goes through three scripts in turn. The first leaves folders without permissions and
    // a link to /etc/shadow. The second nests 500 folders with names of 10 characters, a path of
    // about 5500 bytes, which is more than the 4096 that Linux takes in one call. The third must
    // still find the 1 that the first one wrote, so the failed run's state was not kept.
    for (const auto& [script, err] : std::vector<std::pair<const char*, const char*>>{
             {"cd $STATE_DIR; mkdir -p a/b; echo 1 >a/b/c; ln -s /etc/shadow a; chmod 0 a/b/c a/b "
              "a",
              ""},
             {"cd $STATE_DIR; for i in $(seq 500); do mkdir 1234567890; cd -P 1234567890; done",
              "STATE_DIR holds folders too deep to be kept"},
             {"cat $STATE_DIR/a/b/c", ""}}) {
        job.script = script;
        job_update(job);
        const JobRun result = start(job);
        EXPECT_EQ(result.status, *err ? "error" : "ok") << script << result.err;
        EXPECT_NE(result.err.find(err), std::string::npos) << result.err;
    }
    EXPECT_EQ(job_runs(job.id)[0].out, "1\n");
}

TEST_F(Runs, EndAsTheirScriptsDo) {
    // Keeps the case that sleeps for 60 seconds short: it has to end as "timeout".
    CONFIG.set("job_timeout_s", 5);
    struct Case {
        const char *script, *status;
        int code;
        const char* err;
    };
    // The exit code is not one rule for all ends: a script that ends itself with SIGTERM shows the
    // signal's number, 15, while SIGKILL shows 255 and a timeout 1. Each script writes a file
    // first, so there would be something to deliver.
    for (const auto& [script, status, code, err] : std::vector<Case>{
             {"echo 1 >a; echo oh >&2; exit 3", "exit-code", 3, "oh\n"},
             {"echo 1 >a; kill -KILL $$", "exit-code", 255, ""},
             {"echo 1 >a; kill -TERM $$", "exit-code", 15, ""},
             {"echo 1 >a; sleep 60", "timeout", 1, ""},
         }) {
        const JobRun result = start(script);
        EXPECT_EQ(result.status, status) << script;
        EXPECT_EQ(result.exit_code, code) << script;
        EXPECT_EQ(result.err, err) << script;
        EXPECT_FALSE(exists(at("alice/a"))) << "only what went well is delivered";
    }
}

TEST_F(Runs, AreStoppedWhenTheyBreakALimit) {
    struct Case {
        const char *script, *why;
    };
    // Each script goes over a limit and then sleeps, so it ends in time only if the watch stops
    // it. The first also ignores SIGTERM and needs a harder end. What lies in /var/tmp counts
    // towards the owner's quota like the output does. fallocate -n reserves blocks and leaves the
    // length at 0, so lengths alone would miss the last two.
    for (const auto& [script, why] : std::vector<Case>{
             {"head -c 40000000 /dev/zero; echo 1 >a; trap '' TERM; sleep 60",
              "stopped: printed more than 32.0 MB"},
             {"truncate -s 40M $STATE_DIR/a; sleep 60", "STATE_DIR exceeded its 32.0 MB limit"},
             {"truncate -s 2G /var/tmp/a; sleep 60",
              "would exceed the owner's storage quota (2.0 GB produced, 1.0 GB free)"},
             // Beyond the end, where the length doesn't tell of it.
             {"touch $STATE_DIR/a; fallocate -n -l 40M $STATE_DIR/a; sleep 60",
              "STATE_DIR exceeded its 32.0 MB limit"},
             {"touch a; fallocate -n -l 2G a; sleep 60", "(2.0 GB produced, 1.0 GB free)"},
         }) {
        const double begun = steady_now();
        const JobRun result = start(script);
        // The scripts would sleep for 60 seconds, and the job timeout is 30. The status "error"
        // instead of "timeout" confirms that the limit ended them.
        EXPECT_LT(steady_now() - begun, 30) << script;
        EXPECT_EQ(result.status, "error") << script;
        EXPECT_NE(result.err.find(why), std::string::npos) << result.err;
        EXPECT_FALSE(exists(at("alice/a")));
    }
}

// Some disks keep up to twice a file's length free for what may follow.
TEST_F(Runs, MayGrowFilesOnAnyDisk) {
    // Each file has 12 MB of data and 36 MB of blocks, so 24 MB, twice its length, lie beyond its
    // end. The blocks alone would break the 32 MB limit on the state, yet this must pass. The
    // sleep leaves the watch time to see the files.
    const JobRun result = start(
        "for file in $STATE_DIR/a a; do head -c 12000000 /dev/zero >$file; fallocate -n -l "
        "36000000 $file; done"
        "; touch -d @1000000000 a; sleep 3");
    EXPECT_EQ(result.status, "ok") << result.err;
    // st_blocks counts units of 512 bytes. Less than 13 MB means that the delivered file has its
    // 12 MB of data without the reserved blocks.
    const struct stat delivered = *lstat_of(at("alice/a"));
    EXPECT_LT(delivered.st_blocks * 512, 13'000'000);
    EXPECT_EQ(delivered.st_mtime, 1'000'000'000) << "backup programs go by it";
}

TEST_F(Runs, KeepNoMoreThanTheyMay) {
    CONFIG.set("job_timeout_s", 300);
    // Adds as many empty files as format puts in for %d. Names go on from the present count, so
    // with 20000 the first run makes 0 to 19999 and the next 20000 to 39999, and nothing is
    // overwritten. Each run also makes one output file, which shows whether it was delivered.
    const std::string mark =
        "touch $OUTPUT_DIR/new; cd $STATE_DIR; "
        "python3 -c 'import os; n = len(os.listdir()); [open(str(n + i), \"w\").close() for i in "
        "range(%d)]'";
    Job job = add(""), other = add("touch $STATE_DIR/a");
    const std::string state = job_state_dir("alice", job.id);
    struct Case {
        std::string what, script, err;
        size_t kept;
    };
    const std::string files = "STATE_DIR exceeded the limit of 100000 files and folders";
    const std::string bytes = "STATE_DIR exceeded its 32.0 MB limit";
    // The cases build on each other. 60000 and another 50000 would be 110000, above the limit of
    // 100000, so that run fails and the state stays at 60000. Removing the names that end in 9
    // takes one in ten, 6000, and leaves 54000.
    for (const auto& [what, script, err, kept] : std::vector<Case>{
             {"a mark for each file", format(mark, 20000), "", 20000},
             {"the next day", format(mark, 20000), "", 40000},
             {"the day after", format(mark, 20000), "", 60000},
             {"without end", format(mark, 50000), files, 60000},
             {"old ones go", "rm -r $STATE_DIR/*9", "", 54000},
         }) {
        job.script = script;
        job_update(job);
        const JobRun result = start(job);
        EXPECT_EQ(result.status, err.empty() ? "ok" : "error") << what;
        EXPECT_NE(result.err.find(err), std::string::npos) << what << result.err;
        EXPECT_EQ(list_folder(state).size(), kept) << what;
    }
    // Three runs that wrote it went well, giving "new", "new (1)" and "new (2)".
    EXPECT_TRUE(exists(at("alice/new (2)")));

    // What a job has kept since other limits held may stay, and not grow. Its owner's others share them.
    run({"truncate", "-s", "40M", join_path(state, "large")});
    // Runs the first job with another script; an empty err means that it should go well.
    const auto runs_as = [&](const std::string& script, const std::string& err) {
        job.script = script;
        job_update(job);
        const JobRun result = start(job);
        EXPECT_EQ(result.status, err.empty() ? "ok" : "error") << script << result.err;
        EXPECT_NE(result.err.find(err), std::string::npos) << result.err;
    };
    // File 1 exists and is empty, so this adds a single byte. With the state already over 32 MB
    // because of the 40 MB file, that is growth enough to fail. Removing the large file, as the
    // next run does, is allowed.
    runs_as("echo >$STATE_DIR/1", bytes);
    runs_as("rm $STATE_DIR/large", "");
    // seq gives 50001 names, which with the 54000 left makes 104001. Another job of the same owner
    // can now add nothing. This job may swap one file for another, as rm 1 and touch new do, since
    // the count stays the same; one more file is refused.
    run({"sh", "-c", "cd " + state + "; seq 200000 250000 | xargs touch"});
    EXPECT_NE(start(other).err.find(files), std::string::npos);
    runs_as("cd $STATE_DIR; rm 1; touch 2 new", "");
    runs_as("touch $STATE_DIR/newer", files);
    // Nothing that the panel keeps apart, either, where an administrator's job can reach it.
    const JobRun result = start("echo >bob.vault", {.owner = "root1"});
    EXPECT_NE(result.err.find("path is not accessible"), std::string::npos) << result.err;
    EXPECT_FALSE(exists(at("bob.vault")));
}

TEST_F(Runs, LeaveRoomOnTheDiskForEverybodyElse) {
    // Their lengths add up to 2^64.
    const std::string endless = "for i in $(seq 16); do truncate -s 1E $i; done; sleep 60";
    // Sixteen files of 1E are 16 × 2^60 bytes, and a 64-bit sum of that wraps round to 0, which
    // would seem to fit. Run once in the output folder and once in the state, each must hit its
    // own limit.
    const std::string endless_state = "cd $STATE_DIR; " + endless;
    struct Case {
        std::string disk, script, why;
    };
    // The sizes are chosen so that the disk is what runs short. 45 files of 20,000,000 bytes are
    // 900,000,000, below both alice's 1 GB and the 943,718,400 bytes of size=900m, so only the
    // room kept for others can stop them. In the last case 9 × 6 = 54 folders bring the free
    // inodes from 10050 to below 10000.
    for (const auto& [disk, script, why] : std::vector<Case>{
             {"size=900m", endless, "would exceed the owner's storage quota (1.0 EB produced"},
             {"size=900m", endless_state, "STATE_DIR exceeded its 32.0 MB limit"},
             {"size=530m", "head -c 30000000 /dev/zero >a; sleep 60",
              "left on the storage filesystem"},
             {"size=900m",
              "for i in $(seq 45); do head -c 20000000 /dev/zero >$i || exit; sleep 0.01; done",
              "left on the storage filesystem"},
             {"nr_inodes=10050",
              "for i in 1 2 3 4 5 6 7 8 9; do mkdir -p $i/1/2/3/4/5; done; sleep 60",
              "can hold hardly any more files"},
         }) {
        ASSERT_TRUE(run({"mount", "-t", "tmpfs", "-o", disk, "disk", STORAGE_ROOT}).ok());
        // The new disk hides the home that SetUp made, and a run for an owner without a home
        // fails.
        make_folders(at("alice"));
        const JobRun result = start(script);
        EXPECT_EQ(result.status, "error") << script;
        EXPECT_NE(result.err.find(why), std::string::npos) << result.err;
        // The job must be stopped before the disk is really full, not by its own commands failing
        // on it.
        EXPECT_EQ(result.err.find("No space"), std::string::npos) << result.err;
        // Detaches the disk at once even if something still uses it, so the next case can mount
        // its own.
        run({"umount", "-l", STORAGE_ROOT});
    }
}

TEST_F(Runs, ThatCantBeginSayWhy) {
    // One byte more than the largest script allowed.
    replace_file(at("alice/big.sh"), std::string(size_t(JOB_SCRIPT_MAX) + 1, '#'));
    replace_file(at("alice/fine.sh"), "echo fine");
    ::mkfifo(at("alice/pipe.sh").c_str(), 0644);
    // The path stays empty here because add puts the script of each case into the job.
    const auto file = [](const char* path) { return Job{.kind = "file", .script = path}; };
    struct Case {
        Job job;
        std::string script;
        const char *status, *err;
    };
    // Errors are compared in full. A tenant's paths start at his home, so ../bob is refused
    // although it lies within the storage root; an administrator's start at the storage root
    // itself. A pipe counts as no script file, since opening one to read would wait for a writer.
    for (const auto& [job, script, status, err] : std::vector<Case>{
             {file(""), "fine.sh", "ok", ""},
             {file(""), "big.sh", "error", "script file too large"},
             {file(""), "pipe.sh", "error", "script file not found"},
             {file(""), "../bob/private.txt", "error", "path escapes storage root"},
             {{.output = "../bob"}, "echo", "error", "path escapes storage root"},
             {{.owner = "root1", .output = "datastore7"},
              "echo",
              "error",
              "output folder 'datastore7' uses a reserved datastore name"},
             {{.owner = "root1", .output = ".zarn-jobs"},
              "echo",
              "error",
              "path is not accessible"},
         }) {
        const JobRun result = start(script, job);
        EXPECT_EQ(result.status, status) << script << job.output;
        EXPECT_EQ(result.err, err) << script << job.output;
    }
    EXPECT_FALSE(exists(at("datastore7")));

    // What a job writes to a disk that is away, and what it kept there, would be elsewhere.
    for (const std::string& disk : {at("alice/nas"), owner_job_dir("alice")}) {
        // The fstab entry says that a disk belongs here, but nothing is mounted, so the folder is
        // just the empty mount point. The job that writes there and the one whose script lies
        // there must both fail. With the second path it is the state's own place that is away.
        make_folders(disk);
        replace_file("/etc/fstab", "UUID=1 " + disk + " ext4 nofail 0 2\n");
        for (const JobRun& result :
             {start("echo 1 >a", {.output = "nas"}), start("nas/run.sh", {.kind = "file"})}) {
            EXPECT_EQ(result.status, "error") << disk;
            EXPECT_NE(result.err.find("No medium found"), std::string::npos) << result.err;
        }
        replace_file("/etc/fstab", "");
    }
    EXPECT_TRUE(list_folder(at("alice/nas")).empty());

    ::truncate(at("alice/fine.sh").c_str(), (1 << 30) + 1);
    // The sparse file is one byte longer than alice's 1 GB. Being over the quota is "skipped", not
    // "error".
    EXPECT_EQ(start("echo").status, "skipped") << "over the quota";
    remove_tree(at("alice"));
    EXPECT_EQ(start("echo").status, "error");
    EXPECT_FALSE(exists(at("alice"))) << "the home of a tenant who is gone isn't made anew";
}

TEST_F(Runs, FollowTheirFolderWhereverItMoves) {
    make_folders(at("alice/old"));
    // The sleep leaves a second, after begun appears, to rename the folder and record its new
    // path. The running job is a copy that still says "old", so delivery has to go by what
    // set_job_paths recorded, and must not make the old folder anew.
    const Job job = add("touch $STATE_DIR/begun; sleep 1; echo >a", {.output = "old"});
    const auto running = start_beside(job);
    ASSERT_EQ(::rename(at("alice/old").c_str(), at("alice/new").c_str()), 0);
    set_job_paths({.id = job.id, .owner = job.owner, .output = "new"});
    running.wait();
    EXPECT_TRUE(exists(at("alice/new/a")));
    EXPECT_FALSE(exists(at("alice/old")));
    EXPECT_NE(job_runs(job.id).at(0).out.find("transferred to new: a"), std::string::npos);
}

TEST_F(Runs, DeliverAllOrNothingWithinTheQuota) {
    // 400M and 400M leave 224M of the 1024M. The second run's 200M and 30M are 6M too many, as its
    // file a doesn't replace the first. The 30M file would fit alone, but it must not arrive
    // without the other.
    const JobRun result = start("truncate -s 400M a; truncate -s 400M b; sleep 3",
                                {.output = "", .replace_same = true});
    EXPECT_EQ(result.status, "ok") << result.err;
    const JobRun refused = start("truncate -s 200M a; truncate -s 30M c");
    EXPECT_EQ(refused.status, "error");
    // While it ran, or when its files were to be delivered.
    EXPECT_NE(refused.err.find("quota"), std::string::npos) << refused.err;
    EXPECT_FALSE(exists(at("alice/c")));
}

// Folders count as well: whoever is over his quota is locked out.
TEST_F(Runs, NeverBringTheirOwnerOverHisQuota) {
    // Leaves room for so many places of 4096 bytes by growing one sparse file. An empty file or
    // folder takes one place in the quota, so the tests can count places instead of bytes.
    const auto leave = [](int places) {
        replace_file(at("alice/much"), "");
        ::truncate(at("alice/much").c_str(), (1 << 30) - places * 4096);
    };
    leave(0);
    EXPECT_EQ(start("echo", {.output = "new"}).status, "skipped");
    EXPECT_FALSE(exists(at("alice/new")));
    // Two folders and two empty files need four places. With three, nothing at all may arrive;
    // with four it all fits and leaves no room.
    const Job job = add("mkdir in out; touch in/a out/b");
    leave(3);
    EXPECT_EQ(start(job).status, "error");
    EXPECT_FALSE(exists(at("alice/in")));
    leave(4);
    EXPECT_EQ(start(job).status, "ok");
    EXPECT_EQ(storage::quota_remaining("alice"), Room());
}

// Else he would be suspended for what somebody else has put there.
TEST_F(Runs, OfAnAdministratorNeverBringATenantOverHisQuota) {
    replace_file(at("alice/much"), "");
    ::truncate(at("alice/much").c_str(), (1 << 30) - 4096);
    // With no output folder root1's files go to the storage root, so the script itself makes the
    // folder alice; with the output "alice" it writes to the current folder. Both ways two files
    // are meant for a home that has one place left.
    for (const char* output : {"", "alice"}) {
        const std::string home = *output ? "." : "alice";
        const Job job = add("mkdir -p " + home + "; echo >" + home + "/a; echo >" + home + "/b",
                            {.owner = "root1", .output = output});
        EXPECT_NE(start(job).err.find("quota"), std::string::npos) << output;
        EXPECT_FALSE(exists(at("alice/a"))) << output;
    }
    // One file fits into alice's last place. The 2G in bob's folder are allowed because neither he
    // nor root1 has a quota, so each home is measured by its own tenant's.
    EXPECT_EQ(
        start("mkdir alice bob; echo >alice/a; truncate -s 2G bob/b", {.owner = "root1"}).status,
        "ok");
    EXPECT_EQ(storage::quota_remaining("alice"), Room());
}

// A script that fetches what is new notes how far it came.
TEST_F(Runs, WhatCouldNotBeDeliveredIsMadeAnew) {
    const std::string much = at("alice/much");
    // Without the sleep the second run is likely to finish and be refused at delivery; with it the
    // watch has time to stop the script. Both must leave the same state behind.
    for (const char* end : {"", "; [ $n != 2 ] || sleep 3"}) {  // it is stopped meanwhile
        const Job job = add(std::string("cd $STATE_DIR; echo >>days; n=$(wc -l <days)"
                                        "; seq 100 >$OUTPUT_DIR/day$n") +
                            end);
        EXPECT_EQ(start(job).status, "ok");
        // Day1 takes one place of 4096 bytes, so 100 bytes are left, while seq 100 prints 292. The
        // second run therefore fails. Its line in days must be dropped with it, else the third run
        // would count 3 and make day3, and day2 would never come.
        replace_file(much, "");
        ::truncate(much.c_str(), (1 << 30) - 4096 - 100);  // beside day1, of 1 GB
        EXPECT_EQ(start(job).status, "error");
        remove_file(much);
        EXPECT_FALSE(exists(at("alice/day2")));
        EXPECT_EQ(start(job).status, "ok");
        EXPECT_TRUE(exists(at("alice/day2")));
        for (const char* day : {"alice/day1", "alice/day2"}) remove_file(at(day));
    }

    // Something else is where its folder would be.
    const Job job =
        add("cd $STATE_DIR; echo >>days; mkdir $OUTPUT_DIR/in"
            "; touch $OUTPUT_DIR/in/day$(wc -l <days)");
    // A file stands where the folder in should go, so the first run fails at delivery. The retry
    // must make day1 again, not day2.
    replace_file(at("alice/in"), "");
    EXPECT_EQ(start(job).status, "error");
    remove_file(at("alice/in"));
    EXPECT_EQ(start(job).status, "ok");
    EXPECT_TRUE(exists(at("alice/in/day1")));
}

TEST_F(Runs, WhatAnyOtherEndThrewAwayIsMadeAnewToo) {
    CONFIG.set("job_timeout_s", 5);
    Job job = add("");
    const auto end_with = [&](const std::string& end) {
        job.script = "cd $STATE_DIR; echo >>days; touch $OUTPUT_DIR/day$(wc -l <days); " + end;
        job_update(job);
    };
    // Only the first run is delivered, so days has one line. The other three end by exit code,
    // timeout and signal, and none of their lines may stay.
    for (const char* end : {"true", "exit 1", "sleep 60", "kill -KILL $$"}) {
        end_with(end);
        start(job);
    }
    // The script is already in its state folder, so this is the begun that start_beside waits for.
    end_with("touch begun; sleep 60");
    const auto cut_off = start_beside(job);
    // The order matters: list_leftovers notes what is still there, and clean_up then ends it.
    list_leftovers();  // as the next start of the panel does
    clean_up();
    cut_off.wait();
    end_with("true");
    EXPECT_EQ(start(job).status, "ok");
    // Of six runs, only the first and the last count.
    EXPECT_TRUE(exists(at("alice/day2")));
}

// In the folder itself, a run that fails would leave what it noted of files that never arrived.
TEST_F(Runs, DontBeginWhereTheDiskHasNoRoomForACopyOfTheirState) {
    ASSERT_TRUE(run({"mount", "-t", "tmpfs", "-o", "nr_inodes=90000", "disk", STORAGE_ROOT}).ok());
    make_folders(at("alice"));
    const std::string work = "cd $STATE_DIR; echo >>days; touch $OUTPUT_DIR/day$(wc -l <days); ";
    // Fills the state with 7000 files, each of which needs an inode of its own when the state is
    // copied.
    Job job = add(work + "python3 -c 'for i in range(7000): open(str(i), \"w\")'");
    EXPECT_EQ(start(job).status, "ok");
    struct statvfs disk {};  // others fill it
    ::statvfs(STORAGE_ROOT.c_str(), &disk);
    // The inodes in use plus 3000. The next run would need more than 7000 for its copy of the
    // state.
    const std::string few = format("remount,nr_inodes=%d", disk.f_files - disk.f_ffree + 3000);
    ASSERT_TRUE(run({"mount", "-o", few, STORAGE_ROOT}).ok());
    job.script = work + "exit 1";
    job_update(job);
    const std::string err = start(job).err;
    // Whoever sees it first: the copy, or who watches the disk.
    EXPECT_TRUE(err.ends_with("did not begin: STATE_DIR could not be copied\n") ||
                err.find("can hold hardly any more files") != err.npos)
        << err;
    ASSERT_TRUE(run({"mount", "-o", "remount,nr_inodes=90000", STORAGE_ROOT}).ok());
    job.script = work;
    job_update(job);
    EXPECT_EQ(start(job).status, "ok");
    // The run that didn't begin must not have added a line to days, else this would be day3.
    EXPECT_TRUE(exists(at("alice/day2")));
    run({"umount", "-l", STORAGE_ROOT});
}

TEST_F(Runs, AtMostTwoAtOnceAndTheThirdStaysDue) {
    // Both slots are now held, one by each tenant.
    const auto first = start_beside(add(LONG)), second = start_beside(add(LONG, {.owner = "bob"}));
    EXPECT_EQ(runs_under_way().size(), 2u) << "a restart would find them";
    const Job third = add("echo", {.next_run = now() - 1});
    EXPECT_EQ(take_slot(third), Slot::none_free);
    // A tick that finds no free slot must leave next_run as it was. Moving it on would lose the
    // run.
    sched_tick();
    EXPECT_EQ(job_get(third.id)->next_run, third.next_run);
    EXPECT_TRUE(job_runs(third.id).empty());

    // A tenant who is deleted takes his run along, and his account is free.
    const double begun = steady_now();
    // NoRuns keeps bob from starting anything while his jobs, their runs and their folders go. The
    // result is the number of jobs deleted. The script would sleep for up to a minute, so the time
    // limit shows that it was ended.
    EXPECT_EQ(delete_all_of(NoRuns("bob")), 1);
    EXPECT_LT(steady_now() - begun, 10);
    second.wait();
    EXPECT_FALSE(exists(owner_job_dir("bob")));
    EXPECT_TRUE(job_runs("job2").empty());

    sched_tick();
    // The tick starts the run on another thread, so this looks for its record for up to 500 × 20
    // ms, 10 seconds.
    for (int i = 0; i < 500 && job_runs(third.id).empty(); i++)
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_EQ(job_runs(third.id).size(), 1u);
    EXPECT_GT(job_get(third.id)->next_run, now());
    delete_all_of(NoRuns("alice"));
    first.wait();
}

TEST_F(Runs, ThatWaitForASilentDiskHoldUpNobodyElse) {
    const testing::DeadServer disk(at("bob"));
    std::vector<Job> jobs;
    for (int i = 0; i < 3; i++) jobs.push_back(add("true", {.owner = i < 2 ? "bob" : "alice"}));
    // Bob's home doesn't answer, and his two jobs hold both slots without having got as far as a
    // unit.
    EXPECT_EQ(take_slot(jobs[0]), Slot::taken);
    EXPECT_EQ(take_slot(jobs[1]), Slot::taken);
    EXPECT_EQ(take_slot(jobs[2]), Slot::none_free);
    testing::watch_disks_for(65);
    // After 65 seconds of silence bob's jobs no longer count against the limit, and alice's can
    // start.
    EXPECT_EQ(start(jobs[2]).status, "ok");
    // Should the disk answer after all, the late run must not begin: announcing its unit gives the
    // reason why not.
    EXPECT_EQ(announce_unit(jobs[0].id, "x"), "its disk didn't answer");
    for (const Job& job : jobs) free_slot(job.id);
    testing::pass_time(-70);  // or the next test that waits for a second waits so much longer
}

TEST_F(Runs, KeepTheTimeThatTheyGot) {
    constexpr double HOUR = 3600, DAY = 24 * HOUR;
    const double begun = now();
    const std::string yesterday = *local_time(begun - DAY, "%Y-%m-%d");
    // Two daily times, one hour back and one hour ahead. By the first the next run would be
    // tomorrow; by the second it is within the hour.
    const Job earlier{.sched_time = *local_time(begun - HOUR, "%H:%M")},
        soon{.sched_time = *local_time(begun + HOUR, "%H:%M")};
    struct Case {
        const char* what;
        Job job;
        double next_run;
        bool kept;
    };
    // The stored next_run differs from what the schedule would give now. It is kept when it comes
    // sooner, or one turn later as after a clock set back. 40 days ahead can't come from a daily
    // schedule and must be computed anew.
    const std::vector<Case> cases{
        {"put off by the hour that the clocks skip", earlier, begun + 60, true},
        {"the same, once", {.sched_type = "once", .sched_date = yesterday}, begun + 60, true},
        {"ran before the clock was set back", soon,
         *next_run_after(soon, *next_run_after(soon, begun)), true},
        {"counted by a clock that was ahead", soon, begun + 40 * DAY, false},
    };
    std::vector<Job> jobs;
    // Takes a copy, since the cases are const and are compared with the stored jobs later.
    for (Case test : cases) {
        test.job.next_run = test.next_run;
        jobs.push_back(add("echo", test.job));
    }
    skip_missed_runs();  // as a restart does
    sched_tick();
    for (size_t i = 0; i < cases.size(); i++) {
        const auto job = job_get(jobs[i].id);
        EXPECT_EQ(job->next_run == jobs[i].next_run, cases[i].kept) << cases[i].what;
        EXPECT_TRUE(job->enabled) << cases[i].what;
        EXPECT_LT(*job->next_run, begun + 2 * DAY) << cases[i].what;
    }
    // Older settings that were put back show jobs as due that have run since.
    const Job once{.sched_type = "once", .sched_date = yesterday, .next_run = begun - 80};
    // The list is made while only waits is due since before begun - 60; missed and ran are added
    // afterwards. So of three jobs that were due before begun - 10, one is in the list and may
    // still run late. The others are skipped: missed moves to its next time, and ran, which has
    // none, is disabled. The job due at begun - 5 is too recent to be skipped.
    const Job due = add("echo", {.next_run = begun - 5}), waits = add("echo", once);
    const std::string waiting = jobs_due(begun - 60);
    const Job missed = add("echo", {.next_run = begun - 90}), ran = add("echo", once);
    skip_missed_runs(begun - 10, waiting);
    EXPECT_GT(job_get(missed.id)->next_run, begun);
    EXPECT_FALSE(job_get(ran.id)->enabled);
    for (const Job& job : {due, waits})
        EXPECT_EQ(job_get(job.id)->next_run, job.next_run) << "it can run late";
}

TEST_F(Runs, BeginInTheOrderInWhichTheyBecameDue) {
    const Job other = add(LONG, {.owner = "bob"});
    const auto running = start_beside(other);
    const std::string path = "echo";
    // Three of alice's and one of bob's, with one slot free. b and c are due at the same moment
    // and the name decides, although c was added first. a follows as it became due last. d has
    // waited longest but comes last, because bob has a run under way.
    const Job greedy = add(path, {.name = "a", .next_run = now() - 5}),
              second = add(path, {.name = "c", .next_run = now() - 500}),
              first = add(path, {.name = "b", .next_run = second.next_run}),
              another = add(path, {.owner = "bob", .name = "d", .next_run = now() - 900});
    // What was found due and has been run or changed since costs nobody a slot.
    db([&](Db& d) { d.run("UPDATE jobs SET next_run = ? WHERE id = ?", now() + 99, greedy.id); });
    // The given job is an old copy; its row now says that it is due later. The answer is taken,
    // which lets the caller go on, but the count stays at 1 because nothing was started.
    EXPECT_EQ(start_due(greedy, now()), Slot::taken);
    EXPECT_EQ(running_count(), 1);
    db([&](Db& d) { d.run("UPDATE jobs SET next_run = ? WHERE id = ?", now() - 5, greedy.id); });

    sched_tick();
    // Sorted by run id, so the names come out in the order of the runs however the polling finds
    // them.
    std::map<int64_t, std::string> order;
    for (int i = 0; i < 500 && order.size() < 4; i++) {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        for (const Job& job : {greedy, second, first, another})
            for (const JobRun& run : job_runs(job.id)) order[run.id] = job.name;
    }
    std::string names;
    for (const auto& [run, name] : order) names += name;
    EXPECT_EQ(names, "bcad") << "bob has one running";
    stop_run(other.id, "the test is over");
    running.wait();
}

TEST_F(Runs, BeginOnlyWhenTheyAreDueAndMay) {
    // A next_run of 1 is a second after the epoch, so these jobs are long overdue.
    const Job long_one = add(LONG, {.next_run = 1});  // due again while it still runs
    const auto running = start_beside(long_one);
    add("echo", {.enabled = false, .next_run = 1});
    add("echo", {.owner = "gone", .next_run = 1});
    // A single run whose date has passed and that has no next_run. The tick disables it instead of
    // running it.
    const Job past = add("echo", {.sched_type = "once", .sched_date = "2026-01-01"});
    sched_tick();
    EXPECT_EQ(running_count(), 1);
    EXPECT_EQ(take_slot(long_one), Slot::is_running);
    EXPECT_FALSE(job_get(past.id)->enabled);

    const Job due = add("echo", {.next_run = 1});
    // Three things hold back a due job: suspension, the scheduler being off and a host that has
    // just booted. Each tick must leave next_run at 1, so that the job still runs once the
    // obstacle is gone.
    CONFIG.set("scheduler_suspended", true);
    sched_tick();
    CONFIG.set("scheduler_suspended", false);
    CONFIG.set("scheduler_enabled", false);
    sched_tick();
    CONFIG.set("scheduler_enabled", true);
    set_uptime(60);
    // An uptime of 60.25 seconds leaves 239 whole seconds to wait.
    EXPECT_EQ(sched_boot_hold(), 239);
    sched_tick();
    set_uptime(1000);
    EXPECT_EQ(running_count(), 1);
    EXPECT_EQ(job_get(due.id)->next_run, 1);
    {
        // The constructor ends alice's runs, and as long as the object lives a tick starts none of
        // hers, although a job is due.
        const NoRuns deleted("alice");  // ends those that run
        EXPECT_EQ(running_count(), 0);
        sched_tick();
        EXPECT_EQ(running_count(), 0);
    }
    running.wait();

    const Job deleted = add("echo >file");
    // The run starts from a copy whose row is gone. It must notice that and not run the script.
    job_delete(deleted.id);  // while it waited for its turn
    start(deleted);
    EXPECT_FALSE(exists(at("alice/file")));
    // The one job purged is the one whose owner is not among web_users.
    EXPECT_EQ(purge_orphan_jobs(), 1);
    CONFIG.set("web_users", json_object());
    EXPECT_EQ(purge_orphan_jobs(), 0) << "a list without anybody can't be right";
}

TEST_F(Runs, OfAnEarlierPanelAreEndedFirst) {
    // What an earlier panel left: a work folder of a run, which has to go, and a state folder,
    // which has to stay.
    const std::string folder = join_path(owner_job_dir("job-alice"), "job-1234");
    make_folders(folder);
    make_folders(job_state_dir("job-alice", "kept"));
    // Stands for a run whose panel is gone: no slot or record belongs to it. The future is ready
    // once the unit has ended.
    auto unit = std::async(std::launch::async, [] {
        return run({"systemd-run", "--unit=vovirud-old-1", "--property=User=vovirud",
                    "--property=Group=vovirud", "--property=WorkingDirectory=/",
                    "--property=RuntimeMaxSec=60", "/bin/sleep", "60"});
    });
    while (running_units().empty()) std::this_thread::sleep_for(std::chrono::milliseconds(20));
    testing::MailServer server;
    CONFIG.set("smtp", server.settings());
    const Job cut_off = add("", {.owner = "bob", .notify_fail = true});
    // A run that has begun without an end is not among job_runs yet; only clean_up turns it into a
    // failed one.
    job_run_begin(cut_off.id, now() - 60);
    EXPECT_TRUE(job_runs(cut_off.id).empty());
    list_leftovers();
    const Job job = add("echo");
    ASSERT_EQ(take_slot(job), Slot::taken);
    auto next = std::async(std::launch::async, [&] { run_job(job, Trigger::manual); });
    // Between list_leftovers and clean_up a new run has to wait, else it would work beside what is
    // still to be ended.
    EXPECT_EQ(next.wait_for(std::chrono::seconds(1)), std::future_status::timeout);
    clean_up();
    EXPECT_EQ(unit.wait_for(std::chrono::seconds(20)), std::future_status::ready);
    next.wait();
    EXPECT_TRUE(running_units().empty());
    EXPECT_FALSE(exists(folder));
    EXPECT_TRUE(exists(job_state_dir("job-alice", "kept")));
    EXPECT_EQ(job_runs(job.id).size(), 1u);

    ASSERT_EQ(job_runs(cut_off.id).size(), 1u);
    const JobRun run = job_runs(cut_off.id)[0];
    EXPECT_NE(run.err.find("restarted"), std::string::npos);
    // The run began 60 seconds ago by its record, so its duration is counted from there up to the
    // cleaning.
    EXPECT_NEAR(run.duration, 60, 30);
    EXPECT_EQ(job_get(cut_off.id)->last_status, "error");
    EXPECT_EQ(server.wait_for(1).size(), 1u);
    EXPECT_TRUE(runs_under_way().empty());
}

TEST_F(Runs, AFailureIsMailedOnceAnHour) {
    // The first server refuses the receiver, so that mail fails. It must not use up the hour, and
    // the next failure is mailed through the second.
    testing::MailServer refusing({.refuse = "RCPT"}), server;
    const Job job = add("echo the reason >&2; exit 4", {.name = "Nightly", .notify_fail = true});
    CONFIG.set("smtp", refusing.settings());
    start(job);
    // The mail leaves in the background. Without this pause it might be sent with the settings of
    // the second server.
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    CONFIG.set("smtp", server.settings());
    start(job);
    ASSERT_EQ(server.wait_for(1).size(), 1u) << "the first didn't leave";
    const std::string text = server.received()[0].text;
    EXPECT_NE(text.find("Result: exit-code (exit code 4)"), std::string::npos) << text;
    EXPECT_NE(text.find("the reason"), std::string::npos) << text;
    // The third failure of the same job within the hour sends nothing.
    start(job);

    // A tenant can make jobs and change his address as he likes: he sends no more of them for that.
    for (int i = 0; i < 7; i++) {
        CONFIG.update([&](json_object& all) {
            all["web_users"].as_object()["alice"].as_object()["email"] = format("%d@c.example", i);
        });
        start("exit 1", {.notify_fail = true});
    }
    // A job went with its owner, whose name is another tenant's by now.
    const Job gone = add(LONG, {.owner = "bob", .notify_fail = true});
    const auto running = start_beside(gone);
    // The row goes while the run is under way, so its failure belongs to no job and is mailed to
    // nobody. Else bob would have two mails below.
    db([&](Db& d) { d.run("DELETE FROM jobs WHERE id = ?", gone.id); });
    stop_run(gone.id, "the test is over");
    running.wait();
    start("exit 1", {.owner = "bob", .notify_fail = true});
    std::vector<std::string> receivers;
    // The limit is per tenant. Alice's first mail and the four to the addresses 0 to 3 make five,
    // and the remaining three failures send none. Bob's own failure is the sixth. The list is
    // sorted because the order of arrival isn't fixed.
    for (const auto& mail : server.wait_for(MOST_FAILURE_MAILS + 1)) receivers.push_back(mail.to);
    std::ranges::sort(receivers);
    EXPECT_EQ(join(receivers, " "),
              "0@c.example 1@c.example 2@c.example 3@c.example a@b.example b@b.example");
}

// Backups that stopped because the host's disk is full leave no other trace.
TEST_F(Runs, AFailureIsMailedWhereNothingCanBeRecorded) {
    testing::MailServer server;
    CONFIG.set("smtp", server.settings());
    // A disk of 2 MB covers the data folder, so the database has to be set up anew on it. The job
    // is stored before the disk is filled to the brim.
    ASSERT_EQ(::mount("disk", DATA_DIR.c_str(), "tmpfs", 0, "size=2m"), 0);
    init_db();
    const Job job = add("true", {.owner = "bob", .notify_fail = true});
    run({"sh", "-c", "cat /dev/zero >" + DATA_DIR + "/backup"});
    EXPECT_EQ(take_slot(job), Slot::taken);
    // The run can't be recorded, so the error reaches the caller, yet the mail must have been sent
    // on its way.
    EXPECT_THROW(run_job(job, Trigger::schedule), DbError);
    for (int wait = 0; wait < 100 && server.received().empty(); wait++)
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    // A plain unmount fails while a file there is open, so this also shows that the database has
    // been closed.
    EXPECT_EQ(::umount(DATA_DIR.c_str()), 0);
    ASSERT_EQ(server.received().size(), 1u);
    const std::string text = server.received()[0].text;
    EXPECT_NE(text.find("database or disk is full"), std::string::npos) << text;
}

TEST_F(Runs, OnlyTheNewestOfEachJobStay) {
    CONFIG.set("job_runs_keep", 2);
    const std::string one = add("").id, other = add("").id;
    using Record = std::pair<std::string, const char*>;
    // The limit of 2 is counted per job. Of the records 1, 2, 4 and 5 the last two stay, newest
    // first, and the other job's only one is not touched though it is older than both.
    for (const auto& [job, out] :
         {Record{one, "1"}, {one, "2"}, {other, "3"}, {one, "4"}, {one, "5"}})
        job_run_record({.job_id = job, .status = "ok", .out = out});
    EXPECT_EQ(job_runs(other).size(), 1u);
    ASSERT_EQ(job_runs(one).size(), 2u);
    EXPECT_EQ(job_runs(one)[1].out, "4");
}

TEST(Jobs, ListsHoldNoLongTexts) {
    init_db();
    const std::string long_text(1 << 20, '*');
    job_add({.id = "long",
             .owner = "long",
             .script = long_text,
             .sched_date = long_text,
             .cron = long_text});
    const Job job = jobs_for("long").at(0);
    // The three texts are 1 MB each. The list must cut all of them, while job_get still returns
    // the script in full.
    EXPECT_LT((job.script + job.sched_date + job.cron).size(), 1000u);
    EXPECT_EQ(job_get("long")->script, long_text);
}

TEST(Jobs, TheLimitOfAnOwnerHoldsUnderParallelRequests) {
    init_db();
    std::vector<std::future<void>> requests;
    // Eight threads with eight jobs each make 64 attempts, which must be more than the limit for
    // this to show something. If counting and adding were separate steps, two threads could both
    // see the last free place and go over it.
    for (int i = 0; i < 8; i++)
        requests.push_back(std::async(std::launch::async, [i] {
            for (int n = 0; n < 8; n++)
                job_add({.id = format("%d-%d", i, n), .owner = "many"}, JOBS_PER_OWNER);
        }));
    // wait, unlike get, doesn't rethrow, so a refusal that came as an exception would not end the
    // test.
    for (auto& request : requests) request.wait();
    EXPECT_EQ(jobs_for("many").size(), size_t(JOBS_PER_OWNER));
}

}  // namespace
}  // namespace zarn::scheduler
