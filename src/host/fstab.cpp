#include "host/fstab.h"

#include "core/constants.h"
#include "platform/files.h"
#include "platform/text.h"

namespace zarn::host {
namespace {

constexpr const char* MARK = "# ZarnStorage datastore";  // above each entry

// All lines but those of one mount point, each of which takes the mark above it along.
std::vector<std::string> lines_without(const std::string& mount) {
    std::vector<std::string> kept;
    for (const std::string& line : fstab_read()) {
        const auto fields = split_words(line);
        // Perhaps written while the storage was no link yet.
        if (fields.size() < 2 || !fields[1].starts_with('/') || real_path(fields[1]) != mount)
            kept.push_back(line);
        else if (!kept.empty() && trim(kept.back()) == MARK)
            kept.pop_back();
    }
    return kept;
}

void fstab_write(const std::vector<std::string>& lines) {
    std::string text = join(lines, "\n");
    while (text.ends_with('\n')) text.pop_back();
    replace_file(FSTAB, text + "\n");
}

}  // namespace

std::vector<std::string> fstab_read() {
    if (!lstat_of(FSTAB)) return {};
    return split(read_file(FSTAB), "\n");
}

std::string fstab_entry(const std::string& uuid, const std::string& mount) {
    return format("UUID=%s  %s  ext4  %s  0  0", uuid, mount, DS_MOUNT_OPTS);
}

void fstab_add(const std::string& uuid, const std::string& mount) {
    auto lines = lines_without(mount);
    while (!lines.empty() && lines.back().empty()) lines.pop_back();
    lines.push_back(MARK);
    lines.push_back(fstab_entry(uuid, mount));
    fstab_write(lines);
}

void fstab_remove(const std::string& mount) {
    fstab_write(lines_without(mount));
}

}  // namespace zarn::host
