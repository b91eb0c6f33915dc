// Whose a tenant's home is stands on the home itself, too: settings that were restored can be older than
// the disk with people's data.
#pragma once

#include <string>

#include "platform/json.h"

namespace zarn::admin {

std::string home_of(const std::string& tenant);

void mark_home(const std::string& tenant);    // as the settings have him: also when that changes
void unmark_home(const std::string& tenant);  // it isn't his any more

// Inside the change that deletes him. His mark may stay, on a disk that is away: it brings nobody back.
void note_deletion(json_object& settings, const std::string& tenant);

// Boot step. Who came after those settings is a tenant again, without a password until an administrator
// sends him one. Who had the name before him is deleted again.
void bring_back_tenants();

}  // namespace zarn::admin
