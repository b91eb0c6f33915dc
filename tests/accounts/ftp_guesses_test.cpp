#include "accounts/ftp_guesses.h"

#include <gtest/gtest.h>

#include "platform/clock.h"
#include "platform/files.h"
#include "platform/text.h"
#include "support/trouble.h"

namespace zarn::accounts {
namespace {

std::string note(const std::string& who) {
    return join_path(FTP_GUESSES, who);
}

void wrong(const char* who, int ago) {
    make_folders(FTP_GUESSES);
    std::string lines;
    for (size_t i = 0; i < MOST_GUESSES; i++)
        lines += format("%d hash%d\n", int64_t(steady_now()) - ago, i);
    replace_file(note(who), lines);
}

TEST(FtpGuesses, AreForgottenAfterFiveMinutes) {
    wrong("camera@192.0.2.1", 280);
    wrong("camera@192.0.2.2", 320);
    replace_file(note("camera@192.0.2.3"), "");  // its first password is being checked
    note_ftp_guesses();
    EXPECT_TRUE(exists(note("camera@192.0.2.1")));
    EXPECT_FALSE(exists(note("camera@192.0.2.2")));
    EXPECT_TRUE(exists(note("camera@192.0.2.3")));
}

// A camera with an old password is closed out every few minutes, and may knock again before anybody looks.
TEST(FtpGuesses, AreInTheLogEachTimeSomebodyIsClosedOut) {
    for (int time = 0; time < 2; time++) {
        wrong("camera@192.0.2.7", 0);
        ::testing::internal::CaptureStderr();
        for (int look = 0; look < 2; look++) note_ftp_guesses();
        const std::string log = ::testing::internal::GetCapturedStderr();
        EXPECT_EQ(split(log, "camera is closed to 192.0.2.7").size(), 2u) << log;
        zarn::testing::pass_time(GUESSES_CLOSED_SECS + 1);
    }
}

}  // namespace
}  // namespace zarn::accounts
