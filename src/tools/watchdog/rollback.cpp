#include "rollback.h"

#include <unistd.h>

#include <cstdio>
#include <filesystem>

#include "log.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/text.h"
#include "service.h"

namespace zarn {
namespace {

// By its letters alone: no link is followed.
std::string normal(const std::string& path) {
    std::string result = std::filesystem::absolute(path).lexically_normal();
    if (result.size() > 1 && result.ends_with('/')) result.pop_back();
    return result;
}

// Only what the panel writes: a bent marker must not move other folders about.
bool sane_pair(const std::string& old, const std::string& current) {
    if (old.empty() || current.empty() || (old + current).find('\0') != old.npos) return false;
    const std::string folder = normal(current);
    return normal(old) == folder + ".bak" && parent_path(folder) != "/";
}

void clear_away(const std::string& folder) {
    try {
        const auto status = lstat_of(folder);
        if (status && S_ISDIR(status->st_mode)) remove_tree(real_path(folder));
    } catch (const OsError&) {  // then the move to this name fails, and says why
    }
}

// "" or why it failed.
std::string move_folder(const std::string& from, const std::string& to) {
    if (std::rename(from.c_str(), to.c_str()) == 0) return "";
    return format("%s: %r -> %r", OsError(errno), from, to);
}

// The broken build comes back when the other can't take its place: any build beats none.
std::string swap_builds(const std::string& old, const std::string& current,
                        const std::string& failed) {
    const bool aside = is_folder(current);
    if (aside) {
        if (auto error = move_folder(current, failed); !error.empty()) return error;
    }
    const std::string error = move_folder(old, current);
    if (!error.empty() && aside) move_folder(failed, current);
    return error;
}

}  // namespace

bool rollback(const json& marker, const std::string& marker_file) {
    const std::string old = text_of(member(marker, "old")),
                      current = text_of(member(marker, "new"));
    if (!sane_pair(old, current)) {
        logline(format("refusing rollback: marker names an unexpected path pair (%r -> %r)",
                       member(marker, "old"), member(marker, "new")));
        return false;
    }
    if (!is_folder(old)) return false;
    const std::string failed = current + ".failed";
    clear_away(failed);
    if (auto error = swap_builds(old, current, failed); !error.empty()) {
        logline("rollback error: " + error);
        return false;
    }
    ::unlink(marker_file.c_str());
    restart();
    logline(format("rolled back failed update to v%s (broken build kept at %s)",
                   member(marker, "version"), failed));
    return true;
}

}  // namespace zarn
