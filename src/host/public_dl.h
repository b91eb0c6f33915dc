// The public download host: a second port, open to the world, that serves nothing but guests' links
// and the password manager of the browser extension.
#pragma once

#include <optional>
#include <string_view>

namespace zarn::host {

bool public_dl_enabled();
int public_dl_port();  // 8444 unless a usable one is set

// The port that somebody typed for it; a ValueError when something else needs that one.
int free_public_port(std::string_view typed);
// Opens it on this port, or on the one that it had last. These change settings, Apache and firewall
// together, or throw a ValueError, and all is as it was.
void open_public_dl(std::optional<int> port = {});
void close_public_dl();
// At the start, when only Apache can be behind.
void ensure_public_dl_boot();

}  // namespace zarn::host
