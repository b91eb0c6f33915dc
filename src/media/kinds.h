// What a file is, judged by the ending of its name alone.
#pragma once

#include <string>
#include <string_view>

#include "platform/fixed_texts.h"

namespace zarn::media {

inline constexpr TextSet VIDEO_EXTS{".ogv", ".3gp", ".mp4", ".m4v", ".mov", ".mpeg", ".avi",
                                    ".mpg", ".ogg", ".flv", ".wmv", ".mkv", ".ts",   ".webm"};
inline constexpr TextSet CAST_EXTS{".mp4", ".m4v", ".m3u8", ".mkv", ".mpd", ".webm"};
inline constexpr TextSet IMAGE_EXTS{".avif", ".jpeg", ".jpg", ".png", ".webp",
                                    ".gif",  ".svg",  ".bmp", ".ico"};
inline constexpr TextSet AUDIO_EXTS{".m4a", ".aac", ".wav", ".mp3", ".flac", ".opus", ".oga"};
inline constexpr TextSet SUB_EXTS{".srt", ".vtt"};

std::string extension_of(std::string_view name);  // ".mkv" of "Films/Alien.MKV"; "" for ".mkv"

bool is_video(std::string_view name);
bool is_castable(std::string_view name);            // a TV can play it
std::string_view file_kind(std::string_view name);  // "video", "image", "pdf", "audio" or "file"

}  // namespace zarn::media
