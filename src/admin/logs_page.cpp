#include "admin/logs_page.h"

#include <fcntl.h>
#include <unistd.h>

#include "core/constants.h"
#include "core/show.h"
#include "core/texts.h"
#include "platform/files.h"
#include "platform/log.h"
#include "platform/router.h"
#include "platform/text.h"
#include "web/forms.h"
#include "web/pages.h"

namespace zarn::admin {
namespace {

std::string rotated(int number) {
    return APP_LOG_FILE + "." + std::to_string(number);
}

}  // namespace

std::string tail_log(const std::string& path, size_t max_bytes, size_t max_lines) {
    std::string text;
    bool cut_off = false;
    try {
        const Fd file = open_file(path, O_RDONLY);
        const off_t size = ::lseek(file.get(), 0, SEEK_END);
        cut_off = size > off_t(max_bytes);
        ::lseek(file.get(), cut_off ? size - off_t(max_bytes) : 0, SEEK_SET);
        text = valid_utf8(read_some(file.get(), 2 * max_bytes));
    } catch (const OsError&) {
        return "";
    }
    // The cut may have fallen into a line.
    if (const size_t end = text.find('\n'); cut_off && end != text.npos) text.erase(0, end + 1);
    auto lines = split_lines(text);
    if (lines.size() > max_lines) lines.erase(lines.begin(), lines.end() - ptrdiff_t(max_lines));
    return join(lines, "\n");
}

Response logs_page() {
    const auto status = stat_of(APP_LOG_FILE);
    int backups = 0;
    for (int number = 1; number <= 9; number++) backups += exists(rotated(number));
    return web::page("LOGS", {{"logtext", tail_log(APP_LOG_FILE)},
                              {"logsize", human(status ? double(status->st_size) : 0)},
                              {"backups", backups}});
}

Response logs_purge() {
    const std::string here = url_for("logs_page");
    try {
        // Emptied in place: the log is open, and goes on at the new end.
        open_file(APP_LOG_FILE, O_WRONLY | O_CREAT | O_TRUNC);
        for (int number = 1; number <= 9; number++) remove_file(rotated(number));
    } catch (const OsError& error) {
        return web::back(here, fill(t("logs_not_purged"), {{"why", error.reason()}}));
    }
    log_info("logs purged by %s", session().text("user"));
    return web::back(here, t("logs_purged"), "ok");
}

}  // namespace zarn::admin
