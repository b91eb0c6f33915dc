#include "accounts/ftp_guesses.h"

#include <fcntl.h>

#include <set>
#include <string>

#include "platform/clock.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/log.h"
#include "platform/text.h"

namespace zarn::accounts {

void note_ftp_guesses() {
    static std::set<std::string> told;
    if (!is_folder(FTP_GUESSES)) return;
    const Folder guesses((std::string(FTP_GUESSES)));
    for (const Entry& entry : guesses.list()) {
        const auto words = split_words(read_some(guesses.open(entry.name, O_RDONLY).get(), 100));
        if (words.size() != 2) continue;  // just being written
        const auto wrong = parse_int(words[0]), last = parse_int(words[1]);
        if (steady_now() - double(last.value_or(0)) > GUESSES_CLOSED_SECS) {
            guesses.remove(entry.name);
            told.erase(entry.name);
        } else if (wrong >= MOST_GUESSES && told.insert(entry.name).second) {
            const size_t at = entry.name.rfind('@');
            log_warning("FTP: %s is closed to %s for %d minutes, after %d wrong passwords",
                        entry.name.substr(0, at), entry.name.substr(at + 1),
                        GUESSES_CLOSED_SECS / 60, MOST_GUESSES);
        }
    }
}

}  // namespace zarn::accounts
