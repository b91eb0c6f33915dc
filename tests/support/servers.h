// Small servers in the test's own process, and a private network where they can have any address.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

struct ssl_st;

namespace zarn::testing {

// A key and a certificate that it signed itself, both PEM.
struct Identity {
    std::string certificate;
    std::string key;
};
Identity identity_for(const std::string& host);

class Connection {
  public:
    explicit Connection(int fd);
    ~Connection();
    Connection(const Connection&) = delete;
    std::string line();  // without its line break; throws once the other side has gone
    std::string read(size_t size);
    void write(std::string_view text);
    void hang_up();
    void start_tls(const Identity& identity);
    bool encrypted() const { return tls_ != nullptr; }

  private:
    void fill();
    const int fd_;
    std::shared_ptr<ssl_st> tls_;
    std::string unread_;
};

Connection connect_to(int port);  // of this host

// Serves every connection on a thread of its own. What `serve` throws ends that connection.
class TestServer {
  public:
    using Serve = std::function<void(Connection&)>;
    explicit TestServer(Serve serve, const std::string& address = "127.0.0.1", int port = 0);
    ~TestServer();  // cuts what is still open
    TestServer(const TestServer&) = delete;
    int port() const { return port_; }

  private:
    void accept_all();
    Serve serve_;
    int listener_;
    int port_ = 0;
    std::mutex lock_;
    std::vector<int> open_;
    std::vector<std::thread> threads_;
    std::thread accepting_;
};

struct PrivateNetwork {
    std::vector<std::string> addresses;  // IPv4, beside 127.0.0.1
    std::string hosts;                   // the whole of /etc/hosts
    std::string resolver;                // the whole of /etc/resolv.conf
    std::string trusted;                 // the only certificates that are trusted, PEM
};
// Runs `work` on a thread in such a network, together with the threads that it starts. False, with
// nothing run, where the system doesn't allow it.
bool on_private_network(const PrivateNetwork& network, const std::function<void()>& work);

}  // namespace zarn::testing
