// What a file is, judged by the ending of its name alone.
#pragma once

#include <string>
#include <string_view>

namespace zarn::media {

std::string extension_of(std::string_view name);  // ".mkv" of "Films/Alien.MKV"; "" for ".mkv"

bool is_video(std::string_view name);
bool is_castable(std::string_view name);            // a TV can play it
std::string_view file_kind(std::string_view name);  // "video", "image", "pdf", "audio" or "file"

}  // namespace zarn::media
