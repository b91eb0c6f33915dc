// Absolute links: for the user who asked for them, and for mails, whose host must not come from a
// header that anybody can send.
#pragma once

#include <set>
#include <string>

#include "core/constants.h"
#include "platform/http.h"

namespace zarn::accounts {

std::string public_base();                     // the setting `public_url` without its last slashes
std::set<std::string> known_hosts();           // names and addresses that are this box
std::string fallback_base();                   // "https://192.0.2.1:8443"
std::string base_for(const std::string& host,  // the same of any name or address
                     int port = WEB_HTTPS_PORT);

std::string ext_url(const std::string& endpoint, const Values& values = {});  // shown to its maker
// For mails; also without a request.
std::string mail_url(const std::string& endpoint, const Values& values = {});

}  // namespace zarn::accounts
