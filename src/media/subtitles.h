// The subtitle files beside a film: "Alien.en.srt" goes with "Alien.mkv".
#pragma once

#include <string>
#include <vector>

namespace zarn::media {

struct Subtitle {
    std::string path;   // a real one
    std::string label;  // "en.forced"; "Subtitle" where nothing tells it apart
    std::string lang;   // "en", or "und"
};

// Those of one folder that the signed-in user may read, and so has a player.
class Subtitles {
  public:
    // `names` are of its files, in the order in which the subtitles are wanted.
    Subtitles(const std::string& folder, const std::vector<std::string>& names);

    // All that begin with the film's own name, up to 10,000 from one object, or fewer where paths are long:
    // names can be made so that thousands of films go with thousands of files each.
    std::vector<Subtitle> of(const std::string& film);
    std::vector<Subtitle> all(const std::string& film) const;  // and those of other films

  private:
    struct File {
        std::string stem, path;
        size_t position;
    };
    std::vector<File> files_;  // sorted by stem
    size_t left_ = 10'000;
};

// In the order of their names. `others` adds those of other films in the same folder.
std::vector<Subtitle> subtitles_beside(const std::string& film, bool others);

}  // namespace zarn::media
