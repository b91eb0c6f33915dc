#include "files/listing.h"

#include <dirent.h>
#include <fcntl.h>

#include <algorithm>
#include <optional>
#include <vector>

#include "core/constants.h"
#include "core/show.h"
#include "media/kinds.h"
#include "media/subtitles.h"
#include "media/tokens.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/router.h"
#include "platform/silent_disks.h"
#include "platform/text.h"
#include "storage/datastores.h"
#include "storage/owners.h"
#include "storage/path_tokens.h"
#include "storage/paths.h"

namespace zarn::files {
namespace {

struct Item {
    std::string name;
    bool is_dir;
    bool is_link;  // only links to subtitles: they aren't listed, but go with their film
    std::string order;
};

// Text that sorts by code point. A byte that is no character comes between U+D7FF and U+E000.
std::string order_of(std::string_view name) {
    const std::string text = lower(name);
    if (valid_utf8(text) == text) return text;
    std::string order;
    for (size_t at = 0; at < text.size();) {
        const size_t start = at;
        const bool bad = decode_utf8(text, at) == 0xFFFD && text.compare(start, 3, "\uFFFD") != 0;
        if (!bad) order += text.substr(start, at - start);
        for (size_t i = start; bad && i < at; i++) {
            const auto byte = uint8_t(text[i]);
            order += {'\xED', char(0xB2 | (byte >> 6 & 1)), char(0x80 | (byte & 0x3F))};
        }
    }
    return order;
}

// The first of a folder; the others are counted in `left_out`.
std::vector<Item> items_of(const std::string& folder, const Folder& open, size_t& left_out) {
    std::vector<Item> items;
    size_t all = 0;
    const auto comes_first = [](const Item& a, const Item& b) {
        return a.is_dir != b.is_dir ? a.is_dir : a.order < b.order;
    };
    const auto leave_out = [&](size_t above) {
        if (items.size() <= above) return;
        const auto end = items.begin() + long(MOST_ROWS);
        std::nth_element(items.begin(), end, items.end(), comes_first);
        items.erase(end, items.end());
    };
    open.each([&](std::string_view found, unsigned char type) {
        std::string name(found);
        const bool is_link = type == DT_LNK;
        if (is_link && !media::SUB_EXTS.contains(media::extension_of(name))) return;
        if (storage::is_hidden(folder, name)) return;
        std::string order = order_of(name);
        items.push_back({std::move(name), type == DT_DIR, is_link, std::move(order)});
        all++;
        leave_out(2 * MOST_ROWS);
    });
    leave_out(MOST_ROWS);
    std::ranges::stable_sort(items, comes_first);
    // A row names its path several times. One of 4 KB takes the room of 30.
    const size_t below = storage::rel_path(folder).size();
    size_t room = MOST_ROWS, shown = 0;
    for (; shown < items.size() && room; shown++)
        room -= std::min(room, 1 + (below + items[shown].name.size()) / 128);
    items.erase(items.begin() + long(shown), items.end());
    left_out = all - shown;
    return items;
}

std::vector<std::string> file_names(const std::vector<Item>& items) {
    std::vector<std::string> names;
    for (const Item& item : items)
        if (!item.is_dir) names.push_back(item.name);
    return names;
}

// Makes the rows of one folder.
class Rows {
  public:
    Rows(const std::string& folder, const Folder& open, const std::vector<Item>& items)
        : folder_(folder),
          open_(open),
          below_(storage::rel_path(folder)),
          subtitles_(folder, file_names(items)) {}

    json row(const Item& item) {
        const std::string path = join_path(folder_, item.name);
        const std::string relative = join_path(below_, item.name);
        struct stat status {};
        // What can't be looked at is there all the same.
        if (!is_on_silent_disk(path))
            ::fstatat(open_.fd(), item.name.c_str(), &status, AT_SYMLINK_NOFOLLOW);
        const std::string_view kind = item.is_dir ? "dir" : media::file_kind(item.name);
        const bool datastore =
            item.is_dir && folder_ == STORAGE_ROOT && storage::is_datastore_name(item.name);
        const bool locked =
            datastore ||
            (item.is_dir && (owners_.is_account_root(path) || owners_.is_tenant_home(path)));
        const bool viewable = kind == "image" || kind == "pdf" || kind == "audio";
        return {{"name", disp(item.name)},
                {"is_dir", item.is_dir},
                {"tok", storage::path_token(relative)},
                {"href",
                 item.is_dir ? storage::browse_href(relative) : storage::download_href(relative)},
                {"size", shown_size(status)},
                {"mtime", shown_mtime(status)},
                {"locked", locked},
                {"datastore", datastore},
                {"video", kind == "video"},
                {"vid", kind == "video" ? film(item.name, path, relative) : json()},
                {"kind", kind},
                {"purl", viewable ? json(media_url("preview", path)) : json()}};
    }

  private:
    std::string media_url(const char* endpoint, const std::string& path) const {
        return url_for(endpoint, {{"token", media::make_media_token(path, user_)}});
    }

    json film(const std::string& name, const std::string& path, const std::string& relative) {
        json_array subs;
        for (const media::Subtitle& one : subtitles_.of(name))
            subs.push_back({{"label", one.label},
                            {"lang", one.lang},
                            {"url", media_url("subtitle", one.path)}});
        const std::string type = guess_type(name);
        return {{"name", disp(name)},
                {"mime", type.empty() ? "video/mp4" : type},
                {"url", media_url("media", path)},
                {"castable", media::is_castable(name)},
                {"subpath", storage::path_token(relative)},
                {"vid", media::media_id(path)},
                {"subs", subs}};
    }

    const std::string folder_;
    const Folder& open_;
    const std::string below_;
    const std::string user_ = session().text("user");
    const storage::Owners owners_;
    media::Subtitles subtitles_;
};

}  // namespace

json_array list_entries(const std::string& folder, size_t* left_out) {
    std::optional<Folder> open;
    std::vector<Item> items;
    size_t others = 0;
    try {
        items = items_of(folder, open.emplace(folder), left_out ? *left_out : others);
    } catch (const OsError& error) {
        if (error.code == ENOENT || error.code == ENOTDIR || error.code == ELOOP) return {};
        throw OsError(ENOMEDIUM, folder);  // "empty" would read as if everything were lost
    }
    Rows rows(folder, *open, items);
    json_array entries;
    entries.reserve(items.size());
    for (const Item& item : items)
        if (!item.is_link) entries.push_back(rows.row(item));
    return entries;
}

int64_t count_selectable(const json_array& entries) {
    return std::ranges::count_if(
        entries, [](const json& entry) { return !truthy(member(entry, "locked")); });
}

std::string shown_size(const struct stat& status) {
    return S_ISREG(status.st_mode) ? human(double(status.st_size)) : "";
}

std::string shown_mtime(const struct stat& status) {
    return status.st_ino ? fmt_ts(status.st_mtim.tv_sec) : "";
}

}  // namespace zarn::files
