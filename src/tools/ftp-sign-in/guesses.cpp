// The half of the module that the FTP service asks before it looks at a password: see
// accounts/ftp_guesses.h. Strangers don't learn from it which names exist: every refusal comes after
// the same time.
#include <crypt.h>
#include <fcntl.h>
#include <security/pam_ext.h>
#include <security/pam_modules.h>
#include <shadow.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <ctime>
#include <sstream>
#include <string>

#include "accounts/ftp_guesses.h"
#include "password.h"
#include "platform/clients.h"

namespace {

using namespace zarn::accounts;

constexpr int REFUSAL_SECS = 2;

// The sign-in that is being checked: the service has a process for each client.
struct {
    timespec begun;
    std::string path;
    int file = -1;  // locked until the password is checked, or many could be tried at once
    std::string stored, password;
    std::string noted;  // the hashes that count
} attempt;

// As the host keeps it. Nobody finds the password of an account that is locked, as it is while its tenant
// is over the quota: its devices go on asking, and are let in as soon as there is room.
std::string stored_password(const char* name) {
    const spwd* entry = getspnam(name);
    const std::string stored = entry ? entry->sp_pwdp : "";
    return stored.starts_with('!') || stored.starts_with('*') ? "" : stored;
}

// One attempt after the other for a name and client.
int open_locked(const std::string& path) {
    for (;;) {
        const int file = open(path.c_str(), O_RDWR | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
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

bool is_closed() {
    char text[4096];
    const ssize_t size = pread(attempt.file, text, sizeof text, 0);
    std::istringstream lines(std::string(text, size > 0 ? size_t(size) : 0));
    const std::string salt = attempt.stored.substr(0, attempt.stored.rfind('$') + 1);
    attempt.noted = "";
    size_t wrong = 0;
    long long last = 0;
    for (std::string hash; lines >> last >> hash; attempt.noted += hash + "\n")
        wrong += hash.starts_with(salt);  // another one is that of a former password
    if (!wrong || attempt.begun.tv_sec - last >= GUESSES_CLOSED_SECS) {
        wrong = 0;
        attempt.noted = "";
    }
    return wrong >= MOST_GUESSES;
}

// Notes the password, unless it is the right one or has been noted. Hashing takes as long as the check
// itself: whoever has the right one doesn't wait for it twice.
void count_guess() {
    const char* made = crypt(attempt.password.c_str(), attempt.stored.c_str());
    const std::string hash = made ? made : "*";
    if (hash == attempt.stored || attempt.noted.find(hash + "\n") != std::string::npos) return;
    if (attempt.noted.empty() && ftruncate(attempt.file, 0) != 0) return;
    const std::string line = std::to_string(attempt.begun.tv_sec) + " " + hash + "\n";
    [[maybe_unused]] const ssize_t written = write(attempt.file, line.data(), line.size());
}

// PAM calls this with the result, where it would wait after a wrong password.
void checked(int result, unsigned, void*) {
    if (attempt.file >= 0 && result != PAM_SUCCESS) count_guess();
    if (attempt.file >= 0 && result == PAM_SUCCESS && attempt.noted.empty())
        unlink(attempt.path.c_str());
    release();
    if (result == PAM_SUCCESS) return;
    timespec end = attempt.begun;
    end.tv_sec += REFUSAL_SECS;
    while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &end, nullptr) == EINTR) {
    }
}

}  // namespace

bool still_counts(const char* name) {
    const bool asked = attempt.begun.tv_sec != 0;  // an owner's rules may do without
    return !asked || stored_password(name) == attempt.stored;
}

extern "C" int pam_sm_authenticate(pam_handle_t* pam, int, int, const char**) {
    release();
    clock_gettime(CLOCK_MONOTONIC, &attempt.begun);
    pam_set_item(pam, PAM_FAIL_DELAY, reinterpret_cast<const void*>(checked));
    const char *name = nullptr, *password = nullptr;
    const void* address = nullptr;
    if (pam_get_user(pam, &name, nullptr) != PAM_SUCCESS ||
        pam_get_item(pam, PAM_RHOST, &address) != PAM_SUCCESS || !address)
        return PAM_IGNORE;
    attempt.stored = stored_password(name);
    if (attempt.stored.empty() ||
        pam_get_authtok(pam, PAM_AUTHTOK, &password, nullptr) != PAM_SUCCESS)
        return PAM_IGNORE;

    attempt.password = password;
    attempt.path = std::string(FTP_GUESSES) + "/" + name + "@" +
                   zarn::client_at(static_cast<const char*>(address));
    attempt.file = open_locked(attempt.path);
    if (attempt.file < 0 || !is_closed()) return PAM_IGNORE;
    release();
    return PAM_AUTH_ERR;
}

extern "C" int pam_sm_setcred(pam_handle_t*, int, int, const char**) {
    return PAM_IGNORE;
}
