// The figures of the reports, as the page, the table and the PDF show them.
#include <gtest/gtest.h>

#include <ctime>

#include "core/db.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/text.h"
#include "reports/pdf.h"
#include "support/panel.h"

namespace zarn::reports {
namespace {

using testing::Client;
using testing::Panel;
using testing::Reply;
using testing::pdf_text;

json_object seen(const std::string& name, const json_object& more) {
    json_object user = Panel::user(name, "tenant");
    for (const auto& [key, value] : more) user[key] = value;
    return user;
}

void add_account(const Panel& panel, const std::string& name, const std::string& home, int files) {
    static int id = 20000;
    append_line("/etc/passwd", format("%s:x:%d:20000::%s:/usr/sbin/nologin", name, id++,
                                      panel.storage + "/" + home));
    append_line("/etc/vsftpd.userlist", name);
    for (int i = 0; i < files; i++) {
        make_folders(panel.storage + "/" + home + "/deep");
        replace_file(format("%s/%s/deep/%d", panel.storage, home, i), "text");
    }
}
