// The subtitle files beside a film: "Alien.en.srt" goes with "Alien.mkv".
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace zarn::media {

struct SubtitleName {
    std::string label;  // "en.forced"; "Subtitle" where nothing tells it apart
    std::string lang;   // "en", or "und"
};
// `part` is what stands in the file's name between the film's and the extension: ".en.forced".
SubtitleName subtitle_name(std::string_view part);

struct Subtitle {
    std::string path;  // a real one that the signed-in user may read
    SubtitleName name;
};
// In the order of their names. `others` adds those of other films in the same folder.
std::vector<Subtitle> subtitles_beside(const std::string& film, bool others);

}  // namespace zarn::media
