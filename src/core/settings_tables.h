// How the settings lie in the database: one row a setting, as JSON text, and one row a web user.
// For the store and the first import alone; everybody else uses CONFIG and save_config().
#pragma once

#include "core/db.h"
#include "platform/json.h"

namespace zarn {

json_object read_settings(Db& d);

// Makes both tables equal to `all`, touching only rows that differ.
void write_settings(Db& d, const json_object& all);

// Throws a ValueError naming the setting without which the panel can't start.
void require_first_settings(const json_object& all);

}  // namespace zarn
