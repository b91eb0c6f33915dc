// Which links lead root on, in the panel and when somebody signs in over FTP.
#pragma once

#include <string>

namespace zarn::storage {

// Root brings links into people's homes with every backup that he restores there, and a home may hold
// one to "/". Whoever can move the folders around it chooses what root finds in the place of another. So
// a link counts only while every folder on the way to it can be changed by root alone, and none of them
// is a tenant's home. `link` has no other link on its way.
bool is_roots_link(const std::string& link);

}  // namespace zarn::storage
