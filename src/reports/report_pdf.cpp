/*
 * Lays the report figures out as a PDF. The figures become a list of blocks, in reading order:
 * banner, title, summary table, FTP accounts, web users and closing line. Values from the JSON are
 * turned into text on the way, since table cells are strings. Only when the list is complete does
 * it go to set_document, which puts it on a canvas whose bytes are the result.
 */
#include "reports/report_pdf.h"

#include <algorithm>

#include "core/constants.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/text.h"
#include "reports/document.h"

namespace zarn::reports {
namespace {

constexpr uint32_t GREEN = 0x43B02A, NAVY = 0x1F2937, GREY = 0x6B7280;
// Accounts past the fortieth are left out of the table. The summary's number of FTP accounts comes
// from n_ftp and doesn't depend on this.
constexpr size_t ACCOUNTS_SHOWN = 40;

const Style TITLE{{Face::helvetica_bold, 18, NAVY}, 22, true, 0, 6};
const Style HEADING{.ink = {Face::helvetica_bold, 13, NAVY},
                    .leading = 18,
                    .before = 10,
                    .after = 6,
                    .company = 44};  // two rows
const Style SMALL{{Face::helvetica, 9, GREY}, 12};

std::string shown(const json& row, std::string_view key) {
    return format("%s", member(row, key));
}

// Begins a table with its head as the first row; callers push the data rows after it. Widths are
// given in millimetres and add up to 160 for both callers, as wide as the summary's 70 and 90.
Table list(std::vector<double> columns, std::vector<std::string> head, double size,
           uint32_t colour) {
    for (double& column : columns) column *= MM;
    return {.columns = columns,
            .rows = {std::move(head)},
            .inks = {{Face::helvetica, size, NAVY}},
            .has_head = true,
            .head_colour = colour};
}

Table summary(const json_object& data) {
    const json& mount = data.at("mount");
    // The doubled per cent sign in the format leaves a single one, as in "2 GB of 8 GB (25%)".
    Table table{.columns = {70 * MM, 90 * MM},
                .rows = {{"Web users", shown(data, "n_web")},
                         {"  of which tenants", shown(data, "n_tenants")},
                         {"Never signed in", shown(data, "n_never")},
                         {"FTP accounts", shown(data, "n_ftp")},
                         {"Total files", shown(data, "total_files")},
                         {"Folders", shown(data, "n_folders")},
                         {"Storage used", format("%s of %s (%s%%)", member(mount, "used"),
                                                 member(mount, "total"), member(mount, "pct"))},
                         {"Storage free", shown(mount, "free")}},
                .inks = {{Face::helvetica, 10, GREY}, {Face::helvetica_bold, 10, NAVY}},
                .has_rules = true};
    // What lies there isn't counted above.
    if (truthy(data.at("missing_disks")))
        table.rows.push_back({"A disk is missing", shown(data, "missing_disks")});
    return table;
}

}  // namespace

std::string build_report_pdf(const json_object& data) {
    const std::string banner = join_path(INSTALL_DIR, "static/report-banner.png");
    std::vector<Block> story;
    // Without the banner the report simply starts with its title. The height keeps a proportion of
    // 1024 to 378, so 178 mm wide gives about 65.7 mm. Multiplying first matters: 378 / 1024 by
    // itself is an integer division and gives 0.
    if (exists(banner)) story.push_back(Picture{banner, 178 * MM, 178 * MM * 378 / 1024});
    story.push_back(Space{8});
    story.push_back(Paragraph{"Storage Report", TITLE});
    story.push_back(
        Paragraph{"Generated " + local_time(now(), "%Y-%m-%d %H:%M").value_or("—"), SMALL});
    story.push_back(Paragraph{"Summary", HEADING});
    story.push_back(summary(data));

    // With no accounts both the heading and the table are dropped, so no heading stands over
    // nothing.
    if (const json_array& per = data.at("per").as_array(); !per.empty()) {
        Table table = list({55, 45, 25, 35}, {"FTP account", "Owner", "Files", "Size"}, 9, GREEN);
        for (size_t i = 0; i < std::min(per.size(), ACCOUNTS_SHOWN); i++)
            table.rows.push_back({shown(per[i], "name"), shown(per[i], "owner"),
                                  shown(per[i], "files_h"), shown(per[i], "size_h")});
        story.push_back(Paragraph{"Files per FTP account", HEADING});
        story.push_back(std::move(table));
    }

    // This table has no limit on its rows, and it appears with its head even when there are no
    // users.
    Table users =
        list({32, 20, 34, 44, 30}, {"User", "Role", "Last login", "Last IP", "Device"}, 8.5, NAVY);
    for (const json& user : data.at("web_users").as_array())
        users.rows.push_back({shown(user, "name"), shown(user, "role"), shown(user, "last_login_h"),
                              shown(user, "last_ip"), shown(user, "last_device")});
    story.push_back(Paragraph{"Web users", HEADING});
    story.push_back(std::move(users));
    story.push_back(Space{10});
    story.push_back(Paragraph{format("ZarnStorage · %s", TAGLINE), SMALL});

    Canvas canvas("ZarnStorage Report");
    set_document(canvas, {16 * MM, 12 * MM, 14 * MM}, story);
    return canvas.bytes();
}

}  // namespace zarn::reports
