// How much lies in the storage, and how much is on its way there.
//
// Going through folders takes long, and many people ask at once. So nobody goes where somebody else
// is: he waits for what that one finds. Whoever goes through a folder also measures what others
// have asked for below it.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace zarn::storage {

constexpr int QUOTA_SWEEP_SECS = 120;

struct Usage {
    uint64_t bytes = 0;  // apparent sizes, of the entries themselves where they are links
    uint64_t files = 0;  // everything but folders
    // What counts against a quota: each entry at least as much as it takes on the disk, folders too.
    // Empty ones would use up the disk's places for files.
    uint64_t room = 0;
    // What the panel stored while somebody was counting: perhaps it is in `room`, perhaps not.
    uint64_t unsure = 0;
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
uint64_t dir_size(const std::string& folder);  // bytes, counted now
// Home and vault, without the copies that a change of its passphrase makes. ValueError for "".
std::vector<Usage> usage_of_users(const std::vector<std::string>& users, Patience patience = {});
Usage usage_of_user(const std::string& user, Patience patience = {});

// Pages will ask for these: whoever goes through a folder above them measures them too.
void expect_questions(const std::vector<std::string>& folders);

// Whoever puts a file into the storage tells, so that young answers stay true. `folder` is a real
// path, and the file lies in it by now.
void count_stored(const std::string& folder, uint64_t bytes);
// The same for a file or a folder that went.
void count_removed(const std::string& path, const Usage& gone);
// For what came or went past the panel, or by the thousand: the next question counts anew.
void count_again(const std::string& path);
// What moves stays in the folders that hold both places: these aren't counted again.
void count_moved(const std::string& from, const std::string& to);

// Whether those who count get ahead. For whoever calls it every few seconds.
void look_at_counts();
// A disk has fallen silent: whoever is counting there may never come back, and nobody waits for him
// any more.
void leave_counts_behind();

// Room for something on its way, held from its first byte until it is stored or refused. What
// arrives together can't pass a limit together.
//
//     Reservation room = room_for(user);             // storage/quota.h
//     if (!room.reserve(size)) return refuse();      // again, with more, while it grows
//     const auto published = publish(...);
//     count_stored(folder, size);                    // before `room` ends
class Reservation {
  public:
    // How much may still come to a place besides what lies there already: negative when that is too
    // much, nothing where there is no limit.
    using Remaining = std::function<std::optional<int64_t>(Patience patience)>;
    // All reservations for one `place` count together.
    Reservation(const std::string& place, Remaining remaining);
    ~Reservation();
    Reservation(const Reservation&) = delete;
    Reservation& operator=(const Reservation&) = delete;

    // Holds room for that many bytes in all. False where there isn't as much; what was held before
    // stays held.
    bool reserve(uint64_t bytes);

  private:
    struct Place;
    struct Look {
        std::optional<int64_t> remaining;
        uint64_t released = 0;
        double ended = 0;
    };
    bool hold(uint64_t bytes);  // by the last look

    std::shared_ptr<Place> place_;
    Remaining remaining_;
    Look look_;
    std::optional<uint64_t> held_;
};

}  // namespace zarn::storage
