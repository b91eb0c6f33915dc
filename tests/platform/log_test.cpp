/*
 * Writes records through the log functions and reads the resulting files, or the captured standard
 * error, back as text. The fixture opens a small log in a temporary folder before each test and
 * closes it afterwards, since the log's settings belong to the whole process. The tests cover the
 * form of a record, the change to a new file at the size limit, and files that are emptied,
 * deleted or impossible to open.
 */
#include "platform/log.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

#include "platform/errors.h"
#include "platform/text.h"
#include "platform/throw_sites.h"
#include "support/panel.h"

namespace zarn {
namespace {

namespace fs = std::filesystem;

// Standard error is captured before the log opens and released after it is closed. The destructor
// also switches logging on again, for the test that switches it off.
class Log : public ::testing::Test {
  protected:
    Log() {
        ::testing::internal::CaptureStderr();
        open_log({.name = "panel", .file = file.string(), .max_bytes = 1000, .old_files = 3});
    }
    ~Log() override {
        open_log({});
        set_logging(true);
        ::testing::internal::GetCapturedStderr();
    }
    static std::string text_of_file(const fs::path& path) {
        std::stringstream text;
        text << std::ifstream(path).rdbuf();
        return text.str();
    }

    testing::TempFolder temp;
    // Members are initialised in this order, and each path is built from the one before it.
    fs::path folder = temp.path;
    fs::path file = folder / "app.log";
};

TEST_F(Log, WritesOneLineARecord) {
    // The value tries to forge a second record: its line breaks, escape character and U+2028 must
    // come out as visible text, and the broken byte as U+FFFD.
    log_info("signed in user=%s",
             "a\nb\r2026-01-01 00:00:00,000 panel ERROR forged\x1b[2J\u2028\xff");
    const std::string text = text_of_file(file);
    const std::string stamp = "2026-01-01 10:00:00,123";
    ASSERT_GT(text.size(), stamp.size());
    EXPECT_EQ(text.substr(stamp.size()),
              " panel INFO signed in user=a\\nb\\r2026-01-01 00:00:00,000 panel ERROR forged"
              "\\x1b[2J\\u2028\xef\xbf\xbd\n");
    // The time itself varies, so just the places of the digits are compared with the sample.
    for (size_t i = 0; i < stamp.size(); i++)
        EXPECT_EQ(isdigit(text[i]) != 0, isdigit(stamp[i]) != 0) << text;

    try {
        throw OsError(ENOENT, "date");
    } catch (...) {
        log_exception("step %s failed", 4);
    }
    EXPECT_NE(
        text_of_file(file).find(" panel ERROR step 4 failed\n"
                                "  zarn::OsError: [Errno 2] No such file or directory: 'date'\n"),
        std::string::npos);
}

// Each request has a thread of its own, and a full disk can make all of them fail.
TEST_F(Log, TellsWhereErrorsComeFromWithoutTakingMemoryForEach) {
    trace_exceptions();
    const auto fail_in_a_thread = [] {
        std::thread([] {
            try {
                throw_errno("date");
            } catch (...) {
                log_exception("failed");
            }
        }).join();
    };
    // The second number in statm is the resident memory in pages.
    const auto pages = [] { return std::stoll(split_words(text_of_file("/proc/self/statm"))[1]); };
    // The first failure comes before the measurement, so that what is loaded once isn't counted.
    // The ten after it may add less than 20 MiB together, with pages of 4096 bytes.
    fail_in_a_thread();
    EXPECT_NE(text_of_file(file).find(" in zarn::throw_errno < "), std::string::npos);
    const auto before = pages();
    for (int i = 0; i < 10; i++) fail_in_a_thread();
    EXPECT_LT((pages() - before) * 4096, 20 << 20);
    tell_place_of = nullptr;
}

TEST_F(Log, IsSilentWhenSwitchedOff) {
    set_logging(false);
    log_error("nobody hears this");
    EXPECT_FALSE(logging_on());
    set_logging(true);
    log_warning("heard");
    EXPECT_EQ(text_of_file(file).find("nobody"), std::string::npos);
    EXPECT_NE(text_of_file(file).find("WARNING heard"), std::string::npos);
}

TEST_F(Log, StartsANewFileBeforeTheLimit) {
    std::vector<std::thread> writers;
    for (int thread = 0; thread < 4; thread++)
        writers.emplace_back([thread] {
            for (int i = 0; i < 50; i++)
                log_info("writer %d line %03d %s", thread, i, "....................");
        });
    for (auto& writer : writers) writer.join();
    log_info("the last one");

    // The 200 lines of about 74 bytes each make some 14,800 bytes, far more than four files of
    // under 1000 can hold. So the oldest must have gone, leaving app.log and three old ones.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 4);
    for (std::string suffix : {"", ".1", ".2", ".3"}) {
        const std::string text = text_of_file(file.string() + suffix);
        EXPECT_LT(text.size(), 1000U) << suffix;
        std::stringstream lines(text);
        // A line cut by the change of files, or cut into by another thread, would end differently.
        for (std::string line; std::getline(lines, line);)
            EXPECT_TRUE(line.ends_with("....") || line.ends_with("the last one")) << line;
    }
    EXPECT_TRUE(text_of_file(file).ends_with("the last one\n"));
}

TEST_F(Log, GoesOnInAFileThatSomebodyEmptied) {
    log_info("%s", std::string(900, 'x'));
    fs::resize_file(file, 0);
    // A remembered size of 900 would make this record start a new file, and writing on at the old
    // offset would leave zero bytes in front of it.
    log_info("%s", std::string(900, 'y'));
    EXPECT_FALSE(fs::exists(file.string() + ".1"));
    EXPECT_EQ(text_of_file(file).find('\0'), std::string::npos);
}

TEST_F(Log, BeginsAnewWhereSomebodyDeletedIt) {
    log_info("before");
    fs::remove(file);
    // A descriptor kept open would still lead to the deleted file, and the record would be lost.
    log_info("after");
    EXPECT_TRUE(text_of_file(file).ends_with(" panel INFO after\n"));
}

TEST_F(Log, DoesWithoutAFileThatCantBeOpened) {
    open_log({.name = "panel", .file = (folder / "missing" / "app.log").string()});
    log_info("only on standard error");
    // Taking the text ends the capture, so another one begins at once for the destructor to end.
    const std::string text = ::testing::internal::GetCapturedStderr();
    ::testing::internal::CaptureStderr();
    EXPECT_TRUE(text.ends_with("panel INFO only on standard error\n")) << text;
}

}  // namespace
}  // namespace zarn
