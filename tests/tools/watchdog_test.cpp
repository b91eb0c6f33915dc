/*
 * Runs the watchdog program one look at a time and compares what it leaves behind: the state file,
 * its log, the calls to systemctl and the folders of the panel. The count of failed looks passes
 * from one run to the next, and the third in a row leads to a restart. Rollback adds three builds
 * and a marker file, so that the same third look may also exchange folders. Calls and log are
 * taken out as they are read, so each check covers only what has happened since the one before.
 */
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <unistd.h>

#include <atomic>

#include "platform/text.h"
#include "support/servers.h"
#include "tools/companion.h"

using namespace zarn;
using namespace zarn::testing;

namespace {

constexpr const char* LOG = "/var/log/zarn-watchdog.log";  // a private host's own

// The log has one fixed path, so it is removed before each test. The data folder is new for each
// test, which therefore starts without a count or a marker.
class Watchdog : public ::testing::Test, public Companion {
  protected:
    Watchdog() : Companion("deploy/watchdog/zarn-watchdog.dist/zarn-watchdog") {
        remove_file(LOG);
        tool("systemctl");
    }
    const TempFolder data;
    const std::string state_file = data / "watchdog_state.json";
    const std::string marker_file = data / "update_pending.json";

    // A missing file reads as the word "missing", so one comparison covers both whether the file
    // is there and what it holds.
    std::string text_of_file(const std::string& file) const {
        return exists(file) ? read_file(file) : "missing";
    }
    // One look; returns the state that it leaves.
    std::string look() const {
        // Each look is a process of its own, so nothing but files can carry the count on. It must
        // end with status 0 and print nothing, even when the service is found unwell.
        const auto result = run({}, {{"QUENLO_DIR", data.path}});
        EXPECT_EQ(result.status, 0) << result.err;
        EXPECT_EQ(result.out, "");
        return text_of_file(state_file);
    }
    // The log since the last time, without the dates, which are checked.
    std::string log() const {
        std::string messages;
        for (auto& line : split(exists(LOG) ? read_file(LOG) : "", "\n")) {
            // Splitting at line ends leaves an empty piece behind the last one.
            if (line.empty()) continue;
            std::string form = line.substr(0, 21);
            // Turning digits into zeros checks the form of a date without knowing the time:
            // "2031-05-06 07:08:09" becomes "0000-00-00 00:00:00". With the two spaces behind it
            // that makes the 21 characters cut off below.
            for (char& c : form) c = c >= '0' && c <= '9' ? '0' : c;
            EXPECT_EQ(form, "0000-00-00 00:00:00  ");
            messages += line.substr(21) + "\n";
        }
        // Taking the log away makes the next call return new messages only.
        remove_file(LOG);
        return messages;
    }
};

const std::string ACTING = "service unhealthy for 3 checks; acting\n";
const std::string ASKED = "systemctl is-active --quiet quenlo\n";
// The look that restarts the service has asked for its state first, so both calls belong to it.
const std::string RESTARTED = ASKED + "systemctl restart quenlo\n";

}  // namespace

TEST_F(Watchdog, ActsOnEveryThirdFailedLookInARow) {
    // The second round shows that the count really starts again at 0 after a restart, and that the
    // service isn't restarted on each look from then on.
    for (int round = 0; round < 2; round++) {
        EXPECT_EQ(look(), R"({"fails": 1})");
        EXPECT_EQ(look(), R"({"fails": 2})");
        EXPECT_EQ(calls() + log(), ASKED + ASKED);
        EXPECT_EQ(look(), R"({"fails": 0})");
        EXPECT_EQ(calls() + log(), RESTARTED + ACTING);
    }
}

TEST_F(Watchdog, ActsWhileTheDiskCantBeWritten) {
    // A read-only disk over the data folder hides it and refuses the state file. The third look
    // must act all the same.
    ASSERT_EQ(::mount("disk", data.path.c_str(), "tmpfs", MS_RDONLY, ""), 0);
    for (int i = 0; i < 3; i++) EXPECT_EQ(look(), "missing");
    EXPECT_EQ(calls() + log(), ASKED + ASKED + RESTARTED + ACTING);
    EXPECT_EQ(look(), "missing");
    ASSERT_EQ(::umount(data.path.c_str()), 0);
    // The fourth failed look was the first of a new count, and this one makes 2. The data folder
    // never held that 1, so the count must have been kept in another place as well.
    EXPECT_EQ(look(), R"({"fails": 2})");
    EXPECT_EQ(look(), R"({"fails": 0})");
}

