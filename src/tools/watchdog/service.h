// The panel's service, as seen and moved from outside.
#pragma once

namespace zarn {

bool healthy();  // the service manager calls it active, and its health route answers 200
void restart();  // a restart that can't be asked for, or hangs, is logged

}  // namespace zarn
