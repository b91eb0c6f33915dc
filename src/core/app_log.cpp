#include "core/app_log.h"

#include "core/constants.h"
#include "core/settings.h"
#include "platform/files.h"
#include "platform/log.h"

namespace zarn {

void set_up_log() {
    try {
        make_folders(real_path(APP_LOG_DIR));
    } catch (const OsError&) {
        // open_log does without the file
    }
    open_log({.name = "zarnstorage", .file = APP_LOG_FILE});
    apply_logging_state();
}

void apply_logging_state() {
    set_logging(CONFIG.on("logging_enabled"));
}

}  // namespace zarn
