#include "reports/help.h"

#include <memory>
#include <mutex>

#include "core/constants.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/log.h"
#include "platform/text.h"
#include "platform/threads.h"
#include "reports/help_book.h"
#include "web/pages.h"

namespace zarn::reports {
namespace {

using Book = std::shared_ptr<const std::string>;

std::string help_folder() {
    return join_path(INSTALL_DIR, "static/help");
}
std::string help_pdf_path() {
    return join_path(help_folder(), format("zarnstorage-help-%s.pdf", APP_VERSION));
}

// Best effort: a book that can't be kept is made again after the next start.
void keep(const std::string& book) {
    try {
        const std::string path = help_pdf_path();
        for (const Entry& entry : list_folder(help_folder()))
            if (entry.name.starts_with("zarnstorage-help-") && entry.name.ends_with(".pdf") &&
                entry.name != base_name(path))
                remove_file(join_path(help_folder(), entry.name));
        replace_file(path, book, 0644);
    } catch (const OsError& error) {
        log_info("help book not kept: %s", error);
    }
}

// One thread makes the book, the others wait for it.
Book help_pdf_bytes() {
    static std::mutex& making = *new std::mutex;
    static Book& known = *new Book;
    std::lock_guard lock(making);
    if (known) return known;
    try {
        known = std::make_shared<std::string>(read_file(help_pdf_path()));
    } catch (const OsError&) {
        auto book = std::make_shared<std::string>(build_help_pdf());
        keep(*book);
        known = std::move(book);
    }
    return known;
}

}  // namespace

Response help_page() {
    const std::string host = request().host_name();
    return web::page("HELP", {{"host", host},
                              {"ftp_host", host.find(':') == host.npos ? host : "[" + host + "]"},
                              {"web_http", WEB_HTTP_PORT},
                              {"web_https", WEB_HTTPS_PORT},
                              {"ftp_port", FTP_PORT},
                              {"pasv_min", FTP_PASV_MIN},
                              {"pasv_max", FTP_PASV_MAX}});
}

Response help_pdf() {
    Response response(*help_pdf_bytes());
    response.headers.set("Content-Type", "application/pdf");
    response.headers.set("Content-Disposition", "inline; filename=zarnstorage-help.pdf");
    return response;
}

void start_help_prewarm() {
    start_thread("help-book", [] {
        try {
            if (!exists(help_pdf_path())) help_pdf_bytes();
        } catch (const std::exception& error) {
            log_warning("help pdf prewarm: %s", error);
        }
    });
}

}  // namespace zarn::reports
