// What is on its way to another place, for the next start after a power cut.
#pragma once

#include <string>
#include <vector>

#include "platform/crypto.h"

namespace zarn::files {

struct MoveNote {
    std::string source, target;
    std::string mark = random_token(9);  // what moves bears it, also on another disk
};

// From before a move until all that depends on these places has followed.
class MoveNotes {
  public:
    explicit MoveNotes(std::vector<MoveNote> notes);
    ~MoveNotes();
    MoveNotes(const MoveNotes&) = delete;
    // Comes right before each moves, when nobody else can move it. Further names of a file bear the same mark,
    // and have their own turn.
    void begin(const std::string& source) const;
    // All that depends on it has followed: what comes to the old place from here on has its own. The others may
    // still take hours.
    static void end(const std::string& target);

  private:
    const std::vector<MoveNote> notes_;
};

// Boot step. A power cut can leave a folder in its new place with its former owner, and scheduled jobs
// that still look for it in the old one.
void finish_moves();

}  // namespace zarn::files
