// A time server in the test's own process.
#pragma once

#include <functional>
#include <string>
#include <thread>

namespace zarn::testing {

// A sound answer to a request: `time` in seconds since the epoch.
std::string ntp_answer(const std::string& request, int64_t time);

class NtpServer {
  public:
    // What `answer` makes of a request is sent back; "" stays silent. Port 0 is any free one.
    using Answer = std::function<std::string(const std::string& request)>;
    NtpServer(const std::string& address, int port, Answer answer);
    ~NtpServer();
    NtpServer(const NtpServer&) = delete;
    int port() const { return port_; }

  private:
    void serve(const Answer& answer);
    int socket_;
    int port_ = 0;
    std::thread serving_;
};

}  // namespace zarn::testing