TEST_F(Watchdog, CountsOnFromWhateverTheStateFileHolds) {
    struct Case {
        std::string before, after;
    };
    // The new count is the old one plus 1, and 3 or more turns into 0: 1.5 gives 2.5, true counts
    // as 1 and gives 2, and 7 gives 0. Other members of the object stay as they were. A count that
    // can't be used is taken for 0, so this look leaves 1.
    for (const auto& [before, after] :
         std::vector<Case>{{R"({"fails": 1.5, "x": 1})", R"({"fails": 2.5, "x": 1})"},
                           {R"({"note": "\u00e9"})", R"({"note": "\u00e9", "fails": 1})"},
                           {R"({"fails": true})", R"({"fails": 2})"},
                           {R"({"fails": 7})", R"({"fails": 0})"},
                           // None of these may end this look, or every later one.
                           {R"({"fails": null})", R"({"fails": 1})"},
                           {R"({"fails": [2]})", R"({"fails": 1})"},
                           {R"({"fails": "2"})", R"({"fails": 1})"},
                           {R"({"fails": NaN})", R"({"fails": 1})"},
                           {R"({"fails": 9223372036854775807})", R"({"fails": 1})"},
                           {"[2]", R"({"fails": 1})"},
                           {"\xEF\xBB\xBF{\"fails\": 1}", R"({"fails": 1})"},
                           {R"({"fails")", R"({"fails": 1})"},
                           {std::string(100000, '['), R"({"fails": 1})"},
                           {"", R"({"fails": 1})"}}) {
        replace_file(state_file, before);
        EXPECT_EQ(look(), after) << before.substr(0, 100);
    }
}

TEST_F(Watchdog, BelievesOnlyA200FromThePanel) {
    std::string answer;
    // The server's thread counts visits while the test reads them, hence the atomic. The answer is
    // changed only between looks.
    std::atomic<int> visits = 0;
    const TestServer panel(
        [&](Connection& client) {
            visits++;
            const std::string request = client.line();
            while (!client.line().empty()) continue;
            // The target of the good redirects always answers 200, whatever the case under test
            // says, so those cases depend on the redirect being followed.
            if (request == "GET /well HTTP/1.1")
                client.write("HTTP/1.1 200 OK\r\n\r\n");
            else if (answer.empty())
                client.line();  // never comes
            else
                client.write("HTTP/1.1 " + answer + "\r\n\r\n");
        },
        "127.0.0.1", 8000);
    struct Case {
        std::string answer;
        bool well;
    };
    // A redirect counts by where it ends. The one to /healthz gets the same redirect again and
    // never arrives, the one to https meets a server that speaks plain HTTP, and one without a
    // Location leads nowhere. With an empty answer the server just waits for a further line, so
    // the look has to give up by itself.
    for (const auto& [given, well] :
         std::vector<Case>{{"200 OK", true},
                           {"204 No Content", false},
                           {"304 Not Modified", false},
                           {"500 Internal Server Error", false},
                           {"302 Found\r\nLocation: /well", true},
                           {"307 Temporary Redirect\r\nlocation: http://localhost:8000/well", true},
                           {"302 Found\r\nLocation: /healthz", false},
                           {"302 Found\r\nLocation: https://127.0.0.1:8000/well", false},
                           {"302 Found", false},
                           {"two hundred", false},
                           {"", false}}) {
        answer = given;
        // Without a state file the two outcomes differ plainly: a good look writes none, a bad one
        // writes a count of 1.
        remove_file(state_file);
        EXPECT_EQ(look(), well ? "missing" : R"({"fails": 1})") << given;
    }
    // The last case left a count of 1, so this good look has something to reset and writes 0
    // instead of leaving no file.
    answer = "200 OK";
    EXPECT_EQ(look(), R"({"fails": 0})") << "one good look starts the count afresh";

    visits = 0;
    // Status 3 is how systemctl is-active reports a unit that isn't active. That alone counts as a
    // failed look.
    tool("systemctl", "exit 3");
    EXPECT_EQ(look(), R"({"fails": 1})");
    EXPECT_EQ(visits, 0) << "a stopped service isn't asked";
    EXPECT_EQ(log(), "");

    // A service manager that can't tell is no reason to take back an update that works.
    remove_file(state_file);
    // With status 1, or with no systemctl at all, the panel's own answer decides. It still says
    // 200, so no count is written.
    tool("systemctl", "exit 1");
    EXPECT_EQ(look(), "missing");
    no_tool("systemctl");
    EXPECT_EQ(look(), "missing");
}

TEST_F(Watchdog, LogsARestartThatCantBeAskedFor) {
    replace_file(state_file, R"({"fails": 2})");
    no_tool("systemctl");
    // The count goes back to 0 although the restart failed, so the next attempt comes only after
    // three more failed looks.
    EXPECT_EQ(look(), R"({"fails": 0})");
    EXPECT_EQ(log(), ACTING + "restart failed: [Errno 2] No such file or directory: 'systemctl'\n");
}

namespace {

// An installed update that doesn't run, on the last look before the watchdog acts.
class Rollback : public Watchdog {
  protected:
    Rollback() {
        // Each folder holds one file that names its build, so a test can tell which folder went
        // where. The members declared below are already initialised when this body runs.
        for (auto& [folder, build] : {std::pair{install, "new"}, std::pair{install + ".bak", "old"},
                                      std::pair{install + ".failed", "older"}}) {
            make_folders(folder);
            replace_file(folder + "/build", build);
        }
        replace_file(state_file, R"({"fails": 2})");
    }
    const TempFolder root;
    // The order of these members matters: the path is made from root, and the two JSON values from
    // the path.
    const std::string install = root / "panel";
    const json plain = json(install), bak = json(install + ".bak");

