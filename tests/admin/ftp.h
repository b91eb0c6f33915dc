// The FTP service as the appliance has it, without TLS, and a client that takes its time.
#pragma once

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "admin/fixture.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/process.h"
#include "platform/text.h"
#include "support/panel.h"

namespace zarn::admin {

class FtpService {
  public:
    FtpService() {
        make_folders("/run/vsftpd/empty");
        thread_ = std::thread([] {
            run({"vsftpd", "deploy/host/lib/systemd/system/vsftpd.service.d/settings",
                 "-ossl_enable=NO", "-olisten_port=2121"});
        });
        while (run({"ss", "-Hltn", "sport", "=", ":2121"}).out.empty()) ::usleep(10'000);
    }
    ~FtpService() {
        run({"pkill", "-x", "vsftpd"});  // on this test's own host
        thread_.join();
    }
    // What lftp said and its status.
    static RunResult session(const std::string& account, const std::string& password,
                             const std::string& commands) {
        return run({"lftp", "-u", account + "," + password, "-e",
                    "set ftp:ssl-allow no; set net:max-retries 1; set net:timeout 10; " + commands +
                        "; exit",
                    "ftp://127.0.0.1:2121"});
    }

  private:
    std::thread thread_;
};

// A session that goes command by command and stays where it is.
class FtpSession {
  public:
    FtpSession(const std::string& account, const std::string& password) {
        EXPECT_EQ(reply().substr(0, 3), "220");
        say("USER " + account);
        EXPECT_EQ(say("PASS " + password).substr(0, 3), "230");
    }
    // Of somebody who doesn't sign in.
    explicit FtpSession(in_addr_t from = INADDR_LOOPBACK) : line_(connect(2121, from)) {}
    // The reply, or "" where the service has ended the session.
    std::string say(const std::string& command) {
        const std::string line = command + "\r\n";
        ::send(line_.get(), line.data(), line.size(), MSG_NOSIGNAL);
        return reply();
    }
    bool stores(const std::string& name) {
        const auto words = split(say("EPSV"), "|");
        const Fd data = connect(uint16_t(parse_int(words.at(3)).value()));
        say("STOR " + name);
        ::send(data.get(), "x", 1, MSG_NOSIGNAL);
        ::shutdown(data.get(), SHUT_WR);
        return reply().starts_with("226");
    }
    std::string reply() {
        std::string line;
        for (char letter; ::recv(line_.get(), &letter, 1, 0) == 1 && letter != '\n';)
            line += letter;
        return trim(line);
    }

  private:
    static Fd connect(uint16_t port = 2121, in_addr_t from = INADDR_LOOPBACK) {
        const sockaddr_in client{.sin_family = AF_INET, .sin_addr = {htonl(from)}};
        const sockaddr_in service{
            .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
        Fd line(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        const timeval patience{.tv_sec = 30};
        ::setsockopt(line.get(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
        if (::bind(line.get(), reinterpret_cast<const sockaddr*>(&client), sizeof client) != 0)
            throw_errno("bind");
        if (::connect(line.get(), reinterpret_cast<const sockaddr*>(&service), sizeof service) != 0)
            throw_errno("connect");
        return line;
    }
    const Fd line_ = connect();
};

// Signs in again as soon as it is thrown out, as cameras do.
class Device {
  public:
    explicit Device(const std::string& account)
        : thread_([=, this](std::stop_token end) {
              while (!end.stop_requested()) {
                  FtpSession session;
                  session.reply();
                  session.say("USER " + account);
                  session.say(std::string("PASS ") + PASSWORD);
                  while (!end.stop_requested() && session.say("NOOP").starts_with("200")) {
                      signed_in_ = true;
                      ::usleep(10'000);
                  }
              }
          }) {
        while (!signed_in_) ::usleep(10'000);
    }

  private:
    std::atomic<bool> signed_in_ = false;
    std::jthread thread_;
};

// Sends a file of 3 MB to "backup" in a few seconds.
class SlowBackup {
  public:
    SlowBackup(const std::string& account, const std::string& password, const std::string& home) {
        replace_file(folder_ / "backup", std::string(3 << 20, 'x'));
        thread_ = std::thread([=, this] {
            result_ = FtpService::session(account, password,
                                          "set net:limit-rate 500000; put " + (folder_ / "backup"));
        });
        EXPECT_TRUE(appears(home + "/backup"));
    }
    ~SlowBackup() { wait(); }
    RunResult wait() {
        if (thread_.joinable()) thread_.join();
        return result_;
    }

  private:
    const testing::TempFolder folder_;
    RunResult result_;
    std::thread thread_;
};

}  // namespace zarn::admin
