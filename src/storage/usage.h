// How much lies in the storage, and how much is on its way there.
//
// Going through folders takes long, and many people ask at once. So nobody goes where somebody else
// is: he waits for what that one finds. Whoever goes through a folder also measures what others
// have asked for below it.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/tree.h"

namespace zarn::storage {

constexpr int QUOTA_SWEEP_SECS = 120;

// People compare what they read with their quota: pages show the room.
struct Usage : TreeSize {
    Room unsure;  // stored by the panel while somebody was counting: perhaps in `room`, perhaps not
    bool known = true;  // false where a disk that fails hasn't let anybody count yet
};

// How long somebody waits for an answer.
//
// Without a limit it tells what was there after the question. For whatever is decided against
// somebody. An OsError (ENOMEDIUM) where a failing disk hardly answers.
//
// With one, for pages and whatever is decided in somebody's favour, a large folder is shown as it was
// some minutes ago, or twenty times as long ago as counting takes, with what the panel has stored there
// since. When the time is over it is what was known before, if anything, and the counting goes on.
using Patience = std::optional<std::chrono::seconds>;
constexpr std::chrono::seconds A_MOMENT{2};  // for pages that people arrive at
constexpr std::chrono::hours AN_HOUR{1};

// What lies below each folder; nothing for what is no folder. Links aren't followed.
std::vector<Usage> usage_of(const std::vector<std::string>& folders, Patience patience = {});
Usage usage_of(const std::string& folder, Patience patience = {});
// Home and vault, without the copies that a change of its passphrase makes. ValueError for "".
std::vector<Usage> usage_of_users(const std::vector<std::string>& users, Patience patience = {});
Usage usage_of_user(const std::string& user, Patience patience = {});

// Pages will ask for these: whoever goes through a folder above them measures them too.
void expect_questions(const std::vector<std::string>& folders);

// Whoever puts a file or a folder into the storage tells, so that young answers stay true. `folder` is a
// real path, and the new one lies in it by now.
void count_stored(const std::string& folder, const TreeSize& stored);
// The same for a file or a folder that went.
void count_removed(const std::string& path, const TreeSize& gone);
// For what came or went past the panel, or by the thousand: the next question counts anew.
void count_again(const std::string& path);
// What moves stays in the folders that hold both places: these aren't counted again. Nor are the new ones
// where its size is known.
void count_moved(const std::string& from, const std::string& to, const TreeSize* size = nullptr);

// Whether those who count get ahead. For whoever calls it every few seconds.
void look_at_counts();
// A disk has fallen silent: whoever is counting there may never come back, and nobody waits for him
// any more.
void leave_counts_behind();

// Room for something on its way, held from its first byte until it is stored or refused. What
// arrives together can't pass a limit together.
//
//     Reservation room = room_for(user);                          // storage/quota.h
//     if (!room.reserve(Room::of_file(size))) return refuse();    // again, with more, while it grows
//     const auto published = publish(...);
//     count_stored(folder, TreeSize::of_file(size));              // before `room` ends
class Reservation {
  public:
    // How much may still come to a place besides what lies there already: negative when that is too
    // much, nothing where there is no limit.
    using Remaining = std::function<std::optional<Room>(Patience patience)>;
    // All reservations for one `place` count together.
    Reservation(const std::string& place, Remaining remaining);
    ~Reservation();
    Reservation(Reservation&&) = default;

    // Holds so much in all. False where there isn't as much; what was held before stays held.
    bool reserve(Room room);

  private:
    struct Place;
    struct Look {
        std::optional<Room> remaining;
        Room released;
        double ended = 0;
    };
    bool hold(Room room);  // by the last look

    std::shared_ptr<Place> place_;
    Remaining remaining_;
    Look look_;
    std::optional<Room> held_;
};

}  // namespace zarn::storage
