// Counts failures by key and locks a key that fails too often: 8 within 300 seconds lock it for 300.
// A key is a purpose and an address or name, "ip:10.0.0.5". In memory only.
#pragma once

#include <string>
#include <vector>

namespace zarn::web {

int login_locked_for(const std::string& key);  // seconds; 0 when it isn't locked
void login_record_fail(const std::string& key);
void login_record_ok(const std::string& key);

// Asks and counts in one step: the longest wait of these keys, or 0 and all of them are counted.
int login_admit(const std::vector<std::string>& keys);

// Holds a key's attempts apart: between asking, checking and counting no other attempt with the same
// key can slip through.
class AttemptLock {
  public:
    explicit AttemptLock(const std::string& key);
    ~AttemptLock();
    AttemptLock(const AttemptLock&) = delete;

  private:
    size_t slot_;
};

}  // namespace zarn::web
