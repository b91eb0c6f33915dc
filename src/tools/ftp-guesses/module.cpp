// A module of PAM, which the FTP service asks before it looks at a password: see
// accounts/ftp_guesses.h. Strangers don't learn from it which names exist: every refusal comes after
// the same time.
#include <fcntl.h>
#include <security/pam_modules.h>
#include <shadow.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <ctime>
#include <string>

#include "accounts/ftp_guesses.h"

namespace {

using namespace zarn::accounts;

constexpr int REFUSAL_SECS = 2;

// The sign-in that is being checked: the service has a process for each client.
struct {
    timespec begun;
    std::string path;
    int file = -1;  // locked until the password is checked, or many could be tried at once
    int wrong = 0;
} attempt;

// Nobody finds the password of an account that is locked, as it is while its tenant is over the quota:
// its devices go on asking, and are let in as soon as there is room.
bool has_password(const char* name) {
    const spwd* entry = getspnam(name);
    return entry && entry->sp_pwdp[0] != '!' && entry->sp_pwdp[0] != '*';
}

// One attempt after the other for a name and address.
int open_locked(const std::string& path) {
    for (;;) {
        const int file = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
        struct stat status {};
        if (file < 0 || (flock(file, LOCK_EX) == 0 && fstat(file, &status) == 0 && status.st_nlink))
            return file;
        close(file);  // somebody has just removed it
    }
}

void release() {
    if (attempt.file >= 0) close(attempt.file);
    attempt.file = -1;
}

// PAM calls this with the result, where it would wait after a wrong password.
void checked(int result, unsigned, void*) {
    if (attempt.file >= 0 && result == PAM_SUCCESS && !attempt.wrong) unlink(attempt.path.c_str());
    if (attempt.file >= 0 && result != PAM_SUCCESS) {
        timespec now{};
        clock_gettime(CLOCK_MONOTONIC, &now);
        char text[40];
        const int size = snprintf(text, sizeof text, "%d %lld\n", attempt.wrong + 1,
                                  static_cast<long long>(now.tv_sec));
        [[maybe_unused]] const ssize_t written = pwrite(attempt.file, text, size_t(size), 0);
    }
    release();
    if (result == PAM_SUCCESS) return;
    timespec end = attempt.begun;
    end.tv_sec += REFUSAL_SECS;
    while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &end, nullptr) == EINTR) {
    }
}

}  // namespace

extern "C" int pam_sm_authenticate(pam_handle_t* pam, int, int, const char**) {
    release();
    clock_gettime(CLOCK_MONOTONIC, &attempt.begun);
    pam_set_item(pam, PAM_FAIL_DELAY, reinterpret_cast<const void*>(checked));
    const char* name = nullptr;
    const void* address = nullptr;
    if (pam_get_user(pam, &name, nullptr) != PAM_SUCCESS || !has_password(name) ||
        pam_get_item(pam, PAM_RHOST, &address) != PAM_SUCCESS || !address)
        return PAM_IGNORE;

    attempt.path = std::string(FTP_GUESSES) + "/" + name + "@" + static_cast<const char*>(address);
    attempt.file = open_locked(attempt.path);
    if (attempt.file < 0) return PAM_IGNORE;
    char text[40] = "";
    long long last = 0;
    const bool known = pread(attempt.file, text, sizeof text - 1, 0) > 0 &&
                       sscanf(text, "%d %lld", &attempt.wrong, &last) == 2 &&
                       attempt.begun.tv_sec - last < GUESSES_CLOSED_SECS;
    if (!known) attempt.wrong = 0;
    if (attempt.wrong < MOST_GUESSES) return PAM_IGNORE;
    release();
    return PAM_AUTH_ERR;
}

extern "C" int pam_sm_setcred(pam_handle_t*, int, int, const char**) {
    return PAM_IGNORE;
}
