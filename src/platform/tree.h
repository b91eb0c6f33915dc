// What goes through whole trees of folders. They may be deeper than a path can be long, and others
// may be changing them meanwhile: no link is followed, and entries that vanish or can't be read are
// passed over.
#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/folder.h"
#include "platform/room.h"

namespace zarn {

// One entry on the way. `path` is relative to the root; `status` is only there when it was asked for.
struct WalkEntry {
    std::string_view path;
    std::string_view name;
    unsigned char type;
    int depth;  // 0 for entries of the root itself
    const struct stat* status;
    const Folder& folder;  // holds it under `name`
};
// Called for every entry, folders before what they hold; returning false for a folder leaves it
// out. Where the root is missing there is nothing to call it for.
void walk_tree(const Folder& root, bool with_status,
               const std::function<bool(const WalkEntry&)>& visit);
void walk_tree(const std::string& real_path, bool with_status,
               const std::function<bool(const WalkEntry&)>& visit);

// What an entry is, also where the file system hasn't told; DT_UNKNOWN for what has gone.
unsigned char type_of(int folder, const char* name, unsigned char told);

struct TreeSize {
    uint64_t bytes = 0;  // apparent sizes; a file counts once for each of its names, a link itself
    uint64_t files = 0;  // every entry but folders
    Room room;           // of all entries, folders too
    static TreeSize of_file(uint64_t length) { return {length, 1, Room::of_file(length)}; }
    static TreeSize of_folder() { return {0, 0, Room::of_folders(1)}; }
    void operator+=(const TreeSize& more) {
        bytes += more.bytes;
        files += more.files;
        room += more.room;
    }
};
// The sizes of several folders, one inside another allowed, each counted with everything below it.
// No part of a tree is walked twice. They are real paths; one that isn't a folder counts nothing, nor does a
// copy that is on its way from another disk. `seen` grows with every entry, for those who want to know
// whether it gets ahead.
std::vector<TreeSize> measure_folders(const std::vector<std::string>& folders,
                                      std::atomic<uint64_t>* seen = nullptr);

}  // namespace zarn
