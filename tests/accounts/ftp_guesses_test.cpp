#include "accounts/ftp_guesses.h"

#include <gtest/gtest.h>

#include "platform/clock.h"
#include "platform/files.h"
#include "platform/text.h"

namespace zarn::accounts {
namespace {

TEST(FtpGuesses, AreForgottenAfterFiveMinutes) {
    const auto note = [](const std::string& who) { return join_path(FTP_GUESSES, who); };
    const auto wrong = [&](const char* who, int ago) {
        replace_file(note(who), format("8 %d\n", int64_t(steady_now()) - ago));
    };
    make_folders(FTP_GUESSES);
    wrong("camera@192.0.2.1", 280);
    wrong("camera@192.0.2.2", 320);
    replace_file(note("camera@192.0.2.3"), "");  // its first password is being checked
    note_ftp_guesses();
    EXPECT_TRUE(exists(note("camera@192.0.2.1")));
    EXPECT_FALSE(exists(note("camera@192.0.2.2")));
    EXPECT_TRUE(exists(note("camera@192.0.2.3")));
}

}  // namespace
}  // namespace zarn::accounts
