#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "core/db.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/process.h"
#include "platform/text.h"
#include "scheduler/jobs.h"
#include "storage/path_tokens.h"
#include "support/panel.h"
#include "support/trouble.h"

namespace zarn::scheduler {
namespace {

using testing::Client;
using testing::Panel;
using testing::Reply;

struct JobPages : ::testing::Test {
    Panel panel{
        {{"scheduler_enabled", true},
         {"web_users",
          {{"acme", Panel::user("acme", "tenant")}, {"rival", Panel::user("rival", "tenant")}}}}};
    Client admin = panel.signed_in("admin"), acme = panel.signed_in("acme"),
           rival = panel.signed_in("rival");

    void SetUp() override {
        for (const char* folder : {"acme/reports", "rival/private", "rival.vault"})
            make_folders(join_path(panel.storage, folder));
    }

    // What the form sends when it is filled in well, but for what is given.
    static Values form(Values changes = {}) {  // of a repeated field the first value counts
        for (const auto& [name, value] : std::initializer_list<std::pair<const char*, const char*>>{
                 {"name", "Nightly"}, {"script_text", "echo"}, {"interp", "sh"}, {"enabled", "on"}})
            changes.add(name, value);
        return changes;
    }
    // The row of the only job.
    void set_next_run(double time) { stored("UPDATE jobs SET next_run = " + std::to_string(time)); }
    double next_run() { return stored("SELECT next_run FROM jobs")->real(); }
    std::optional<SqlValue> stored(const std::string& sql) {
        Db file(join_path(panel.data, "app.db"));
        const auto row = file.one(sql);
        file.commit();
        if (!row) return {};
        return (*row)[0];
    }
    static std::string job_of(Client& user) {
        const std::string page = user.get("/scheduler").body, before = "/scheduler/edit/";
        const size_t at = page.find(before);
        if (at == page.npos) return "";
        return page.substr(at + before.size(), page.find('"', at) - at - before.size());
    }
};

TEST_F(JobPages, AreClosedToOtherTenants) {
    EXPECT_EQ(rival.said(rival.post("/scheduler/save", form({{"script_text", "echo secret"}}))),
              "Job saved.");
    const std::string id = job_of(rival);
    ASSERT_FALSE(id.empty());
    EXPECT_EQ(job_of(acme), "");
    for (const char* page : {"edit", "runs", "state"})
        EXPECT_EQ(acme.get(format("/scheduler/%s/%s", page, id)).status, 404) << page;
    for (const std::string& job : {id, std::string("none"), std::string()})
        for (const char* action : {"toggle", "delete", "run"})
            EXPECT_EQ(acme.post(format("/scheduler/%s", action), {{"id", job}}).status, 404)
                << action;
    EXPECT_EQ(acme.post("/scheduler/save", form({{"id", id}, {"script_text", "echo mine"}})).status,
              404);
    EXPECT_EQ(acme.post("/scheduler/suspend").status, 403);

    // Nothing of all that came through, and a run's log is no way around either.
    EXPECT_TRUE(rival.get("/scheduler/edit/" + id).has("echo secret"));
    EXPECT_TRUE(rival.get("/scheduler").has("Enabled"));
    EXPECT_EQ(rival.post("/scheduler/run", {{"id", id}}).location(), "/scheduler/runs/" + id);
    std::string run;
    for (int i = 0; i < 600 && run.empty(); i++, ::usleep(50'000)) {
        const json state = rival.get("/scheduler/state/" + id).as_json();
        if (const int64_t last = int_of(state.at("last_id"))) run = std::to_string(last);
    }
    stored("INSERT INTO job_runs(job_id, status) SELECT job_id, 'error' FROM job_runs");
    const std::string runs = rival.get("/scheduler/runs/" + id).body;
    EXPECT_LT(runs.find("Error"), runs.find("Success")) << "the newest comes first";
    EXPECT_TRUE(rival.get("/scheduler/log/" + run).has("secret"));
    EXPECT_EQ(acme.get("/scheduler/log/" + run).status, 404);
    EXPECT_EQ(admin.get("/scheduler/log/" + run).status, 200);
}

TEST_F(JobPages, TheFormRefusesWhatCouldNotRun) {
    replace_file(join_path(panel.storage, "acme/big.sh"),
                 std::string(size_t(JOB_SCRIPT_MAX) + 1, '#'));
    ::symlink("../rival/private", join_path(panel.storage, "acme/way").c_str());
    const auto file = [](const char* path) {
        return Values{{"kind", "file"}, {"script_path", path}};
    };
    const auto output = [](const std::string& path) {
        return Values{{"output", storage::path_token(path)}};
    };
    const std::string missing = "That script file was not found in your storage.",
                      nowhere = "Choose a valid output folder inside your storage.",
                      cron = "That cron expression isn't valid: ";
    const std::string endless(100'000, '/');
    struct Case {
        Values changes;
        std::string said;
    };
    for (const auto& [changes, said] : std::vector<Case>{
             {{{"name", "-rf"}}, "Enter a name (letters, digits, spaces, . _ -)."},
             {{{"script_text", " \r\n "}}, "The script is empty."},
             {{{"script_text", std::string(size_t(JOB_SCRIPT_MAX) + 1, '#')}},
              "The script is too large (max 512 KB)."},
             {file("/big.sh"), "The script is too large (max 512 KB)."},
             {file("none.sh"), missing},
             {file("reports"), missing},
             {file("../../etc/passwd"), missing},
             {output("none"), nowhere},
             {output("../rival"), nowhere},
             {output("way"), nowhere},
             {output("big.sh"), nowhere},
             {{{"output", "A"}}, nowhere},  // no token
             {{{"use_cron", "on"}, {"cron", "0 25 * * *"}}, cron + "cron value out of range"},
             {{{"sched_type", "once"}, {"sched_date", "2031-02-30"}}, cron + "date"},
             {{{"cron", endless}}, cron + "too long"},
             {output("reports" + endless), nowhere},
             {file(("big.sh" + endless).c_str()), missing},
         }) {
        EXPECT_EQ(acme.said(acme.post("/scheduler/save", form(changes))), said);
        EXPECT_TRUE(acme.refused) << said;
        EXPECT_EQ(job_of(acme), "") << said;
    }
    Values fine = output("reports");
    fine.add("sched_date", endless);
    EXPECT_EQ(acme.said(acme.post("/scheduler/save", form(fine))), "Job saved.");
    EXPECT_FALSE(acme.refused);
    const std::string id = job_of(acme);
    EXPECT_LT(acme.get("/scheduler/edit/" + id).body.size(), endless.size());
    // An administrator who changes it stays within what its owner may use, and it stays his.
    const auto changed = [&](const char* path) {
        Values changes = output(path);
        changes.add("id", id);
        return admin.said(admin.post("/scheduler/save", form(changes)));
    };
    EXPECT_EQ(changed("rival/private"), nowhere);
    EXPECT_EQ(changed("reports"), "Job saved.");
    EXPECT_EQ(job_of(acme), id);
}

// Or people would choose another place, and find half of their backups in each.
TEST_F(JobPages, TheFormTellsAMissingDiskFromAMissingFolder) {
    const std::string disk = join_path(panel.storage, "acme/nas"), daily = disk + "/daily";
    make_folders(daily);
    replace_file(disk + "/run.sh", "echo");
    const auto save = [&](const char* kind, const std::string& id) {
        return acme.said(
            acme.post("/scheduler/save", form({{"id", id},
                                               {"kind", kind},
                                               {"script_path", "nas/run.sh"},
                                               {"output", storage::path_token("nas/daily")}})));
    };
    EXPECT_EQ(save("file", ""), "Job saved.");
    const std::string id = job_of(acme), edit = "/scheduler/edit/" + id;
    remove_tree(disk);
    EXPECT_TRUE(acme.get(edit).has("folder no longer exists"));

    make_folders(disk);
    replace_file("/etc/fstab", format("UUID=0 %s ext4 nofail 0 0\n", disk));
    EXPECT_TRUE(acme.get(edit).has("A disk is missing"));
    for (const char* kind : {"file", "inline"}) EXPECT_EQ(save(kind, id), "A disk is missing");
    replace_file("/etc/fstab", "");
}

TEST_F(JobPages, WhatRunsOnceRunsInTheFuture) {
    const std::string over = "This job runs once, and that time has passed. Choose a later one.";
    const Reply fresh = acme.get("/scheduler/new");
    const std::string name = "Once", past = *local_time(now() - 86400, "%Y-%m-%d");
    const Values once{{"name", name}, {"script_text", "echo all I wrote"}, {"sched_type", "once"}};
    Values yesterday = once;
    yesterday.add("sched_date", past);
    const Reply refused = acme.submit(fresh, "/scheduler/save", yesterday);
    EXPECT_TRUE(refused.has(over));
    EXPECT_TRUE(refused.has("echo all I wrote"));
    EXPECT_EQ(job_of(acme), "");
    // As the form proposes it, at any time of the day.
    EXPECT_EQ(acme.said(acme.submit(fresh, "/scheduler/save", once)), "Job saved.");
    EXPECT_GT(next_run(), now());
    EXPECT_LE(next_run(), now() + 90000);

    const std::string id = job_of(acme);
    acme.post("/scheduler/toggle", {{"id", id}});
    stored("UPDATE jobs SET sched_date = '" + past + "'");
    EXPECT_EQ(acme.said(acme.post("/scheduler/toggle", {{"id", id}})), over);
    EXPECT_TRUE(acme.get("/scheduler").has("Disabled"));
    // It can still be changed as long as it stays off.
    const Reply edit = acme.get("/scheduler/edit/" + id);
    EXPECT_EQ(acme.said(acme.submit(edit, "/scheduler/save", {{"script_text", "echo"}})),
              "Job saved.");
    EXPECT_TRUE(acme.submit(edit, "/scheduler/save", {{"enabled", "on"}}).has(over));
    // Its run switched it off. Who chooses another time wants it again.
    stored("UPDATE jobs SET next_run = NULL");
    const Reply done = acme.get("/scheduler/edit/" + id);
    acme.submit(done, "/scheduler/save", {{"script_text", "echo 2"}});
    EXPECT_EQ(stored("SELECT enabled FROM jobs")->integer(), 0);
    const std::string next = *local_time(now() + 86400 * 2, "%Y-%m-%d");
    acme.submit(acme.get("/scheduler/edit/" + id), "/scheduler/save", {{"sched_date", next}});
    EXPECT_EQ(stored("SELECT enabled FROM jobs")->integer(), 1);
}

TEST_F(JobPages, WhoWaitsForASlotIsNotPassed) {
    acme.post("/scheduler/save", form({{"script_text", "echo acme"}}));
    set_next_run(1);
    // Saved anew, it is still due; by another schedule it isn't.
    const std::string due = job_of(acme);
    acme.post("/scheduler/save", form({{"id", due}, {"script_text", "sleep 30"}}));
    EXPECT_EQ(next_run(), 1);
    acme.post("/scheduler/save", form({{"id", due}, {"sched_time", "03:00"}}));
    EXPECT_GT(next_run(), now());
    acme.post("/scheduler/save", form({{"id", due}, {"script_text", "sleep 30"}}));
    set_next_run(1);

    // Who starts his own again and again gets one place here, and the other is for who is due.
    for (const char* job : {"b", "a"}) {  // each the first of the list then
        rival.post("/scheduler/save", form({{"name", job}, {"script_text", "sleep 30"}}));
        const std::string id = job_of(rival);
        rival.post("/scheduler/run", {{"id", id}});
        EXPECT_EQ(rival.get("/scheduler/state/" + id).as_json().at("running"), *job == 'b');
    }
    EXPECT_EQ(acme.get("/scheduler/state/" + due).as_json().at("running"), true);
}

TEST_F(JobPages, WhatWasDueWhileItWasOffWaitsForItsNextTime) {
    acme.post("/scheduler/save", form());
    const std::string id = job_of(acme);
    acme.post("/scheduler/toggle", {{"id", id}});
    set_next_run(1);
    acme.post("/scheduler/toggle", {{"id", id}});
    EXPECT_GT(next_run(), now());

    admin.post("/settings", {{"form", "scheduler_feat"}});
    set_next_run(1);
    EXPECT_EQ(acme.get("/scheduler").status, 404);
    EXPECT_EQ(acme.post("/scheduler/run", {{"id", id}}).status, 404);
    admin.post("/settings", {{"form", "scheduler_feat"}, {"scheduler_enable", "on"}});
    EXPECT_GT(next_run(), now());
}

TEST_F(JobPages, WhoWaitsForASlotStillWaitsAfterARestart) {
    acme.post("/scheduler/save", form({{"name", "a"}}));
    acme.post("/scheduler/save", form({{"name", "b"}}));
    panel.kill();
    const double due = now() - 600;
    const auto next_run_of = [&](const char* name) {
        return stored(format("SELECT next_run FROM jobs WHERE name = '%s'", name))->real();
    };
    set_next_run(due);
    const std::string waits = stored("SELECT id FROM jobs WHERE name = 'a'")->text();
    replace_file("/run/zarnstorage-jobs", format("%s %.0f\n", waits, due));
    panel.start();
    for (int i = 0; i < 200 && next_run_of("b") < now(); i++) ::usleep(50'000);
    EXPECT_GT(next_run_of("b"), now()) << "nobody makes up for what was due meanwhile";
    EXPECT_NEAR(next_run_of("a"), due, 1);
}

TEST_F(JobPages, AnEditedJobDoesWhatItsFormSays) {
    acme.post("/scheduler/save", form());
    const std::string edit = "/scheduler/edit/" + job_of(acme);
    for (const char* option : {"replace_same", "notify_fail", "allow_net"}) {
        EXPECT_EQ(acme.said(acme.submit(acme.get(edit), "/scheduler/save", {{option, "on"}})),
                  "Job saved.");
        const Reply page = acme.get(edit);
        for (const char* other : {"replace_same", "notify_fail", "allow_net"})
            EXPECT_EQ(page.has(format("name=\"%s\" checked", other)), other == option)
                << option << other;
        acme.submit(page, "/scheduler/save", {{option, ""}});
    }
}

TEST_F(JobPages, OfYesterdayUndoNothing) {
    acme.post("/scheduler/save", form());
    const std::string id = job_of(acme), edit = "/scheduler/edit/" + id;
    const auto save = [&](const char* script, const Reply& page) {
        const std::string shown = "name=\"shown\" data-now=\"";  // sent by the page's script
        const size_t begin = page.body.find(shown) + shown.size();
        return acme.submit(
            page, "/scheduler/save",
            {{"script_text", script},
             {"shown", page.body.substr(begin, page.body.find('"', begin) - begin)}});
    };
    const Reply old_form = acme.get(edit), old_list = acme.get("/scheduler");
    EXPECT_EQ(acme.said(save("echo today", old_form)), "Job saved.");
    const Reply refused = save("echo yesterday", old_form);
    EXPECT_TRUE(refused.has("this job was changed after you opened it"));
    EXPECT_TRUE(refused.has("echo yesterday")) << "what he wrote is lost";
    EXPECT_TRUE(acme.get(edit).has("echo today"));
    EXPECT_EQ(acme.said(save("echo both", refused)), "Job saved.");

    const Reply all = admin.get("/scheduler");
    for (int i = 0; i < 2; i++) {  // two people, or two windows
        acme.submit(old_list, "/scheduler/toggle");
        EXPECT_TRUE(acme.get("/scheduler").has("Disabled"));
        admin.submit(all, "/scheduler/suspend");
        EXPECT_TRUE(acme.get("/scheduler").has("Job execution is suspended"));
    }
}

// They may be what fills the disk.
TEST_F(JobPages, SuspendsJobsWhereThatCantBeSaved) {
    panel.may_fail = true;
    testing::make_read_only(panel.data);
    EXPECT_EQ(admin.post("/scheduler/suspend").status, 500);
    EXPECT_TRUE(admin.get("/scheduler").has("Job execution is suspended"));
    run({"umount", "-l", panel.data});
}

TEST_F(JobPages, TimesAreThoseOfTheHostsZone) {
    const std::string zone = real_path("/etc/localtime");
    panel.answer("timedatectl", "exit 1");  // then the panel sets it itself
    const auto move_to = [&](const char* name) {
        admin.post("/settings", {{"form", "timezone"}, {"timezone", name}});
    };
    move_to("Europe/Bucharest");
    acme.post("/scheduler/save", form({{"sched_time", "03:30"}}));
    move_to("Asia/Tokyo");
    EXPECT_EQ(local_time(next_run(), "%H:%M"), "03:30");
    EXPECT_LT(next_run(), now() + 86400);
    // By the new time it is over, and it hasn't run.
    const double soon = now() + 3600;
    acme.post("/scheduler/save", form({{"id", job_of(acme)},
                                       {"sched_type", "once"},
                                       {"sched_time", *local_time(soon, "%H:%M")},
                                       {"sched_date", *local_time(soon, "%Y-%m-%d")}}));
    const double wanted = next_run();
    move_to("Pacific/Auckland");
    EXPECT_EQ(next_run(), wanted);
    EXPECT_TRUE(acme.get("/scheduler").has("Enabled"));
    replace_link("/etc/localtime", zone);
}

}  // namespace
}  // namespace zarn::scheduler
