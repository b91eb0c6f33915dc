// How times, sizes and names are shown to people.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/json.h"
#include "platform/room.h"

namespace zarn {

std::string fmt_ts(const json& ts);  // "2026-12-22 10:00", local; "—" for what is no time
std::string human(double bytes);     // "512 B", "1.5 KB": base 1024
std::string human(Room room);
json shown_number(double number);         // 24, not 24.0
std::string disp(std::string_view path);  // a name of raw bytes as text that can be shown
std::string first_six(std::vector<std::string> names);  // a long list says no more than its start

}  // namespace zarn
