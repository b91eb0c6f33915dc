// The application's own log, in the data directory and on standard error.
#pragma once

namespace zarn {

void set_up_log();           // after the settings are loaded; nothing logs before
void apply_logging_state();  // the setting `logging_enabled`: on when absent

}  // namespace zarn
