// The public download host: a second port, open to the world, that serves nothing but guests' links
// and the password manager of the browser extension.
#pragma once

#include <string>
#include <string_view>

namespace zarn::host {

bool public_dl_enabled();
int public_dl_port();  // 8444 unless a usable one is set

// Why a typed port can't be used; "" when it can. A running public host is in its own way.
std::string public_dl_port_error(std::string_view typed);

// Brings Apache and the firewall in line with the two settings. Throws a runtime_error that says
// why not.
void apply_public_dl();
// At the start, when only Apache can be behind.
void ensure_public_dl_boot();

}  // namespace zarn::host
