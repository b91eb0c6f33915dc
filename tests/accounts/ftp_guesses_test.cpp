#include "accounts/ftp_guesses.h"

#include <gtest/gtest.h>

#include "platform/clock.h"
#include "platform/files.h"
#include "platform/text.h"
#include "support/trouble.h"

namespace zarn::accounts {
namespace {

// A camera with an old password is closed out every few minutes, and may knock again before anybody looks.
TEST(FtpGuesses, AreInTheLogEachTimeSomebodyIsClosedOut) {
    make_folders(FTP_GUESSES);
    for (int time = 0; time < 2; time++) {
        replace_file(join_path(FTP_GUESSES, "camera@192.0.2.7"),
                     format("%d %d\n", MOST_GUESSES, int64_t(steady_now())));
        ::testing::internal::CaptureStderr();
        for (int look = 0; look < 2; look++) note_ftp_guesses();
        const std::string log = ::testing::internal::GetCapturedStderr();
        EXPECT_EQ(split(log, "camera is closed to 192.0.2.7").size(), 2u) << log;
        zarn::testing::pass_time(GUESSES_CLOSED_SECS + 1);
    }
}

}  // namespace
}  // namespace zarn::accounts
