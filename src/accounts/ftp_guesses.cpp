#include "accounts/ftp_guesses.h"

#include <fcntl.h>

#include <set>
#include <string>

#include "platform/clock.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/log.h"
#include "platform/text.h"
#include "platform/threads.h"

namespace zarn::accounts {
namespace {

std::string read_guesses(const Folder& guesses, const std::string& who) {
    try {
        return read_some(guesses.open(who, O_RDONLY).get(), 4096);
    } catch (const OsError&) {
        return "";  // he has just been let in
    }
}

}  // namespace

void note_ftp_guesses() {
    static std::set<std::string> told;
    if (!is_folder(FTP_GUESSES)) return;
    std::set<std::string> closed;  // and when: who goes on is closed out again
    const Folder guesses((std::string(FTP_GUESSES)));
    for (const Entry& entry : guesses.list()) {
        const auto words = split_words(read_guesses(guesses, entry.name));  // when, what, when, ...
        if (words.size() < 2) continue;  // his password is being checked
        const std::string& last = words[(words.size() - 1) / 2 * 2];
        if (steady_now() - double(parse_int(last).value_or(0)) > GUESSES_CLOSED_SECS) {
            guesses.remove(entry.name);
        } else if (words.size() >= 2 * MOST_GUESSES) {
            const auto& closing = *closed.insert(entry.name + " " + last).first;
            if (told.contains(closing)) continue;
            const size_t at = entry.name.rfind('@');
            const std::string client = entry.name.substr(at + 1);
            log_warning("FTP: %s is closed to %s for %d minutes, after %d wrong passwords",
                        entry.name.substr(0, at), client + (client.ends_with(':') ? "/48" : ""),
                        GUESSES_CLOSED_SECS / 60, MOST_GUESSES);
        }
    }
    told = std::move(closed);
}

void start_guess_watch() {
    start_watch("ftp-guesses", std::chrono::seconds(5), note_ftp_guesses);
}

}  // namespace zarn::accounts
