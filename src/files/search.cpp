#include "files/search.h"

#include <dirent.h>
#include <fcntl.h>

#include <memory>

#include "core/constants.h"
#include "core/show.h"
#include "files/listing.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/silent_disks.h"
#include "platform/text.h"
#include "platform/tree.h"
#include "storage/path_tokens.h"
#include "storage/paths.h"
#include "storage/vault_names.h"

namespace zarn::files {
namespace {

constexpr int SEARCH_MAX_RESULTS = 500;
constexpr int SEARCH_MAX_DEPTH = 8;
constexpr int SEARCH_MAX_SCAN = 60000;

// People look for a file by the name that they gave it. An upload has kept that without accents, blanks
// and a sign at its beginning; a backup program has kept it as it was.
class Wanted {
  public:
    explicit Wanted(const std::string& text)
        : text_(lower(nfkd(text))), beginning_(plain(text)), middle_(plain("a" + text + "a")) {
        middle_ = middle_.substr(1, middle_.size() - 2);
    }
    bool is(const std::string& name) const {
        if (lower(nfkd(name)).find(text_) != name.npos) return true;
        const std::string stored = plain(name);
        return (!middle_.empty() && stored.find(middle_) != name.npos) ||
               (!beginning_.empty() && stored.starts_with(beginning_));
    }

  private:
    static std::string plain(const std::string& name) { return lower(storage::upload_name(name)); }
    std::string text_, beginning_, middle_;
};

class Search {
  public:
    Search(const std::string& folder, const std::string& text)
        : folder_(folder), below_(storage::rel_path(folder)), wanted_(text) {}

    SearchResult run() {
        try {
            walk(open_real(folder_, O_RDONLY | O_DIRECTORY).release(), "", 0);
        } catch (const OsError&) {
            // gone meanwhile
        }
        return std::move(result_);
    }

  private:
    // Goes into each folder where it meets it, so that what lies together is found together. The
    // searched folder itself is always gone through to its end: its page may not show all of it.
    void walk(int file, const std::string& way, int depth) {
        const std::unique_ptr<DIR, int (*)(DIR*)> folder(file < 0 ? nullptr : ::fdopendir(file),
                                                         ::closedir);
        if (!folder) return;
        while (const dirent* entry = ::readdir(folder.get())) {
            const std::string name = entry->d_name;
            if (name == "." || name == "..") continue;
            const bool tired = examined_ >= SEARCH_MAX_SCAN;
            if (result_.entries.size() >= SEARCH_MAX_RESULTS || (tired && depth > 0)) {
                result_.truncated = true;
                return;
            }
            examined_++;
            const unsigned char type = type_of(file, entry->d_name, entry->d_type);
            if (type == DT_UNKNOWN || type == DT_LNK) continue;
            if (storage::is_hidden(way.empty() ? folder_ : "", name)) continue;
            if (way.empty() && folder_ == STORAGE_ROOT && name.ends_with(storage::VAULT_SUFFIX))
                continue;
            if (type != DT_DIR) {
                if (wanted_.is(name)) add(file, way, name);
            } else if (tired) {
                result_.truncated = true;
            } else if (depth < SEARCH_MAX_DEPTH &&
                       !is_on_silent_disk(join_path(folder_, join_path(way, name)))) {
                const int next =
                    ::openat(file, name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
                walk(next, join_path(way, name), depth + 1);
            }
        }
    }

    void add(int folder, const std::string& way, const std::string& name) {
        struct stat status {};
        ::fstatat(folder, name.c_str(), &status, AT_SYMLINK_NOFOLLOW);
        const std::string holder = join_path(below_, way), path = join_path(holder, name);
        result_.entries.push_back({{"name", disp(name)},
                                   {"is_dir", false},
                                   {"tok", storage::path_token(path)},
                                   {"href", storage::download_href(path)},
                                   {"size", shown_size(status)},
                                   {"mtime", shown_mtime(status)},
                                   {"locked", false},
                                   {"video", false},
                                   {"vid", nullptr},
                                   {"kind", "file"},
                                   {"purl", nullptr},
                                   {"loc", disp(way)},
                                   {"loc_href", storage::browse_href(holder)}});
    }

    const std::string folder_, below_;
    const Wanted wanted_;
    SearchResult result_;
    int examined_ = 0;
};

}  // namespace

SearchResult search_files(const std::string& folder, const std::string& text) {
    return Search(folder, text).run();
}

}  // namespace zarn::files
