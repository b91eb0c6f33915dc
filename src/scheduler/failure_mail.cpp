#include "scheduler/failure_mail.h"

#include <map>
#include <mutex>
#include <thread>

#include "accounts/mail.h"
#include "accounts/users.h"
#include "core/show.h"
#include "core/texts.h"
#include "platform/clock.h"
#include "platform/fixed_texts.h"
#include "platform/log.h"
#include "platform/text.h"
#include "platform/threads.h"
#include "scheduler/loop.h"

namespace zarn::scheduler {
namespace {

constexpr TextSet JOB_FAIL_STATUSES{"exit-code", "timeout", "oom-kill", "error"};
constexpr double HOUR = 3600;

// The mails of the last hour, by owner: their jobs, and when on the steady clock.
struct SentMails {
    std::mutex lock;
    std::map<std::string, std::map<std::string, double>> jobs;
};
SentMails& sent_mails() {
    static SentMails& sent = *new SentMails;
    return sent;
}

// Counts a mail before it leaves, so that runs that end together don't pass together.
bool may_mail(const Job& job) {
    std::lock_guard lock(sent_mails().lock);
    auto& jobs = sent_mails().jobs[job.owner];
    std::erase_if(jobs, [](const auto& sent) { return steady_now() - sent.second >= HOUR; });
    return jobs.size() < MOST_FAILURE_MAILS && jobs.emplace(job.id, steady_now()).second;
}

void didnt_leave(const std::string& owner, const std::string& job_id) {
    std::lock_guard lock(sent_mails().lock);
    sent_mails().jobs[owner].erase(job_id);
}

}  // namespace

void notify_job_failure(const Job& job, const JobRun& run) {
    constexpr size_t MOST_DETAIL = 1500;
    if (!job.notify_fail || !JOB_FAIL_STATUSES.contains(run.status)) return;
    // The owner may have gone with it, and somebody else have his name by now.
    if (!job_get(job.id)) return;
    const std::string to = text_of(accounts::user_value(job.owner, "email"));
    if (to.empty() || !accounts::mail_configured() || !may_mail(job)) return;

    const std::string lang = user_lang(job.owner), name = job.name.empty() ? job.id : job.name;
    std::string detail = last_characters(trim(run.err.empty() ? run.out : run.err), MOST_DETAIL);
    if (detail.empty()) detail = "—";
    const std::string subject = fill(t_in("job_fail_subject", lang), {{"name", name}});
    const std::string body =
        fill(t_in("job_fail_body", lang), {{"name", name},
                                           {"status", run.status},
                                           {"code", std::to_string(run.exit_code)},
                                           {"when", fmt_ts(run.finished)},
                                           {"detail", detail}});
    start_thread("job-mail", [=, id = job.id, owner = job.owner] {
        // After a power cut the way to the mail server comes back later than the panel.
        std::this_thread::sleep_for(std::chrono::seconds(sched_boot_hold()));
        const auto sent = accounts::send_mail(to, subject, {body});
        if (!sent.ok) didnt_leave(owner, id);
        log_info("job-fail mail to %s (job %r): %s", to, name, sent.detail);
    });
}

}  // namespace zarn::scheduler
