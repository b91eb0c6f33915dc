/*
 * Answers with the administrators' reports as a page, a PDF and a CSV file. The page and the PDF
 * both take their figures from reports_data(), gathered anew at each request, while the CSV goes
 * through the web users itself. Both files leave through one helper that marks them as
 * attachments.
 */
#include "reports/reports.h"

#include "accounts/users.h"
#include "core/show.h"
#include "platform/text.h"
#include "reports/figures.h"
#include "reports/report_pdf.h"
#include "reports/system_stats.h"
#include "web/pages.h"

namespace zarn::reports {
namespace {

// The name goes into the header without quotes, so it must stay free of spaces and semicolons, as
// the two fixed names below are.
Response download(std::string body, const char* type, const char* name) {
    Response response(std::move(body));
    response.headers.set("Content-Type", type);
    response.headers.set("Content-Disposition", format("attachment; filename=%s", name));
    return response;
}

// Spreadsheets run what begins like a formula.
std::string cell(const json& value) {
    // Null becomes an empty field instead of the word for it.
    std::string text = value.is_null() ? "" : format("%s", value);
    // The apostrophe makes a spreadsheet take the field as text: "=1+1" leaves as "'=1+1". A plain
    // "-5" gets one too.
    if (!text.empty() && std::string_view("=+-@\t\r").find(text[0]) != std::string_view::npos)
        text.insert(0, "'");
    return text;
}

// Quotes just the fields that need it and doubles the quotes inside them: a"b becomes "a""b". This
// must come after cell(), which looks at the first character of the bare text.
std::string csv_line(const std::vector<std::string>& fields) {
    std::vector<std::string> quoted;
    for (const std::string& field : fields)
        quoted.push_back(field.find_first_of(",\"\r\n") == field.npos
                             ? field
                             : "\"" + replace_all(field, "\"", "\"\"") + "\"");
    return join(quoted, ",") + "\r\n";
}

}  // namespace

// The entries of a braced list are evaluated from left to right, which is what keeps
// system_stats() behind the slower gathering. Moving its entry up would change what it measures.
Response reports() {
    const json_object figures = reports_data();
    json_array usernames;
    for (const json& user : figures.at("web_users").as_array())
        usernames.push_back(user.at("name"));
    // The processors last: the page would show its own work.
    return web::page("REPORTS", {{"d", figures},
                                 {"events", newest_visits(600)},
                                 {"usernames", usernames},
                                 {"sysinfo", system_stats()}});
}

Response reports_pdf() {
    return download(build_report_pdf(reports_data()), "application/pdf", "zarnstorage-report.pdf");
}

Response reports_users_csv() {
    // The map sorts the rows by user name, whatever order web_users() gives.
    std::map<std::string, json> users;
    for (const auto& [name, record] : accounts::web_users()) users[name] = record;
    std::string text =
        csv_line({"username", "role", "email", "last_login", "last_ip", "last_device", "password"});
    for (const auto& [name, user] : users) {
        const json& last = member(user, "last_login");
        text += csv_line({cell(json(name)), cell(member(user, "role")), cell(member(user, "email")),
                          truthy(last) ? fmt_ts(last) : "", cell(member(user, "last_ip")),
                          cell(member(user, "last_device")), "(hashed — not exportable)"});
    }
    return download(std::move(text), "text/csv; charset=utf-8", "zarnstorage-users.csv");
}

}  // namespace zarn::reports
