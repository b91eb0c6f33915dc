// What is on its way to another place, for the next start after a power cut.
#pragma once

#include <string>
#include <vector>

#include "platform/crypto.h"

namespace zarn::files {

// What moves bears the mark of its note, also on another disk. So a note that couldn't go means nothing
// that has one of these paths later.
struct MoveNote {
    std::string source, target;
    std::string mark = random_token(9);
};

// From before a move until all that depends on these places has followed.
class MoveNotes {
  public:
    explicit MoveNotes(std::vector<MoveNote> notes);
    ~MoveNotes();
    MoveNotes(const MoveNotes&) = delete;

  private:
    const std::vector<MoveNote> notes_;
};

// Boot step. A power cut can leave a folder in its new place with its former owner, and scheduled jobs
// that still look for it in the old one.
void finish_moves();

}  // namespace zarn::files