    // Writes the marker an update leaves behind, with the pair of paths to exchange. It returns
    // the text so that a test can check that the file was left alone.
    std::string mark(const json& old, const json& current) const {
        const std::string marker =
            dump_json({{"old", old}, {"new", current}, {"version", "2.56"}, {"ts", 1.5}});
        replace_file(marker_file, marker);
        return marker;
    }
    // Names the builds in the order installed, .bak, .failed. "new old older" therefore means that
    // nothing has moved.
    std::string builds() const {
        return text_of_file(install + "/build") + " " + text_of_file(install + ".bak/build") + " " +
               text_of_file(install + ".failed/build");
    }
};

}  // namespace

TEST_F(Rollback, PutsThePreviousBuildBack) {
    mark(bak, plain);
    EXPECT_EQ(look(), R"({"fails": 0})");
    // The old build is in place, the new one is kept as .failed, and the "older" one that lay
    // there is gone. Without the marker a later look can't exchange them again.
    EXPECT_EQ(builds(), "old missing new");
    EXPECT_FALSE(exists(marker_file));
    EXPECT_EQ(calls(), RESTARTED);
    EXPECT_EQ(log(), ACTING + "rolled back failed update to v2.56 (broken build kept at " +
                         install + ".failed)\n");
}

TEST_F(Rollback, DeletesNothingBehindALink) {
    // The .failed folder is now a link to a folder elsewhere. Making room for the broken build
    // must not empty what the link leads to, so no build is moved at all.
    std::filesystem::rename(install + ".failed", root / "kept");
    std::filesystem::create_symlink(root / "kept", install + ".failed");
    mark(bak, plain);
    look();
    EXPECT_EQ(builds(), "new old older");
}

TEST_F(Rollback, MovesNothingForABentMarker) {
    struct Case {
        json old, current;
        std::string shown;
    };
    // Both paths must be text, and the old one must be the new one with .bak behind it, in exactly
    // that case. Even then the root, a folder directly below it, a detour through ".." and a zero
    // byte are refused. The log shows the values as Python would write them, such as None and
    // \x00.
    for (const auto& [old, current, shown] : std::vector<Case>{
             {nullptr, plain, "None -> '" + install + "'"},
             {5, plain, "5 -> '" + install + "'"},
             {bak, json_array{1}, "'" + install + ".bak' -> [1]"},
             {0, 5, "0 -> 5"},
             {"/bin.bak", "/bin", "'/bin.bak' -> '/bin'"},
             {"//bin.bak", "//bin", "'//bin.bak' -> '//bin'"},
             {"/x/../bin.bak", "/bin/", "'/x/../bin.bak' -> '/bin/'"},
             {"/.bak", "/", "'/.bak' -> '/'"},
             {json(install + ".BAK"), plain, "'" + install + ".BAK' -> '" + install + "'"},
             {bak, json(install + std::string(1, 0)),
              "'" + install + ".bak' -> '" + install + "\\x00'"}}) {
        const std::string marker = mark(old, current);
        EXPECT_EQ(look(), R"({"fails": 0})");
        EXPECT_EQ(log(), ACTING + "refusing rollback: marker names an unexpected path pair (" +
                             shown + ")\n");
        // A refused rollback doesn't stop the restart, and the marker stays as it was.
        EXPECT_EQ(calls(), RESTARTED);
        EXPECT_EQ(text_of_file(marker_file), marker);
        replace_file(state_file, R"({"fails": 2})");
    }
    // These markers can't be read or name no paths, so the look restarts the service without a
    // word about a rollback.
    for (auto marker : {"{}", "{\"old\"", "[]", "0"}) {  // as good as none
        replace_file(marker_file, marker);
        look();
        EXPECT_EQ(log() + calls(), ACTING + RESTARTED) << marker;
        replace_file(state_file, R"({"fails": 2})");
    }
    EXPECT_EQ(builds(), "new old older");
}

// A link with a "/" behind it can't be moved: the same as a build on a disk of its own.
TEST_F(Rollback, KeepsTheNewBuildWhereTheOldOneCantReturn) {
    std::filesystem::rename(install + ".bak", root / "elsewhere");
    std::filesystem::create_symlink(root / "elsewhere", install + ".bak");
    mark(json(install + ".bak/"), plain);
    EXPECT_EQ(look(), R"({"fails": 0})");
    // The earlier .failed folder has already been deleted to make room, but the new build stands
    // in its place again and the old one is still behind its link. The marker stays too.
    EXPECT_EQ(builds(), "new old missing");
    EXPECT_TRUE(exists(marker_file));
    EXPECT_EQ(calls(), RESTARTED);
    EXPECT_EQ(log(), ACTING + "rollback error: [Errno 20] Not a directory: '" + install +
                         ".bak/' -> '" + install + "'\n");
}
