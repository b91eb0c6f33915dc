#include "scheduler/failure_mail.h"

#include <map>
#include <mutex>

#include "accounts/mail.h"
#include "accounts/users.h"
#include "core/constants.h"
#include "core/show.h"
#include "core/texts.h"
#include "platform/clock.h"
#include "platform/log.h"
#include "platform/text.h"
#include "platform/threads.h"

namespace zarn::scheduler {
namespace {

constexpr TextSet JOB_FAIL_STATUSES{"exit-code", "timeout", "oom-kill", "error"};

struct SentMails {
    std::mutex lock;
    std::map<std::string, double> last;  // by job, on the steady clock
};
SentMails& sent_mails() {
    static SentMails& sent = *new SentMails;
    return sent;
}

bool mailed_lately(const std::string& job_id) {
    constexpr double HOUR = 3600;
    std::lock_guard lock(sent_mails().lock);
    const auto last = sent_mails().last.find(job_id);
    return last != sent_mails().last.end() && steady_now() - last->second < HOUR;
}

std::string last_characters(const std::string& text, size_t most) {
    const size_t size = length(text);
    return size > most ? text.substr(cut(text, size - most).size()) : text;
}

}  // namespace

void notify_job_failure(const Job& job, const JobRun& run) {
    constexpr size_t MOST_DETAIL = 1500;
    if (!job.notify_fail || !JOB_FAIL_STATUSES.contains(run.status)) return;
    const std::string to = text_of(accounts::user_value(job.owner, "email"));
    if (to.empty() || !accounts::mail_configured() || mailed_lately(job.id)) return;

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
    start_thread("job-mail", [=, id = job.id] {
        const auto sent = accounts::send_mail(to, subject, {body});
        if (sent.ok) {
            std::lock_guard lock(sent_mails().lock);
            sent_mails().last[id] = steady_now();
        }
        log_info("job-fail mail to %s (job %r): %s", to, name, sent.detail);
    });
}

}  // namespace zarn::scheduler
