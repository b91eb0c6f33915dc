#include "media/subtitles.h"

#include <algorithm>

#include "core/show.h"
#include "media/kinds.h"
#include "platform/files.h"
#include "platform/folder.h"
#include "platform/text.h"
#include "storage/paths.h"
#include "web/large_answers.h"

namespace zarn::media {
namespace {

std::string stem_of(const std::string& name) {
    return split_extension(base_name(name)).first;
}

// On a page, which names the path.
size_t room_of(const std::string& path) {
    return 1 + path.size() / 512;
}

// `part` is what the file's name adds to the film's: ".en.forced".
Subtitle subtitle(const std::string& path, std::string_view part) {
    constexpr const char* AROUND = ". ";
    const size_t first = part.find_first_not_of(AROUND);
    if (first == part.npos) return {path, "Subtitle", "und"};
    part = part.substr(first, part.find_last_not_of(AROUND) - first + 1);
    std::string letters;
    for (char c : part)
        if ((c | 0x20) >= 'a' && (c | 0x20) <= 'z') letters += char(c | 0x20);
    return {path, cut(disp(std::string(part)), 24), letters.empty() ? "und" : letters.substr(0, 2)};
}

}  // namespace

Subtitles::Subtitles(const std::string& folder, const std::vector<std::string>& names) {
    const std::string jail = storage::jail_root();
    for (const std::string& name : names) {
        if (!SUB_EXTS.contains(extension_of(name))) continue;
        try {
            const std::string path = storage::place_in(jail, join_path(folder, name));
            if (is_file(path)) files_.push_back({stem_of(name), path, files_.size()});
        } catch (const ValueError&) {  // a link that leads elsewhere
        }
    }
    std::ranges::sort(files_, {}, &File::stem);
}

std::vector<Subtitle> Subtitles::of(const std::string& film) {
    const std::string stem = stem_of(film);
    auto file = std::ranges::lower_bound(files_, stem, {}, &File::stem);
    std::vector<const File*> own;
    for (; file != files_.end() && file->stem.starts_with(stem) && left_; ++file) {
        own.push_back(&*file);
        left_ -= std::min(left_, room_of(file->path));
    }
    std::ranges::sort(own, {}, &File::position);
    std::vector<Subtitle> found;
    for (const File* one : own)
        found.push_back(subtitle(one->path, std::string_view(one->stem).substr(stem.size())));
    return found;
}

std::vector<Subtitle> Subtitles::all(const std::string& film) const {
    const std::string stem = stem_of(film);
    std::vector<Subtitle> found(files_.size());
    for (const File& file : files_) {
        const size_t known = file.stem.starts_with(stem) ? stem.size() : 0;
        found[file.position] = subtitle(file.path, std::string_view(file.stem).substr(known));
    }
    size_t left = left_, shown = 0;
    for (; shown < found.size() && left; shown++)
        left -= std::min(left, room_of(found[shown].path));
    found.resize(shown);
    return found;
}

std::vector<Subtitle> subtitles_beside(const std::string& film, bool others) {
    constexpr size_t MOST = 20'000;  // a folder can hold millions
    const Turn turn = web::turn_for_much_memory();
    const std::string stem = stem_of(film);
    std::vector<std::string> names;
    try {
        Folder(parent_path(film)).each([&](std::string_view name, unsigned char) {
            const bool wanted = others || name.starts_with(stem);
            if (wanted && names.size() < MOST && SUB_EXTS.contains(extension_of(std::string(name))))
                names.emplace_back(name);
        });
    } catch (const OsError&) {
        return {};  // the film plays without them
    }
    std::ranges::sort(names);
    Subtitles subtitles(parent_path(film), names);
    return others ? subtitles.all(film) : subtitles.of(film);
}

}  // namespace zarn::media
