// Counts failures by key and locks a key that fails too often. In memory only.
#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "platform/turns.h"

namespace zarn::web {

class FailureTable {
  public:
    // So many failures within `window` seconds lock a key for `lockout` seconds.
    FailureTable(int tries, int window, int lockout)
        : tries_(tries), window_(window), lockout_(lockout) {}
    int locked_for(const std::string& key);  // seconds; 0 when it isn't locked
    // Where it is told which password was wrong, the same once more is no new failure.
    void record_fail(const std::string& key, const std::optional<std::string>& password = {});
    void record_ok(const std::string& key);  // forgets the key
    void forget_all();
    // Asks and counts in one step: the longest wait of these keys, or 0 and all of them are
    // counted.
    int admit(const std::vector<std::string>& keys);

  private:
    struct Record {
        int count = 0;
        double window_start = 0;
        double locked_until = 0;
        std::string last = {};  // what was wrong, hashed with a salt that dies with the program
    };
    int seconds_locked(const std::string& key, double time) const;
    void count_failure(const std::string& key, double time);

    const int tries_, window_, lockout_;
    std::mutex lock_;
    std::unordered_map<std::string, Record> records_;
};

// The table of sign-ins and the like: 8 failures within 300 seconds lock for 300. A key is a
// purpose and an address or name, "ip:10.0.0.5".
FailureTable& sign_ins();

// Somebody who says who he is at the sign-in (door "") or another form that takes a password. Failures
// lock his network. Since a success of his own clears that, they also lock this name for his network,
// and only a success with that name clears it.
//
// Whoever has proved before that he is `known` is locked by failures of his own alone. Strangers may share
// his address, and would shut him out.
class Claim {
  public:
    Claim(const std::string& door, const std::string& name,
          const std::string& known = "");  // of the current request
    int locked_for() const;                // seconds
    void failed() const;
    void succeeded() const;
    // Holds attempts that count together apart: between asking, checking and counting no other can slip
    // through.
    Turn one_at_a_time() const;

  private:
    std::string network_, pair_, known_;
};

}  // namespace zarn::web
