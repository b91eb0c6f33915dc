// The search box of the file browser: files below a folder whose names hold a text, without regard
// to case. A look at a bounded number of entries, so it answers quickly in a tree of any size.
#pragma once

#include <string>

#include "platform/json.h"

namespace zarn::files {

struct SearchResult {
    json_array entries;  // rows as in listing.h, with `loc` and `loc_href`: the folder of each
    bool truncated = false;
};
SearchResult search_files(const std::string& folder, const std::string& text);

}  // namespace zarn::files
