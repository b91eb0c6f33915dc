// Scheduled jobs and upload links name folders; when a folder moves, they follow.
#pragma once

#include <functional>
#include <string>

namespace zarn::files {

struct MovedFolder {
    std::string from, to;  // real paths
};
// Rewrites the links and the output and script paths of every job that led into this folder, and
// returns how many jobs changed. A path that would leave its owner's area stays as it is. The folder is in
// its new place by now: what can't be saved, on a full disk, follows as soon as it can.
int repoint_saved_paths(const MovedFolder& moved);
// Work that a full disk has stopped with a DbError, in the background. One comes after the other.
void save_later(const std::function<void()>& work);

}  // namespace zarn::files
