// How received, fetched, moved and produced files get into people's folders: whole, and never over
// something that is there, whoever else writes there at the same time.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "platform/folder.h"

namespace zarn {

// A file without a name: it takes up space in `folder`'s file system until it is published or
// dropped.
struct Spool {
    Fd fd;
    uint64_t size = 0;
    void write(std::string_view bytes);
};
Spool new_spool(const Folder& folder);
Folder spool_folder();  // where request bodies go
void set_spool_folder(const std::string& path);

struct Published {
    std::string name;
    // Why owner, group or mode couldn't be set; the file is there all the same.
    std::string owner_error;
};

// Puts a file in place under the first free name: "a.txt", "a (1).txt", "a (2).txt" and so on.
// Nobody sees half a file under its final name. It is on the disk when this returns.
Published publish(Spool spool, const Folder& folder, const std::string& name,
                  const Ownership& owner);
// The same, but in the place of the file or link that has the name now; a folder keeps its name. There
// is always a whole file under it, also when there is no room for the new one.
Published publish_over(Spool spool, const Folder& folder, const std::string& name,
                       const Ownership& owner);

// Moves a file or a whole folder, with its owners, groups, modes and times. To another disk it is
// copied, and the source goes when the copy is whole; what somebody changed or added meanwhile stays
// behind.
//
// `arrived` hears its new name, before the old place is cleared: with many files that takes long.
using Arrived = std::function<void(const std::string& name)>;
// Takes the first free name there, as publish() does, and returns it.
std::string move_into(const std::string& real_path, const Folder& to, const Arrived& arrived = {});
// Moves to exactly that path; false when it is taken.
bool move_to(const std::string& real_path, const std::string& target, const Arrived& arrived = {});
// Ends such a move to another disk, where a power cut came when the copy was whole: what is in the copy
// goes from the old place.
void finish_move(const std::string& real_path, const std::string& target);
// Whether a hidden folder holds such a copy. One that somebody has given another name doesn't.
bool is_copy(std::string_view name);
// What removes the left-overs of such copies that a power cut ended. Comes before the first of them. Where
// the disk of one isn't there, `comes_soon` throws, or that waits for the next time.
std::vector<std::function<void()>> cut_copies(bool (*comes_soon)(const std::string& real_path));

// Whether anybody has a file open for writing; false where the file system can't tell.
bool is_being_written(int file);

// The first of "a.txt", "a (1).txt", "a (2).txt" and so on that `take` wants. One that is too long for a
// disk is cut: where it comes from, letters counted, and not their bytes.
std::string first_free(const std::string& name,
                       const std::function<bool(const std::string&)>& take);

}  // namespace zarn
