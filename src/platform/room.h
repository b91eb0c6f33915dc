// What files and folders take of a quota, or of any other limit on what somebody may store: each at
// least as much as on a disk, however small it is. Empty ones would else be free, and use up the disk's
// places for files. Its own type, since a limit that counts lengths here and room there lets people
// pass it who shouldn't, and locks out others.
#pragma once

#include <algorithm>
#include <compare>
#include <cstdint>

namespace zarn {

class Room {
  public:
    constexpr Room() = default;  // none
    static constexpr Room of_file(uint64_t length) { return exactly(std::max(length, LEAST)); }
    static constexpr Room of_folders(uint64_t count) { return exactly(count * LEAST); }
    // For a limit that somebody has set, or what was stored as a number.
    static constexpr Room exactly(uint64_t bytes) { return Room(int64_t(std::min(bytes, MOST))); }

    constexpr int64_t bytes() const { return bytes_; }  // to show or to store it
    constexpr explicit operator bool() const { return bytes_ != 0; }
    constexpr auto operator<=>(const Room&) const = default;
    constexpr Room operator+(Room more) const { return Room(sum(bytes_, more.bytes_)); }
    constexpr Room operator-(Room less) const { return Room(sum(bytes_, -less.bytes_)); }
    constexpr Room& operator+=(Room more) { return *this = *this + more; }
    constexpr Room& operator-=(Room less) { return *this = *this - less; }

  private:
    // Anybody can claim any length.
    static constexpr uint64_t LEAST = 4096, MOST = uint64_t(1) << 60;
    constexpr explicit Room(int64_t bytes) : bytes_(bytes) {}
    // No more than one file: a sum that wraps would be less than nothing.
    static constexpr int64_t sum(int64_t a, int64_t b) {
        return std::clamp(a + b, -int64_t(MOST), int64_t(MOST));
    }

    int64_t bytes_ = 0;  // what is left of a limit may be less than nothing
};

}  // namespace zarn
