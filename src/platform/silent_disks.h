// Disks that don't answer. One that fails, or the server behind it, can keep whoever looks at it
// waiting for ever, and one look at every disk is part of many people's pages. So a thread of its own
// looks at each, and while that waits nobody else goes there: for files.h, folder.h and tree.h such a
// disk is missing (ENOMEDIUM).
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace zarn {

bool is_on_silent_disk(std::string_view real_path);
std::vector<std::string> silent_disks();  // by their mount points

// Looks at what is mounted at these points, for whoever calls it again every few seconds. True when
// one has fallen silent since the last time.
bool look_at_disks(const std::vector<std::string>& mount_points);
// At the start, before anybody goes there: comes back when each has answered or counts as missing.
void wait_for_disks(const std::vector<std::string>& mount_points);

}  // namespace zarn
