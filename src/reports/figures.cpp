#include "reports/figures.h"

#include <algorithm>
#include <ctime>
#include <map>

#include "accounts/users.h"
#include "core/constants.h"
#include "core/show.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/text.h"
#include "storage/datastores.h"
#include "storage/owners.h"
#include "storage/quota.h"
#include "storage/sizes.h"
#include "storage/usage.h"
#include "web/login_log.h"

namespace zarn::reports {
namespace {

constexpr int DAYS = 14;
constexpr size_t BROWSERS = 6;

std::string or_dash(const json& text) {
    return text_of(text).empty() ? "—" : text_of(text);
}

int64_t largest(const json_array& rows, std::string_view key) {
    int64_t most = 0;
    for (const json& row : rows) most = std::max(most, int_of(member(row, key)));
    return most;
}

// The accounts with what their homes hold, most files first, and the files of the whole storage.
std::pair<json_array, std::string> accounts_and_files() {
    const storage::Owners owners;
    // One way through the storage finds all that this page shows.
    storage::expect_questions(storage::folders_on_pages(owners, STORAGE_ROOT));
    std::vector<std::string> folders = {STORAGE_ROOT};
    for (const auto& account : owners.accounts())
        if (!account.real_home.empty()) folders.push_back(account.real_home);
    const auto sizes = storage::usage_of(folders, storage::A_MOMENT);
    const auto number = [](const storage::Usage& held) {
        return held.known ? std::to_string(held.files) : "—";
    };

    std::vector<json_object> rows;
    size_t next = 1;
    for (const auto& account : owners.accounts()) {
        const bool has_home = !account.real_home.empty();
        const storage::Usage held = has_home ? sizes[next++] : storage::Usage();
        const std::string tenant = has_home ? owners.owning_tenant_of(account.real_home) : "";
        rows.push_back({{"name", account.name},
                        {"files", held.files},
                        {"files_h", number(held)},
                        {"size", held.room.bytes()},
                        {"size_h", held.known ? human(held.room) : "—"},
                        {"owner", or_dash(json(tenant))}});
    }
    std::ranges::stable_sort(rows, [](const json_object& a, const json_object& b) {
        return a.at("files").as_uint64() > b.at("files").as_uint64();
    });
    return {json_array(rows.begin(), rows.end()), number(sizes[0])};
}

json_array people() {
    std::map<std::string, json_object> rows;  // by name
    for (const auto& [name, record] : accounts::web_users()) {
        const json_object& user = record.as_object();
        const auto stored = [&](const char* key, json absent) {
            const json* value = user.if_contains(key);
            return value ? *value : absent;
        };
        const json last = stored("last_login", nullptr);
        rows[name] = {{"name", name},
                      {"role", stored("role", "tenant")},
                      {"email", stored("email", "")},
                      {"last_login", last},
                      {"last_login_h", truthy(last) ? fmt_ts(last) : "—"},
                      {"last_ip", stored("last_ip", "—")},
                      {"last_device", stored("last_device", "—")}};
    }
    json_array list;
    for (auto& [name, row] : rows) list.push_back(std::move(row));
    return list;
}

json_array events_from_outside() {
    json_array events;
    for (json& event : web::load_login_log())
        if (!web::is_local_ip(text_of(member(event, "ip")))) events.push_back(std::move(event));
    return events;
}

json_array by_day(const json_array& events) {
    std::map<std::string, int64_t> counts;
    for (const json& event : events) {
        const json& ts = member(event, "ts");
        if (ts.is_number())
            if (const auto day = local_time(real_of(ts), "%Y-%m-%d")) counts[*day]++;
    }
    const time_t time = time_t(now());
    tm today{};
    localtime_r(&time, &today);
    json_array days;
    for (int ago = DAYS - 1; ago >= 0; ago--) {
        tm day = today;  // at noon, which every day has, whatever the clocks do
        day.tm_mday -= ago, day.tm_hour = 12, day.tm_min = day.tm_sec = 0, day.tm_isdst = -1;
        const double noon = double(mktime(&day));
        days.push_back({{"label", local_time(noon, "%d %b").value_or("")},
                        {"count", counts[local_time(noon, "%Y-%m-%d").value_or("")]}});
    }
    return days;
}

json_array by_browser(const json_array& events) {
    std::vector<std::pair<std::string, int64_t>> counts;  // in the order of their first use
    for (const json& event : events) {
        std::string name = split(text_of(member(event, "device")), " · ")[0];
        if (name.empty()) name = "Unknown";
        const auto known =
            std::ranges::find_if(counts, [&](const auto& item) { return item.first == name; });
        if (known == counts.end())
            counts.emplace_back(name, 1);
        else
            known->second++;
    }
    std::ranges::stable_sort(counts,
                             [](const auto& a, const auto& b) { return a.second > b.second; });
    counts.resize(std::min(counts.size(), BROWSERS));
    json_array rows;
    for (const auto& [name, count] : counts) rows.push_back({{"name", name}, {"count", count}});
    return rows;
}

}  // namespace

json_array newest_visits(size_t records, const std::string& user, size_t most) {
    const json_array log = web::load_login_log();
    json_array rows;
    for (size_t i = 0; i < std::min(records, log.size()) && rows.size() < most; i++) {
        const json& event = log[log.size() - 1 - i];
        if (web::is_local_ip(text_of(event.at("ip")))) continue;
        if (!user.empty() && text_of(event.at("user")) != user) continue;
        rows.push_back({{"user", event.at("user")},
                        {"ts", fmt_ts(event.at("ts"))},
                        {"ip", or_dash(event.at("ip"))},
                        {"device", or_dash(event.at("device"))}});
    }
    return rows;
}

json_object reports_data() {
    const auto [per, total_files] = accounts_and_files();
    const json_array users = people(), events = events_from_outside();
    json_array never;
    for (const json& user : users)
        if (!truthy(member(user, "last_login"))) never.push_back(user);
    const int64_t signed_in = int64_t(users.size() - never.size());
    const json_array days = by_day(events), browsers = by_browser(events);
    return {{"n_web", users.size()},
            {"n_tenants", accounts::tenant_names().size()},
            {"n_ftp", per.size()},
            {"total_files", total_files},
            {"n_folders", storage::list_folders(storage::Owners(), STORAGE_ROOT).size()},
            {"per", per},
            {"web_users", users},
            {"never", never},
            {"n_never", never.size()},
            {"mount", storage::storage_usage(STORAGE_ROOT)},
            {"missing_disks", join(storage::missing_places(), ", ")},
            {"max_files", largest(per, "files")},
            {"by_day", days},
            {"max_day", largest(days, "count")},
            {"by_browser", browsers},
            {"max_br", largest(browsers, "count")},
            {"n_signed", signed_in},
            {"signed_pct", users.empty() ? 0
                                         : int64_t(std::nearbyint(100.0 * double(signed_in) /
                                                                  double(users.size())))}};
}

}  // namespace zarn::reports
