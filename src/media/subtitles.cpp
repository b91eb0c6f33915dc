#include "media/subtitles.h"

#include <algorithm>

#include "core/show.h"
#include "media/kinds.h"
#include "platform/files.h"
#include "platform/text.h"
#include "storage/paths.h"

namespace zarn::media {

SubtitleName subtitle_name(std::string_view part) {
    constexpr const char* AROUND = ". ";
    const size_t first = part.find_first_not_of(AROUND);
    if (first == part.npos) return {"Subtitle", "und"};
    part = part.substr(first, part.find_last_not_of(AROUND) - first + 1);
    std::string letters;
    for (char c : part)
        if ((c | 0x20) >= 'a' && (c | 0x20) <= 'z') letters += char(c | 0x20);
    return {cut(disp(std::string(part)), 24), letters.empty() ? "und" : letters.substr(0, 2)};
}

std::vector<Subtitle> subtitles_beside(const std::string& film, bool others) {
    const std::string folder = parent_path(film), stem = split_extension(base_name(film)).first;
    std::vector<std::string> names;
    try {
        for (const Entry& entry : list_folder(folder)) names.push_back(entry.name);
    } catch (const OsError&) {
        return {};  // the film plays without them
    }
    std::sort(names.begin(), names.end());

    std::vector<Subtitle> found;
    for (const std::string& name : names) {
        const std::string own = split_extension(name).first;
        const bool belongs = own.starts_with(stem);
        if (!SUB_EXTS.contains(extension_of(name)) || !(belongs || others)) continue;
        const std::string path = real_path(join_path(folder, name));  // it may be a link
        if (!is_within(path, storage::jail_root()) || !is_file(path)) continue;
        found.push_back({path, subtitle_name(belongs ? own.substr(stem.size()) : own)});
    }
    return found;
}

}  // namespace zarn::media
