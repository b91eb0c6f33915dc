// The FTP service as the appliance has it, without TLS, and a client that takes its time.
#pragma once

#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <thread>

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
            run({"vsftpd", "deploy/vsftpd.conf", "-ossl_enable=NO", "-olisten_port=2121"});
        });
    }
    ~FtpService() {
        run({"pkill", "-x", "vsftpd"});  // on this test's own host
        thread_.join();
    }
    // What lftp said and its status.
    static RunResult session(const std::string& account, const std::string& password,
                             const std::string& commands) {
        return run({"lftp", "-u", account + "," + password, "-e",
                    "set ftp:ssl-allow no; set net:max-retries 3; set net:reconnect-interval-base "
                    "1; set net:timeout 10; " +
                        commands + "; exit",
                    "ftp://127.0.0.1:2121"});
    }

  private:
    std::thread thread_;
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
        for (const double end = steady_now() + 20; steady_now() < end && !exists(home + "/backup");)
            ::usleep(20'000);
        EXPECT_TRUE(exists(home + "/backup"));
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
