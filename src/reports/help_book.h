// The help book: the whole guide in English, then in Romanian, with pictures of the pages. Its
// texts are in help_book.json.
#pragma once

#include <string>

namespace zarn::reports {

// A complete PDF. Takes a second; throws where a picture can't be shown.
std::string build_help_pdf();

}  // namespace zarn::reports
