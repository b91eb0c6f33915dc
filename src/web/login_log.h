// The log of sign-ins and changes of address, and who is calling.
#pragma once

#include <string>
#include <string_view>

#include "platform/json.h"

namespace zarn::web {

std::string client_ip();       // "?" when unknown
std::string client_network();  // whose attempts count together, see platform/clients.h
std::string parse_device(std::string_view agent);  // "Firefox · Linux"
bool is_local_ip(std::string_view address);

void record_login(const std::string& user);
void log_event(const std::string& user, const std::string& ip, const std::string& kind);
void delete_all_of(const std::string& user);
json_array load_login_log();  // oldest first: user ts ip device ua kind

}  // namespace zarn::web
