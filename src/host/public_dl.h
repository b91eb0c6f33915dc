// The public download host: a second port, open to the world, that serves nothing but guests'
// links.
#pragma once

namespace zarn::host {

bool public_dl_enabled();
int public_dl_port();  // 8444 unless a usable one is set

}  // namespace zarn::host
