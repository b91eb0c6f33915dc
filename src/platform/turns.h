// At most so many at once, for each user, each address or whatever else the key names, in the order in which
// they come: on a busy machine somebody would otherwise be overtaken for minutes.
//
//     static auto& fetches = *new Turns{.most = 8, .patience = 0};
//     const Turn turn(fetches, user);
//     if (!turn) fail(429);
#pragma once

#include <condition_variable>
#include <limits>
#include <map>
#include <mutex>
#include <optional>
#include <string>

namespace zarn {

struct Turns {
    static constexpr double FOREVER = std::numeric_limits<double>::infinity();

    int most = 1;               // at once with the same key
    double patience = FOREVER;  // seconds for which others wait; then they get none
    double held_up = FOREVER;   // seconds after which one counts no more: a dead disk may hold it

    std::multimap<std::string, double> begun;  // by key; FOREVER for who still waits
    std::mutex lock;
    std::condition_variable ended;
};

class Turn {
  public:
    Turn(Turns& turns, const std::string& key);
    ~Turn();
    Turn(const Turn&) = delete;
    explicit operator bool() const { return own_.has_value(); }

  private:
    Turns& turns_;
    std::optional<std::multimap<std::string, double>::iterator> own_;
};

}  // namespace zarn
