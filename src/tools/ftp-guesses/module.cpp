// A module of PAM, which the FTP service asks before it looks at a password: see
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
#include "platform/clients.h"

namespace {

using namespace zarn::accounts;

constexpr int REFUSAL_SECS = 2;

timespec begun;  // the sign-in that is being checked: the service has a process for each client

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

// Counts this password, unless it is the right one or has been counted. False when the account is closed.
bool may_try(const std::string& path, int file, const std::string& stored, const char* password) {
    char text[4096];
    const ssize_t size = pread(file, text, sizeof text, 0);
    std::istringstream noted(std::string(text, size > 0 ? size_t(size) : 0));
    const std::string salt = stored.substr(0, stored.rfind('$') + 1);
    std::string hashes;
    size_t wrong = 0;
    long long last = 0;
    for (std::string hash; noted >> last >> hash; hashes += hash + "\n")
        wrong += hash.starts_with(salt);  // another one is that of a former password
    if (!wrong || begun.tv_sec - last >= GUESSES_CLOSED_SECS) wrong = 0, hashes = "";
    if (wrong >= MOST_GUESSES) return false;

    const char* made = crypt(password, stored.c_str());
    const std::string hash = made ? made : "*";
    if (hashes.empty() && ftruncate(file, 0) != 0) return true;
    if (hash == stored) {
        if (hashes.empty()) unlink(path.c_str());
    } else if (hashes.find(hash + "\n") == hashes.npos) {
        const std::string line = std::to_string(begun.tv_sec) + " " + hash + "\n";
        [[maybe_unused]] const ssize_t written = write(file, line.data(), line.size());
    }
    return true;
}

// PAM calls this with the result, where it would wait after a wrong password.
void checked(int result, unsigned, void*) {
    if (result == PAM_SUCCESS) return;
    timespec end = begun;
    end.tv_sec += REFUSAL_SECS;
    while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &end, nullptr) == EINTR) {
    }
}

}  // namespace

extern "C" int pam_sm_authenticate(pam_handle_t* pam, int, int, const char**) {
    clock_gettime(CLOCK_MONOTONIC, &begun);
    pam_set_item(pam, PAM_FAIL_DELAY, reinterpret_cast<const void*>(checked));
    const char *name = nullptr, *password = nullptr;
    const void* address = nullptr;
    if (pam_get_user(pam, &name, nullptr) != PAM_SUCCESS ||
        pam_get_item(pam, PAM_RHOST, &address) != PAM_SUCCESS || !address)
        return PAM_IGNORE;
    const std::string stored = stored_password(name);
    if (stored.empty() || pam_get_authtok(pam, PAM_AUTHTOK, &password, nullptr) != PAM_SUCCESS)
        return PAM_IGNORE;

    const std::string path = std::string(FTP_GUESSES) + "/" + name + "@" +
                             zarn::client_at(static_cast<const char*>(address));
    const int file = open_locked(path);
    if (file < 0) return PAM_IGNORE;
    const bool may = may_try(path, file, stored, password);
    close(file);
    return may ? PAM_IGNORE : PAM_AUTH_ERR;
}

extern "C" int pam_sm_setcred(pam_handle_t*, int, int, const char**) {
    return PAM_IGNORE;
}
