#include "media/kinds.h"

#include "platform/files.h"
#include "platform/text.h"

namespace zarn::media {

std::string extension_of(std::string_view name) {
    return lower(split_extension(base_name(name)).second);
}

bool is_video(std::string_view name) {
    return VIDEO_EXTS.contains(extension_of(name));
}

bool is_castable(std::string_view name) {
    return CAST_EXTS.contains(extension_of(name));
}

std::string_view file_kind(std::string_view name) {
    const std::string extension = extension_of(name);
    if (VIDEO_EXTS.contains(extension)) return "video";
    if (IMAGE_EXTS.contains(extension)) return "image";
    if (extension == ".pdf") return "pdf";
    if (AUDIO_EXTS.contains(extension)) return "audio";
    return "file";
}

}  // namespace zarn::media
