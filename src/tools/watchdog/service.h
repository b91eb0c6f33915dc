// The panel's service, as seen and moved from outside.
#pragma once

namespace zarn {

bool healthy();  // its health route answers 200, and the service manager doesn't call it stopped
void restart();  // a restart that can't be asked for, or hangs, is logged

}  // namespace zarn
