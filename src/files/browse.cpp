#include "files/browse.h"

#include <algorithm>

#include "core/show.h"
#include "files/deletes.h"
#include "files/listing.h"
#include "files/search.h"
#include "files/sent_paths.h"
#include "files/upload_links.h"
#include "platform/files.h"
#include "platform/text.h"
#include "storage/datastores.h"
#include "storage/folders.h"
#include "storage/path_tokens.h"
#include "web/large_answers.h"
#include "web/pages.h"

namespace zarn::files {
namespace {

// The way from the user's top folder down to this one.
json_array crumbs_of(const std::string& relative) {
    json_array crumbs;
    for (size_t end = 0; end < relative.size();) {
        const size_t start = end ? end + 1 : 0;
        end = std::min(relative.find('/', start), relative.size());
        crumbs.push_back({{"name", disp(relative.substr(start, end - start))},
                          {"href", storage::browse_href(relative.substr(0, end))}});
    }
    return crumbs;
}

}  // namespace

Response browse(const std::string& subpath) {
    const std::string folder = linked_place(subpath), relative = storage::rel_path(folder);
    if (!is_folder(folder)) fail(404);
    const std::string parent = parent_path(relative), query = trim(request().query.get("q"));

    // The page of a large folder takes hundreds of megabytes.
    const Turn turn = web::turn_for_much_memory();
    SearchResult shown;
    size_t left_out = 0;
    if (query.empty())
        shown.entries = list_entries(folder, &left_out);
    else
        shown = search_files(folder, query);
    // "No match" would read as if that file were lost.
    if (shown.entries.empty())
        shown.truncated |= std::ranges::any_of(
            storage::missing_disks(), [&](const auto& disk) { return is_within(disk, folder); });
    const int64_t selectable = query.empty() ? count_selectable(shown.entries) : 0;

    return web::page("BROWSE",
                     {{"entries", std::move(shown.entries)},
                      {"crumbs", crumbs_of(relative)},
                      {"parent_href", parent.empty() ? json() : json(storage::browse_href(parent))},
                      {"at_root", relative.empty()},
                      {"current", disp(relative)},
                      {"current_tok", storage::path_token(relative)},
                      {"n_files", selectable},
                      {"left_out", left_out},
                      {"folders", storage::dest_folders()},
                      {"here_href", storage::browse_href(relative)},
                      {"UL_DEFAULT_HOURS", upload_link_hours_default()},
                      {"DELETE_SELECTED_MAX", DELETE_SELECTED_MAX},
                      {"search_q", query},
                      {"search_truncated", shown.truncated}});
}

}  // namespace zarn::files
