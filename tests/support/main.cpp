// Every test program: settings, database and files of the code under test lie in a folder of its
// own.
#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/stat.h>

#include <csignal>

#include "core/constants.h"
#include "platform/clock.h"
#include "support/panel.h"

int main(int argc, char** argv) {
    ::testing::InitGoogleTest(&argc, argv);
    umask(022);
    std::signal(SIGPIPE, SIG_IGN);  // as the panel does
    zarn::use_host_time_zone();
    zarn::testing::TempFolder folder;
    for (const auto& [name, place] : {std::pair{"ZARN_STORAGE_ROOT", folder / "storage"},
                                      std::pair{"QUENLO_DIR", folder / "data"}}) {
        mkdir(place.c_str(), 0755);
        setenv(name, place.c_str(), 1);
    }
    zarn::read_environment();
    zarn::make_upload_folder();
    return RUN_ALL_TESTS();
}
